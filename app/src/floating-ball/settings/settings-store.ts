/** Keeps the ball's settings file. It is read once, and every change rewrites it whole, one change at a time. */
import { randomBytes } from 'node:crypto'
import { renameSync } from 'node:fs'
import fs from 'node:fs/promises'
import path from 'node:path'
import { retryWhileHeld } from '../../lib/atomic-file'
import { steadyNow } from '../../lib/clock'
import { publicErrorCode } from '../../lib/coded-error'
import { createSerialQueue } from '../../lib/serial-queue'
import { fieldsOf, parseJson, textOf } from '../../lib/values'
import type { Log } from '../contracts'
import { type Result, refusal } from '../records'
import {
  acceptSettings,
  DEFAULT_SETTINGS,
  type FloatingBallSettings,
  LEGACY_VERSIONS,
  normalizeFloatingBallSettings,
} from './profiles'

const PRIVATE = 0o600

/** Changes its copy of the settings in place, or returns a replacement. */
// biome-ignore lint/suspicious/noConfusingVoidType: a mutator that works in place returns nothing
type Mutator = (settings: FloatingBallSettings) => FloatingBallSettings | void

export type SettingsStore = ReturnType<typeof createFloatingBallSettings>

export function createFloatingBallSettings(filePath: string) {
  const updates = createSerialQueue()
  /** Undefined until the file has been read, or found missing. */
  let current: FloatingBallSettings | undefined
  /** A file of an older version, until its backup is written. */
  let legacy: { version: unknown; content: Buffer } | undefined

  return {
    isLoaded: () => current !== undefined,

    read: () =>
      updates.run(async (): Promise<FloatingBallSettings> => {
        await load()
        return structuredClone(current ?? DEFAULT_SETTINGS)
      }),

    update(mutator: Mutator, { trace = () => {} }: { trace?: Log } = {}) {
      const queuedAt = steadyNow()
      trace('persist stage=queue outcome=start')
      return updates.run(() => {
        trace(`persist stage=queue outcome=success duration_ms=${steadyNow() - queuedAt}`)
        return apply(mutator, trace)
      })
    },
  }

  /** A file that another program holds is not an empty one: the store stays unloaded, and so never overwrites it. */
  async function load() {
    try {
      const content = await fs.readFile(filePath)
      const parsed = parseJson(content.toString())
      const { version } = fieldsOf(parsed)
      legacy = LEGACY_VERSIONS.includes(version) ? { version, content } : undefined
      current = normalizeFloatingBallSettings(parsed)
    } catch (error) {
      if (publicErrorCode(error, '') === 'ENOENT') current = structuredClone(DEFAULT_SETTINGS)
    }
  }

  async function apply(mutator: Mutator, trace: Log): Promise<Result<FloatingBallSettings>> {
    if (!current) await load()
    if (!current) return refusal('INTERNAL')
    const next = mutated(current, mutator)
    if (!next) return refusal('INVALID_ARGUMENT')
    if (!(await write(`${JSON.stringify(next, null, 2)}\n`, trace))) return refusal('INTERNAL')
    current = next
    legacy = undefined
    return { ok: true, value: structuredClone(next) }
  }

  /** Asynchronous and in named stages: the ball's position is written while the user works, and a slow disk shows. */
  async function write(text: string, trace: Log): Promise<boolean> {
    const suffix = randomBytes(6).toString('hex')
    const temporary = `${filePath}.${process.pid}.${Date.now()}.${suffix}.tmp`
    let begun = ''
    let file: fs.FileHandle | undefined

    async function stage<Value>(name: string, work: () => Value | Promise<Value>) {
      const startedAt = steadyNow()
      begun = name
      trace(`persist stage=${name} outcome=start`)
      const value = await work()
      trace(`persist stage=${name} outcome=success duration_ms=${steadyNow() - startedAt}`)
      return value
    }

    try {
      await stage('mkdir', () => fs.mkdir(path.dirname(filePath), { recursive: true }))
      await backUpLegacyFile()
      const opened = await stage('open', () => fs.open(temporary, 'wx', PRIVATE))
      file = opened
      await stage('write', () => opened.writeFile(text))
      await stage('sync', () => opened.sync())
      await stage('close', () => opened.close())
      await stage('rename', () => retryWhileHeld(() => renameSync(temporary, filePath)))
      return true
    } catch (error) {
      const code = publicErrorCode(error, 'UNKNOWN')
      const syscall = textOf(fieldsOf(error).syscall) || 'unknown'
      trace(`persist stage=${begun} outcome=failed os_code=${code} syscall=${syscall}`)
      // A temporary file that stays behind harms nobody.
      await file?.close().catch(() => {})
      await fs.rm(temporary, { force: true }).catch(() => {})
      return false
    }
  }

  async function backUpLegacyFile() {
    if (!legacy) return
    try {
      await fs.writeFile(`${filePath}.v${legacy.version}-backup`, legacy.content, {
        flag: 'wx',
        mode: PRIVATE,
      })
    } catch (error) {
      if (publicErrorCode(error, '') !== 'EEXIST') throw error
    }
  }
}

/**
 * The changed settings; undefined when they are invalid. The next start would read such a file as the defaults, and every
 * account would lose its choices.
 */
function mutated(settings: FloatingBallSettings, mutator: Mutator) {
  try {
    const copy = structuredClone(settings)
    return acceptSettings(mutator(copy) ?? copy)
  } catch {
    return // the caller is told that its change was refused
  }
}
