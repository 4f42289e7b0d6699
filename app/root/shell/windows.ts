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

type ClientNeeds = Needs<
  | 'bootstrapStartedAt'
  | 'documentOpen'
  | 'handlers'
  | 'identity'
  | 'launches'
  | 'loopMonitor'
  | 'quit'
  | 'releases'
  | 'resolvePath'
  | 'sls'
  | 'statistic'
  | 'timeline'
  | 'timers'
  | 'visibility'
>

interface Neighbours {
  requestOpenInspector: () => unknown
}

/** What the pages of a window may hold. */
interface PageContents {
  documents: { drafts: { mayBeUnsaved(): boolean } }
  previews: LocalPreviewNavigations
}

export function wireWindows(client: ClientNeeds, { requestOpenInspector }: Neighbours) {
  const { documentOpen, handlers, identity, launches, quit, releases, resolvePath, sls } = client
  let contents: PageContents | undefined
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
    localPreviewService: {
      handleFrameNavigation: navigation =>
        contents?.previews.handleFrameNavigation(navigation) ?? 'pass',
    },
    requestOpenInspector,
  })

  /** A reload would lose what the user is editing. */
  const mayHoldDrafts = () =>
    documentOpen.hasDocuments() ||
    launches.imageEdit.hasImages() ||
    contents?.documents.drafts.mayBeUnsaved()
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
      if (!window || mayHoldDrafts()) return
      whitescreenProbe.recordColdStartReload()
      window.webContents.reload()
    },
    onSettled: launches.deliveries.settleProvisionalAcknowledgements, // no reload can follow
    ...slowPagesOfLocalProxy(),
    log: line => console.log(`[main] ${line}`),
  })
  releases.add('core notice', coreReadyReloader.dispose)

  const keeper = createMainWindowKeeper({
    sls,
    visibility: client.visibility,
    takePendingUrl: documentOpen.takePendingUrl,
    statistic: client.statistic,
    timeline: client.timeline,
    loopMonitor: client.loopMonitor,
    bootstrapStartedAt: client.bootstrapStartedAt,
    createWindow,
    buildLauncherUrl,
    focusExistingWindow,
    whitescreenProbe,
    coreReadyReloader,
    isQuitting: quit.isQuitting,
    restoreDeferredMaximize: windowStates.restoreDeferredMaximize,
    scheduleStartupTask: client.timers.scheduleStartupTask,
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
    /** Until then a page holds neither documents nor previews. */
    connect(pageContents: PageContents) {
      contents = pageContents
    },
  }
}

export type Windows = ReturnType<typeof wireWindows>

/** Pages that come through the local debugging proxy take long before they listen. */
function slowPagesOfLocalProxy() {
  return process.env.STATIC_LOCAL_PROXY === '1'
    ? { notifyRetryMs: 1000, notifyRetryTimeoutMs: 20_000 }
    : {}
}
