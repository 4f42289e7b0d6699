import { EventEmitter } from 'node:events'
import type { IpcMain } from 'electron'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createMessageHandlers } from './message-handlers'
import { query } from './messages'

const TRUSTED = 'https://work.orvodesk.test/'
const SECRET = query<string, string>('secret')

beforeEach(() => {
  vi.spyOn(console, 'error').mockReturnValue()
})
afterEach(() => {
  vi.restoreAllMocks()
})

const frameAt = (url: string) => ({ url, isDestroyed: () => false })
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
  ['the refusal when its frame has navigated away', staleFrame, 'question', 'refused'],
  ['the refusal when its frame is gone', null, 'question', 'refused'],
])('a page that stands still gets %s', (_case, senderFrame, payload, expected) => {
  const ipcMain = new EventEmitter()
  const handlers = createMessageHandlers(ipcMain as unknown as IpcMain)
  const isTrusted = ({ url }: { url: string }) => url === TRUSTED
  const stop = handlers.answerNow(SECRET, isTrusted, 'refused', text => {
    if (text === 'fail') throw new Error('no')
    return `answer to ${text}`
  })
  const event = { senderFrame, sender: {}, returnValue: 'nothing yet' }
  ipcMain.emit('secret', event, payload)
  expect(event.returnValue).toBe(expected)
  stop()
  expect(ipcMain.eventNames()).toEqual([])
})
