/** The loading card: a window that shows the progress while a first start prepares its resources. */
import path from 'node:path'
import type { BrowserWindow, BrowserWindowConstructorOptions } from 'electron'
import type { ResolvePath } from '../../foundation/application'
import { applicationIcon } from '../../foundation/application'
import { sendToAllFrames } from '../../lib/frames'
import { keepPageAtHome } from '../../lib/static-page'
import { attachRendererCrashRecovery } from '../../startup/recovery/crash-recovery'
import { watchNavigations } from '../navigation-watcher'
import {
  STARTUP_PROGRESS_CHANNEL,
  STARTUP_WINDOW_GEOMETRY,
  type StartupProgress,
} from './startup-loading-messages'

export interface StartupLoadingOptions {
  BrowserWindow: typeof BrowserWindow
  platform?: NodeJS.Platform
  resolvePath: ResolvePath
}

export type StartupLoading = ReturnType<typeof createStartupLoading>

export function createStartupLoading({
  BrowserWindow,
  platform = process.platform,
  resolvePath,
}: StartupLoadingOptions) {
  /** For a page that loads after the report, or anew after a crash. */
  const latest = new WeakMap<BrowserWindow, StartupProgress>()

  return {
    // The window starts hidden. Its listeners are attached before the page is loaded, so that the
    // first load and the first paint aren't missed.
    createStartupLoadingWindow({
      log = message => console.log(`[startup-loading] ${message}`),
    }: {
      log?: (message: string) => void
    } = {}): BrowserWindow {
      const window = new BrowserWindow(
        windowOptions(platform, resolvePath(path.join(__dirname, 'startup-loading.preload.js'))),
      )
      keepPageAtHome(window.webContents)
      attachRendererCrashRecovery(window, {
        log,
        onGiveUp: details =>
          log(`renderer recovery exhausted reason=${details?.reason || 'unknown'}`),
      })
      // A report that was sent before the page could listen is repeated once it has loaded;
      // otherwise the page would have to wait for the next one.
      watchNavigations(window.webContents, { loaded: () => sendLatest(window) })
      window.on('unresponsive', () => log('window became unresponsive'))
      window.on('responsive', () => log('window became responsive'))
      // Waiting for the first paint keeps an empty transparent window off the screen.
      window.once('ready-to-show', () => {
        if (!window.isDestroyed()) window.show()
      })
      window.once('closed', () => latest.delete(window))
      window.loadFile(path.join(__dirname, 'startup-loading.html')).catch(() => {
        // The main window has replaced this one before the page was loaded.
      })
      return window
    },

    /** Shows a progress report. False when there is no window to show it. */
    sendStartupProgress(window: BrowserWindow | null | undefined, report: unknown): boolean {
      if (!window || window.isDestroyed()) return false
      // Kept before it is sent, and replaced by each new report, so a page that loads later gets
      // the newest state and not the history.
      latest.set(window, normaliseProgress(report))
      sendLatest(window)
      return true
    },
  }

  function sendLatest(window: BrowserWindow) {
    const progress = latest.get(window)
    if (progress) sendToAllFrames(window.webContents, STARTUP_PROGRESS_CHANNEL, progress)
  }
}

/**
 * Brings a loose report into its full form. Empty or missing fields get the starting values. A
 * progress of '250' becomes 100, -5 becomes 0, and 'soon' gives NaN, which also ends as 0.
 */
export function normaliseProgress(report: unknown): StartupProgress {
  // Destructuring null or undefined would throw, so they count as an empty report.
  const { phase, artifact, progress, errorCode, retryable } = (report ?? {}) as Record<
    keyof StartupProgress,
    unknown
  >
  // Only a real true offers another try; the text 'true' doesn't.
  return {
    phase: String(phase || 'starting'),
    artifact: artifact ? String(artifact) : null,
    progress: Math.min(100, Math.max(0, Number(progress) || 0)),
    errorCode: errorCode ? String(errorCode) : null,
    retryable: retryable === true,
  }
}

function windowOptions(
  platform: NodeJS.Platform,
  preload: string,
): BrowserWindowConstructorOptions {
  const { width, height, minWidth, minHeight, macShadowInset } = STARTUP_WINDOW_GEOMETRY
  const isMac = platform === 'darwin'
  // The inset applies on both sides: with 36 on macOS, 72 is added to each size, so 800 by 500
  // becomes 872 by 572 and the visible card keeps its size.
  const margins = isMac ? 2 * macShadowInset : 0
  // The window has no frame and no background, so only what the page draws is visible. On macOS
  // the native shadow is off, since it would add to the page's own.
  return {
    width: width + margins,
    height: height + margins,
    minWidth: minWidth + margins,
    minHeight: minHeight + margins,
    center: true,
    show: false,
    frame: false,
    transparent: true,
    backgroundColor: '#00000000',
    hasShadow: !isMac,
    roundedCorners: !isMac,
    resizable: false,
    maximizable: false,
    fullscreenable: false,
    icon: applicationIcon(platform),
    webPreferences: {
      preload,
      contextIsolation: true,
      nodeIntegration: false,
      sandbox: true,
    },
  }
}
