/** Brings an existing window to the front, even if it was minimized or hidden. */
import type { BrowserWindow } from 'electron'

export interface FocusWindowOptions {
  /** Maximizes a window that was created hidden, which has to wait until it is shown. */
  restoreDeferredMaximize: (window: BrowserWindow) => unknown
  /** On Windows `focus` alone often leaves the window behind others. */
  bringWindowsWindowForward: (window: BrowserWindow) => unknown
  platform?: NodeJS.Platform
}

export function createWindowFocuser({
  restoreDeferredMaximize,
  bringWindowsWindowForward,
  platform = process.platform,
}: FocusWindowOptions) {
  /** Returns whether a window was brought to the front. */
  return function focusExistingWindow(window: BrowserWindow | null | undefined): boolean {
    if (!window || window.isDestroyed()) return false
    window.setSkipTaskbar(false)
    if (window.isMinimized()) window.restore()
    restoreDeferredMaximize(window)
    window.show()
    if (platform === 'win32') bringWindowsWindowForward(window)
    window.focus()
    return true
  }
}

export type FocusExistingWindow = ReturnType<typeof createWindowFocuser>
