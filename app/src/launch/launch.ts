/** Reads everything that a command line asks of the client, and decides what a first start does about it. */
import {
  type ExternalLoginIntent,
  isBackgroundLogin,
  parseExternalLoginIntent,
} from '../auth/login-import/login-intent'
import { parseDocumentLaunchIntent } from '../documents/document-open/launch-intent'
import {
  isFileDropSupportedPlatform,
  parseFileDropLaunchIntent,
} from '../intake/file-drop/launch-intent'
import { parseImageEditLaunchIntent } from '../intake/image-edit/launch-intent'
import { parseGrantFilesLaunchIntent } from './cli/grant-files-intent'
import {
  isFileAttachSupportedPlatform,
  parseFileAttachLaunchIntent,
} from './file-attach/file-attach-intent'
import { parseShareOpenLaunchIntent } from './share-open/share-link'
import { parseSystemShareLaunchIntent } from './system-share/system-share-intent'
import { parseClientLaunchIntent, parseImageHandoffLaunch } from './window-intent'

export function readLaunch(argv: readonly string[], platform = process.platform) {
  const imageEdit = parseImageEditLaunchIntent(argv, platform)
  // An image edit, valid or not, rules out every other intent but the login.
  const rest = imageEdit ? [] : argv
  const grant = parseGrantFilesLaunchIntent(rest, platform)
  const window = parseClientLaunchIntent(rest)
  return {
    argv,
    platform,
    grant,
    window,
    imageEdit,
    imageHandoff: window === 'small' ? parseImageHandoffLaunch(rest) : undefined,
    login: parseExternalLoginIntent(argv, { allowEmptyLogin: window === 'small' }),
    documents: parseDocumentLaunchIntent(rest),
    fileAttach: grant ? undefined : parseFileAttachLaunchIntent(rest),
    systemShare: platform === 'linux' ? undefined : parseSystemShareLaunchIntent(rest, platform),
    shareOpen: parseShareOpenLaunchIntent(rest),
    fileDrop: parseFileDropLaunchIntent(rest),
  }
}

export type Launch = ReturnType<typeof readLaunch>

/** A refused start ends before it asks for the lock. So a running client hears nothing of it, and opens no window. */
export function isRefusedLaunch(launch: Launch): boolean {
  const { grant, login, platform, window } = launch
  if (grant || launch.imageEdit) return false
  if (launch.fileDrop && !isFileDropSupportedPlatform(platform)) return true
  if (platform !== 'win32') return !!login || window === 'small'
  return login?.ok === false && !hasValidContent(launch)
}

/** Whether the launch is meant for a client that is running already, and must not start one. */
export function needsRunningClient(launch: Launch): boolean {
  if (launch.grant || launch.imageEdit) return false
  if (launch.fileDrop?.action === 'hide') return true
  return isForegroundImport(launch.login) && !hasValidContent(launch) && launch.window !== 'small'
}

/** Content is shown even when the launch's login is a background one. */
export function wantsMainWindow(launch: Launch): boolean {
  const { documents, grant, login, shareOpen, systemShare, window } = launch
  if (launch.imageEdit || documents?.ok || shareOpen || systemShare) return true
  if (launch.fileDrop) return false
  return !grant && window !== 'small' && (!isBackgroundLogin(login) || hasValidContent(launch))
}

function hasValidContent({ documents, fileAttach, platform }: Launch): boolean {
  if (documents?.ok) return true
  return fileAttach?.ok === true && isFileAttachSupportedPlatform(platform)
}

function isForegroundImport(login: ExternalLoginIntent | undefined): boolean {
  return !!login?.ok && login.kind === 'import' && !login.background
}
