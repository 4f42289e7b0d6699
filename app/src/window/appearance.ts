import type { BrowserWindow } from 'electron'

/**
 * Calls back each time the window may have come into sight. One that comes back from the taskbar of Windows is not shown
 * but restored, or in full screen enters that again.
 */
export function onAppeared(window: BrowserWindow, listener: () => void) {
  window.on('show', listener).on('restore', listener).on('enter-full-screen', listener)
}

/** A quit from the tray finds the window hidden, and a question attached to it could not be answered. */
export function revealForQuestion(win: BrowserWindow) {
  if (win.isMinimized()) win.restore()
  if (win.isVisible()) return
  win.setSkipTaskbar(false) // it left the taskbar when it was closed to the tray
  win.show()
}
