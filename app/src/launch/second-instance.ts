/**
 * Routes a later launch to the service that takes it. The first route that recognises the launch wins; an intent that
 * is named but invalid goes to its own route too, never to another one.
 */
import type { LoginImportReceipt } from '../auth/login-import/login-controller'
import { contentNeedsLogin, type ExternalLoginIntent } from '../auth/login-import/login-intent'
import { type StrictImportSession, validSession } from '../auth/strict-import/protocol'
import type { DocumentLaunchIntent } from '../documents/document-open/launch-intent'
import type { FileDropIntent } from '../intake/file-drop/launch-intent'
import type { ImageEditIntent } from '../intake/image-edit/launch-intent'
import { fieldsOf } from '../lib/values'
import type { Quit } from '../quit/quit'
import type { GrantFilesIntent } from './cli/grant-files-intent'
import type { FileAttachIntent } from './file-attach/file-attach-intent'
import { isRefusedLaunch, type Launch, needsRunningClient, readLaunch } from './launch'
import { launchArguments } from './launch-data'
import { OPTIONS } from './options'
import type { ShareOpenIntent } from './share-open/share-link'
import type { SystemShareIntent } from './system-share/system-share-intent'
import type { ImageHandoffOrder } from './window-intent'

export interface SecondInstanceHandlerOptions {
  platform?: NodeJS.Platform
  /** Brings the main window, else the loading window, to the front. */
  focus: () => void
  /** Returns whether the launch is left to the next process. */
  deferLaunchWhileQuitting: (launch: Launch) => boolean
  onStrictImportSession: (session: StrictImportSession) => void
  onCliInvocation: (argv: readonly string[]) => void
  onImageEditIntent: (intent: ImageEditIntent, login?: ExternalLoginIntent) => void
  onGrantFilesIntent: (intent: GrantFilesIntent) => void
  onExternalLoginIntent: (
    intent: ExternalLoginIntent,
    options?: { returnCompletion: true },
  ) => LoginImportReceipt | undefined
  onDocumentOpenIntent?: (
    intent: DocumentLaunchIntent,
    content: { loginResult?: LoginImportReceipt },
  ) => void
  onFileAttachIntent?: (
    intent: FileAttachIntent,
    target: 'main' | 'small',
    content: { loginResult?: LoginImportReceipt },
  ) => void
  /** Both return whether they have taken the share. */
  onSystemShareIntent: (intent: SystemShareIntent) => boolean
  onShareOpenIntent: (intent: ShareOpenIntent) => boolean
  onSystemShareWindowFocused: () => void
  onFileDropIntent?: (intent: FileDropIntent) => void
  onSmallWindowLaunch?: (options?: { forFileAttach: true }) => void
  onWorkWindowLaunch: (requestId: string, order?: ImageHandoffOrder) => void
  onImageHandoffCancel: (requestId: string) => void
  /** Always the last call: whatever brings the window forward drops an action that waits for a login. */
  onBigWindowLaunch?: () => void
  onDefaultLaunch: () => void
}

/** Returns whether it has taken the launch. */
type Route = (launch: Launch, options: SecondInstanceHandlerOptions) => boolean

const ROUTES: Route[] = [
  imageEditRoute,
  grantRoute,
  loginRoute,
  fileAttachRoute,
  systemShareRoute,
  shareOpenRoute,
  fileDropRoute,
  smallWindowRoute,
  defaultRoute,
]

export function createSecondInstanceHandler(options: SecondInstanceHandlerOptions) {
  return (_event: unknown, received: string[], _folder: string, data: unknown) => {
    if (received.includes(OPTIONS.importLoginStrictHost)) {
      const session = fieldsOf(data).strictImportSession
      if (validSession(session)) options.onStrictImportSession(session)
      return
    }
    const launch = readLaunch(launchArguments(received, data), options.platform)
    if (options.deferLaunchWhileQuitting(launch)) return
    if (documentRoute(launch, options)) return
    options.onCliInvocation(launch.argv)
    ROUTES.some(route => route(launch, options))
  }
}

/**
 * The services of a quitting client are gone. Electron starts the relaunch only after this process has ended, so the
 * new client cannot adopt a core that the old one is still stopping.
 */
export function createQuitLaunchRecovery({
  isQuitting,
  leaveToNextProcess,
}: Pick<Quit, 'isQuitting' | 'leaveToNextProcess'>) {
  return (launch: Launch): boolean => {
    const { argv, grant, platform, window } = launch
    if (platform !== 'win32' || !isQuitting() || window === 'small' || grant) return false
    const content = launch.imageEdit ?? launch.documents ?? launch.fileAttach
    if (content?.ok === false || isRefusedLaunch(launch) || needsRunningClient(launch)) return false
    leaveToNextProcess(argv.slice(1))
    console.log('[startup] browser-launch deferred-until-exit')
    return true
  }
}

/** Runs before the routes of the list. A launch with documents is not recorded. */
function documentRoute(launch: Launch, options: SecondInstanceHandlerOptions) {
  const { documents, login, platform } = launch
  if (!documents) return false
  if (login && platform !== 'win32') return true
  const loginResult = importForContent(launch, options)
  options.onDocumentOpenIntent?.(documents, { loginResult })
  showMainWindow(options)
  return true
}

function imageEditRoute({ imageEdit, login }: Launch, options: SecondInstanceHandlerOptions) {
  if (!imageEdit) return false
  options.onImageEditIntent(imageEdit, login)
  showMainWindow(options)
  return true
}

function grantRoute({ grant, login, platform }: Launch, options: SecondInstanceHandlerOptions) {
  if (!grant) return false
  options.onGrantFilesIntent(grant)
  if (login && platform === 'win32') options.onExternalLoginIntent(login)
  return true
}

/** `fileAttachRoute` hands over a login that its files wait for. After any other login, files and quick chat go on. */
function loginRoute({ login, fileAttach, window }: Launch, options: SecondInstanceHandlerOptions) {
  if (!login || (fileAttach?.ok && contentNeedsLogin(login))) return false
  options.onExternalLoginIntent(login)
  return !login.ok || (!fileAttach && window !== 'small')
}

function fileAttachRoute(launch: Launch, options: SecondInstanceHandlerOptions) {
  const { fileAttach, window } = launch
  if (!fileAttach) return false
  const loginResult = fileAttach.ok ? importForContent(launch, options) : undefined
  options.onFileAttachIntent?.(fileAttach, window === 'small' ? 'small' : 'main', { loginResult })
  if (window !== 'small') showMainWindow(options)
  else if (fileAttach.ok) options.onSmallWindowLaunch?.({ forFileAttach: true })
  return true
}

function systemShareRoute({ systemShare }: Launch, options: SecondInstanceHandlerOptions) {
  if (!systemShare) return false
  const isTaken = options.onSystemShareIntent(systemShare)
  if (systemShare.ok) {
    options.focus()
    options.onSystemShareWindowFocused()
  }
  if (isTaken) options.onBigWindowLaunch?.()
  return true
}

function shareOpenRoute({ shareOpen }: Launch, options: SecondInstanceHandlerOptions) {
  if (!shareOpen) return false
  const isTaken = options.onShareOpenIntent(shareOpen)
  options.focus()
  if (isTaken) options.onBigWindowLaunch?.()
  return true
}

function fileDropRoute({ fileDrop }: Launch, options: SecondInstanceHandlerOptions) {
  if (fileDrop) options.onFileDropIntent?.(fileDrop)
  return !!fileDrop
}

function smallWindowRoute({ window, imageHandoff }: Launch, options: SecondInstanceHandlerOptions) {
  if (window !== 'small') return false
  const { cancel, request, order } = imageHandoff ?? {}
  if (cancel) options.onImageHandoffCancel(cancel)
  else if (request) options.onWorkWindowLaunch(request, order)
  else options.onSmallWindowLaunch?.()
  return true
}

function defaultRoute({ window }: Launch, options: SecondInstanceHandlerOptions) {
  showMainWindow(options)
  if (window === 'big') options.onBigWindowLaunch?.()
  return true
}

function showMainWindow(options: SecondInstanceHandlerOptions) {
  options.onDefaultLaunch()
  options.focus()
}

function importForContent(
  { login }: Launch,
  options: SecondInstanceHandlerOptions,
): LoginImportReceipt | undefined {
  if (!contentNeedsLogin(login)) return
  return (
    options.onExternalLoginIntent(login, { returnCompletion: true }) ?? {
      ok: false,
      error: 'LOGIN_IMPORT_INCOMPLETE',
    }
  )
}
