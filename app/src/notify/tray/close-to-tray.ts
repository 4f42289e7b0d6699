/** Closing a window hides it: the client goes on in the tray until somebody quits it. */
import type { BrowserWindow } from 'electron'

export interface CloseToTrayOptions {
  isQuitAllowed?: () => boolean
  onCloseToTray?: () => void
  /** Somebody asked for the window again, while it was still leaving the full screen. */
  isWanted?: () => boolean
  platform?: NodeJS.Platform
}

export function attachCloseToTray(
  window: BrowserWindow,
  {
    isQuitAllowed = () => false,
    onCloseToTray = () => {},
    isWanted = () => false,
    platform = process.platform,
  }: CloseToTrayOptions = {},
): BrowserWindow {
  let isLeavingFullScreen = false

  window.on('close', event => {
    if (isQuitAllowed()) return
    event.preventDefault()
    onCloseToTray()
    if (isLeavingFullScreen) return
    if (platform !== 'darwin' || !window.isFullScreen()) {
      hideWindowToTray(window)
      return
    }
    // Hidden at once, the window would leave the user on an empty black space.
    isLeavingFullScreen = true
    window.once('leave-full-screen', () => {
      isLeavingFullScreen = false
      if (!isWanted()) hideWindowToTray(window)
    })
    window.setFullScreen(false)
  })
  return window
}

/** True when there was a window to hide. Whoever shows it again puts it back into the taskbar. */
export function hideWindowToTray(window: BrowserWindow | null | undefined): boolean {
  if (!window || window.isDestroyed()) return false
  window.setSkipTaskbar(true)
  // Windows makes no other window active when one is hidden. On macOS a blur would send the window behind all others.
  if (process.platform === 'win32') window.blur()
  window.hide()
  return true
}
