/** The windows that show the workspace, with everything that serves them. */
import electron, { app, type BrowserWindow } from 'electron'
import { resolvePath } from '../index'
import { isAllowedUrl } from '../src/bridge/trusted-hosts'
import { deployment } from '../src/foundation/deployment'
import { announceCoreReady, createCoreReadyReloader } from '../src/startup/recovery/core-ready'
import { createWhitescreenProbe } from '../src/startup/recovery/whitescreen-probe'
import { createWindowFocuser } from '../src/window/focus-window'
import { createMainWindowFactory } from '../src/window/main-window'
import { attachDisplayWatcher } from '../src/window/movement/display-watcher'
import { createWindowCommands } from '../src/window/movement/window-commands'
import { bringWindowsWindowForward } from '../src/window/system/windows-window'
import { createWindowStateKeeper } from '../src/window/window-state'
import type { Client } from './bootstrap'
import { createMainWindowKeeper, logWindow, type MainWindowKeeperOptions } from './main-window'

export interface WindowsOptions {
  client: Client
  firstPage: MainWindowKeeperOptions['firstPage']
  /** The user looks at the client again. */
  onFocus: (window: BrowserWindow) => void
}

/**
 * Builds the parts in the order in which they need each other: window states and commands first,
 * then the factory, the probe and the reloader, and last the keeper that is given all of them.
 * Only the result of this call ties them together, so a second call would build a second, separate
 * set and attach a second display watcher.
 */
export function createWindows({ client, firstPage, onFocus }: WindowsOptions) {
  const { sls, identity, quitGate, quit, releasable } = client
  const windowStates = createWindowStateKeeper()
  const commands = createWindowCommands({ screen: electron.screen })
  const focusExistingWindow = createWindowFocuser({ ...windowStates, bringWindowsWindowForward })
  const { createWindow, buildLauncherUrl } = createMainWindowFactory({
    electron,
    windowStates,
    isAllowedUrl,
    userDataFolder: app.getPath('userData'),
    getDeviceId: identity.getDeviceId,
    launcherHosts: [deployment().workHost, deployment().parentPageHost],
    resolvePath,
    stopWindowDrag: commands.stopWindowDrag,
  })

  const whitescreenProbe = createWhitescreenProbe({
    sls,
    log: line => console.log(`[main] ${line}`),
  })
  const coreReadyReloader = createCoreReadyReloader({
    // Both callbacks name `keeper`, which is declared further down. That works because they look
    // it up when they run; calling one before the keeper exists would throw. With no main window
    // the answer is false, so nothing counts as announced.
    notify: () => {
      const window = keeper.main()
      return window !== null && announceCoreReady(window.webContents)
    },
    reload() {
      const window = keeper.main()
      if (!window) return
      // Recorded ahead of the reload, so that the probe already knows of it when the page starts
      // anew.
      whitescreenProbe.recordColdStartReload()
      window.webContents.reload()
    },
    ...slowPagesOfLocalProxy(),
    log: line => console.log(`[main] ${line}`),
  })
  // Also put on the client's own object, where code that holds only the client can reach it.
  releasable.coreReadyReloader = coreReadyReloader

  // The named entries follow the spread and so win over entries of the client with the same name.
  const keeper = createMainWindowKeeper({
    ...client,
    createWindow,
    buildLauncherUrl,
    firstPage,
    onFocus,
    whitescreenProbe,
    coreReadyReloader,
    isQuitAllowed: quitGate.isQuitAllowed,
    isCleaningUp: quit.isCleaningUp,
    restoreDeferredMaximize: windowStates.restoreDeferredMaximize,
    scheduleStartupTask: client.timers.scheduleStartupTask,
  })
  attachDisplayWatcher({
    screen: electron.screen,
    // Asked afresh at each call, so windows opened later are included, and not just the main one.
    getWindows: () => electron.BrowserWindow.getAllWindows(),
    isDragging: commands.isDragging,
    log: line => console.log(`[display] ${line}`),
  })

  /** The window there is, else a new one, in front of everything. */
  function bringForward(event: string): BrowserWindow | null {
    // The wish to be visible is stated before a window is looked up or opened, so it already holds
    // for one that `open` creates here.
    keeper.requestVisibility()
    const window = keeper.current() ?? keeper.open()
    logWindow(event, window)
    focusExistingWindow(window)
    return window
  }

  // On equal names the later entry wins: the commands over the keeper, and the entries named here
  // over both.
  return {
    ...keeper,
    ...commands,
    focusExistingWindow,
    bringForward,
    buildLauncherUrl,
    whitescreenProbe,
  }
}

export type Windows = ReturnType<typeof createWindows>

/** Pages that come through the local debugging proxy take long before they listen. */
function slowPagesOfLocalProxy() {
  // Only the exact value "1" counts. Otherwise the keys are absent altogether, and the reloader is
  // created without these two options.
  return process.env.STATIC_LOCAL_PROXY === '1'
    ? { notifyRetryMs: 1000, notifyRetryTimeoutMs: 20_000 }
    : {}
}
