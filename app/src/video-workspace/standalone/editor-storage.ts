/**
 * Keeps what the editor's page has in its browser's storage, such as changes that are in no version yet. That storage belongs
 * to a browser and an address, and each host has another address.
 */
import { randomUUID } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { writeFileAtomic, writeJsonAtomic } from '../../lib/atomic-file'
import { errorMessage, publicErrorCode } from '../../lib/coded-error'
import { type Fields, isRecord, parseJson, textOf } from '../../lib/values'
import { PICTURES_KEY } from '../shared/storedPictures'
import type { StoredEntries, WriteAnswer } from './editor-entries'
import { refuse } from './http-answers'

const FILE = '.video-editor.json'
/** Apart, so that millions of characters aren't written with each letter that the user types. */
const PICTURES_FILE = '.video-editor-pictures.json'
/** Names the host whose page was opened last. Pages of earlier ones would overwrite what that has stored. */
const HOST_FILE = '.video-editor-host'
const OPENED_AGAIN = '这部影片已在新的页面中打开，请在那里继续编辑'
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
  const [file, picturesFile, hostFile] = [FILE, PICTURES_FILE, HOST_FILE].map(name =>
    path.join(workspace, name),
  )
  const host = randomUUID()
  let entries: Record<string, string> = {}
  /** Earlier versions kept the pictures with all else. They move with the first write. */
  let haveMoved = false
  const numbers = new Map<string, number>()
  load()

  function load() {
    const stored = readEntries(file!)
    const next = { ...stored, ...readEntries(picturesFile!) }
    for (const key of new Set([...Object.keys(entries), ...Object.keys(next)]))
      if (entries[key] !== next[key]) numbers.set(key, (numbers.get(key) ?? 0) + 1)
    entries = next
    haveMoved = !Object.keys(stored).some(isPictures)
  }

  /** Whether a page of another host was opened last. */
  function isElsewhere(): boolean {
    try {
      return fs.lstatSync(hostFile!).isFile() && fs.readFileSync(hostFile!, 'utf8') !== host
    } catch {
      return false
    }
  }

  return {
    /** For a page that is opened. */
    read(): StoredEntries {
      if (isElsewhere()) load()
      try {
        writeFileAtomic(hostFile!, host)
      } catch {
        // The first change tells why nothing can be stored.
      }
      return { film: workspace, entries, numbers: Object.fromEntries(numbers) }
    },

    /** Takes an `EntryWrite`. */
    write(input: Fields): WriteAnswer {
      const key = textOf(input.key)
      const text = typeof input.text === 'string' ? input.text : undefined
      if (isElsewhere()) throw refuse(409, OPENED_AGAIN)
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
      const partOf = (isWanted: (name: string) => boolean) =>
        Object.fromEntries(Object.entries(next).filter(([name]) => isWanted(name)))
      if (isPictures(key) || !haveMoved) store(picturesFile!, partOf(isPictures))
      if (!isPictures(key) || !haveMoved)
        store(
          file!,
          partOf(name => !isPictures(name)),
        )
      haveMoved = true
      entries = next
      numbers.set(key, number + 1)
      return { number: number + 1 }
    },
  }
}

function store(file: string, entries: Record<string, string>) {
  try {
    writeJsonAtomic(file, entries)
  } catch (error) {
    throw refuse(507, PROBLEMS[publicErrorCode(error, '')] ?? errorMessage(error))
  }
}

const isPictures = (key: string) => key.startsWith(PICTURES_KEY)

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
