/** The windows that show the workspace, with everything that serves them. */
import electron, { app } from 'electron'
import { createGlobalOverlayManager } from '../../src/bridge/global-overlay/manager'
import { createExternalOpener } from '../../src/bridge/open-external'
import { isAllowedUrl } from '../../src/bridge/trusted-hosts'
import { deployment } from '../../src/foundation/deployment'
import { getInFlightUrls } from '../../src/interception/in-flight'
import { announceCoreReady, createCoreReadyReloader } from '../../src/startup/recovery/core-ready'
import { listenForHeartbeat } from '../../src/startup/recovery/heartbeat'
import { createWhitescreenProbe } from '../../src/startup/recovery/whitescreen-probe'
import { createWindowFocuser } from '../../src/window/focus-window'
import { createMainWindowFactory } from '../../src/window/main-window'
import { createMainWindowKeeper } from '../../src/window/main-window-keeper'
import { attachDisplayWatcher } from '../../src/window/movement/display-watcher'
import { createWindowCommands } from '../../src/window/movement/window-commands'
import { windowCommands } from '../../src/window/page-commands'
import type { LocalPreviewNavigations } from '../../src/window/policies/navigation-guard'
import { bringWindowsWindowForward } from '../../src/window/system/windows-window'
import { createWindowStateKeeper } from '../../src/window/window-state'
import type { Needs } from '../bootstrap'

export type WindowsOptions = Needs<
  | 'bootstrapStartedAt'
  | 'handlers'
  | 'identity'
  | 'loopMonitor'
  | 'quit'
  | 'releases'
  | 'resolvePath'
  | 'sls'
  | 'statistic'
  | 'timeline'
  | 'timers'
  | 'visibility'
> & {
  localPreviewService: LocalPreviewNavigations
  /** A reload would lose what the user is editing. */
  mayHoldDrafts: () => boolean
  takePendingUrl: () => string | undefined
  requestOpenInspector: () => unknown
  /** No reload for the core's sake can follow any more. */
  onReloaderSettled: () => void
}

export function wireWindows(options: WindowsOptions) {
  const { handlers, identity, quit, releases, resolvePath, sls } = options
  const windowStates = createWindowStateKeeper()
  const movement = createWindowCommands({ screen: electron.screen })
  const focusExistingWindow = createWindowFocuser({ ...windowStates, bringWindowsWindowForward })
  const overlays = createGlobalOverlayManager({ electron, handlers, resolvePath })
  releases.add('overlays', overlays.beginShutdown)
  app.once('will-quit', overlays.dispose)
  const { createWindow, buildLauncherUrl } = createMainWindowFactory({
    electron,
    windowStates,
    isAllowedUrl,
    userDataFolder: app.getPath('userData'),
    getDeviceId: identity.getDeviceId,
    launcherHosts: [deployment().workHost, deployment().parentPageHost],
    resolvePath,
    globalOverlayWindowOpenResponse: overlays.windowOpenResponse,
    stopWindowDrag: movement.stopWindowDrag,
    localPreviewService: options.localPreviewService,
    requestOpenInspector: options.requestOpenInspector,
  })

  const whitescreenProbe = createWhitescreenProbe({
    getInFlightUrls,
    sls,
    log: line => console.log(`[main] ${line}`),
  })
  const coreReadyReloader = createCoreReadyReloader({
    notify: () => {
      const window = keeper.main()
      return window !== null && announceCoreReady(window.webContents)
    },
    reload() {
      const window = keeper.main()
      if (!window || options.mayHoldDrafts()) return
      whitescreenProbe.recordColdStartReload()
      window.webContents.reload()
    },
    onSettled: options.onReloaderSettled,
    ...slowPagesOfLocalProxy(),
    log: line => console.log(`[main] ${line}`),
  })
  releases.add('core notice', coreReadyReloader.dispose)

  const keeper = createMainWindowKeeper({
    sls,
    visibility: options.visibility,
    takePendingUrl: options.takePendingUrl,
    statistic: options.statistic,
    timeline: options.timeline,
    loopMonitor: options.loopMonitor,
    bootstrapStartedAt: options.bootstrapStartedAt,
    createWindow,
    buildLauncherUrl,
    focusExistingWindow,
    whitescreenProbe,
    coreReadyReloader,
    isQuitting: quit.isQuitting,
    restoreDeferredMaximize: windowStates.restoreDeferredMaximize,
    scheduleStartupTask: options.timers.scheduleStartupTask,
  })
  attachDisplayWatcher({
    screen: electron.screen,
    getWindows: () =>
      // The size of a window that only draws a picture is the picture's.
      electron.BrowserWindow.getAllWindows().filter(
        ({ webContents }) => !webContents.isOffscreen(),
      ),
    isDragging: movement.isDragging,
    log: line => console.log(`[display] ${line}`),
  })
  listenForHeartbeat(handlers, keeper.main, whitescreenProbe)

  return {
    ...keeper,
    focusExistingWindow,
    coreReadyReloader,
    commands: windowCommands({
      applyWindowCommand: movement.applyWindowCommand,
      openExternal: createExternalOpener({ shell: electron.shell, sls }),
      createWindow,
      buildLauncherUrl,
    }),
  }
}

export type Windows = ReturnType<typeof wireWindows>

/** Pages that come through the local debugging proxy take long before they listen. */
function slowPagesOfLocalProxy() {
  return process.env.STATIC_LOCAL_PROXY === '1'
    ? { notifyRetryMs: 1000, notifyRetryTimeoutMs: 20_000 }
    : {}
}
