/**
 * Remembers what the workspace pages ask the client to keep across pages and starts.
 * A damaged or foreign file reads as no settings and never stops a start.
 */
import fs from 'node:fs'
import { retryWhileHeld, writeJsonAtomic } from '../lib/atomic-file'
import { errorMessage } from '../lib/coded-error'

export const SETTINGS_VERSION = 1
export const ALLOWED_KEYS = ['lastVMId', 'locale'] as const

type UserConfigKey = (typeof ALLOWED_KEYS)[number]
export type UserConfig = Partial<Record<UserConfigKey, string>>

interface UserConfigOptions {
  settingsPath: string
  log?: (line: string) => void
}

export function createUserConfigManager({ settingsPath, log = console.log }: UserConfigOptions) {
  if (!settingsPath) throw new Error('settingsPath is required')
  let current: UserConfig | undefined // read at the first use, and never again

  return {
    get: (key: string) => (isAllowedKey(key) ? settings()[key] : undefined),

    getAll: (): UserConfig => ({ ...settings() }),

    set(key: string, value: unknown): boolean {
      if (!isAllowedKey(key) || !isAcceptable(value)) {
        log(`set rejected key=${key}`)
        return false
      }
      if (!store({ [key]: value }, `set failed key=${key}`)) return false
      log(`set ok key=${key}`)
      return true
    },

    /** Takes what is acceptable of the patch; false when that is nothing, or was not written. */
    merge(patch: unknown): boolean {
      const change = pickAllowed(patch, isAcceptable)
      return Object.keys(change).length > 0 && store(change, 'merge failed')
    },
  }

  function settings(): UserConfig {
    current ??= load()
    return current
  }

  function load(): UserConfig {
    try {
      return normalize(JSON.parse(retryWhileHeld(() => fs.readFileSync(settingsPath, 'utf8'))))
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT') {
        log(`read failed, fallback empty: ${errorMessage(error)}`)
      }
      return {}
    }
  }

  function store(change: UserConfig, failure: string): boolean {
    const next = { ...settings(), ...change }
    try {
      writeJsonAtomic(settingsPath, { version: SETTINGS_VERSION, config: next })
    } catch (error) {
      log(`${failure}: ${errorMessage(error)}`)
      return false
    }
    current = next // only once it is safely on disk
    return true
  }
}

/** The accepted settings of a parsed file. */
export function normalize(file: unknown): UserConfig {
  const { version, config } = (file ?? {}) as { version?: unknown; config?: unknown }
  return version === SETTINGS_VERSION ? pickAllowed(config, isText) : {}
}

export function isAllowedKey(key: unknown): key is UserConfigKey {
  return ALLOWED_KEYS.includes(key as UserConfigKey)
}

function pickAllowed(source: unknown, accepts: (value: unknown) => value is string): UserConfig {
  const values = (source ?? {}) as Record<string, unknown>
  const picked: UserConfig = {}
  for (const key of ALLOWED_KEYS) {
    const value = values[key]
    if (accepts(value)) picked[key] = value
  }
  return picked
}

function isText(value: unknown): value is string {
  return typeof value === 'string'
}

function isAcceptable(value: unknown): value is string {
  return isText(value) && value !== ''
}
