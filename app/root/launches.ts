/** Leads the first launch and every later one to the services that take it. Those exist before the desktop does. */
import { app, dialog } from 'electron'
import { queueContentAfterLogin } from '../src/auth/login-import/content-after-login'
import { createExternalLogin } from '../src/auth/login-import/external-login'
import type { LoginImportReceipt } from '../src/auth/login-import/login-controller'
import { contentNeedsLogin, type ExternalLoginIntent } from '../src/auth/login-import/login-intent'
import { resolveKeygenSalt } from '../src/auth/login-import/qt-payload'
import type { StrictImportSession } from '../src/auth/strict-import/protocol'
import type { LocalFileGrantStore } from '../src/bridge/files/grant-store'
import type { Sls } from '../src/foundation/telemetry/sls'
import { createCliDiagnostics, logTimingLine } from '../src/launch/cli/cli-diagnostics'
import type { GrantFilesIntent } from '../src/launch/cli/grant-files-intent'
import type { Target } from '../src/launch/delivery/window-queue'
import { createDesktopStarter } from '../src/launch/desktop-starter'
import {
  type FileAttachIntent,
  isFileAttachSupportedPlatform,
} from '../src/launch/file-attach/file-attach-intent'
import type { Launch } from '../src/launch/launch'
import {
  createQuitLaunchRecovery,
  createSecondInstanceHandler,
} from '../src/launch/second-instance'
import { parseShareOpenDeeplink } from '../src/launch/share-open/share-link'
import { parseSystemShareUrl } from '../src/launch/system-share/system-share-intent'
import type { Releases } from '../src/quit/releases'
import type { VisibilityWish } from '../src/window/visibility-wish'
import { wireDeliveries } from './deliveries'
import { logDesktopCliInvocation } from './instance'

export interface LaunchesOptions {
  getDeviceSn: () => string
  grants: LocalFileGrantStore
  isQuitting: () => boolean
  releases: Releases
  sls: Sls
  startDesktop: () => void
  visibility: VisibilityWish
}

export type Launches = ReturnType<typeof wireLaunches>

export function wireLaunches({
  getDeviceSn,
  grants,
  isQuitting,
  releases,
  sls,
  startDesktop,
  visibility,
}: LaunchesOptions) {
  // `promote` asks for the desktop to start, and `trackGrant` reports file grants in progress.
  // Keeping them apart lets a process serve a grant without becoming a desktop.
  const { promote, trackGrant } = createDesktopStarter({
    startDesktop,
    // Wrapped in a function so that `exit` is called on `app`, with the code passed on.
    exit: code => app.exit(code),
  })
  const externalLogin = createExternalLogin({
    getDeviceSn,
    sls,
    salt: resolveKeygenSalt(app.isPackaged),
    requestMainWindow: () => visibility.request({ preserveSmallWindowLaunch: true }),
    // An error can arise before Electron is ready, so the box waits for `whenReady`, and the login
    // code does not wait for the box.
    showErrorBox: (title, text) =>
      void app.whenReady().then(() => dialog.showErrorBox(title, text)),
  })
  visibility.onWithdrawn(externalLogin.cancelExternalLoginPrompt)
  // Does nothing until `focusWith` replaces it. Callers must read this variable at the time of the
  // call, since a copy taken earlier would keep the empty function.
  let focus = () => {}
  const deliveries = wireDeliveries({
    releases,
    // Without a window `focus` has no effect, but the recorded wish remains, so the window is
    // visible once it opens.
    showMainWindow() {
      visibility.request()
      focus()
    },
  })
  const takesFileAttach = isFileAttachSupportedPlatform(process.platform)

  return {
    deliveries,
    externalLogin,

    /** Until there is a window, a launch only asks for it to be visible once it opens. */
    focusWith(focusWindow: () => void) {
      // Replaces the function for all callers at once; the last one given counts.
      focus = focusWindow
    },

    /** For the process that holds the lock. */
    serve(launch: Launch, strictSession?: StrictImportSession) {
      // The order is deliberate to keep: listeners first, then the login with its files, then
      // shares, and the desktop last. Content is thus queued before the final `promote` starts the
      // page that will take it.
      const { grant, shareOpen, systemShare } = launch
      routeLaterLaunches()
      app.on('open-url', (event, url) => {
        event.preventDefault()
        handleMacShareOpenUrl(url)
      })
      if (strictSession) serveStrictImport(strictSession, 'cold_start')
      if (grant) grantFiles(grant)
      // Login and attached files are read from the first launch's arguments on Windows alone.
      if (launch.platform === 'win32') takeLoginAndFiles(launch)
      deliveries.acceptShareOpenIntent(shareOpen, 'initial')
      if (systemShare) deliveries.acceptSystemShareIntent(systemShare, 'system-share-initial')
      // A start that came for a grant does not become a desktop by this line. It still can by
      // another path, for example when a valid login comes with it, because `importLogin` promotes
      // by itself.
      if (!grant) promote()
    },
  }

  function routeLaterLaunches() {
    const handler = createSecondInstanceHandler({
      // The arrow reads `focus` at each call. Passing the variable itself would hand over the
      // empty function for good if this runs before `focusWith`.
      focus: () => focus(),
      deferLaunchWhileQuitting: createQuitLaunchRecovery({ app, isQuitting }),
      onStrictImportSession: session => serveStrictImport(session, 'second_instance'),
      onCliInvocation: argv => logDesktopCliInvocation(sls, argv, 'second-instance'),
      onGrantFilesIntent: grantFiles,
      onExternalLoginIntent: importLogin,
      // `takesFileAttach` was settled once at the wiring, as the platform cannot change. Where it
      // is false, the intent is dropped without a log entry from here.
      onFileAttachIntent(intent, target, { loginResult }) {
        if (takesFileAttach) attachFiles(intent, 'second-instance', target, loginResult)
      },
      onSystemShareIntent(intent) {
        // The window is requested just for a share that was accepted, so a refused one does not
        // bring up the desktop.
        if (deliveries.acceptSystemShareIntent(intent, 'system-share-second-instance'))
          requestMainWindow()
      },
      onSystemShareWindowFocused: deliveries.activate,
      onShareOpenIntent(intent) {
        if (deliveries.acceptShareOpenIntent(intent, 'second-instance')) requestMainWindow()
      },
      onDefaultLaunch: requestMainWindow,
    })
    app.on('second-instance', handler)
  }

  /** macOS hands links over by an event, also the one that has started the client. */
  function handleMacShareOpenUrl(url: string) {
    const systemShare = parseSystemShareUrl(url)
    // Tried as a system share first; a URL that does not parse as one goes to the share link
    // parser. Its result is passed on even when it holds no valid link, and `deliveries` decides
    // whether to accept it.
    const isAccepted = systemShare
      ? deliveries.acceptSystemShareIntent(systemShare, 'system-share')
      : deliveries.acceptShareOpenIntent(parseShareOpenDeeplink(url), 'open-url')
    if (!isAccepted) return
    requestMainWindow()
    focus()
    // An intent can be accepted and still not be `ok`. The window is then requested and focused,
    // but the client does not take the foreground from other programs.
    if (systemShare?.ok) deliveries.activate()
  }

  // The wish comes before `promote`, so the desktop already finds it when it starts. A grant does
  // not come this way and leaves both untouched.
  function requestMainWindow() {
    visibility.request()
    promote()
  }

  function takeLoginAndFiles({ fileAttach, login, window }: Launch) {
    // Files wait when they are valid and the login counts as needed for content. Then the import
    // is asked for its completion, and its receipt goes along with the files. If either condition
    // fails, the import runs without that option and `attachFiles` gets undefined, so the files do
    // not wait.
    const filesWait = fileAttach?.ok && contentNeedsLogin(login)
    const receipt = login && importLogin(login, filesWait ? { returnCompletion: true } : undefined)
    // Anything but `small`, also a missing value, leads to the main window.
    const target = window === 'small' ? 'small' : 'main'
    if (fileAttach) attachFiles(fileAttach, 'initial', target, filesWait ? receipt : undefined)
  }

  function attachFiles(
    intent: FileAttachIntent,
    source: string,
    target: Target,
    loginResult?: LoginImportReceipt,
  ) {
    // Kept as a function because it may run later: `queueContentAfterLogin` gets it together with
    // the receipt and the failure handler. An invalid intent has nothing to queue, so it is called
    // directly.
    const accept = () => deliveries.acceptFileAttachIntent(intent, source, target)
    const onFailure = externalLogin.showContentLoginFailure
    if (intent.ok) void queueContentAfterLogin(intent, { loginResult, accept, onFailure })
    else accept() // logs the refusal
  }

  // The import is handed over before `promote`, so it is known by the time the desktop starts. An
  // invalid intent is handed over too but does not start the desktop. The receipt matters to
  // callers with files that wait.
  function importLogin(intent: ExternalLoginIntent, options?: { returnCompletion: true }) {
    const receipt = externalLogin.handleExternalLoginIntent(intent, options)
    if (intent.ok) promote()
    return receipt
  }

  // The store is given as a function, so the handler fetches it when it needs it. The promise goes
  // to `trackGrant` and not to the caller, which goes on at once.
  function grantFiles(intent: GrantFilesIntent) {
    const {
      handleGrantFilesIntent,
    }: typeof import('../src/launch/cli/grant-files') = require('../src/launch/cli/grant-files')
    void trackGrant(handleGrantFilesIntent(intent, { getStore: () => grants }))
  }

  function serveStrictImport(session: StrictImportSession, source: string) {
    const {
      serveStrictSession,
    }: typeof import('../src/auth/strict-import/channel') = require('../src/auth/strict-import/channel')
    const diagnostics = createCliDiagnostics({
      action: 'strict_login_import',
      role: 'primary',
      context: { sessionId: session.id, source },
      write: logTimingLine,
    })
    diagnostics('session_received')
    // The desktop starts with the first request that arrives on the session, before the controller
    // sees it. A session that is opened but never sends a request therefore does not promote the
    // process.
    const accept: typeof externalLogin.controller.acceptStrict = (request, context) => {
      promote()
      return externalLogin.controller.acceptStrict(request, context)
    }
    void serveStrictSession(session, accept, { diagnostics })
  }
}
