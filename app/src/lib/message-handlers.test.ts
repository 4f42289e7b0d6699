/*
 * Checks that a page gets either the handler's answer or the refusal, whatever state its frame is
 * in. The first table emits a blocking query on a plain emitter and reads what is left in
 * `returnValue`. The second picks up the function passed to `handle` and awaits it, with a check
 * that is itself asynchronous.
 */
import { EventEmitter } from 'node:events'
import type { IpcMain } from 'electron'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createMessageHandlers, senderIf } from './message-handlers'
import { query, request } from './messages'

const TRUSTED = 'https://work.orvodesk.test/'
const SECRET = query<string, string>('secret')

// The case "fail" makes the handler throw, which is logged through `console.error`; the spy keeps
// that line out of the test output.
beforeEach(() => {
  vi.spyOn(console, 'error').mockReturnValue()
})
afterEach(() => {
  vi.restoreAllMocks()
})

const frameAt = (url: string) => ({ url, isDestroyed: () => false })
/**
 * Reading the address throws although `isDestroyed` still says false, so asking that first would
 * not be enough.
 */
const staleFrame = {
  isDestroyed: () => false,
  get url(): never {
    throw new Error('Render frame was disposed')
  },
}

test.each<[string, object | null, string, string]>([
  ['its answer', frameAt(TRUSTED), 'question', 'answer to question'],
  ['the refusal when the handler fails', frameAt(TRUSTED), 'fail', 'refused'],
  ['the refusal when it may not ask', frameAt('https://other.test/'), 'question', 'refused'],
  ['the refusal in a sandbox', { ...frameAt(TRUSTED), origin: 'null' }, 'question', 'refused'],
  ['the refusal when its frame has navigated away', staleFrame, 'question', 'refused'],
  ['the refusal when its frame is gone', null, 'question', 'refused'],
])('a page that waits for its answer gets %s', (_case, senderFrame, payload, expected) => {
  const ipcMain = new EventEmitter()
  const handlers = createMessageHandlers(ipcMain as unknown as IpcMain)
  const isTrusted = senderIf(({ url }) => url === TRUSTED)
  const stop = handlers.answerNow(SECRET, isTrusted, 'refused', text => {
    if (text === 'fail') throw new Error('no')
    return `answer to ${text}`
  })
  // The starting value differs from both outcomes, so a reply that is never set fails the test.
  const event = { senderFrame, sender: {}, returnValue: 'nothing yet' }
  ipcMain.emit('secret', event, payload)
  expect(event.returnValue).toBe(expected)
  stop()
  // An emitter lists only names that still have listeners, so this proves that `stop` removed the
  // one registered.
  expect(ipcMain.eventNames()).toEqual([])
})

test.each([
  [TRUSTED, { id: 7 }, 'owner asks for 7'],
  [TRUSTED, null, 'owner asks for undefined'],
  ['https://other.test/', { id: 7 }, 'refused'],
])(
  'a check may wait, and hands over whom it found: %s sends %j',
  async (url, payload, expected) => {
    const handle = vi.fn()
    createMessageHandlers({ handle } as never).answer(
      request<{ id: number }, string>('open'),
      async sender => (sender.url === TRUSTED ? { name: 'owner' } : null),
      'refused',
      ({ id }, owner) => `${owner.name} asks for ${id}`,
    )
    // The first call's arguments are the channel's name and the function that answers.
    const [, handler] = handle.mock.calls[0]!
    expect(await handler({ senderFrame: frameAt(url), sender: {} }, payload)).toBe(expected)
  },
)
