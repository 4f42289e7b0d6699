import type { BrowserWindow } from 'electron'
import { expect, test } from 'vitest'
import { applyZoomCommand, resolveZoomShortcut } from './zoom'

test.each([
  [1, 'zoom_in', 1.1, 110],
  [0.75, 'zoom_out', 0.67, 67],
  [1.75, 'zoom_reset', 1, 100],
  [1.05, 'zoom_in', 1.1, 110],
  [1.05, 'zoom_out', 1, 100],
  [1.0995, 'zoom_in', 1.25, 125],
  [1.0995, 'zoom_out', 1, 100],
  [3, 'zoom_in', 3, 300],
  [4, 'zoom_out', 3, 300],
  [0.5, 'zoom_out', 0.5, 50],
  [0.25, 'zoom_in', 0.5, 50],
  [0, 'zoom_in', 1.1, 110],
  [Number.NaN, 'zoom_out', 0.9, 90],
])('from %d, %s sets %d and tells the page', (current, command, factor, percent) => {
  const { window, page } = openWindow(current)
  const state = { factor, percent, canZoomIn: factor < 3, canZoomOut: factor > 0.5 }
  expect(applyZoomCommand(window, command)).toEqual({ succ: true, ...state })
  expect(page).toEqual({ factor, sent: [['window:zoom-changed', state]] })
})

test('refuses what it does not know, and windows that are gone', () => {
  const { window, page } = openWindow(1)
  const failed = { succ: false }
  expect(applyZoomCommand(window, 'zoom')).toEqual(failed)
  expect(applyZoomCommand(null, 'zoom_in')).toEqual(failed)
  expect(applyZoomCommand({ ...window, isDestroyed: () => true }, 'zoom_in')).toEqual(failed)
  expect(page).toEqual({ factor: 1, sent: [] })
})

test('a page that cannot be told is zoomed all the same', () => {
  const { window, page } = openWindow(1)
  window.webContents.mainFrame.send = () => {
    throw new Error('Render frame was disposed')
  }
  expect(applyZoomCommand(window, 'zoom_in')).toMatchObject({ succ: true, factor: 1.1 })
  expect(page.factor).toBe(1.1)
})

test.each([
  ['Control and Shift and =', { key: '+', code: 'Equal', control: true }, 'win32', 'zoom_in'],
  ['+ where others have -', { key: '+', code: 'Minus', control: true }, 'win32', 'zoom_in'],
  ['the keypad', { key: 'Subtract', code: 'NumpadSubtract', control: true }, 'linux', 'zoom_out'],
  ['0 on a French keyboard', { key: 'à', code: 'Digit0', control: true }, 'win32', 'zoom_reset'],
  ['Command on macOS', { key: '=', code: 'Equal', meta: true }, 'darwin', 'zoom_in'],
  ['Control on macOS', { key: '=', code: 'Equal', control: true }, 'darwin', null],
  ['Alt held', { key: '=', code: 'Equal', control: true, alt: true }, 'win32', null],
  ['no modifier', { key: '=', code: 'Equal' }, 'win32', null],
  ['another key', { key: 'a', code: 'KeyA', control: true }, 'win32', null],
] as const)('%s', (_, input, platform, command) => {
  const released = { alt: false, control: false, meta: false }
  expect(resolveZoomShortcut({ ...released, ...input }, platform)).toBe(command)
})

function openWindow(factor: number) {
  const page = { factor, sent: [] as unknown[][] }
  const webContents = {
    getZoomFactor: () => page.factor,
    setZoomFactor(next: number) {
      page.factor = next
    },
    mainFrame: {
      isDestroyed: () => false,
      send: (...message: unknown[]) => page.sent.push(message),
    },
  }
  const window = { isDestroyed: () => false, webContents } as unknown as BrowserWindow
  return { window, page }
}
