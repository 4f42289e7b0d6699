/*
 * Emits input events on a bare emitter in place of a page, then releases them and checks what is
 * sent back to the page. It also checks whether typed text is reported as lost.
 */
import { EventEmitter } from 'node:events'
import type { WebContents } from 'electron'
import { expect, test, vi } from 'vitest'
import { holdInput } from './held-input'

const press = (key: string, modifiers = {}) => [
  'before-input-event',
  { type: 'keyDown', key, modifiers: [], ...modifiers },
]
const CLICK = ['before-mouse-event', { type: 'mouseDown', button: 'left' }]
const TAP = ['input-event', { type: 'gestureTap' }]

// After a tap the place is unknown, so "a" is lost, until the click makes it known again and "b"
// is kept. F4 carries both Alt and Meta to count as a system key on every platform.
test.each([
  ['all in its order', [press('a'), CLICK, press('b')], true, 'a mouseDown b', false],
  ['a word of an input method', [press('a'), press('Process'), press('b')], true, 'a b', true],
  ['a word where he has tapped', [TAP, press('a'), CLICK, press('b')], true, 'mouseDown b', true],
  ['a tap alone', [TAP], true, '', false],
  ['a command of the system', [press('F4', { alt: true, meta: true })], true, '', true],
  ['a word for a page that never opens', [CLICK, press('a')], false, '', true],
  ['a click on such a page', [CLICK], false, '', false],
])('what the user does meanwhile: %s', (_, inputs, isReady, repeated, isTextLost) => {
  const sendInputEvent = vi.fn()
  const page = Object.assign(new EventEmitter(), { sendInputEvent }) as unknown as WebContents
  const input = holdInput(page)
  for (const [name, event] of inputs)
    (page as EventEmitter).emit(name as string, { preventDefault() {} }, event)
  expect(input.release({ isReady })).toBe(isTextLost)
  const sent = sendInputEvent.mock.calls.map(([{ type, keyCode }]) =>
    type === 'char' ? keyCode : type,
  )
  // A typed "a" is sent as keyDown, char and keyUp. Dropping the key events leaves the text and
  // the mouse events in their order.
  expect(sent.filter(one => !one.startsWith('key')).join(' ')).toBe(repeated)
})

// The callback must run while input is still held, so nothing is released here.
test('Escape closes a preview at once', () => {
  const page = new EventEmitter()
  const onEscape = vi.fn()
  holdInput(page as WebContents, onEscape)
  const [name, input] = press('Escape')
  page.emit(name as string, { preventDefault() {} }, input)
  expect(onEscape).toHaveBeenCalledOnce()
})
