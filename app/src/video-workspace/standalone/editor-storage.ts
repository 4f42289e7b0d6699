/**
 * Keeps what the editor's page has in its browser's storage, such as changes that are in no version yet. That storage belongs
 * to a browser and an address, and each host has another address.
 */
import fs from 'node:fs'
import path from 'node:path'
import { writeJsonAtomic } from '../../lib/atomic-file'
import { errorMessage, publicErrorCode } from '../../lib/coded-error'
import { type Fields, isRecord, parseJson, textOf } from '../../lib/values'
import { PICTURES_KEY } from '../shared/storedPictures'
import type { StoredEntries, WriteAnswer } from './editor-entries'
import { refuse } from './http-answers'

const FILE = '.video-editor.json'
/** Apart, so that millions of characters aren't written with each letter that the user types. */
const PICTURES_FILE = '.video-editor-pictures.json'
/** Browsers give an address as much. */
const MOST_CHARACTERS = 10_000_000
export const MOST_ENTRY_BYTES = 20_000_000
const NO_SPACE = '磁盘已满'
const NO_RIGHT = '没有写入工程所在文件夹的权限'
const PROBLEMS: Record<string, string> = {
  ENOSPC: NO_SPACE,
  EDQUOT: NO_SPACE,
  EACCES: NO_RIGHT,
  EPERM: NO_RIGHT,
  EROFS: NO_RIGHT,
}

/** `workspace` is the task's folder, beside the film's own. */
export function createEditorStorage(workspace: string) {
  const [file, picturesFile] = [FILE, PICTURES_FILE].map(name => path.join(workspace, name))
  const stored = readEntries(file!) ?? {}
  let entries = { ...stored, ...readEntries(picturesFile!) }
  /** Earlier versions kept the pictures with all else. They move with the first write. */
  let haveMoved = !Object.keys(stored).some(isPictures)
  const numbers = new Map<string, number>()

  return {
    read: (): StoredEntries => ({ film: workspace, entries, numbers: Object.fromEntries(numbers) }),

    /** Takes an `EntryWrite`. */
    write(input: Fields): WriteAnswer {
      const key = textOf(input.key)
      const text = typeof input.text === 'string' ? input.text : undefined
      const { [key]: known, ...others } = entries
      const number = numbers.get(key) ?? 0
      if (text === known) return { number }
      if (input.number !== undefined && input.number !== number)
        return { number, newer: known ?? '' }
      const next = text === undefined ? others : { ...others, [key]: text }
      const size = Object.entries(next).reduce(
        (sum, [name, { length }]) => sum + name.length + length,
        0,
      )
      if (size > MOST_CHARACTERS) throw refuse(413, '请求过大')
      // The film may be open in another host too, which has stored other entries.
      const storeIn = (target: string, isWanted: (name: string) => boolean) => {
        const stored = (haveMoved && readEntries(target)) || others
        const all = Object.entries<string | undefined>({ ...stored, [key]: text })
        store(target, Object.fromEntries(all.filter(([name]) => isWanted(name))))
      }
      if (isPictures(key) || !haveMoved) storeIn(picturesFile!, isPictures)
      if (!isPictures(key) || !haveMoved) storeIn(file!, name => !isPictures(name))
      haveMoved = true
      entries = next
      numbers.set(key, number + 1)
      return { number: number + 1 }
    },
  }
}

/** Removed entries are undefined. */
function store(file: string, entries: Record<string, string | undefined>) {
  try {
    writeJsonAtomic(file, entries)
  } catch (error) {
    throw refuse(507, PROBLEMS[publicErrorCode(error, '')] ?? errorMessage(error))
  }
}

const isPictures = (key: string) => key.startsWith(PICTURES_KEY)

/** Undefined if there is no such file. */
function readEntries(file: string): Record<string, string> | undefined {
  try {
    // A link could lead to any file of the user's.
    const stored = fs.lstatSync(file).isFile() && parseJson(fs.readFileSync(file, 'utf8'))
    if (!isRecord(stored)) return
    const texts = Object.entries(stored).filter(([, text]) => typeof text === 'string')
    return Object.fromEntries(texts) as never
  } catch {
    return // the first host of this film
  }
}
