/*
 * Checks when a close is prevented and when the window is really hidden. An event emitter with
 * mocked methods stands in for the window, so each test fires 'close' and 'leave-full-screen'
 * itself and can look at the state between the two.
 */
import { EventEmitter } from 'node:events'
import type { BrowserWindow } from 'electron'
import { expect, test, vi } from 'vitest'
import { attachCloseToTray, type CloseToTrayOptions } from './close-to-tray'

function openWindow(options: CloseToTrayOptions, isFullScreen = false) {
  const window = Object.assign(new EventEmitter(), {
    isDestroyed: () => false,
    isFullScreen: () => isFullScreen,
    // The system says so as soon as the animation begins.
    setFullScreen: vi.fn(() => (isFullScreen = false)),
    setSkipTaskbar: vi.fn(),
    hide: vi.fn(),
  })
  attachCloseToTray(window as never as BrowserWindow, options)
  /** True when the window stays. */
  const close = () => {
    const preventDefault = vi.fn()
    window.emit('close', { preventDefault })
    return preventDefault.mock.calls.length > 0
  }
  return { window, close }
}

test('closing hides the window until quitting is allowed', () => {
  let isAllowed = false
  const onCloseToTray = vi.fn()
  const { window, close } = openWindow({ isQuitAllowed: () => isAllowed, onCloseToTray })
  expect(close()).toBe(true)
  expect(window.setSkipTaskbar).toHaveBeenCalledExactlyOnceWith(true)
  isAllowed = true
  // An allowed close returns before the callback and before hiding, so both counts stay at 1.
  expect(close()).toBe(false)
  expect([window.hide.mock.calls.length, onCloseToTray.mock.calls.length]).toEqual([1, 1])
})

test('a full screen on macOS is left first, and the window is hidden unless it is asked for meanwhile', () => {
  let isWanted = false
  const { window, close } = openWindow({ platform: 'darwin', isWanted: () => isWanted }, true)
  // The second close comes while the full screen is still being left. It is prevented too, but
  // must not ask to leave again.
  expect([close(), close()]).toEqual([true, true])
  expect(window.setFullScreen).toHaveBeenCalledExactlyOnceWith(false)
  expect(window.hide).not.toHaveBeenCalled()
  window.emit('leave-full-screen')
  expect(window.hide).toHaveBeenCalledOnce()
  close()
  expect(window.hide).toHaveBeenCalledTimes(2)

  // Overrides the stub, whose `setFullScreen` had switched the full screen off, to start a second
  // round.
  window.isFullScreen = () => true
  close()
  isWanted = true
  window.emit('leave-full-screen')
  expect(window.hide).toHaveBeenCalledTimes(2)
})
