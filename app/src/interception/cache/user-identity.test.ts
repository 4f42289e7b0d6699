import { EventEmitter } from 'node:events'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { CoreSocket } from '../../core/socket/local-core-socket'
import { notifyLocalUserInfoSet, USER_INFO_NOTIFY_TIMEOUT_MS } from './user-identity'

const CHALLENGE = { type: 'event', event: 'connect.challenge' }
const answer = (step: number, rest: object) => ({
  type: 'res',
  id: `user-info-bridge-${step}`,
  ...rest,
})

test.each([
  ['accepts', [CHALLENGE, answer(1, { ok: true }), answer(2, { ok: true })], ['ok', /^ok$/]],
  ['refuses', [CHALLENGE, answer(1, { error: { code: 'NO' } })], ['fail', /^\{"code":"NO"\}$/]],
  ['is down', ['error'], ['fail', /^ws error ws:\/\/.+:\d+$/]],
  ['hangs up', [CHALLENGE, answer(1, { ok: true }), 'close'], undefined],
] as const)('a core that %s', async (_how, events, record) => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const socket = Object.assign(new EventEmitter(), { send: vi.fn(), close: vi.fn() })
  const log = vi.fn()
  const done = notifyLocalUserInfoSet(
    { uid: 1 },
    { openCoreSocket: () => socket as unknown as CoreSocket, slsLogger: { log } },
  )
  for (const event of events)
    socket.emit(typeof event === 'string' ? event : 'message', JSON.stringify(event))
  vi.advanceTimersByTime(USER_INFO_NOTIFY_TIMEOUT_MS)
  await done
  expect(socket.close).toHaveBeenCalled()
  expect(log.mock.calls.flat()).toEqual(
    record
      ? [{ action: 'user_info_notify', attr: record[0], ext: expect.stringMatching(record[1]) }]
      : [],
  )
})
