/** What the guide remembers on this device: how often each type was opened, when it last invited, and its scope. */
import fs from 'node:fs'
import { writeFileAtomic } from '../../../lib/atomic-file'
import { publicErrorCode } from '../../../lib/coded-error'
import { fieldsOf, isRecord, parseJson } from '../../../lib/values'

const EXTENSION = /^[a-z\d]+$/
const DATE = /^\d{4}-\d{2}-\d{2}$/

/** By extension, the open count at which the client asks the system by itself; null for never. */
export type Thresholds = Map<string, number | null>

export function openGuideRecord(recordPath: string) {
  const saved = read(recordPath)
  const fields = fieldsOf(saved)
  let isPresent = saved !== undefined

  const record = {
    counts: validEntries<number>(fields.counts, count => isCount(count, 0)),
    shown: validEntries<string>(fields.shown, day => typeof day === 'string' && DATE.test(day)),
    config: parseConfig({ default_pop: fields.config }),

    write() {
      const { counts, shown, config } = record
      const text = JSON.stringify({ counts, shown, config }, (_key, value) =>
        value instanceof Map ? Object.fromEntries(value) : value,
      )
      try {
        writeFileAtomic(recordPath, text)
        isPresent = true
      } catch {
        // The guide goes on from memory.
      }
    },

    /** Whoever deletes or empties the file starts the counting anew. Returns whether that has happened. */
    resetIfMissing(): boolean {
      if (!isPresent || !isMissingOrEmpty(recordPath)) return false
      record.counts.clear()
      record.shown.clear()
      isPresent = false
      return true
    },
  }
  return record
}

/** Takes the configuration as an object or as JSON text. */
export function parseConfig(raw: unknown): Thresholds | undefined {
  const table = fieldsOf(typeof raw === 'string' ? parseJson(raw) : raw).default_pop
  if (!isRecord(table)) return
  return new Map(
    Object.entries(table)
      .filter(([extension]) => /^[a-z\d]+$/i.test(extension))
      .map(([extension, count]) => [extension.toLowerCase(), isCount(count, 1) ? count : null]),
  )
}

function isCount(value: unknown, least: number): value is number {
  return Number.isSafeInteger(value) && (value as number) >= least
}

function validEntries<Value>(table: unknown, isValid: (value: unknown) => boolean) {
  const entries = Object.entries(fieldsOf(table))
  const valid = entries.filter(([extension, value]) => EXTENSION.test(extension) && isValid(value))
  return new Map(valid as [string, Value][])
}

function read(recordPath: string): unknown {
  try {
    return parseJson(fs.readFileSync(recordPath, 'utf8'))
  } catch {
    return // starts from an empty record
  }
}

function isMissingOrEmpty(recordPath: string): boolean {
  try {
    return fs.statSync(recordPath).size === 0
  } catch (error) {
    return publicErrorCode(error, '') === 'ENOENT'
  }
}
