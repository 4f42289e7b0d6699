/*
 * Tries the task guards in two settings: against a gateway started for the test, reached through
 * the real socket opener, and against an emitter that plays the core within the process. The first
 * covers real answers, the second the replies that must not count and the calls that must not
 * happen. Both hand the opener and the address to `createVideoTaskGuards`.
 */
import { EventEmitter } from 'node:events'
import { expect, onTestFinished, test, vi } from 'vitest'
import { type Behaviour, setBehaviour } from '../../../sandbox/core/behaviour'
import { startGateway } from '../../../sandbox/core/gateway-fixture'
import { createLocalCoreWebSocket } from '../core/socket/local-core-socket'
import { createVideoTaskGuards } from './task-guards'

const TASK = ['task', { workspace: '/work' }] as const

// Each row expects idle first, then workspace: a busy task still matches its folder, while one in
// another folder fails both.
test.each<[string, Behaviour['tasks'], boolean[]]>([
  ['an idle task', {}, [true, true]],
  ['a busy task', { task: { isBusy: true } }, [false, true]],
  ['a task in another folder', { task: { folder: '/elsewhere' } }, [false, false]],
])('%s', async (_name, tasks, expected) => {
  const gateway = await startGateway()
  onTestFinished(gateway.close)
  setBehaviour(gateway.stateDir, { tasks })
  const guards = createVideoTaskGuards({
    openCoreSocket: address => createLocalCoreWebSocket(address, gateway),
    getCoreAddress: () => ({ ...gateway.address, addr: '' }),
  })
  const { isVideoTaskIdle, isVideoTaskWorkspace } = guards
  expect([await isVideoTaskIdle(...TASK), await isVideoTaskWorkspace('task', '/work')]).toEqual(
    expected,
  )
  // These probes name no task and look only for a boolean in the answer, so they expect true in
  // every row.
  expect([await guards.hasVideoWorkspaceGuard(), await guards.hasVideoRepairGuard()]).toEqual([
    true,
    true,
  ])
})

/** A core that answers the question like this, or never. */
function createCore(answer?: object, host = 'localhost') {
  const openCoreSocket = vi.fn(() => {
    const socket = new EventEmitter()
    const receive = (frame: object) => socket.emit('message', JSON.stringify(frame))
    const send = (text: string) => {
      const { id } = JSON.parse(text)
      // `task-guards.ts` gives its question this id; the handshake request has another and
      // succeeds. Without an answer the question stays open until the 50 ms run out.
      const isQuestion = id === 'video-editability'
      if (!isQuestion) queueMicrotask(() => receive({ type: 'res', id, ok: true }))
      else if (answer) queueMicrotask(() => receive({ type: 'res', id, ...answer }))
    }
    // Deferred until the opener has returned, since an emitter drops an event that nobody listens
    // to yet.
    queueMicrotask(() => receive({ type: 'event', event: 'connect.challenge' }))
    return Object.assign(socket, { send, close() {} }) as never
  })
  const getCoreAddress = () => ({ host, port: 1, addr: '' })
  return {
    openCoreSocket,
    ...createVideoTaskGuards({ openCoreSocket, getCoreAddress, timeoutMs: 50 }),
  }
}

test('every doubt is a refusal', async () => {
  const payload = { protocolVersion: 1, idle: true }
  // Shows that the full answer is accepted, so that the refusals below come from what was changed
  // in it.
  expect(await createCore({ ok: true, payload }).isVideoTaskIdle(...TASK)).toBe(true)
  for (const answer of [
    undefined,
    { ok: false, payload },
    { ok: true },
    { ok: true, payload: { ...payload, protocolVersion: 2 } },
    { ok: true, payload: { ...payload, idle: 'true' } },
  ]) {
    expect(await createCore(answer).isVideoTaskIdle(...TASK)).toBe(false)
  }
})

test('nobody is asked about an unnamed task, and no core on another computer', async () => {
  const [own, other] = [createCore({ ok: true }), createCore({ ok: true }, '192.168.1.5')]
  const answers = [
    own.isVideoTaskIdle('', { workspace: '/work' }),
    own.isVideoTaskWorkspace('task', ''),
    other.isVideoTaskIdle(...TASK),
  ]
  expect(await Promise.all(answers)).toEqual([false, false, false])
  // False alone would prove little, as an answer without a payload is refused anyway. What counts
  // is that no socket was opened.
  for (const { openCoreSocket } of [own, other]) expect(openCoreSocket).not.toHaveBeenCalled()
})
