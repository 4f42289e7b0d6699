/** Leads the first launch and every later one to the services that take it. Those exist before the desktop does. */
import { app, dialog } from 'electron'
import { queueContentAfterLogin } from '../../src/auth/login-import/content-after-login'
import { resolveKeygenSalt } from '../../src/auth/login-import/encrypted-login'
import { createExternalLogin } from '../../src/auth/login-import/external-login'
import type { LoginImportReceipt } from '../../src/auth/login-import/login-controller'
import {
  contentNeedsLogin,
  type ExternalLoginIntent,
} from '../../src/auth/login-import/login-intent'
import { createQuickChatRequests } from '../../src/auth/quick-chat-launch/launch-requests'
import type { StrictImportSession } from '../../src/auth/strict-import/protocol'
import type { LocalFileGrantStore } from '../../src/bridge/files/grant-store'
import type { DocumentLaunchIntent } from '../../src/documents/document-open/launch-intent'
import type { Sls } from '../../src/foundation/telemetry/sls'
import type { FileDropIntent } from '../../src/intake/file-drop/launch-intent'
import { createCliDiagnostics, logTimingLine } from '../../src/launch/cli/cli-diagnostics'
import type { GrantFilesIntent } from '../../src/launch/cli/grant-files-intent'
import type { Target } from '../../src/launch/delivery/window-queue'
import { createDesktopStarter } from '../../src/launch/desktop-starter'
import {
  type FileAttachIntent,
  isFileAttachSupportedPlatform,
} from '../../src/launch/file-attach/file-attach-intent'
import type { Launch } from '../../src/launch/launch'
import {
  createQuitLaunchRecovery,
  createSecondInstanceHandler,
} from '../../src/launch/second-instance'
import { parseShareOpenDeeplink } from '../../src/launch/share-open/share-link'
import { parseSystemShareUrl } from '../../src/launch/system-share/system-share-intent'
import type { ImageHandoffLaunch } from '../../src/launch/window-intent'
import type { Quit } from '../../src/quit/quit'
import type { Releases } from '../../src/quit/releases'
import type { VisibilityWish } from '../../src/window/visibility-wish'
import { type ImageEditOptions, wireImageEdit } from '../floating/image-edit'
import { wireImageHandoff } from '../floating/image-handoff'
import { wireDeliveries } from './deliveries'
import { logDesktopCliInvocation } from './instance'

export interface LaunchesOptions {
  acceptDocuments: (paths: string[]) => void
  externalOpen: ImageEditOptions['externalOpen']
  getDeviceSn: () => string
  grants: LocalFileGrantStore
  quit: Quit
  releases: Releases
  sls: Sls
  startDesktop: () => void
  visibility: VisibilityWish
}

export type Launches = ReturnType<typeof wireLaunches>

export function wireLaunches({
  acceptDocuments,
  externalOpen,
  getDeviceSn,
  grants,
  quit,
  releases,
  sls,
  startDesktop,
  visibility,
}: LaunchesOptions) {
  const { promote, trackGrant } = createDesktopStarter({
    startDesktop,
    exit: code => app.exit(code),
  })
  const externalLogin = createExternalLogin({
    getDeviceSn,
    sls,
    salt: resolveKeygenSalt(app.isPackaged),
    requestMainWindow: () => visibility.request({ preserveSmallWindowLaunch: true }),
    showErrorBox: (title, text) =>
      void app.whenReady().then(() => dialog.showErrorBox(title, text)),
  })
  visibility.onWithdrawn(externalLogin.cancelExternalLoginPrompt)
  let focus = () => {}
  let requestBigWindowAction = () => {}
  let isBigWindowStart = false
  const pendingFileDropIntents: FileDropIntent[] = []
  let handleFileDropIntent = (intent: FileDropIntent): void =>
    void pendingFileDropIntents.push(intent)
  const deliveries = wireDeliveries({
    releases,
    showMainWindow() {
      visibility.request()
      focus()
    },
  })
  const takesFileAttach = isFileAttachSupportedPlatform(process.platform)
  const smallWindow = createQuickChatRequests({
    platform: process.platform,
    hasQuickChatFiles: () => deliveries.fileAttach.hasPendingTarget('small'),
  })
  visibility.onRequested(smallWindow.onMainWindowRequested)
  externalLogin.onImport(smallWindow.refresh)
  const imageEdit = wireImageEdit({ externalOpen, loginImport: externalLogin.controller, releases })
  const imageHandoff = wireImageHandoff({ releases, sls })

  return {
    deliveries,
    externalLogin,
    imageEdit,
    imageHandoff,
    smallWindow,

    /** Until there is a window, a launch only asks for it to be visible once it opens. */
    focusWith(focusWindow: () => void) {
      focus = focusWindow
    },

    /** The floating ball opens the action that is configured for the large window; also for a start that asked for it. */
    requestBigWindowWith(request: () => void) {
      requestBigWindowAction = request
      if (isBigWindowStart) request()
    },

    /** The drop card also gets what came before it. Returns whether anything did. */
    routeFileDropWith(route: (intent: FileDropIntent) => void): boolean {
      handleFileDropIntent = route
      return pendingFileDropIntents.splice(0).map(route).length > 0
    },

    /** For the process that holds the lock. */
    serve(launch: Launch, strictSession?: StrictImportSession) {
      const { grant, shareOpen, systemShare } = launch
      isBigWindowStart = launch.window === 'big'
      routeLaterLaunches()
      app.on('open-url', (event, url) => {
        event.preventDefault()
        handleMacShareOpenUrl(url)
      })
      app.on('open-file', (event, filePath) => {
        event.preventDefault()
        acceptDocuments([filePath])
        requestMainWindow()
        focus()
      })
      if (strictSession) serveStrictImport(strictSession, 'cold_start')
      if (grant) grantFiles(grant)
      if (launch.imageEdit) imageEdit.handleImageEditLaunchIntent(launch.imageEdit, launch.login)
      else if (launch.platform === 'win32') takeLoginAndFiles(launch)
      else openDocuments(launch.documents)
      deliveries.acceptShareOpenIntent(shareOpen, 'initial')
      if (systemShare) deliveries.acceptSystemShareIntent(systemShare, 'system-share-initial')
      if (launch.fileDrop) handleFileDropIntent(launch.fileDrop)
      smallWindow.takeFirstLaunch(launch)
      if (launch.imageHandoff && !grant) void takeFirstHandoff(launch.imageHandoff).then(promote)
      else if (!grant) promote()
    },
  }

  function routeLaterLaunches() {
    const handler = createSecondInstanceHandler({
      focus: () => focus(),
      deferLaunchWhileQuitting: createQuitLaunchRecovery(quit),
      onStrictImportSession: session => serveStrictImport(session, 'second_instance'),
      onCliInvocation: argv => logDesktopCliInvocation(sls, argv, 'second-instance'),
      onImageEditIntent: imageEdit.handleImageEditLaunchIntent,
      onGrantFilesIntent: grantFiles,
      onExternalLoginIntent: importLogin,
      onDocumentOpenIntent: (intent, { loginResult }) => openDocuments(intent, loginResult),
      onFileAttachIntent(intent, target, { loginResult }) {
        if (takesFileAttach) attachFiles(intent, 'second-instance', target, loginResult)
      },
      onSystemShareIntent(intent) {
        if (deliveries.acceptSystemShareIntent(intent, 'system-share-second-instance'))
          requestBigWindow()
      },
      onSystemShareWindowFocused: deliveries.activate,
      onShareOpenIntent(intent) {
        if (deliveries.acceptShareOpenIntent(intent, 'second-instance')) requestBigWindow()
      },
      onFileDropIntent(intent) {
        handleFileDropIntent(intent)
        promote()
      },
      onSmallWindowLaunch(options) {
        smallWindow.requestSmallWindowLaunch(options)
        promote()
      },
      onWorkWindowLaunch(requestId, order) {
        void imageHandoff.request(requestId, order)
        promote()
      },
      onImageHandoffCancel: imageHandoff.cancel,
      onDefaultLaunch: requestMainWindow,
      onBigWindowLaunch: () => requestBigWindowAction(),
    })
    app.on('second-instance', handler)
  }

  /** The viewer gets its first receipt before the desktop starts. Unlike in a later launch, the request wins. */
  function takeFirstHandoff({ request, cancel = '', order }: ImageHandoffLaunch) {
    return request ? imageHandoff.request(request, order) : imageHandoff.cancel(cancel)
  }

  /** macOS hands links over by an event, also the one that has started the client. */
  function handleMacShareOpenUrl(url: string) {
    const systemShare = parseSystemShareUrl(url)
    const isAccepted = systemShare
      ? deliveries.acceptSystemShareIntent(systemShare, 'system-share')
      : deliveries.acceptShareOpenIntent(parseShareOpenDeeplink(url), 'open-url')
    if (!isAccepted) return
    requestBigWindow()
    focus()
    if (systemShare?.ok) deliveries.activate()
  }

  function requestBigWindow() {
    requestMainWindow()
    requestBigWindowAction()
  }

  function requestMainWindow() {
    visibility.request()
    promote()
  }

  function takeLoginAndFiles({ documents, fileAttach, login, window }: Launch) {
    const filesWait = (documents?.ok || fileAttach?.ok) && contentNeedsLogin(login)
    const receipt = login && importLogin(login, filesWait ? { returnCompletion: true } : undefined)
    openDocuments(documents, filesWait ? receipt : undefined)
    const target = window === 'small' ? 'small' : 'main'
    if (fileAttach) attachFiles(fileAttach, 'initial', target, filesWait ? receipt : undefined)
  }

  function openDocuments(intent?: DocumentLaunchIntent, loginResult?: LoginImportReceipt) {
    if (!intent) return
    const accept = () => acceptDocuments(intent.paths)
    const onFailure = externalLogin.showContentLoginFailure
    void queueContentAfterLogin(intent, { loginResult, accept, onFailure })
  }

  function attachFiles(
    intent: FileAttachIntent,
    source: string,
    target: Target,
    loginResult?: LoginImportReceipt,
  ) {
    const accept = () => {
      const isTaken = deliveries.acceptFileAttachIntent(intent, source, target)
      smallWindow.refresh()
      return isTaken
    }
    const onFailure = externalLogin.showContentLoginFailure
    if (intent.ok) void queueContentAfterLogin(intent, { loginResult, accept, onFailure })
    else accept() // logs the refusal
  }

  function importLogin(intent: ExternalLoginIntent, options?: { returnCompletion: true }) {
    const receipt = externalLogin.handleExternalLoginIntent(intent, options)
    if (intent.ok) promote()
    return receipt
  }

  function grantFiles(intent: GrantFilesIntent) {
    const {
      handleGrantFilesIntent,
    }: typeof import('../../src/launch/cli/grant-files') = require('../../src/launch/cli/grant-files')
    void trackGrant(handleGrantFilesIntent(intent, { getStore: () => grants }))
  }

  function serveStrictImport(session: StrictImportSession, source: string) {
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
    const accept: typeof externalLogin.controller.acceptStrict = (request, context) => {
      promote()
      return externalLogin.controller.acceptStrict(request, context)
    }
    void serveStrictSession(session, accept, { diagnostics })
  }
}
