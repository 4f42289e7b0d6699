/**
 * The link that makes the bundled `orvodesk` program available in macOS terminals. An installer program in the bundle
 * makes and removes it; a file or link of somebody else's at that place is never touched.
 */
import { execFile } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import { promisify } from 'node:util'
import { codedError, errorMessage, publicErrorCode } from '../../../lib/coded-error'
import { isFile } from '../../../lib/file-kind'

const DEFAULT_LINK_PATH = '/usr/local/bin/orvodesk'

/** Where a link that a copy of the application has made can point to. */
const MANAGED_TARGET =
  /\/Orvodesk\.app\/Contents\/Resources\/bundled-ovcore\/darwin-(arm64|x64)\/orvodesk$/
/**
 * For each change, `goal` is the state in which nothing needs doing and which must hold
 * afterwards; `from` lists the states in which the installer may run. Neither names `conflict` or
 * `unsupported`, which is what protects other people's files.
 */
const CHANGES = {
  install: {
    goal: 'installed',
    from: ['missing', 'stale'],
    args: [],
    code: 'CLI_INSTALL',
    noun: 'installation',
  },
  remove: {
    goal: 'missing',
    from: ['installed', 'stale'],
    args: ['--remove'],
    code: 'CLI_REMOVE',
    noun: 'removal',
  },
}

interface LinkState {
  state: 'unsupported' | 'missing' | 'conflict' | 'installed' | 'stale'
  reason?: string
  cliPath?: string
  target?: string
}

export type CliRegistrationStatus = LinkState & {
  supported: boolean
  enabled: boolean
  platform: string
  arch: string
  linkPath: string
}

export interface MacCliOptions {
  isPackaged: boolean
  platform?: NodeJS.Platform
  arch?: string
  resourcesPath?: string
  linkPath?: string
}

/**
 * Holds no state: each status is read anew from the file system, so a link changed by another
 * program is noticed.
 */
export function createMacCliRegistrationManager({
  isPackaged,
  platform = process.platform,
  arch = process.arch,
  resourcesPath = process.resourcesPath,
  linkPath = DEFAULT_LINK_PATH,
}: MacCliOptions) {
  const cliPath = path.join(resourcesPath, 'bundled-ovcore', `darwin-${arch}`, 'orvodesk')
  const installer = path.join(resourcesPath, 'install-orvodesk-cli')

  /** Both changes reject with a code, and with the `status` on which they were judged. */
  return { getStatus, install: () => change('install'), remove: () => change('remove') }

  function getStatus(): CliRegistrationStatus {
    const reason = whyUnsupported()
    // The link is examined only once the application itself qualifies. Thus `installed` also means
    // that the bundled program exists and can be run.
    const link: LinkState = reason ? { state: 'unsupported', reason } : examineLink()
    return {
      supported: link.state !== 'unsupported',
      enabled: link.state === 'installed',
      platform,
      arch,
      linkPath,
      ...link,
    }
  }

  // The first obstacle found is the one reported, from the platform down to the bundle's files.
  function whyUnsupported(): string | undefined {
    if (platform !== 'darwin') return 'UNSUPPORTED_PLATFORM'
    if (!isPackaged) return 'UNPACKAGED_APP'
    if (!/\.[aA][pP][pP]\/Contents\/Resources$/.test(resourcesPath)) return 'INVALID_APP_BUNDLE'
    // A link into a mounted disk image would lead nowhere once that is ejected.
    if (resourcesPath.startsWith('/Volumes/')) return 'APP_ON_READ_ONLY_VOLUME'
    if (arch !== 'arm64' && arch !== 'x64') return 'UNSUPPORTED_ARCH'
    if (!isProgram(cliPath) || !isProgram(installer)) return 'BUNDLED_CLI_MISSING'
  }

  function examineLink(): LinkState {
    try {
      // `lstat` doesn't follow the link, so one whose target is gone is still seen as a link, not
      // as missing.
      if (!fs.lstatSync(linkPath).isSymbolicLink())
        return { state: 'conflict', reason: 'LINK_PATH_OCCUPIED', cliPath }
      // A link may hold a relative target, which counts from its own folder: `../x` in
      // `/usr/local/bin` is `/usr/local/x`.
      const target = path.resolve(path.dirname(linkPath), fs.readlinkSync(linkPath))
      if (target === cliPath) return { state: 'installed', cliPath, target }
      if (MANAGED_TARGET.test(target)) return { state: 'stale', cliPath, target }
      return { state: 'conflict', reason: 'FOREIGN_SYMLINK', cliPath, target }
    } catch (error) {
      if (publicErrorCode(error, '') === 'ENOENT') return { state: 'missing', cliPath }
      // Any other failure leaves unknown what lies there, so neither change goes ahead.
      return { state: 'unsupported', reason: 'LINK_QUERY_FAILED' }
    }
  }

  async function change(name: keyof typeof CHANGES): Promise<CliRegistrationStatus> {
    const { goal, from, args, code, noun } = CHANGES[name]
    const before = getStatus()
    const { state, reason } = before
    if (state === goal) return before
    // The states refused here bring their own reason, such as FOREIGN_SYMLINK, which becomes the
    // error's code.
    if (!from.includes(state))
      throw failure(
        before,
        reason ?? `${code}_UNAVAILABLE`,
        reason ?? `cannot ${name} from state ${state}`,
      )
    // The code may be the installer's exit number, or a system code if it could not be started; it
    // is null after a signal, hence the fallback. The output goes along because stderr can tell a
    // cancelled authorization from a failure.
    await promisify(execFile)(installer, args).catch(error => {
      const { stdout, stderr } = error
      throw Object.assign(
        failure(before, error.code ?? 'CLI_REGISTRATION_UPDATE_FAILED', errorMessage(error)),
        { stdout, stderr },
      )
    })
    // An installer that exits with 0 proves nothing; the link itself must show the goal. This
    // error carries the new status, the earlier ones that from before the change.
    const after = getStatus()
    if (after.state !== goal)
      throw failure(after, `${code}_VERIFY_FAILED`, `CLI link state after ${noun}: ${after.state}`)
    return after
  }
}

export type MacCliRegistration = ReturnType<typeof createMacCliRegistrationManager>

function failure(status: CliRegistrationStatus, code: string, message: string) {
  return Object.assign(codedError(code, message), { status })
}

/**
 * A folder can pass the test for execute permission too, so the kind is checked as well. An absent
 * file counts as no program.
 */
function isProgram(file: string): boolean {
  try {
    fs.accessSync(file, fs.constants.X_OK)
    return isFile(file)
  } catch {
    return false
  }
}
