/**
 * Keeps what the editor's page would have in its browser's storage, such as changes that are in no version yet: that storage
 * belongs to a browser and an address, and each host has another address. The stored file also names the page that has the
 * film, so that no other one writes.
 */
import { randomUUID } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { writeFileAtomic } from '../../lib/atomic-file'
import { errorMessage, publicErrorCode } from '../../lib/coded-error'
import { type Fields, fieldsOf, isRecord, parseJson, textOf } from '../../lib/values'
import { PICTURES_KEY } from '../shared/storedPictures'
import { type Entries, SESSION, TAKEN, type TakenFilm } from './editor-entries'
import { refuse } from './http-answers'

const FILE = '.video-editor.json'
/** Apart, so that millions of characters aren't written with each letter that the user types. */
const PICTURES_FILE = '.video-editor-pictures.json'
const PICTURES = `${PICTURES_KEY}${SESSION}`
/** Names the page, among the entries. */
const PAGE = 'page'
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
  const file = path.join(workspace, FILE)
  const picturesFile = path.join(workspace, PICTURES_FILE)
  /** The page that has the film, and its entries but for the pictures: as stored, or as they will be once that is possible. */
  let page: string | undefined
  let entries: Entries = {}
  /** The file's text when it was last read or written here. */
  let known: string | undefined

  /** Another host of this film may have written the file. If it's gone, the next write restores it. */
  function readStored() {
    const text = read(file)
    if (text === undefined || text === known) return
    const { [PAGE]: name, ...others } = parse(text)
    page = name
    entries = others
    known = text
  }

  function store(next: Entries) {
    // What was never read is not replaced: another program may have held the file then.
    const stored = read(file)
    if (stored !== undefined && stored !== known) throw refuse(507, `无法读取 ${file}`)
    // Earlier versions kept the pictures with all else.
    const { [PICTURES]: pictures, ...others } = next
    if (pictures !== undefined) write(picturesFile, { [PICTURES]: pictures })
    known = write(file, { ...others, [PAGE]: page })
    entries = others
  }

  return {
    /** Gives the film to a new page, also if that can't be stored yet. */
    take(): TakenFilm {
      let pictures: Entries = {}
      attempt(readStored)
      attempt(() => {
        pictures = parse(read(picturesFile) ?? '{}')
      })
      const taken = { film: workspace, before: page, entries: { ...entries, ...pictures } }
      page = randomUUID()
      attempt(() => store(entries))
      return { ...taken, page }
    },

    /** Refuses a page if another one has been opened since. */
    check(name: string | undefined) {
      attempt(readStored)
      if (name !== page) throw refuse(TAKEN, '影片已在另一个页面中打开')
    },

    /** Takes an `EntryWrite` of the page that has the film. */
    write({ key, text }: Fields) {
      store({ ...entries, [textOf(key)]: textOf(text) })
    },
  }
}

/** What fails here fails again when the page stores something, as it does once it has opened. It then hears the reason. */
function attempt(step: () => void) {
  try {
    step()
  } catch {}
}

/** Undefined only if there is no such file. */
function read(file: string): string | undefined {
  try {
    // A link could lead to any file of the user's.
    const text = fs.lstatSync(file).isFile() ? fs.readFileSync(file, 'utf8') : ''
    if (isRecord(parseJson(text))) return text
  } catch (error) {
    if (publicErrorCode(error, '') === 'ENOENT') return
  }
  throw refuse(507, `无法读取 ${file}`)
}

function parse(text: string): Entries {
  const texts = Object.entries(fieldsOf(parseJson(text))).filter(
    ([, text]) => typeof text === 'string',
  )
  return Object.fromEntries(texts) as Entries
}

/** Returns the text that the file then has. What can't be read isn't replaced. */
function write(file: string, entries: Record<string, string | undefined>): string {
  const text = JSON.stringify(entries)
  if (text.length > MOST_CHARACTERS) throw refuse(413, '请求过大')
  if (text === read(file)) return text
  try {
    // Whoever may read the film's folder may read this too.
    writeFileAtomic(file, text, { mode: fs.statSync(path.dirname(file)).mode & 0o666 })
  } catch (error) {
    throw refuse(507, PROBLEMS[publicErrorCode(error, '')] ?? errorMessage(error))
  }
  return text
}
