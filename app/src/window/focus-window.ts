/** Brings an existing window in front of everything else, wherever it was put away. */
import type { BrowserWindow } from 'electron'

export interface FocusWindowOptions {
  /** A window that was created hidden is maximized only now. */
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
  /** True when a window was brought forward. */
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
