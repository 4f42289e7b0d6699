/** The services that take launches. They exist before the desktop does, and even in a process that never becomes one. */
import { app } from 'electron'
import { resolveKeygenSalt } from '../../src/auth/login-import/encrypted-login'
import { createExternalLogin } from '../../src/auth/login-import/external-login'
import { createQuickChatRequests } from '../../src/auth/quick-chat-launch/launch-requests'
import type { StrictImportSession } from '../../src/auth/strict-import/protocol'
import type { LocalFileGrantStore } from '../../src/bridge/files/grant-store'
import type { Sls } from '../../src/foundation/telemetry/sls'
import { createImageHandoff } from '../../src/intake/image-handoff/handoff'
import { createCliDiagnostics, logTimingLine } from '../../src/launch/cli/cli-diagnostics'
import type { GrantFilesIntent } from '../../src/launch/cli/grant-files-intent'
import { createDesktopStarter } from '../../src/launch/desktop-starter'
import type { Launch } from '../../src/launch/launch'
import { createLaunchRouter } from '../../src/launch/launch-router'
import type { MessageHandlers } from '../../src/lib/message-handlers'
import type { Quit } from '../../src/quit/quit'
import type { Releases } from '../../src/quit/releases'
import type { MainWindowSlot } from '../../src/window/main-window-slot'
import type { MessageBoxes } from '../../src/window/message-boxes'
import type { VisibilityWish } from '../../src/window/visibility-wish'
import { endProcess } from '../end-process'
import { type ImageEditOptions, wireImageEdit } from '../floating/image-edit'
import { wireDeliveries } from './deliveries'
import { logDesktopCliInvocation } from './instance'

export interface LaunchesOptions {
  acceptDocuments: (paths: string[]) => void
  externalOpen: ImageEditOptions['externalOpen']
  getDeviceSn: () => string
  grants: LocalFileGrantStore
  handlers: MessageHandlers
  mainWindow: MainWindowSlot
  messageBoxes: MessageBoxes
  quit: Quit
  releases: Releases
  sls: Sls
  startDesktop: () => void
  visibility: VisibilityWish
}

export type Launches = ReturnType<typeof wireLaunches>

/**
 * The order of the steps matters, since later services take earlier ones: deliveries, small window
 * and image edit have to stand before the router that leads launches to them. Wiring alone
 * registers no `app` events; `serve` does that.
 */
export function wireLaunches(options: LaunchesOptions) {
  const { externalOpen, grants, handlers, mainWindow, messageBoxes } = options
  const { releases, sls, visibility } = options
  const { promote, trackGrant } = createDesktopStarter({
    startDesktop: options.startDesktop,
    exit: endProcess,
  })
  const externalLogin = createExternalLogin({
    getDeviceSn: options.getDeviceSn,
    sls,
    salt: resolveKeygenSalt(app.isPackaged),
    // Asks for the main window but keeps a pending quick chat launch, which a plain
    // `visibility.request()` does not ask for.
    requestMainWindow: () => visibility.request({ preserveSmallWindowLaunch: true }),
    // A login can fail before Electron is ready, so the message waits for `whenReady`. `void` lets
    // the login go on without waiting for it.
    tellUser: text => void app.whenReady().then(() => messageBoxes.tellAtOnce(text)),
  })
  // Once the wish for a visible window is withdrawn, a login prompt has no window to wait for, so
  // it is cancelled with it.
  visibility.onWithdrawn(externalLogin.cancelExternalLoginPrompt)
  const deliveries = wireDeliveries({ handlers, mainWindow, releases, visibility })
  const smallWindow = createQuickChatRequests({
    platform: process.platform,
    // Checked at each call, because files for the small window can arrive or be taken after the
    // wiring.
    hasQuickChatFiles: () => deliveries.fileAttach.hasPendingTarget('small'),
  })
  // The quick chat requests follow two outside changes: a request for the main window, and a login
  // import, after which they look at their state again.
  visibility.onRequested(smallWindow.onMainWindowRequested)
  externalLogin.onImport(smallWindow.refresh)
  const imageEdit = wireImageEdit({
    externalOpen,
    handlers,
    loginImport: externalLogin.controller,
    mainWindow,
    messageBoxes,
    releases,
  })
  const imageHandoff = createImageHandoff({
    releases,
    // The record is held until Electron is ready, and the returned promise settles only after
    // that, so the handoff can tell when it has been passed on.
    sendRecord: record => app.whenReady().then(() => sls.log(record)),
  })
  // `grantFiles` and `serveStrictImport` are function declarations further down, hoisted so that
  // they can be named here. Both the first launch and later ones go through this one router.
  const router = createLaunchRouter({
    acceptDocuments: options.acceptDocuments,
    deliveries,
    editImage: imageEdit.handleImageEditLaunchIntent,
    externalLogin,
    grantFiles,
    imageHandoff,
    // Covers later launches, hence the fixed source. The first launch is not logged by this
    // callback.
    logInvocation: argv => logDesktopCliInvocation(sls, argv, 'second-instance'),
    mainWindow,
    promote,
    quit: options.quit,
    serveStrictImport: session => serveStrictImport(session, 'second_instance'),
    smallWindow,
    visibility,
  })

  return {
    deliveries,
    externalLogin,
    imageEdit,
    imageHandoff,
    requestBigWindowWith: router.requestBigWindowWith,
    routeFileDropWith: router.routeFileDropWith,
    smallWindow,

    /** For the process that holds the lock. */
    serve(launch: Launch, strictSession?: StrictImportSession) {
      // The listeners are attached before the first launch is taken, so a link or a second start
      // that comes in meanwhile finds the router in place.
      app.on('second-instance', router.onSecondInstance)
      app.on('open-url', (event, url) => {
        // Electron asks for `preventDefault` from an app that handles this event itself. The same
        // holds for `open-file` below.
        event.preventDefault()
        router.openUrl(url)
      })
      app.on('open-file', (event, filePath) => {
        event.preventDefault()
        router.openFile(filePath)
      })
      // A strict session is opened ahead of the ordinary launch and is not awaited, so
      // `takeFirstLaunch` follows at once and both can be under way together.
      if (strictSession) serveStrictImport(strictSession, 'cold_start')
      router.takeFirstLaunch(launch)
    },
  }

  // The module is loaded for a launch that really grants files. `trackGrant` gets the running
  // promise, so the desktop starter knows of the work and can take it into account when it decides
  // about the end of the process.
  function grantFiles(intent: GrantFilesIntent) {
    const {
      handleGrantFilesIntent,
    }: typeof import('../../src/launch/cli/grant-files') = require('../../src/launch/cli/grant-files')
    void trackGrant(handleGrantFilesIntent(intent, { getStore: () => grants }))
  }

  // Serves one session on its own channel. The source tells the diagnostics how it came:
  // `cold_start` from `serve`, `second_instance` from the router.
  function serveStrictImport(
    session: StrictImportSession,
    source: 'cold_start' | 'second_instance',
  ) {
    const {
      serveStrictSession,
    }: typeof import('../../src/auth/strict-import/channel') = require('../../src/auth/strict-import/channel')
    const diagnostics = createCliDiagnostics({
      action: 'strict_login_import',
      role: 'primary',
      context: { sessionId: session.id, source },
      write: logTimingLine,
    })
    diagnostics('session_received')
    // Wraps the controller's `acceptStrict` so that the desktop is started when a request is
    // really accepted for handling. Opening the session by itself does not promote the process.
    const accept: typeof externalLogin.controller.acceptStrict = (request, context) => {
      promote()
      return externalLogin.controller.acceptStrict(request, context)
    }
    void serveStrictSession(session, accept, { diagnostics })
  }
}
