/**
 * Writes the members of an open ZIP archive into a folder, which may hold some of them from an interrupted extraction.
 */
import fs from 'node:fs'
import path from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { promisify } from 'node:util'
import { publicErrorCode } from '../../lib/coded-error'
import { ZIP_ENTRY_DAMAGED, type ZipArchive, type ZipEntry } from '../../lib/zip-reader'
import { ArchiveDeployError, throwIfAborted } from './archive-error'
import { assertLinkStaysInside, liesOutside, unsafeEntry } from './member-paths'
import { type ArchiveLayout, planExtraction } from './member-tree'

export const WINDOWS_FILE_RETRY_COUNT = 20
const WINDOWS_FILE_RETRY_DELAY_MS = 250
export const RETRYABLE_FILE_CODES: readonly string[] = ['EACCES', 'EBUSY', 'EPERM']
/** A runtime is mostly small files, and one at a time would leave the thread pool idle. */
const PARALLEL_FILES = 8
const MAX_LINK_BYTES = 4096

// Plain descriptors: a file handle is one more native object for each of thousands of files.
const open = promisify(fs.open)
const write = promisify(fs.write)
const fstat = promisify(fs.fstat)
const fchmod = promisify(fs.fchmod)
const close = promisify(fs.close)

interface ZipTarget extends ArchiveLayout {
  /** An absolute path. */
  destination: string
  windows: boolean
  signal: AbortSignal
}

interface ZipExtraction extends ZipTarget {
  beforeWriting?: (fileSizes: number[]) => Promise<void>
}

export async function extractZip(archive: ZipArchive, extraction: ZipExtraction): Promise<void> {
  const { destination, signal } = extraction
  const { targets, links, fileSizes } = await planZipExtraction(archive, extraction)
  await extraction.beforeWriting?.(fileSizes)
  await fs.promises.mkdir(destination, { recursive: true })
  const tree = await createTreeWriter(archive, extraction)
  const writes = createWritePool()
  try {
    for (const [index, entry] of archive.entries.entries()) {
      throwIfAborted(signal)
      const target = targets[index]
      const linkText = links.get(entry)
      if (!target) continue
      if (entry.isDirectory) await tree.makeFolder(target, entry)
      else if (linkText === undefined) await writes.add(target, () => tree.writeFile(target, entry))
      else {
        await writes.finish() // a link changes where other members land
        await tree.writeLink(target, entry, linkText)
      }
    }
  } finally {
    await writes.finish()
  }
}

/** Rejects when the archive could not be extracted there. Nothing is written. */
export function planZipExtraction(archive: ZipArchive, { signal, ...target }: ZipTarget) {
  return planExtraction(archive.entries, {
    ...target,
    async readLink(entry) {
      throwIfAborted(signal)
      if (entry.size > MAX_LINK_BYTES) throw unsafeEntry(entry.path, 'symlink')
      const bytes = await archive.read(entry, { maxBytes: MAX_LINK_BYTES, signal }).catch(error => {
        throw asMemberError(error, entry)
      })
      return bytes.toString()
    },
  })
}

/** Turns the ZIP reader's error for a damaged member into the one that the extractor's callers know. */
export function asMemberError(error: unknown, entry: ZipEntry): unknown {
  if (publicErrorCode(error, '') !== ZIP_ENTRY_DAMAGED) return error
  const message = `archive entry failed CRC check: ${entry.path}`
  return new ArchiveDeployError('ARCHIVE_ENTRY_CRC_MISMATCH', message, { cause: error })
}

async function createTreeWriter(archive: ZipArchive, extraction: ZipExtraction) {
  const { destination, windows, signal } = extraction
  const realPathOf = (folder: string) => (windows ? folder : fs.promises.realpath(folder))
  const root = await realPathOf(destination)
  const realFolders = new Map<string, Promise<string>>()
  /** Permissions that the umask was seen to leave alone: such files need no further call. */
  const unmasked = new Set<number>()

  /** Returns the folder's real path. It is made level by level, since any level may be a link. */
  function makeFolder(folder: string, entry: ZipEntry): Promise<string> | string {
    if (folder === destination) return root
    let real = realFolders.get(folder)
    if (!real) {
      real = makeLevel(folder, entry)
      realFolders.set(folder, real)
      real.catch(() => realFolders.delete(folder)) // the caller gets the error, and may try again
    }
    return real
  }

  async function makeLevel(folder: string, entry: ZipEntry): Promise<string> {
    const place = await placeOf(folder, entry)
    try {
      await fs.promises.mkdir(place)
      return place
    } catch (error) {
      if (publicErrorCode(error, '') !== 'EEXIST') throw error
    }
    const real = await realPathOf(place)
    if (liesOutside(root, real)) throw unsafeEntry(entry.path)
    return real
  }

  async function placeOf(target: string, entry: ZipEntry): Promise<string> {
    return path.join(await makeFolder(path.dirname(target), entry), path.basename(target))
  }

  /** Security software on Windows holds a file open for a while after it has been written. */
  async function writeFile(target: string, entry: ZipEntry): Promise<void> {
    for (let retries = windows ? WINDOWS_FILE_RETRY_COUNT : 0; ; retries--) {
      try {
        return await writeOnce(await placeOf(target, entry), entry)
      } catch (error) {
        throwIfAborted(signal)
        const isHeld = RETRYABLE_FILE_CODES.includes(publicErrorCode(error, ''))
        if (!isHeld || retries === 0) throw asMemberError(error, entry)
        await delay(WINDOWS_FILE_RETRY_DELAY_MS, undefined, { signal })
      }
    }
  }

  async function writeOnce(place: string, entry: ZipEntry): Promise<void> {
    const permissions = windows ? 0 : entry.mode & 0o777
    const file = await (windows
      ? open(place, 'w')
      : replacing(place, () => open(place, 'wx', permissions || undefined)))
    try {
      for await (const chunk of archive.chunks(entry, { signal })) await writeAll(file, chunk)
      if (permissions && !unmasked.has(permissions)) await undoUmask(file, permissions)
    } finally {
      await close(file)
    }
  }

  async function undoUmask(file: number, permissions: number): Promise<void> {
    if (((await fstat(file)).mode & 0o777) === permissions) unmasked.add(permissions)
    else await fchmod(file, permissions)
  }

  /** Checks the link again where it really lies: an interrupted extraction may have left links in its path. */
  async function writeLink(target: string, entry: ZipEntry, text: string): Promise<void> {
    const place = await placeOf(target, entry)
    assertLinkStaysInside(root, place, text, entry.path)
    await replacing(place, () => fs.promises.symlink(text, place))
    realFolders.clear()
  }

  return { makeFolder, writeFile, writeLink }
}

/**
 * What an interrupted extraction left may be read-only or a link, and macOS kills a program that
 * was rewritten in place after it had run. So it is removed, never overwritten.
 */
async function replacing<Result>(place: string, create: () => Promise<Result>): Promise<Result> {
  try {
    return await create()
  } catch (error) {
    if (publicErrorCode(error, '') !== 'EEXIST') throw error
    await fs.promises.unlink(place)
    return create()
  }
}

async function writeAll(file: number, bytes: Buffer): Promise<void> {
  for (let done = 0; done < bytes.length; ) done += (await write(file, bytes, done)).bytesWritten
}

/** Runs a few writes at once. The first failure is thrown by the next call. */
function createWritePool() {
  const running = new Map<string, Promise<void>>()
  const failures: unknown[] = []

  return {
    async add(target: string, task: () => Promise<void>) {
      // Two members may name one file, also by case alone: the later one wins.
      const key = target.normalize().toLowerCase()
      await running.get(key)
      if (running.size >= PARALLEL_FILES) await Promise.race(running.values())
      if (failures.length > 0) throw failures[0]
      const done = task().catch(error => void failures.push(error))
      running.set(
        key,
        done.then(() => void running.delete(key)),
      )
    },

    async finish() {
      await Promise.all(running.values())
      if (failures.length > 0) throw failures[0]
    },
  }
}
