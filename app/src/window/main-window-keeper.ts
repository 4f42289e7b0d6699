/** Keeps the one main window: opens it on the best page known, and watches whether the workspace really comes up. */
import type { BrowserWindow } from 'electron'
import type { Sls } from '../foundation/telemetry/sls'
import type { Statistic } from '../foundation/telemetry/statistics'
import { reloadNotices } from '../interception/notices'
import { withoutQuery } from '../lib/addresses'
import { steadyNow } from '../lib/clock'
import { describeWindowState } from '../lib/window-description'
import { attachCloseToTray } from '../notify/tray/close-to-tray'
import { reconnectApplication, showRecoveryPage } from '../offline-page/recovery'
import type { createStartupEventLoopMonitor } from '../startup/loop-monitor'
import { collectNavigationTiming } from '../startup/navigation-timing'
import { attachDirectStartupRecovery } from '../startup/recovery/content-recovery'
import type { createCoreReadyReloader } from '../startup/recovery/core-ready'
import {
  CHILD_HANDSHAKE_TIMEOUT_MS,
  probeWhiteScreen,
  WATCHDOG_MS,
  type WhitescreenProbe,
} from '../startup/recovery/whitescreen-probe'
import type { StartupTimeline } from '../startup/timeline'
import type { createMainWindowFactory } from './main-window'
import type { MainWindowSlot } from './main-window-slot'
import { watchNavigations } from './navigation-watcher'
import type { VisibilityRequest, VisibilityWish } from './visibility-wish'
import type { WindowStateKeeper } from './window-state'

/** How long after the first loaded page the start counts as finished. */
const SETTLED_MS = 180_000

export interface MainWindowKeeperOptions {
  createWindow: ReturnType<typeof createMainWindowFactory>['createWindow']
  buildLauncherUrl: () => string
  /** The page that a waiting document needs. It is given once, and opened before any other. */
  takePendingUrl?: () => string | undefined
  focusExistingWindow: (window: BrowserWindow | null) => void
  mainWindow: MainWindowSlot
  visibility: VisibilityWish
  /** Once this returns true, no window opens, and windows close instead of hiding. */
  isQuitting: () => boolean
  restoreDeferredMaximize: WindowStateKeeper['restoreDeferredMaximize']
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
  const { mainWindow, visibility } = options
  /** The loading card, which is shown during the first preparation. The main window replaces it. */
  let startupWindow: BrowserWindow | null = null
  let isFirstPreparation = false
  let isOpening = false
  /** Only the very first page tells how long a start takes: after an error, a later one would measure the outage. */
  let start: 'under way' | 'usable' | 'failed' = 'under way'
  /** Undefined until the start has chosen; without an address the launcher opens. */
  let firstPage: { url?: string } | undefined
  /** Whether somebody has asked for the window before its page was chosen. */
  let isAwaited = false
  let isEndScheduled = false
  const current = () => mainWindow.current() ?? living(startupWindow)

  return {
    open,
    current,
    main: mainWindow.current,
    onOpened: mainWindow.onOpened,

    /** Sets the page of the first main window. Until this is called, none opens, however often it is asked for. */
    setFirstPage(url: string | undefined) {
      firstPage = { url }
      if (isAwaited) open()
    },

    /** To be called when the account for which the first page was chosen has signed out. */
    forgetFirstPage() {
      if (firstPage) firstPage = {}
    },

    /** The page that the fast path chose, if it chose one. */
    firstPageUrl: () => firstPage?.url,

    /** Brings the present window to the front, or opens one. The log line begins with `event`. */
    bringForward(event: string): BrowserWindow | null {
      visibility.request()
      const window = current() ?? open()
      logWindow(event, window)
      options.focusExistingWindow(window)
      if (window) reloadNotices(window.webContents)
      return window
    },

    /** Allows the window to be shown. Everything that brings it to the front calls this first. */
    requestVisibility: () => visibility.request(),

    /** For a prompt in the main window: opens it, and brings it forward unless the loading card still covers it. */
    prepareMainWindow(request?: VisibilityRequest) {
      visibility.request(request)
      const window = open()
      if (!living(startupWindow)) options.focusExistingWindow(window)
    },

    /** This start prepares the runtimes. The next main window stays hidden behind the card, if any, until it is ready. */
    setStartupCard(card: BrowserWindow | null) {
      startupWindow = card
      isFirstPreparation = true
    },
  }

  /** The living main window, else a new one; null before its page is chosen, while it is being made, and in a quit. */
  function open(): BrowserWindow | null {
    const existing = mainWindow.current()
    if (existing) return existing
    if (!firstPage) isAwaited = true
    if (!firstPage || isOpening || options.isQuitting()) return null
    isOpening = true
    try {
      const chosenUrl = options.takePendingUrl?.() ?? firstPage.url
      const window = openWindow(chosenUrl ?? options.buildLauncherUrl())
      mainWindow.fill(window)
      return window
    } finally {
      isOpening = false
    }
  }

  function openWindow(firstUrl: string): BrowserWindow {
    loopMonitor.setStage('renderer-load')
    const openedAt = steadyNow()
    const waitsBehindCard = living(startupWindow) !== null
    const window = options.createWindow(firstUrl, {
      show: visibility.isWanted() && !waitsBehindCard,
      onPageLost: offerRecovery,
    })
    attachCloseToTray(window, {
      isQuitAllowed: options.isQuitting,
      onCloseToTray: visibility.withdraw,
      isWanted: visibility.isWanted,
    })
    attachDirectStartupRecovery(window, {
      initialUrl: firstUrl,
      retry: reconnectApplication,
      recover: showRecoveryPage,
      onBlank: domSummary => whitescreenProbe.emit({ ...liveState(window), domSummary }),
      log: line => console.log(`[startup-recovery] ${line}`),
    })

    let firstPaintAt: number | undefined
    if (whitescreenProbe.onWindowCreated()) {
      window.once('ready-to-show', () => {
        firstPaintAt = steadyNow()
        whitescreenProbe.onFirstPaint(firstPaintAt)
        timeline.mark('窗口创建', openedAt, firstPaintAt - openedAt)
      })
      watchForWhiteScreen(window)
    }
    watchChildPage(window)
    watchNavigations(window.webContents, {
      loaded: () => options.coreReadyReloader.onWindowLoaded(),
    })
    watchStart(window, () => firstPaintAt ?? openedAt)
    if (waitsBehindCard) revealWhenReady(window)
    return window
  }

  function watchForWhiteScreen(window: BrowserWindow) {
    const page = window.webContents
    page.on('render-process-gone', (_event, { reason }) =>
      whitescreenProbe.recordRenderGone(reason),
    )
    watchNavigations(page, {
      replaced({ url, isMainFrame, errorCode }) {
        if (!isMainFrame || !errorCode) return
        whitescreenProbe.recordFailLoad(errorCode, withoutQuery(url))
        // The network-error page is shown now, which the recovery page must not replace.
        whitescreenProbe.onMainFrameNavigation('', { inPage: true })
      },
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
    watchNavigations(window.webContents, {
      replaced({ url, isMainFrame, errorCode }) {
        if (isMainFrame && !errorCode) awaitHeartbeat(window, url, false)
      },
      movedInPage({ url, isMainFrame }) {
        if (isMainFrame) awaitHeartbeat(window, url, true)
      },
    })
  }

  /** Shows the local recovery page when the workspace's inner page stays silent. */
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

  function watchStart(window: BrowserWindow, loadStartedAt: () => number) {
    const fail = () => {
      if (start === 'under way') start = 'failed'
    }
    watchNavigations(window.webContents, {
      replaced({ isMainFrame, errorCode }) {
        if (isMainFrame && errorCode) fail()
      },
    })
    onFirstLoad(window, () => {
      const loadedAt = steadyNow()
      whitescreenProbe.onFinishLoad(loadedAt)
      if (!/^https?:/.test(window.webContents.getURL())) fail() // the client's own page for an error
      if (start === 'under way') void reportUsable(window, loadStartedAt(), loadedAt)
      endMeasuring()
    })
  }

  /** Ends the measuring three minutes after the first page. */
  function endMeasuring() {
    if (isEndScheduled) return
    isEndScheduled = true
    scheduleStartupTask(() => {
      const { maxLagMs } = loopMonitor.stop()
      const outcome = start === 'usable' ? 'success' : 'failure'
      logStage('startup-settled', outcome, steadyNow() - options.bootstrapStartedAt, maxLagMs)
    }, SETTLED_MS)
  }

  /** `usableAt` was measured before the first await, so the time of this report doesn't count. */
  async function reportUsable(window: BrowserWindow, loadStartedAt: number, usableAt: number) {
    start = 'usable'
    timeline.mark('页面加载', loadStartedAt, usableAt - loadStartedAt)
    reportWindowReady(window, usableAt - options.bootstrapStartedAt)
    await collectNavigationTiming(window, timeline).catch(() => {})
    timeline.markUsable(usableAt)
  }

  function reportWindowReady(window: BrowserWindow, durationMs: number) {
    const { bootstrapStartedAt, sls, statistic } = options
    const { maxLagMs } = loopMonitor.snapshot()
    timeline.setContext({ 事件循环最大卡顿: maxLagMs })
    logStage('window-ready', 'success', durationMs, maxLagMs)
    statistic.report('window_ready', { startup_ms: durationMs })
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

  /** Shows the window when it is ready, if the user wants to see it. The loading card closes in any case. */
  function revealWhenReady(window: BrowserWindow) {
    let isRevealed = false
    const reveal = () => {
      if (isRevealed || window.isDestroyed()) return
      isRevealed = true
      if (visibility.isWanted()) {
        if (process.platform === 'win32') window.setSkipTaskbar(false)
        options.restoreDeferredMaximize(window)
        window.show()
      }
      living(startupWindow)?.destroy()
      startupWindow = null
    }
    window.once('ready-to-show', reveal)
    onFirstLoad(window, reveal)
  }
}

export type MainWindowKeeper = ReturnType<typeof createMainWindowKeeper>

function onFirstLoad(window: BrowserWindow, listener: () => void) {
  const stop = watchNavigations(window.webContents, {
    loaded() {
      stop()
      listener()
    },
  })
}

function living(window: BrowserWindow | null): BrowserWindow | null {
  return window && !window.isDestroyed() ? window : null
}

function liveState(window: BrowserWindow) {
  return { isVisible: window.isVisible(), isLoading: window.webContents.isLoading() }
}

function logStage(stage: string, outcome: string, durationMs: number, maxLagMs: number) {
  const result = `outcome=${outcome} max_event_loop_lag_ms=${maxLagMs}`
  console.log(`[startup] stage=${stage} duration_ms=${durationMs} ${result}`)
}

export function logWindow(event: string, window: BrowserWindow | null) {
  console.log(`${event} ${describeWindowState(window)}`)
}
