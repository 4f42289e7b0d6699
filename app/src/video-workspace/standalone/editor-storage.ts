/**
 * Keeps what the editor's page has in its browser's storage, such as changes that are in no version yet. That storage belongs
 * to an address, and each host has another one.
 */
import { randomUUID } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { writeJsonAtomic } from '../../lib/atomic-file'
import { type Fields, isRecord, parseJson, textOf } from '../../lib/values'
import { refuse } from './http-answers'

const FILE = '.video-editor.json'
/** Browsers give an address as much. */
const MOST_CHARACTERS = 10_000_000

/** A part of an entry's text, since a request is limited. */
export interface StoredPart {
  key: string
  /** Absent for an entry that is gone. */
  text?: string
  /** Where the part begins. */
  start: number
  isLast: boolean
}

/** `workspace` is the task's folder, beside the film's own. */
export function createEditorStorage(workspace: string) {
  const file = path.join(workspace, FILE)
  const entries = new Map(Object.entries(readEntries(file)))
  /** The beginnings of entries whose last part has yet to come. */
  const parts = new Map<string, string>()
  const hostId = randomUUID()

  return {
    read: () => ({ hostId, entries: Object.fromEntries(entries) }),

    write(input: Fields) {
      const { start, isLast } = input
      const key = textOf(input.key)
      const known = start === 0 ? '' : parts.get(key)
      if (known === undefined || known.length !== start) throw refuse(400, '编辑器存储请求无效')
      const text = known + textOf(input.text)
      const others = [...entries].filter(([name]) => name !== key)
      const size = others.reduce((sum, [name, text]) => sum + name.length + text.length, 0)
      if (size + key.length + text.length > MOST_CHARACTERS) throw refuse(413, '请求过大')
      parts.delete(key)
      if (!isLast) return void parts.set(key, text)
      if (typeof input.text === 'string') entries.set(key, text)
      else entries.delete(key)
      writeJsonAtomic(file, Object.fromEntries(entries))
    },
  }
}

function readEntries(file: string): Record<string, string> {
  try {
    // A link could lead to any file of the user's.
    const stored = fs.lstatSync(file).isFile() && parseJson(fs.readFileSync(file, 'utf8'))
    const found = isRecord(stored) ? Object.entries(stored) : []
    return Object.fromEntries(found.filter(([, text]) => typeof text === 'string')) as never
  } catch {
    return {} // the first host of this film
  }
}
