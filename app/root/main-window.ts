/** Keeps the one main window: opens it on the best page known, and watches whether the workspace really comes up. */
import type { BrowserWindow } from 'electron'
import type { Sls } from '../src/foundation/telemetry/sls'
import type { Statistic } from '../src/foundation/telemetry/statistics'
import { withoutQuery } from '../src/lib/addresses'
import { describeWindowState } from '../src/lib/window-description'
import { attachCloseToTray } from '../src/notify/tray/close-to-tray'
import { reconnectApplication, showRecoveryPage } from '../src/offline-page/recovery'
import type { createStartupEventLoopMonitor } from '../src/startup/loop-monitor'
import { collectNavigationTiming } from '../src/startup/navigation-timing'
import { probeWhiteScreen } from '../src/startup/recovery/content-probe'
import { attachDirectStartupRecovery } from '../src/startup/recovery/content-recovery'
import type { createCoreReadyReloader } from '../src/startup/recovery/core-ready'
import {
  CHILD_HANDSHAKE_TIMEOUT_MS,
  WATCHDOG_MS,
  type WhitescreenProbe,
} from '../src/startup/recovery/whitescreen-probe'
import type { StartupTimeline } from '../src/startup/timeline'
import type { createMainWindowFactory } from '../src/window/main-window'
import type { WindowStateKeeper } from '../src/window/window-state'

/** After the first loaded page, the start counts as settled. */
const SETTLED_MS = 180_000

export interface MainWindowKeeperOptions {
  createWindow: ReturnType<typeof createMainWindowFactory>['createWindow']
  buildLauncherUrl: () => string
  /** The start's choice, with the address of the device page if it is one; undefined until it is made. */
  firstPage: () => { url?: string } | undefined
  isQuitAllowed: () => boolean
  /** The client is being taken apart, and nothing opens any more. */
  isCleaningUp: () => boolean
  restoreDeferredMaximize: WindowStateKeeper['restoreDeferredMaximize']
  onFocus: (window: BrowserWindow) => void
  scheduleStartupTask: (task: () => void, delayMs: number) => void
  bootstrapStartedAt: number
  timeline: StartupTimeline
  loopMonitor: ReturnType<typeof createStartupEventLoopMonitor>
  whitescreenProbe: WhitescreenProbe
  coreReadyReloader: ReturnType<typeof createCoreReadyReloader>
  sls: Pick<Sls, 'log'>
  statistic: Pick<Statistic, 'report'>
}

export function createMainWindowKeeper(options: MainWindowKeeperOptions) {
  const { timeline, loopMonitor, whitescreenProbe, scheduleStartupTask } = options
  let mainWindow: BrowserWindow | null = null
  /** The card that is shown while the first preparation runs; it gives way to the main window. */
  let startupWindow: BrowserWindow | null = null
  let isFirstPreparation = false
  let isOpening = false
  let isWanted = true
  let isReadyReported = false

  return {
    open,
    current: () => living(mainWindow) ?? living(startupWindow),
    main: () => living(mainWindow),

    /** From now on the window may be shown: every way that brings it forward asks for this first. */
    requestVisibility() {
      isWanted = true
    },

    /** The next main window stays hidden behind this card until it is ready. */
    setStartupCard(card: BrowserWindow) {
      startupWindow = card
      isFirstPreparation = true
    },
  }

  /** The living main window, else a new one; null before its page is chosen, while it is being made, and in a quit. */
  function open(): BrowserWindow | null {
    if (living(mainWindow)) return mainWindow
    const firstPage = options.firstPage()
    if (!firstPage || isOpening || options.isCleaningUp()) return null
    isOpening = true
    try {
      mainWindow = openWindow(firstPage.url ?? options.buildLauncherUrl())
      return mainWindow
    } finally {
      isOpening = false
    }
  }

  function openWindow(firstUrl: string): BrowserWindow {
    loopMonitor.setStage('renderer-load')
    const openedAt = Date.now()
    const waitsBehindCard = living(startupWindow) !== null
    const window = options.createWindow(firstUrl, {
      show: isWanted && !waitsBehindCard,
      onPageLost: offerRecovery,
    })
    attachCloseToTray(window, {
      isQuitAllowed: options.isQuitAllowed,
      onCloseToTray: () => {
        isWanted = false
      },
      isWanted: () => isWanted,
    })
    attachDirectStartupRecovery(window, {
      initialUrl: firstUrl,
      retry: reconnectApplication,
      recover: showRecoveryPage,
      onBlank: domSummary => whitescreenProbe.emit({ ...liveState(window), domSummary }),
      log: line => console.log(`[startup-recovery] ${line}`),
    })
    window.on('focus', () => options.onFocus(window))

    let firstPaintAt: number | undefined
    if (whitescreenProbe.onWindowCreated()) {
      window.once('ready-to-show', () => {
        firstPaintAt = Date.now()
        whitescreenProbe.onFirstPaint(firstPaintAt)
        timeline.mark('窗口创建', openedAt, firstPaintAt - openedAt)
      })
      watchForWhiteScreen(window)
    }
    watchChildPage(window)
    window.webContents.on('did-finish-load', () => options.coreReadyReloader.onWindowLoaded())
    window.webContents.once('did-finish-load', () => {
      reportUsable(window, firstPaintAt ?? openedAt)
    })
    if (waitsBehindCard) revealWhenReady(window)
    return window
  }

  function watchForWhiteScreen(window: BrowserWindow) {
    const page = window.webContents
    page.on('render-process-gone', (_event, { reason }) =>
      whitescreenProbe.recordRenderGone(reason),
    )
    page.on('did-fail-load', (_event, code, _text, url, isMainFrame) => {
      if (!isMainFrame) return
      whitescreenProbe.recordFailLoad(code, withoutQuery(url))
      // The network-error page is shown now, which the recovery page must not replace.
      whitescreenProbe.onMainFrameNavigation('', { inPage: true })
    })
    scheduleStartupTask(() => {
      if (!window.isDestroyed()) void probeWhiteScreen(window, whitescreenProbe)
    }, WATCHDOG_MS)
  }

  function offerRecovery(window: BrowserWindow) {
    whitescreenProbe.emit({ ...liveState(window), domSummary: null })
    void showRecoveryPage(window, window.webContents.getURL(), 'render-process-gone')
  }

  function watchChildPage(window: BrowserWindow) {
    const page = window.webContents
    page.on('did-navigate', (_event, url) => awaitHeartbeat(window, url, false))
    page.on('did-navigate-in-page', (_event, url, isMainFrame) => {
      if (isMainFrame) awaitHeartbeat(window, url, true)
    })
  }

  /** A workspace whose inner page stays silent gives way to the local recovery page. */
  function awaitHeartbeat(window: BrowserWindow, url: string, inPage: boolean) {
    const generation = whitescreenProbe.onMainFrameNavigation(url, { inPage })
    if (generation === null) return
    console.log(`[main] child handshake armed generation=${generation} url=${url}`)
    scheduleStartupTask(async () => {
      if (window.isDestroyed()) return
      const handshake = whitescreenProbe.takeChildHandshakeTimeout(generation)
      if (!handshake) return
      whitescreenProbe.emit({ ...liveState(window), domSummary: null })
      const { pageUrl } = handshake
      console.log(`[main] child handshake timeout generation=${generation} url=${pageUrl}`)
      const { succ } = await showRecoveryPage(window, pageUrl, 'child-handshake-timeout')
      console.log(`[main] recovery page shown succ=${succ}`)
    }, CHILD_HANDSHAKE_TIMEOUT_MS)
  }

  /** The moment is taken before anything is awaited, so that measuring doesn't count as start-up. */
  async function reportUsable(window: BrowserWindow, loadStartedAt: number) {
    const usableAt = Date.now()
    whitescreenProbe.onFinishLoad(usableAt)
    timeline.mark('页面加载', loadStartedAt, usableAt - loadStartedAt)
    if (!isReadyReported) {
      isReadyReported = true
      reportWindowReady(window, usableAt - options.bootstrapStartedAt)
    }
    await collectNavigationTiming(window, timeline).catch(() => {})
    timeline.markUsable(usableAt)
  }

  function reportWindowReady(window: BrowserWindow, durationMs: number) {
    const { bootstrapStartedAt, sls, statistic } = options
    const { maxLagMs } = loopMonitor.snapshot()
    timeline.setContext({ 事件循环最大卡顿: maxLagMs })
    logStage('window-ready', durationMs, maxLagMs)
    statistic.report('window_ready', { startup_ms: durationMs })
    scheduleStartupTask(() => {
      logStage('startup-settled', Date.now() - bootstrapStartedAt, loopMonitor.stop().maxLagMs)
    }, SETTLED_MS)
    sls.log({
      action: 'desktop_startup_obs',
      event: 'desktop.startup.usable.summary',
      attr: 'usable',
      feature: 'desktop-startup',
      ts: String(bootstrapStartedAt),
      durationMs: String(durationMs),
      ext: 'did-finish-load',
      ext1: String(isFirstPreparation),
      ext2: String(!window.isDestroyed() && window.isVisible()),
    })
  }

  /** The card goes in any case, also when nobody wants to see the main window yet. */
  function revealWhenReady(window: BrowserWindow) {
    let isRevealed = false
    const reveal = () => {
      if (isRevealed || window.isDestroyed()) return
      isRevealed = true
      if (isWanted) {
        if (process.platform === 'win32') window.setSkipTaskbar(false)
        options.restoreDeferredMaximize(window)
        window.show()
      }
      living(startupWindow)?.destroy()
      startupWindow = null
    }
    window.once('ready-to-show', reveal)
    window.webContents.once('did-finish-load', reveal)
  }
}

export type MainWindowKeeper = ReturnType<typeof createMainWindowKeeper>

function living(window: BrowserWindow | null): BrowserWindow | null {
  return window && !window.isDestroyed() ? window : null
}

function liveState(window: BrowserWindow) {
  return { isVisible: window.isVisible(), isLoading: window.webContents.isLoading() }
}

function logStage(stage: string, durationMs: number, maxLagMs: number) {
  const outcome = `outcome=success max_event_loop_lag_ms=${maxLagMs}`
  console.log(`[startup] stage=${stage} duration_ms=${durationMs} ${outcome}`)
}

export function logWindow(event: string, window: BrowserWindow | null) {
  console.log(`${event} ${describeWindowState(window)}`)
}
