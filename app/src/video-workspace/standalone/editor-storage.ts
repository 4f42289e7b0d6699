/**
 * Keeps what the editor's page has in its browser's storage, such as changes that are in no version yet. That storage belongs
 * to a browser and an address, and each host has another address.
 */
import fs from 'node:fs'
import path from 'node:path'
import { writeJsonAtomic } from '../../lib/atomic-file'
import { errorMessage, publicErrorCode } from '../../lib/coded-error'
import { type Fields, isRecord, parseJson, textOf } from '../../lib/values'
import { hashOf } from '../engine/project/files'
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
  const main = createEntryFile(path.join(workspace, FILE))
  const pictures = createEntryFile(path.join(workspace, PICTURES_FILE))

  return {
    read(): StoredEntries {
      const entries = { ...main.read(), ...pictures.read() }
      const numbers = Object.entries(entries).map(([key, text]) => [key, numberOf(text)])
      return { film: workspace, entries, numbers: Object.fromEntries(numbers) }
    },

    /** Takes an `EntryWrite`. */
    write(input: Fields): WriteAnswer {
      const key = textOf(input.key)
      const text = typeof input.text === 'string' ? input.text : undefined
      const stored = main.read()
      const { [key]: known, ...others } = { ...stored, ...pictures.read() }
      const number = numberOf(known)
      if (text === known) return { number }
      if (input.number !== undefined && input.number !== number)
        return { number, newer: known ?? '' }
      const next = Object.entries(text === undefined ? others : { ...others, [key]: text })
      const size = next.reduce((sum, [name, { length }]) => sum + name.length + length, 0)
      if (size > MOST_CHARACTERS) throw refuse(413, '请求过大')
      // Earlier versions kept the pictures with all else. They move with the first write.
      const haveMoved = !Object.keys(stored).some(isPictures)
      if (isPictures(key) || !haveMoved) pictures.write(next.filter(([name]) => isPictures(name)))
      if (!isPictures(key) || !haveMoved) main.write(next.filter(([name]) => !isPictures(name)))
      return { number: numberOf(text) }
    },
  }
}

/** Every host of the film writes it, so that it's read again after each change. */
function createEntryFile(file: string) {
  let entries: Record<string, string> = {}
  let stamp = ''

  return {
    read() {
      try {
        const found = fs.lstatSync(file)
        const now = [found.ino, found.mtimeMs, found.size].join()
        // A link could lead to any file of the user's.
        const stored = now !== stamp && found.isFile() && parseJson(fs.readFileSync(file, 'utf8'))
        if (!isRecord(stored)) return entries
        const texts = Object.entries(stored).filter(([, text]) => typeof text === 'string')
        entries = Object.fromEntries(texts) as Record<string, string>
        stamp = now
      } catch {
        // There is none yet, or it's gone. What is known of it is written again.
      }
      return entries
    },

    write(next: [string, string][]) {
      try {
        writeJsonAtomic(file, Object.fromEntries(next))
      } catch (error) {
        throw refuse(507, PROBLEMS[publicErrorCode(error, '')] ?? errorMessage(error))
      }
      entries = Object.fromEntries(next)
    },
  }
}

/** Tells one text from another. No entry has 0. */
const numberOf = (text?: string) =>
  text === undefined ? 0 : Number.parseInt(hashOf(text).slice(0, 12), 16) + 1

const isPictures = (key: string) => key.startsWith(PICTURES_KEY)
