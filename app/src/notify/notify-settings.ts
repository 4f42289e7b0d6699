/** Keeps the user's one switch for notifications about finished tasks. */
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { writeJsonAtomic } from '../lib/atomic-file'

export interface NotifySettingsData {
  version: 1
  taskDoneNotifyEnabled: boolean
}

/**
 * Spread into a new object wherever it is used, so that changing a result does not change the
 * defaults.
 */
export const DEFAULT_SETTINGS: Readonly<NotifySettingsData> = {
  version: 1,
  taskDoneNotifyEnabled: true,
}

export type NotifySettings = ReturnType<typeof createNotifySettings>

/**
 * Keeps no settings in memory. Each read goes to the file, so a change made through another object
 * counts from the next call.
 */
export function createNotifySettings(
  filePath = defaultFilePath(),
  { log = console.log }: { log?: (line: string) => void } = {},
) {
  return {
    filePath,
    read,
    write,

    setEnabled(enabled: boolean): NotifySettingsData {
      // Without this check, normalizeSettings would quietly replace a value of the wrong type with
      // the default and switch the notices on.
      if (typeof enabled !== 'boolean') throw new TypeError('enabled must be boolean')
      log(`[notify] settings setEnabled request=${enabled} path=${filePath}`)
      return write({ taskDoneNotifyEnabled: enabled })
    },

    isEnabled: () => read().taskDoneNotifyEnabled,
  }

  /** A missing or damaged file reads as on and is left as it is. */
  function read(): NotifySettingsData {
    let source = 'file'
    let settings: NotifySettingsData
    try {
      // A missing file and broken JSON both throw and end in the defaults.
      settings = normalizeSettings(JSON.parse(fs.readFileSync(filePath, 'utf8')))
    } catch {
      source = 'default'
      settings = { ...DEFAULT_SETTINGS }
    }
    const { taskDoneNotifyEnabled } = settings
    log(`[notify] settings read source=${source} path=${filePath} enabled=${taskDoneNotifyEnabled}`)
    return settings
  }

  /** Returns what was written, and throws when nothing was. */
  function write(settings: Partial<NotifySettingsData>): NotifySettingsData {
    const next = normalizeSettings(settings)
    // Comes before the log line, so that a failed write throws without being logged as done.
    writeJsonAtomic(filePath, next)
    log(`[notify] settings write path=${filePath} enabled=${next.taskDoneNotifyEnabled}`)
    return next
  }
}

/**
 * Accepts whatever JSON.parse returns, null included, and keeps only the switch. For example,
 * {"version":2,"taskDoneNotifyEnabled":false} becomes version 1 with the switch off.
 */
export function normalizeSettings(value: unknown): NotifySettingsData {
  const { taskDoneNotifyEnabled } = (value ?? {}) as { taskDoneNotifyEnabled?: unknown }
  return typeof taskDoneNotifyEnabled === 'boolean'
    ? { ...DEFAULT_SETTINGS, taskDoneNotifyEnabled }
    : { ...DEFAULT_SETTINGS }
}

export function defaultFilePath(): string {
  return path.join(os.homedir(), '.orvodesk', 'desktop', 'notify-settings.json')
}
