/**
 * The file of one open document. A save replaces it as a whole, but only if it still has the content that this client
 * last read or wrote. The new file keeps the old one's owner, permissions and other metadata.
 */
import { randomUUID } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { isHeld, removeLeftover, writeFlushed } from '../../lib/atomic-file'
import { codedError, publicErrorCode } from '../../lib/coded-error'
import { driveOf, foreignFiles } from '../../lib/foreign-files'
import { quietly } from '../../lib/quietly'
import { withTimeLimit } from '../../lib/time-limit'
import { replaceFile } from './replace-file'

export type Bytes = Uint8Array<ArrayBuffer>

/** O_NONBLOCK keeps the client from waiting for a named pipe in the file's place. Windows has neither flag. */
const { O_RDONLY, O_NOFOLLOW = 0, O_NONBLOCK = 0 } = fs.constants
const READ_FLAGS = O_RDONLY | O_NOFOLLOW | O_NONBLOCK
/** Up to this size the whole file is read and compared right before it is replaced, which takes a few milliseconds. */
const MAX_COMPARED_AT_ONCE = 10 * 1024 * 1024
/** How long reading or writing an empty file may take. A server that is gone may never answer. */
const ANSWER_LIMIT_MS = 20_000
const SLOWEST_BYTES_PER_MS = 200
const STAMPS = ['dev', 'ino', 'size', 'mtimeNs'] as const

const TEMPORARY = /^\.orvo-txt-[0-9a-f-]{36}\.tmp$/
/** How old a temporary file must be to be removed. A younger one may belong to a save on another computer. */
const ABANDONED_AFTER_MS = 24 * 60 * 60 * 1000

interface DocumentFileOptions {
  maxBytes: number
  editable: boolean
}

export interface WriteOptions {
  /** Whether the caller still wants the write. */
  isWanted?: () => boolean
  /** Called with the outcome of the writing, so not for a save that was refused before. */
  onResult?: (result: 'success' | 'fail') => void
}

interface Snapshot {
  stat: fs.BigIntStats
  bytes: Bytes
}

/** Throws the code "unavailable" or "tooLarge", or the file system's own error. */
export async function openDocumentFile(
  openedPath: string,
  { maxBytes, editable }: DocumentFileOptions,
) {
  let filePath = openedPath
  let known = await readSnapshot(filePath, maxBytes)
  /** The drives of calls that are late and still run. Each blocks one of the few file threads, so no other is made there. */
  const lateDrives: string[] = []
  if (editable) removeAbandoned(path.dirname(filePath)).catch(() => {}) // the next document tries again

  return {
    path: () => filePath,
    /** The content that was last read or written. */
    bytes: () => known.bytes,
    isThere: () =>
      foreignFiles.lstat(filePath).then(
        stat => stat.isFile(),
        () => false,
      ),

    /** Also throws "conflict" and "readOnly". The caller runs one save at a time. */
    save(bytes: Bytes, { isWanted = () => true, onResult }: WriteOptions = {}) {
      // The caller takes a late save for a failed one, so it must not go into the file any more.
      return inTime(filePath, bytes.length, isLate =>
        save(bytes, { isWanted: () => isWanted() && !isLate(), onResult }),
      ).catch(error => {
        throw isHeld(error) ? codedError('readOnly') : error // Word lets nobody else write what it has open
      })
    },

    /**
     * Writes a file under a free name beside this one, or at the place the user chose. It is the document's file from then
     * on. Returns its path.
     */
    async saveCopy(bytes: Bytes, chosenPath?: string): Promise<string> {
      const target = chosenPath ?? (await inTime(filePath, 0, reserveCopy))
      await inTime(target, bytes.length, async isLate => {
        try {
          await writeTo(target, bytes, isLate)
        } catch (error) {
          if (!chosenPath) await removeReserved(target)
          throw error
        }
      })
      filePath = target
      known = { bytes, stat: statOf(target) }
      return target
    },

    /** Writes a copy at the place that the user has chosen. The document's own file stays the same. */
    exportCopy: (bytes: Bytes, chosenPath: string) =>
      inTime(chosenPath, bytes.length, isLate => writeTo(chosenPath, bytes, isLate)),

    /** Returns another text each time that somebody else has written the file, or undefined if nobody has. */
    async foreignStamp(): Promise<string | undefined> {
      const stat = await foreignFiles.lstat(filePath)
      return areStampsEqual(stat, known.stat) ? undefined : STAMPS.map(stamp => stat[stamp]).join()
    },

    /** Returns what others have written since. After `accept`, the next save replaces that content. */
    readChange: () => inTime(filePath, known.bytes.length, readChange),
  }

  async function readChange() {
    const stat = await foreignFiles.lstat(filePath)
    if (areStampsEqual(stat, known.stat)) return
    const found = await readSnapshot(filePath, maxBytes)
    const accept = () => {
      known = found
    }
    if (!isSame(found.bytes, known.bytes)) return { bytes: found.bytes, accept }
    accept()
  }

  async function save(
    bytes: Bytes,
    { isWanted, onResult }: WriteOptions & { isWanted(): boolean },
  ) {
    if (!isWanted()) throw codedError('unavailable')
    const found = await readSnapshot(filePath, maxBytes)
    if (!isSame(found.bytes, known.bytes)) throw codedError('conflict')
    if (isSame(bytes, known.bytes)) return
    await requireWritable(filePath, found.stat)
    try {
      await writeBeside(filePath, bytes, found.stat.mode, temporary => {
        if (!isWanted()) throw codedError('unavailable')
        replaceFile(filePath, temporary, () => requireUntouched(found))
      })
      known = { bytes, stat: statOf(filePath) }
    } catch (error) {
      if (isWanted()) quietly(() => onResult?.('fail'))
      throw error
    }
    quietly(() => onResult?.('success'))
  }

  function writeTo(target: string, bytes: Bytes, isLate: () => boolean) {
    return writeBeside(target, bytes, copyMode(), temporary => {
      if (isLate()) throw codedError('unavailable')
      replaceFile(target, temporary)
    })
  }

  async function reserveCopy(isLate: () => boolean) {
    const name = await reserveName(filePath, copyMode())
    if (isLate()) await removeReserved(name)
    return name
  }

  /**
   * Fails when the system takes too long. A save that never ended would keep the document, its window and the client open
   * without a word.
   */
  async function inTime<Result>(
    place: string,
    size: number,
    work: (isLate: () => boolean) => Promise<Result>,
  ): Promise<Result> {
    const drive = driveOf(place)
    if (lateDrives.includes(drive)) throw codedError('unavailable')
    let isLate = false
    const working = work(() => isLate)
    const halfMs = (ANSWER_LIMIT_MS + size / SLOWEST_BYTES_PER_MS) / 2
    const giveUp = () => {
      isLate = true
      lateDrives.push(drive)
      const noteEnd = () => void lateDrives.splice(lateDrives.indexOf(drive), 1)
      working.then(noteEnd, noteEnd)
      throw codedError('unavailable')
    }
    // If the computer sleeps meanwhile, that ends only one half, and the system has the other one to answer.
    return withTimeLimit(working, halfMs, () => withTimeLimit(working, halfMs, giveUp))
  }

  /** The copy of a read-only file can be edited. */
  function copyMode() {
    return known.stat.mode | 0o200n
  }

  /** Throws when somebody else has changed the file. Called right before the rename, without a wait between the two. */
  function requireUntouched(found: Snapshot) {
    const stat = statOf(filePath)
    const isLarge = found.bytes.length > MAX_COMPARED_AT_ONCE
    const isUntouched = isLarge
      ? areStampsEqual(stat, found.stat)
      : stat.isFile() && isSame(fs.readFileSync(filePath), found.bytes)
    if (!isUntouched) throw codedError('conflict')
  }
}

const isSame = (one: Uint8Array, other: Uint8Array) => Buffer.compare(one, other) === 0
/** Windows' file ids don't fit a number. */
const statOf = (filePath: string) => fs.lstatSync(filePath, { bigint: true })
const areStampsEqual = (one: fs.BigIntStats, other: fs.BigIntStats) =>
  one.isFile() && STAMPS.every(stamp => one[stamp] === other[stamp])

async function readSnapshot(filePath: string, maxBytes: number): Promise<Snapshot> {
  const stat = await foreignFiles.lstat(filePath)
  if (!stat.isFile()) throw codedError('unavailable')
  if (stat.size > maxBytes) throw codedError('tooLarge')
  const read = await fs.promises.readFile(filePath, { flag: READ_FLAGS })
  if (read.length > maxBytes) throw codedError('tooLarge')
  // A small buffer is a slice of a pool, all of which would go to the page with it.
  const isOwn = read.buffer.byteLength === read.length
  return { stat, bytes: isOwn ? new Uint8Array(read.buffer) : new Uint8Array(read) }
}

/** A rename would replace even a read-only file, and the access test always succeeds for an administrator. */
async function requireWritable(filePath: string, { mode }: fs.BigIntStats) {
  const isAllowed = await fs.promises.access(filePath, fs.constants.W_OK).then(
    () => true,
    () => false,
  )
  if (!isAllowed || !(mode & 0o222n)) throw codedError('readOnly')
}

/** Writes a temporary file beside the target. `use` moves it into place, and must not wait for anything. */
async function writeBeside(
  filePath: string,
  bytes: Bytes,
  mode: bigint,
  use: (temporary: string) => void,
) {
  const temporary = path.join(path.dirname(filePath), `.orvo-txt-${randomUUID()}.tmp`)
  try {
    await writeFlushed(temporary, bytes, Number(mode) & 0o777)
    use(temporary)
  } catch (error) {
    removeLeftover(temporary)
    throw error
  }
}

/** Reserves a free name for a copy: the file's own name if that is free, and otherwise a numbered one. */
async function reserveName(filePath: string, mode: bigint): Promise<string> {
  const { dir, name, ext } = path.parse(filePath)
  for (let number = 1; ; number++) {
    const candidate = number === 1 ? filePath : path.join(dir, `${name} (${number})${ext}`)
    try {
      await fs.promises.writeFile(candidate, '', { flag: 'wx', mode: Number(mode) & 0o777 })
      return candidate
    } catch (error) {
      if (publicErrorCode(error, '') !== 'EEXIST') throw error
    }
  }
}

/** Somebody else may have written the file meanwhile. */
async function removeReserved(filePath: string) {
  const stat = await fs.promises.lstat(filePath).catch(() => undefined)
  if (stat?.isFile() && !stat.size) await fs.promises.rm(filePath).catch(() => {})
}

/** A client that is killed in the middle of a save leaves its temporary file, with the draft, in the user's folder. */
async function removeAbandoned(folder: string) {
  for (const name of await fs.promises.readdir(folder)) {
    if (!TEMPORARY.test(name)) continue
    const leftover = path.join(folder, name)
    const { mtimeMs } = await fs.promises.stat(leftover)
    if (Date.now() - mtimeMs > ABANDONED_AFTER_MS) await fs.promises.rm(leftover)
  }
}
