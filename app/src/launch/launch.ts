/** Reads everything that a command line asks of the client, and decides what a first start does about it. */
import {
  type ExternalLoginIntent,
  isBackgroundLogin,
  parseExternalLoginIntent,
} from '../auth/login-import/login-intent'
import { parseGrantFilesLaunchIntent } from './cli/grant-files-intent'
import {
  isFileAttachSupportedPlatform,
  parseFileAttachLaunchIntent,
} from './file-attach/file-attach-intent'
import { parseShareOpenLaunchIntent } from './share-open/share-link'
import { parseSystemShareLaunchIntent } from './system-share/system-share-intent'
import { parseClientLaunchIntent } from './window-intent'

export function readLaunch(argv: readonly string[], platform = process.platform) {
  const grant = parseGrantFilesLaunchIntent(argv, platform)
  const window = parseClientLaunchIntent(argv)
  return {
    argv,
    platform,
    grant,
    window,
    login: parseExternalLoginIntent(argv, { allowEmptyQt: window === 'small' }),
    fileAttach: grant ? undefined : parseFileAttachLaunchIntent(argv),
    systemShare: platform === 'linux' ? undefined : parseSystemShareLaunchIntent(argv, platform),
    shareOpen: parseShareOpenLaunchIntent(argv),
  }
}

export type Launch = ReturnType<typeof readLaunch>

/** Such a start ends without asking for the lock, so a running client hears nothing of it. It is never taken for a plain one. */
export function isRefusedLaunch(launch: Launch): boolean {
  const { grant, login, platform, window } = launch
  if (grant) return false
  if (platform !== 'win32') return !!login || window === 'small'
  return login?.ok === false && !hasValidContent(launch)
}

/** Such a launch only has something to say to a client that is running already, and starts none. */
export function needsRunningClient(launch: Launch): boolean {
  if (launch.grant) return false
  return isForegroundImport(launch.login) && !hasValidContent(launch) && launch.window !== 'small'
}

/** Content is shown even when the launch's login is a background one. */
export function wantsMainWindow(launch: Launch): boolean {
  const { grant, login, shareOpen, systemShare, window } = launch
  if (shareOpen || systemShare) return true
  return !grant && window !== 'small' && (!isBackgroundLogin(login) || hasValidContent(launch))
}

function hasValidContent({ fileAttach, platform }: Launch): boolean {
  return fileAttach?.ok === true && isFileAttachSupportedPlatform(platform)
}

function isForegroundImport(login: ExternalLoginIntent | undefined): boolean {
  return !!login?.ok && login.kind === 'import' && !login.background
}
