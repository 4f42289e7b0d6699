/*
 * Checks when a box reaches the dialog, using a mocked showMessageBox and a window built from
 * plain event emitters. The tests drive the window's events and visibility by hand and read the
 * recorded calls, whose first argument tells whether a window was passed.
 */
import { EventEmitter } from 'node:events'
import type { BrowserWindow } from 'electron'
import { expect, test, vi } from 'vitest'
import { createMessageBoxes } from './message-boxes'

function setUp(platform: NodeJS.Platform) {
  const showMessageBox = vi.fn(async () => ({ response: 0, checkboxChecked: false }))
  const boxes = createMessageBoxes({ dialog: { showMessageBox }, platform })
  const isVisible = vi.fn(() => false)
  const window = Object.assign(new EventEmitter(), {
    webContents: new EventEmitter(),
    isDestroyed: () => false,
    isVisible,
  }) as unknown as BrowserWindow
  const shown = () => showMessageBox.mock.calls as unknown[][]
  return { boxes, isVisible, shown, window }
}

test.each(['show', 'restore', 'enter-full-screen'])(
  'a box waits for a main window that is ready, and its %s',
  async event => {
    const { boxes, isVisible, shown, window } = setUp('darwin')
    const told = Promise.all([boxes.tell('a'), boxes.tellAtOnce('b')])
    boxes.attachWindow(window)
    window.emit('ready-to-show')
    // setImmediate runs after the pending promise callbacks, so a box that did not wait for
    // visibility would be recorded by now.
    await new Promise(setImmediate)
    expect(shown()).toEqual([])
    isVisible.mockReturnValue(true)
    window.emit(event)
    await told
    expect(shown()).toMatchObject([
      [window, { message: 'a' }],
      [window, { message: 'b' }],
    ])
  },
)

test('on Windows an urgent box waits for no window, and a quit ends the wait of the others', async () => {
  const { boxes, shown } = setUp('win32')
  // Awaiting this here would hang, since no window is attached and only dispose ends the wait.
  const waiting = boxes.show({ message: 'a' })
  await boxes.tellAtOnce('b')
  boxes.dispose()
  expect(await waiting).toBeUndefined()
  expect(shown()).toMatchObject([[{ message: 'b' }]])
})
