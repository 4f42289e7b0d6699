/** The windows that show the workspace, with everything that serves them. */
import electron, { app, BrowserWindow } from 'electron'
import { TAPPED, TEXT_CLICKED } from '../../src/bridge/channels'
import { createGlobalOverlayManager } from '../../src/bridge/global-overlay/manager'
import { createExternalOpener } from '../../src/bridge/open-external'
import { isAllowedUrl, trustedSender } from '../../src/bridge/trusted-hosts'
import { deployment } from '../../src/foundation/deployment'
import { getInFlightUrls } from '../../src/interception/in-flight'
import { createCoreReadyReloader, reachMainPage } from '../../src/startup/recovery/core-ready'
import { listenForHeartbeat } from '../../src/startup/recovery/heartbeat'
import { createWhitescreenProbe } from '../../src/startup/recovery/whitescreen-probe'
import { createWindowFocuser } from '../../src/window/focus-window'
import { keyboardOf } from '../../src/window/keyboard'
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
  | 'mainWindow'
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
  documents: { drafts: { mayBeUnsaved(): boolean } }
  previews: LocalPreviewNavigations
  requestOpenInspector: () => unknown
}

/**
 * Builds the parts in the order in which they need each other: window states and movement,
 * overlays, the window factory, then the probe and the reloader, and last the keeper that takes
 * them all. Everything that concerns the main window goes through the keeper, whose methods make
 * up most of what is returned.
 */
export function wireWindows(
  client: ClientNeeds,
  { documents, previews, requestOpenInspector }: Neighbours,
) {
  const { documentOpen, handlers, identity, launches, mainWindow, quit } = client
  const { releases, resolvePath, sls } = client
  // One keeper of states for the focuser, the factory and the main window's keeper. With separate
  // ones, a maximize deferred by the factory would be unknown to restoreDeferredMaximize.
  const windowStates = createWindowStateKeeper()
  // Shared as well: the page commands move a window, the factory can stop the drag, and the
  // display watcher asks whether one is going on. They must speak of the same drag.
  const movement = createWindowCommands({ screen: electron.screen })
  const focusExistingWindow = createWindowFocuser({ ...windowStates, bringWindowsWindowForward })
  const overlays = createGlobalOverlayManager({ electron, handlers, resolvePath })
  // The overlays end in two steps. The shutdown begins with the other releases, while dispose
  // waits for will-quit, which Electron emits once the windows have closed.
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
    localPreviewService: previews,
    requestOpenInspector,
  })

  // Made before the reloader and the keeper because both use it. The reloader notes its cold start
  // reloads in it, and the page's heartbeat, wired below, reaches it too, so all three must share
  // one probe.
  const whitescreenProbe = createWhitescreenProbe({
    getInFlightUrls,
    sls,
    log: line => console.log(`[main] ${line}`),
  })
  // Reloads the main page when the core is ready, but a reload throws away what the page holds.
  // The mayLoseWork checks are therefore passed as functions, which answer for the moment they are
  // asked and not for the wiring. A new kind of unsaved work in the page needs its own check in
  // this list.
  const coreReadyReloader = createCoreReadyReloader({
    ...reachMainPage({
      getWindow: mainWindow.current,
      mayLoseWork: [
        documentOpen.hasDocuments,
        launches.imageEdit.hasImages,
        documents.drafts.mayBeUnsaved,
      ],
      onReload: whitescreenProbe.recordColdStartReload,
    }),
    onSettled: launches.deliveries.settleProvisionalAcknowledgements, // no reload can follow
    ...slowPagesOfLocalProxy(),
    log: line => console.log(`[main] ${line}`),
  })
  // Without this release a retry that is still pending could outlast the windows it is meant for.
  releases.add('core notice', coreReadyReloader.dispose)

  // The same mainWindow goes to the reloader and the keeper, so both mean the same window after it
  // has been replaced.
  const keeper = createMainWindowKeeper({
    sls,
    mainWindow,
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
    // Lists the windows anew at each call, so those opened after the wiring are watched too.
    getWindows: () =>
      // A window that renders off screen keeps the size of the picture that it draws.
      electron.BrowserWindow.getAllWindows().filter(
        ({ webContents }) => !webContents.isOffscreen(),
      ),
    isDragging: movement.isDragging,
    log: line => console.log(`[display] ${line}`),
  })
  handlers.listen(TEXT_CLICKED, trustedSender, (_nothing, { contents }) => {
    // The contents may belong to no window, for instance when it has closed before the message
    // arrived. The click is then dropped.
    const window = BrowserWindow.fromWebContents(contents)
    if (window) keyboardOf(window).noteTextClick()
  })
  handlers.listen(TAPPED, trustedSender, ({ age }, { contents }) => {
    const window = BrowserWindow.fromWebContents(contents)
    // Stricter than for a text click: the tap must come from the window's own contents, not from
    // others that merely live in that window. A missing window fails the same comparison. The age
    // arrives from the page, so it is made a number first: '120' becomes 120.
    if (window?.webContents === contents) keyboardOf(window).noteTap(Number(age))
  })
  listenForHeartbeat(handlers, keeper.main, whitescreenProbe)

  // The keeper's methods come first, so a name added below would replace one of the keeper's.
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

/**
 * Derived from the return value, so notices, updates and runtimes, which take or pick from this
 * type, notice at compile time when a method changes.
 */
export type Windows = ReturnType<typeof wireWindows>

/** Pages that come through the local debugging proxy take long before they listen. */
function slowPagesOfLocalProxy() {
  // Only the exact value '1' counts. Otherwise the empty object adds no keys to the reloader's
  // options, which leaves it to its own timing.
  return process.env.STATIC_LOCAL_PROXY === '1'
    ? { notifyRetryMs: 1000, notifyRetryTimeoutMs: 20_000 }
    : {}
}
