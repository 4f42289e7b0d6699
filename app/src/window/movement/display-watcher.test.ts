/*
 * Runs the watcher on fake timers with one laptop display and windows that record setBounds. The
 * first half checks which events start the wait, how a later one restarts it and which windows are
 * then moved. The second half checks that detaching leaves nothing pending.
 */
import { EventEmitter } from 'node:events'
import type { Screen } from 'electron'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { attachDisplayWatcher } from './display-watcher'

const LAPTOP = { x: 0, y: 0, width: 1366, height: 728 }
const AWAY = { x: 3000, y: 100, width: 900, height: 700 }
/**
 * Flush with the laptop's right and bottom edges: 1366 - 900 = 466 and 728 - 700 = 28.
 */
const BACK = { x: 466, y: 28, width: 900, height: 700 }

beforeEach(() => {
  vi.useFakeTimers()
})
afterEach(() => {
  vi.useRealTimers()
})

test('brings windows back once the displays have settled, but none that has no free place', () => {
  const lost = createWindow()
  const placed = createWindow({ bounds: { ...BACK, x: 0 } })
  const others = [
    createWindow({ isDestroyed: true }),
    createWindow({ isMaximized: true }),
    createWindow({ isFullScreen: true }),
    createWindow({ isMinimized: true }),
  ]
  // Lies as far outside as the lost window, so only isDragging keeps it from being moved.
  const dragged = createWindow()
  const log = vi.fn()
  const screen = createScreen()
  const detach = attachDisplayWatcher({
    screen,
    getWindows: () => [undefined, ...others, dragged, placed, lost],
    isDragging: window => window === dragged,
    log,
  })

  screen.emit('display-added')
  vi.advanceTimersByTime(1000)
  screen.emit('display-removed')
  vi.advanceTimersByTime(299)
  // Restarts the wait: 598 ms after the removal nothing has moved, and one more millisecond
  // completes the 300 since this event.
  screen.emit('display-metrics-changed')
  vi.advanceTimersByTime(299)
  expect(lost.setBounds).not.toHaveBeenCalled()
  vi.advanceTimersByTime(1)
  expect(lost.setBounds.mock.calls).toEqual([[BACK]])
  for (const window of [...others, dragged, placed]) expect(window.setBounds).not.toHaveBeenCalled()
  expect(log.mock.calls).toEqual([
    ['window clamped to work area: {"x":466,"y":28,"width":900,"height":700}'],
  ])

  screen.emit('display-removed')
  // Has to cancel the running timer as well as remove the listeners, or the count below would not
  // be zero.
  detach()
  screen.emit('display-removed')
  expect(vi.getTimerCount()).toBe(0)
})

function createScreen() {
  const getAllDisplays = () => [{ workArea: LAPTOP }]
  return Object.assign(new EventEmitter(), { getAllDisplays }) as unknown as Screen & EventEmitter
}

function createWindow({
  bounds = AWAY,
  isDestroyed = false,
  isMaximized = false,
  isFullScreen = false,
  isMinimized = false,
} = {}) {
  return {
    isDestroyed: () => isDestroyed,
    isMaximized: () => isMaximized,
    isFullScreen: () => isFullScreen,
    isMinimized: () => isMinimized,
    getBounds: () => bounds,
    setBounds: vi.fn(),
  }
}
