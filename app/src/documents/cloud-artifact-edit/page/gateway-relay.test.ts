/*
 * Runs the gateway relay against a made-up page under fake timers. `startCall` begins a call and
 * hands back `answer`, which plays the page's reply, and `outcome`, which settles to the payload
 * or the error's message. The tests vary who answers, when, and whether the page is still there.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import type { CloudArtifactOwner } from '../../../bridge/frame-owner'
import { createGatewayRelay } from './gateway-relay'

async function startCall(method: string) {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const identity = { processId: 1, routingId: 2 }
  const frame = { isDestroyed: () => false, send: vi.fn(), ...identity }
  const owner = {
    frame,
    ...identity,
    contents: { isDestroyed: () => false },
    assertCurrent: async () => true,
  } as never as CloudArtifactOwner
  const relay = createGatewayRelay()
  const outcome = relay.cloudRpc(owner, `artifact.edit.${method}`, {}).catch(error => error.message)
  // Lets the relay get past its first `assertCurrent`, after which it has sent the message whose
  // id is read below.
  await vi.advanceTimersByTimeAsync(0)
  const { id } = frame.send.mock.calls[0]![1]
  const answer = (from = owner) => relay.takeResult({ id, payload: 'answer' }, from)
  return { answer, frame, outcome, owner }
}

test('only the frame that was asked answers, once, and not after it has moved on', async () => {
  const { answer, outcome, owner } = await startCall('inspect')
  owner.assertCurrent = async () => false
  // Electron may have made a new object for the same frame.
  const renewed = { ...owner, frame: {} as never }
  const others = [
    { ...owner, routingId: 3 },
    { ...owner, contents: {} as never },
  ]
  // The order matters: `renewed` uses up the call, so the owner itself comes too late.
  expect([...others, renewed, owner].map(answer)).toEqual([false, false, true, false])
  expect([await outcome, vi.getTimerCount()]).toEqual(['FORBIDDEN', 0])
})

test.each([
  ['uploadChunk', 'GATEWAY_TIMEOUT'],
  ['uploadCommit', 'answer'],
  ['operation', 'answer'],
])('%s answered after nine minutes gives %s', async (method, expected) => {
  const { answer, outcome } = await startCall(method)
  // These 540000 ms lie beyond the 120000 ms of an ordinary call but within the 600000 ms of a
  // job.
  await vi.advanceTimersByTimeAsync(9 * 60_000)
  answer()
  expect(await outcome).toBe(expected)
})

test('a call ends soon after its page has gone', async () => {
  const { frame, outcome } = await startCall('uploadCommit')
  await vi.advanceTimersByTimeAsync(5000)
  Object.assign(frame, { url: 'https://elsewhere.test/' })
  await vi.advanceTimersByTimeAsync(1000)
  expect([await outcome, vi.getTimerCount()]).toEqual(['FORBIDDEN', 0])
})
