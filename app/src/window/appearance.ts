import type { BrowserWindow } from 'electron'

/**
 * Calls back each time the window may have come into sight. One that comes back from the taskbar of Windows is not shown
 * but restored, or in full screen enters that again.
 */
export function onAppeared(window: BrowserWindow, listener: () => void) {
  window.on('show', listener).on('restore', listener).on('enter-full-screen', listener)
}
