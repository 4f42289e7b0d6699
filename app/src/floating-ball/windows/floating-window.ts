/** What all floating windows have in common: no frame, no taskbar button, and a place above every other window. */
import type Electron from 'electron'
import type { BrowserWindow, BrowserWindowConstructorOptions, WebPreferences } from 'electron'
import type { ResolvePath } from '../../foundation/application'
import type { GivePageArguments } from '../../window/page-arguments'
import type { WindowCallbacks } from '../contracts'

export interface FloatingServices extends WindowCallbacks {
  electron: Pick<
    typeof Electron,
    'BrowserWindow' | 'nativeTheme' | 'screen' | 'session' | 'systemPreferences' | 'webContents'
  >
  platform: string
  resolvePath: ResolvePath
  givePageArguments: GivePageArguments
}

export const LOCKED_DOWN_PAGE: WebPreferences = {
  contextIsolation: true,
  nodeIntegration: false,
  nodeIntegrationInSubFrames: false,
  webviewTag: false,
  devTools: false,
}

export function floatingOptions(platform: string): BrowserWindowConstructorOptions {
  return {
    show: false,
    frame: false,
    alwaysOnTop: true,
    skipTaskbar: true,
    closable: false,
    maximizable: false,
    minimizable: false,
    fullscreenable: false,
    // A panel takes clicks without bringing the main window to the front.
    ...(platform === 'darwin' && {
      type: 'panel',
      acceptFirstMouse: true,
      hiddenInMissionControl: true,
    }),
  }
}

/** Now and whenever the window is shown: other topmost windows may have passed it meanwhile. */
export function keepOnTop(window: BrowserWindow, { platform, log }: FloatingServices) {
  const raise = () => {
    try {
      // On Windows the lower levels lie under the taskbar.
      window.setAlwaysOnTop(true, platform === 'darwin' ? 'floating' : 'pop-up-menu')
      if (window.isVisible()) window.moveTop() // which would show a hidden window
    } catch {
      log('topmost unavailable code=UNAVAILABLE')
    }
  }
  raise()
  window.on('show', raise)
}

export function isAlive(window: BrowserWindow | null | undefined): boolean {
  return !!window && !window.isDestroyed()
}

export function isShown(window: BrowserWindow | null | undefined): boolean {
  return isAlive(window) && window!.isVisible()
}
