/**
 * The login item that starts the client with the computer, on Windows and macOS. A small preference file remembers
 * whether the user has chosen, so that the first-run default is applied once and never against the user's will.
 */
import fs from 'node:fs'
import type { App, LoginItemSettings, Settings } from 'electron'
import { writeJsonAtomic } from '../lib/atomic-file'
import { codedError, errorMessage, publicErrorCode } from '../lib/coded-error'

const SETTINGS_VERSION = 1
const WINDOWS_LOGIN_ITEM_NAME = 'Orvodesk'

export interface StartOnBootOptions {
  app: Pick<App, 'isPackaged' | 'getLoginItemSettings' | 'setLoginItemSettings'>
  settingsPath: string
  platform?: NodeJS.Platform
  /** What the login item starts. */
  execPath?: string
  allowUnpackaged?: boolean
  log?: (line: string) => void
}

export interface StartOnBootStatus {
  supported: boolean
  enabled: boolean
  platform: string
  reason?: string
  systemStatus?: string
}

export interface StartOnBootPreference {
  initialized: true
  userConfigured: boolean
  source: string
}

type PreferenceState =
  { state: 'valid'; value: StartOnBootPreference } | { state: 'invalid' } | { state: 'missing' }

export function createStartOnBootManager({
  app,
  settingsPath,
  platform = process.platform,
  execPath = process.execPath,
  allowUnpackaged = false,
  log = () => {},
}: StartOnBootOptions) {
  if (!app || !settingsPath) throw new Error('app and settingsPath are required')

  const isWindows = platform === 'win32'
  const loginItem = isWindows
    ? { path: quoted(execPath), args: [], name: WINDOWS_LOGIN_ITEM_NAME }
    : undefined

  return {
    getStatus,

    /** The user's own switch. */
    async setEnabled(enabled: unknown): Promise<StartOnBootStatus> {
      try {
        if (typeof enabled !== 'boolean')
          throw codedError('INVALID_ARGUMENT', 'enabled must be boolean')
        log(`update requested enabled=${enabled} platform=${platform}`)
        const status = switchTo(enabled)
        log(`update system-applied enabled=${status.enabled} platform=${platform}`)
        writePreference({ userConfigured: true, source: 'user' })
        log(`update completed enabled=${status.enabled} source=user`)
        return status
      } catch (error) {
        const code = publicErrorCode(error, 'UNKNOWN')
        const message = errorMessage(error) || 'unknown error'
        log(`update failed requested_enabled=${enabled} code=${code} message=${message}`)
        throw error
      }
    },

    /** At the first start of an installed client on macOS: on, unless the installation is older than this switch. */
    initializeDefault({ hadExistingIdentity }: { hadExistingIdentity: boolean }) {
      if (platform !== 'darwin' || !app.isPackaged) return { action: 'skipped' }
      const { state } = readPreference()
      if (state === 'valid') return { action: 'already-initialized' }
      if (state === 'invalid') {
        log('start-on-boot preference is invalid; preserving system state')
        return { action: 'invalid-preference' }
      }
      if (hadExistingIdentity) {
        writePreference({ userConfigured: false, source: 'legacy-migration' })
        return { action: 'legacy-preserved' }
      }
      const status = switchTo(true)
      writePreference({ userConfigured: false, source: 'first-run-default' })
      return { action: 'default-enabled', status }
    },

    readPreference,
  }

  function unsupportedReason(): string | undefined {
    if (!isWindows && platform !== 'darwin') return 'UNSUPPORTED_PLATFORM'
    return app.isPackaged || allowUnpackaged ? undefined : 'UNPACKAGED_APP'
  }

  function getStatus(): StartOnBootStatus {
    const reason = unsupportedReason()
    if (reason) return { supported: false, enabled: false, platform, reason }
    const settings = withErrorCode(
      'START_ON_BOOT_QUERY_FAILED',
      'failed to query start on boot',
      (): LoginItemSettings =>
        loginItem
          ? app.getLoginItemSettings({ path: loginItem.path, args: loginItem.args })
          : app.getLoginItemSettings(),
    )
    const starts = isWindows ? settings.executableWillLaunchAtLogin : undefined
    const enabled = typeof starts === 'boolean' ? starts : settings.openAtLogin
    const systemStatus = isWindows ? undefined : settings.status
    return { supported: true, enabled, platform, ...(systemStatus && { systemStatus }) }
  }

  /** Trusts only what the system reports afterwards. */
  function switchTo(enabled: boolean): StartOnBootStatus {
    const reason = unsupportedReason()
    if (reason) throw codedError(reason)
    const settings: Settings = { openAtLogin: enabled, ...loginItem }
    if (isWindows && enabled) settings.enabled = true
    withErrorCode('START_ON_BOOT_UPDATE_FAILED', 'failed to update start on boot', () =>
      app.setLoginItemSettings(settings),
    )
    const status = getStatus()
    if (status.enabled !== enabled) {
      const error = codedError(
        'START_ON_BOOT_UPDATE_FAILED',
        'system start on boot state did not match the requested value',
      )
      throw Object.assign(error, { status })
    }
    return status
  }

  function readPreference(): PreferenceState {
    try {
      const value = normalizePreference(JSON.parse(fs.readFileSync(settingsPath, 'utf8')))
      return value ? { state: 'valid', value } : { state: 'invalid' }
    } catch (error) {
      const isMissing = (error as NodeJS.ErrnoException).code === 'ENOENT'
      return { state: isMissing ? 'missing' : 'invalid' }
    }
  }

  function writePreference(choice: Omit<StartOnBootPreference, 'initialized'>) {
    withErrorCode(
      'START_ON_BOOT_PREFERENCE_WRITE_FAILED',
      'failed to persist start on boot preference',
      () =>
        writeJsonAtomic(settingsPath, {
          version: SETTINGS_VERSION,
          startOnBoot: { initialized: true, ...choice },
        }),
    )
  }
}

function normalizePreference(content: unknown): StartOnBootPreference | null {
  const { version, startOnBoot } = (content ?? {}) as {
    version?: unknown
    startOnBoot?: Partial<Record<keyof StartOnBootPreference, unknown>> | null
  }
  const { initialized, userConfigured, source } = startOnBoot ?? {}
  const isValid =
    version === SETTINGS_VERSION && initialized === true && typeof userConfigured === 'boolean'
  if (!isValid) return null
  return { initialized, userConfigured, source: typeof source === 'string' ? source : 'unknown' }
}

function withErrorCode<Result>(code: string, fallback: string, action: () => Result): Result {
  try {
    return action()
  } catch (error) {
    throw codedError(code, errorMessage(error) || fallback)
  }
}

/** Windows splits the login item's command at blanks. */
function quoted(program: string): string {
  return /\s/.test(program) && !/^".*"$/.test(program) ? `"${program}"` : program
}
