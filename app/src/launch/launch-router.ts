/**
 * Leads the first launch and every later one to the services that take it. Launches come from the first moment on: what
 * only the finished desktop can do waits here for it.
 */
import { queueContentAfterLogin } from '../auth/login-import/content-after-login'
import type { createExternalLogin } from '../auth/login-import/external-login'
import type { LoginImportReceipt } from '../auth/login-import/login-controller'
import { contentNeedsLogin, type ExternalLoginIntent } from '../auth/login-import/login-intent'
import type { createQuickChatRequests } from '../auth/quick-chat-launch/launch-requests'
import type { DocumentLaunchIntent } from '../documents/document-open/launch-intent'
import type { FileDropIntent } from '../intake/file-drop/launch-intent'
import type { ImageEditIntent } from '../intake/image-edit/launch-intent'
import type { ImageHandoff } from '../intake/image-handoff/handoff'
import type { Quit } from '../quit/quit'
import type { MainWindowSlot } from '../window/main-window-slot'
import type { VisibilityWish } from '../window/visibility-wish'
import type { createDeliveries } from './delivery/deliveries'
import type { Target } from './delivery/window-queue'
import {
  type FileAttachIntent,
  isFileAttachSupportedPlatform,
} from './file-attach/file-attach-intent'
import type { Launch } from './launch'
import {
  createQuitLaunchRecovery,
  createSecondInstanceHandler,
  type SecondInstanceHandlerOptions,
} from './second-instance'
import { parseShareOpenDeeplink } from './share-open/share-link'
import { parseSystemShareUrl, type SystemShareIntent } from './system-share/system-share-intent'
import type { ImageHandoffLaunch } from './window-intent'

type Deliveries = ReturnType<typeof createDeliveries>

/**
 * The services that launches are led to. Most are narrowed to the methods used here, so a test or
 * another caller need not build the whole service.
 */
export interface LaunchRouterOptions {
  acceptDocuments: (paths: string[]) => void
  deliveries: Pick<Deliveries, 'acceptFileAttachIntent' | 'acceptShareOpenIntent'> & {
    acceptSystemShareIntent: (intent: SystemShareIntent, source: string) => boolean
    activate: () => void
  }
  editImage: (intent: ImageEditIntent, login?: ExternalLoginIntent) => void
  externalLogin: Pick<
    ReturnType<typeof createExternalLogin>,
    'handleExternalLoginIntent' | 'showContentLoginFailure'
  >
  grantFiles: SecondInstanceHandlerOptions['onGrantFilesIntent']
  imageHandoff: Pick<ImageHandoff, 'cancel' | 'request'>
  logInvocation: SecondInstanceHandlerOptions['onCliInvocation']
  mainWindow: Pick<MainWindowSlot, 'bringForward'>
  /** Starts the desktop, unless it runs. */
  promote: () => void
  quit: Quit
  serveStrictImport: SecondInstanceHandlerOptions['onStrictImportSession']
  smallWindow: ReturnType<typeof createQuickChatRequests>
  visibility: Pick<VisibilityWish, 'request'>
}

/**
 * Keeps three things between launches: the large window's action, whether the first launch asked
 * for it, and the file drops that came before the drop card. The returned methods are the
 * entrances for the first launch, later launches and the macOS events; the functions below them
 * are shared by those entrances.
 */
export function createLaunchRouter({
  acceptDocuments,
  deliveries,
  editImage,
  externalLogin,
  grantFiles,
  imageHandoff,
  logInvocation,
  mainWindow,
  promote,
  quit,
  serveStrictImport,
  smallWindow,
  visibility,
}: LaunchRouterOptions) {
  // Guards file attaches of later launches. The first launch is told apart by its own platform
  // field in takeFirstLaunch.
  const takesFileAttach = isFileAttachSupportedPlatform(process.platform)
  // Does nothing until requestBigWindowWith puts the real action here. A later launch that asks
  // for it before then is dropped, while the first launch is remembered in isBigWindowStart.
  let requestBigWindowAction = () => {}
  let isBigWindowStart = false
  const pendingFileDropIntents: FileDropIntent[] = []
  // Until the drop card registers, a drop is queued. Callers use this variable and needn't know
  // which of the two handlers is in place.
  let handleFileDropIntent = (intent: FileDropIntent): void =>
    void pendingFileDropIntents.push(intent)

  return {
    /** The floating ball opens the action that is configured for the large window; also for a start that asked for it. */
    requestBigWindowWith(request: () => void) {
      requestBigWindowAction = request
      // Makes up for a first launch that asked for the large window before there was an action to
      // run.
      if (isBigWindowStart) request()
    },

    /** The drop card also gets what came before it. Returns whether anything did. */
    routeFileDropWith(route: (intent: FileDropIntent) => void): boolean {
      // The handler is swapped before the queue is emptied, so a drop that arrives while the old
      // ones are routed goes straight to the card. With two drops waiting, route runs twice in
      // their order and the result is true; a second call finds the queue empty.
      handleFileDropIntent = route
      return pendingFileDropIntents.splice(0).map(route).length > 0
    },

    // Hands each part of the first launch to its service, and comes to promote last, so that the
    // services know of the launch before the desktop starts. A valid login is the exception:
    // importLogin promotes at once.
    takeFirstLaunch(launch: Launch) {
      const { grant, shareOpen, systemShare } = launch
      isBigWindowStart = launch.window === 'big'
      if (grant) grantFiles(grant)
      // One branch is taken: an image edit gets the login along with it, and the launch's
      // documents and file attach are then not looked at. Login and file attach are read on
      // Windows; other platforms open documents alone.
      if (launch.imageEdit) editImage(launch.imageEdit, launch.login)
      else if (launch.platform === 'win32') takeLoginAndFiles(launch)
      else openDocuments(launch.documents)
      deliveries.acceptShareOpenIntent(shareOpen, 'initial')
      if (systemShare) deliveries.acceptSystemShareIntent(systemShare, 'system-share-initial')
      if (launch.fileDrop) handleFileDropIntent(launch.fileDrop)
      smallWindow.takeFirstLaunch(launch)
      // The desktop starts once the handoff has its first receipt. A launch that grants files
      // doesn't promote here, with or without a handoff.
      if (launch.imageHandoff && !grant) void takeFirstHandoff(launch.imageHandoff).then(promote)
      else if (!grant) promote()
    },

    /** For Electron's event `second-instance`. */
    onSecondInstance: createSecondInstanceHandler({
      focus: mainWindow.bringForward,
      deferLaunchWhileQuitting: createQuitLaunchRecovery(quit),
      onStrictImportSession: serveStrictImport,
      onCliInvocation: logInvocation,
      onImageEditIntent: editImage,
      onGrantFilesIntent: grantFiles,
      onExternalLoginIntent: importLogin,
      // The login result comes from the same later launch, so its documents can wait for that
      // login as they do in takeLoginAndFiles.
      onDocumentOpenIntent: (intent, { loginResult }) => openDocuments(intent, loginResult),
      onFileAttachIntent(intent, target, { loginResult }) {
        // On other platforms the intent is dropped here without a log entry.
        if (takesFileAttach) attachFiles(intent, 'second-instance', target, loginResult)
      },
      onSystemShareIntent: intent =>
        showIfTaken(deliveries.acceptSystemShareIntent(intent, 'system-share-second-instance')),
      onShareOpenIntent: intent =>
        showIfTaken(deliveries.acceptShareOpenIntent(intent, 'second-instance')),
      onSystemShareWindowFocused: deliveries.activate,
      onFileDropIntent(intent) {
        // The drop is handed on before the desktop starts, so it already waits in the queue if
        // that start registers the card.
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
      // Wrapped in a function because the variable is replaced later; passing its present value
      // would tie later launches to the empty action.
      onBigWindowLaunch: () => requestBigWindowAction(),
    }),

    /** macOS hands files over by an event. */
    openFile(filePath: string) {
      // Goes to acceptDocuments directly, since a file that arrives by this event has no login to
      // wait for.
      acceptDocuments([filePath])
      requestMainWindow()
      mainWindow.bringForward()
    },

    /** macOS hands links over by an event, also the one that has started the client. */
    openUrl(url: string) {
      // A link that isn't a system share is tried as a share-open link. If neither is accepted,
      // the window stays as it is.
      const systemShare = parseSystemShareUrl(url)
      const isAccepted = systemShare
        ? deliveries.acceptSystemShareIntent(systemShare, 'system-share')
        : deliveries.acceptShareOpenIntent(parseShareOpenDeeplink(url), 'open-url')
      if (!isAccepted) return
      requestMainWindow()
      mainWindow.bringForward()
      // A refused system share can still be accepted, and then brings the window forward without
      // activating the delivery.
      if (systemShare?.ok) deliveries.activate()
      requestBigWindowAction() // last: whatever brings the window forward drops a waiting action
    },
  }

  /**
   * The viewer gets its first receipt before the desktop starts. Of a request and a cancellation in one launch the
   * request counts here; in a later launch the cancellation does.
   */
  function takeFirstHandoff({ request, cancel = '', order }: ImageHandoffLaunch) {
    // Without a request or a cancel id, the empty default is what reaches cancel. Either way a
    // promise is returned, which takeFirstLaunch waits for before it promotes.
    return request ? imageHandoff.request(request, order) : imageHandoff.cancel(cancel)
  }

  // Passes the answer through, so the second-instance handler learns whether the share was taken,
  // and a refused one doesn't bring up the window.
  function showIfTaken(isTaken: boolean) {
    if (isTaken) requestMainWindow()
    return isTaken
  }

  function requestMainWindow() {
    // The wish to be visible is recorded before promote, so it stands by the time the desktop
    // starts.
    visibility.request()
    promote()
  }

  function takeLoginAndFiles({ documents, fileAttach, login, window }: Launch) {
    // Files wait when at least one of the two intents is valid and the login calls for it. With a
    // login and a refused attach alone this is false, so the refusal is logged at once.
    const filesWait = (documents?.ok || fileAttach?.ok) && contentNeedsLogin(login)
    // The login is imported before the files are handled, because its receipt is what they wait
    // on. Completion is requested just for that case.
    const receipt = login && importLogin(login, filesWait ? { returnCompletion: true } : undefined)
    openDocuments(documents, filesWait ? receipt : undefined)
    // A launch for the large window also attaches to the main one; "small" is the single
    // exception.
    const target = window === 'small' ? 'small' : 'main'
    if (fileAttach) attachFiles(fileAttach, 'initial', target, filesWait ? receipt : undefined)
  }

  function openDocuments(intent?: DocumentLaunchIntent, loginResult?: LoginImportReceipt) {
    if (!intent) return
    // Wrapped so that the paths are handed over when the queue calls it, which may be after the
    // login has finished.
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
      // Runs after the delivery has taken or refused the intent, so the small window sees the new
      // state in both cases.
      smallWindow.refresh()
      return isTaken
    }
    const onFailure = externalLogin.showContentLoginFailure
    // A refused intent skips the login queue, as it has no content that would need an account.
    if (intent.ok) void queueContentAfterLogin(intent, { loginResult, accept, onFailure })
    else accept() // logs the refusal
  }

  function importLogin(intent: ExternalLoginIntent, options?: { returnCompletion: true }) {
    const receipt = externalLogin.handleExternalLoginIntent(intent, options)
    // An invalid login is still handed over and gets its receipt, but doesn't start the desktop.
    if (intent.ok) promote()
    return receipt
  }
}
