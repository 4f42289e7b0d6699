/*
 * Presses keys on a fake window and reads back which actions ran. The window records each action
 * under a name, and the shortcut handler listens on a real event emitter, so a press is one
 * emitted event. Every press also checks that the page loses the key just when an action ran.
 */
import { EventEmitter } from 'node:events'
import type { BrowserWindow } from 'electron'
import { expect, test, vi } from 'vitest'
import { registerWindowShortcuts } from './window-shortcuts'

/** What the keys do, and whether the page still gets them. */
function press(keys: string, platform: NodeJS.Platform, hasInspector = true) {
  const done: string[] = []
  const act = (name: string) => () => void done.push(name)
  const frame = { url: 'https://work.orvodesk.test/', isDestroyed: () => false }
  const mainFrame = {
    ...frame,
    send: act('zoom'),
    framesInSubtree: [{ ...frame, executeJavaScript: async () => act('settings')() }],
  }
  const page = Object.assign(new EventEmitter(), {
    isDestroyed: () => false,
    mainFrame,
    reload: act('reload'),
    toggleDevTools: act('devtools'),
    getZoomFactor: () => 1,
    setZoomFactor: () => {},
  })
  const window = { webContents: page, isDestroyed: () => false } as unknown as BrowserWindow
  registerWindowShortcuts(window, {
    isAllowedUrl: () => true,
    requestOpenInspector: hasInspector ? act('inspector') : undefined,
    platform,
  })
  const parts = keys.split('+')
  const [control, meta, alt, shift] = ['ctrl', 'cmd', 'alt', 'shift'].map(it => parts.includes(it))
  const key = parts.at(-1)!
  // Ô is what the J key gives in the macOS row with Alt and Shift held, so that row can match only
  // by the key's code; the other rows have an empty code and match by character.
  const input = { type: 'keyDown', key, code: key === 'Ô' ? 'KeyJ' : '', control, meta, alt, shift }
  const preventDefault = vi.fn()
  // Releasing the same keys must neither run an action nor take the key from the page.
  page.emit('before-input-event', { preventDefault }, { ...input, type: 'keyUp' })
  expect(preventDefault).not.toHaveBeenCalled()
  page.emit('before-input-event', { preventDefault }, input)
  expect(preventDefault).toHaveBeenCalledTimes(done.length)
  return done.join()
}

// An empty result means that the page keeps the key. Ctrl+Shift+R arrives as a capital R, which is
// not the reload key.
test.each<[string, NodeJS.Platform, string]>([
  ['ctrl+alt+shift+J', 'win32', 'inspector'],
  ['cmd+alt+shift+Ô', 'darwin', 'inspector'],
  ['ctrl+alt+shift+J', 'darwin', ''],
  ['ctrl+,', 'win32', 'settings'],
  ['cmd+,', 'darwin', 'settings'],
  ['ctrl+cmd+,', 'darwin', ''],
  ['ctrl+shift+,', 'win32', ''],
  ['ctrl+=', 'linux', 'zoom'],
  ['F5', 'darwin', 'reload'],
  ['ctrl+r', 'win32', 'reload'],
  ['ctrl+r', 'darwin', ''],
  ['ctrl+shift+R', 'win32', ''],
  ['ctrl+F12', 'darwin', 'devtools'],
  ['F12', 'win32', ''],
  ['a', 'win32', ''],
])('%s on %s: "%s"', (keys, platform, expected) => {
  expect(press(keys, platform)).toBe(expected)
})

test('without an inspector its keys are the page’s', () => {
  expect(press('ctrl+alt+shift+J', 'win32', false)).toBe('')
})
