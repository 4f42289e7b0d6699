/** Makes the windows that show the web workspace, and fixes what the pages in them may do. */
import path from 'node:path'
import type { BrowserWindow, BrowserWindowConstructorOptions } from 'electron'
import { applicationIcon, type ResolvePath } from '../foundation/application'
import { attachRendererCrashRecovery } from '../startup/recovery/crash-recovery'
import { keyboardOf } from './keyboard'
import { buildLauncherUrl } from './launcher-url'
import { registerContextMenu } from './policies/context-menu'
import { type LocalPreviewNavigations, registerNavigationGuard } from './policies/navigation-guard'
import { registerOfflineErrorPage } from './policies/offline-error-page'
import { registerPermissionHandlers } from './policies/permissions'
import { registerWindowOpenHandler, type WindowOpenOptions } from './policies/window-open'
import { registerWindowShortcuts, type WindowShortcutOptions } from './policies/window-shortcuts'
import { attachWorkPageEntry } from './policies/work-page-entry'
import {
  attachCompactMacWindowButtons,
  prepareCompactMacWindowButtons,
} from './system/mac-window-buttons'
import {
  MIN_HEIGHT,
  MIN_WIDTH,
  readWindowState,
  resolveInitialWindow,
  type WindowStateKeeper,
} from './window-state'

/** Runs before every frame's own scripts, in a world that the pages cannot reach. */
const BRIDGE_SCRIPT_PATH = path.join(__dirname, '..', 'preload', 'main-window.preload.js')

export interface MainWindowOptions {
  electron: Pick<
    typeof import('electron'),
    'BrowserWindow' | 'Menu' | 'clipboard' | 'screen' | 'session' | 'shell' | 'systemPreferences'
  >
  userDataFolder: string
  windowStates: Pick<WindowStateKeeper, 'applyInitialMaximize' | 'attachBoundsPersistence'>
  isAllowedUrl: (url: string | undefined) => boolean
  getDeviceId: () => string
  launcherHosts: readonly string[]
  resolvePath: ResolvePath
  globalOverlayWindowOpenResponse?: WindowOpenOptions['globalOverlayWindowOpenResponse']
  requestOpenInspector?: WindowShortcutOptions['requestOpenInspector']
  stopWindowDrag?: (window: BrowserWindow) => void
  localPreviewService?: LocalPreviewNavigations
  platform?: NodeJS.Platform
}

export interface CreateWindowOptions {
  show?: boolean
  /** The page's process has crashed too often to be started again. */
  onPageLost?: (window: BrowserWindow) => void
}

export function createMainWindowFactory(options: MainWindowOptions) {
  const { electron, isAllowedUrl, resolvePath, platform = process.platform } = options
  const { Menu, clipboard, shell } = electron
  const windowStateFile = path.join(options.userDataFolder, 'window-state.json')
  const isMac = platform === 'darwin'
  // At once: quick chat shares the session, and may open before the first main window.
  registerPermissionHandlers(electron.session.defaultSession, {
    isAllowedUrl,
    askForMicrophone: isMac
      ? () => electron.systemPreferences.askForMediaAccess('microphone')
      : undefined,
  })

  return {
    /** Without an address the window begins with the launcher page. */
    createWindow(
      url?: string | null,
      { show = true, onPageLost }: CreateWindowOptions = {},
    ): BrowserWindow {
      const target = url || buildLauncherUrl(options)
      console.log(`[window] createWindow loadURL target=${target}`)
      const window = openWindow(show)
      attachRendererCrashRecovery(window, {
        log: line => console.log(`[window] ${line}`),
        onGiveUp: () => onPageLost?.(window),
      })
      installPolicies(window)
      window.loadURL(target).catch(() => {
        // The network-error page is shown. If the page has redirected itself, this is no failure.
      })
      registerWindowShortcuts(window, { ...options, platform })
      registerContextMenu(window, { Menu, clipboard })
      return window
    },

    buildLauncherUrl: () => buildLauncherUrl(options),

    get LAUNCHER_URL() {
      return buildLauncherUrl(options)
    },
  }

  /** Opens the window where the last one was, and from now on saves its place. */
  function openWindow(show: boolean): BrowserWindow {
    const workAreas = electron.screen.getAllDisplays().map(display => display.workArea)
    const { isMaximized, ...bounds } = resolveInitialWindow(
      readWindowState(windowStateFile),
      workAreas,
    )
    if (isMac) prepareCompactMacWindowButtons()
    const window = new electron.BrowserWindow({ ...bounds, ...windowOptions(show) })
    keyboardOf(window) // which has to know the user's clicks before a page opens something
    if (isMac) attachCompactMacWindowButtons(window)
    options.windowStates.applyInitialMaximize(window, { isMaximized, show })
    options.windowStates.attachBoundsPersistence(window, { filePath: windowStateFile })
    return window
  }

  function windowOptions(show: boolean): BrowserWindowConstructorOptions {
    return {
      minWidth: MIN_WIDTH,
      minHeight: MIN_HEIGHT,
      show,
      skipTaskbar: platform === 'win32' && !show,
      icon: applicationIcon(platform),
      // Elsewhere the page draws the title bar and its buttons.
      ...(isMac
        ? { titleBarStyle: 'hidden', trafficLightPosition: { x: 9, y: 12 } }
        : { frame: false }),
      webPreferences: {
        preload: resolvePath(BRIDGE_SCRIPT_PATH),
        nodeIntegrationInSubFrames: true, // gives child frames the bridge script, not Node.js
        contextIsolation: true,
        sandbox: false, // the bridge script itself uses Node.js modules
        // Otherwise macOS would move a full-screen video to a space of its own, with an animation that pauses it.
        disableHtmlFullscreenWindowResize: isMac,
      },
    }
  }

  /** The order counts: `attachWorkPageEntry` must see which navigations the guard has cancelled. */
  function installPolicies(window: BrowserWindow) {
    registerOfflineErrorPage(window)
    registerNavigationGuard(window, options)
    attachWorkPageEntry(window.webContents, options)
    registerWindowOpenHandler(window, { ...options, shell })
    if (platform === 'linux') fixFramelessDragStuck(window)
  }

  /** The page that moves the window may not notice that the mouse button was released. */
  function fixFramelessDragStuck(window: BrowserWindow) {
    const stop = () => options.stopWindowDrag?.(window)
    window.on('blur', stop)
    window.webContents.on('input-event', (_event, input) => {
      if (input.type === 'mouseUp') stop()
    })
  }
}
