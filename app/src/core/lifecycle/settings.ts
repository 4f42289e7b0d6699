/** Remembers in which mode the user wants the core, and whether a switch was under way. How it really runs is never stored. */
import fs from 'node:fs'
import { writeJsonAtomic } from '../../lib/atomic-file'
import { fieldsOf } from '../../lib/values'

export type CoreMode = 'child' | 'service'

export interface LifecycleSettings {
  version: 1
  desiredMode: CoreMode
  transition: { targetMode: CoreMode; startedAt: string } | null
}

export const DEFAULT_SETTINGS: Readonly<LifecycleSettings> = Object.freeze(normalizeSettings({}))

export type CoreLifecycleSettings = ReturnType<typeof createCoreLifecycleSettings>

export function createCoreLifecycleSettings(filePath: string) {
  return {
    read,
    write,
    beginTransition: (targetMode: CoreMode) =>
      write({ ...read(), transition: { targetMode, startedAt: new Date().toISOString() } }),
    completeTransition: (desiredMode: CoreMode) => write({ desiredMode }),
    clearTransition: () => write({ ...read(), transition: null }),
  }

  function read(): LifecycleSettings {
    try {
      return normalizeSettings(JSON.parse(fs.readFileSync(filePath, 'utf8')))
    } catch {
      return { ...DEFAULT_SETTINGS } // missing or damaged: the next write replaces it
    }
  }

  function write(next: unknown): LifecycleSettings {
    const settings = normalizeSettings(next)
    writeJsonAtomic(filePath, settings)
    return settings
  }
}

export function normalizeSettings(value: unknown): LifecycleSettings {
  const { desiredMode, transition } = fieldsOf(value)
  const { targetMode, startedAt } = fieldsOf(transition)
  const isSwitch = targetMode === 'child' || targetMode === 'service'
  return {
    version: 1,
    desiredMode: desiredMode === 'service' ? 'service' : 'child',
    transition: isSwitch ? { targetMode, startedAt: String(startedAt || '') } : null,
  }
}
