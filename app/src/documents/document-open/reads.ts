/** Gives a page the bytes of a document, whole or in chunks, and notices when the file changes meanwhile. */
import { createHash, type Hash, randomUUID } from 'node:crypto'
import type { Stats } from 'node:fs'
import fs, { type FileHandle } from 'node:fs/promises'
import { codedError } from '../../lib/coded-error'
import { foreignFiles } from '../../lib/foreign-files'
import { sha256 } from '../../lib/sha256'
import {
  type DocumentEntries,
  type DocumentEntry,
  isInPlace,
  type Owner,
  originOf,
  validateDocumentStat,
} from './entries'

export const READ_CHUNK_BYTES = 256 * 1024
const MAX_SNAPSHOT_BYTES = 64 * 1024 ** 2
/**
 * Each session keeps a file handle open, so their number is bounded.
 */
const MAX_READS = 8
const READ_IDLE_MS = 60_000
/**
 * Size and times reveal a write, device and inode another file under the same path.
 */
const VERSION_FIELDS = ['size', 'mtimeMs', 'ctimeMs', 'dev', 'ino'] as const
/** Without O_NONBLOCK, opening a named pipe that has taken the file's place would never return. */
const READ_ONLY = fs.constants.O_RDONLY | (fs.constants.O_NONBLOCK ?? 0)

/**
 * What was true when the read began. `checkRead` compares the present with it, so it must not be
 * updated later.
 */
interface OpenDocument {
  entry: DocumentEntry
  owner: Owner
  origin: string | undefined
  handle: FileHandle
  stat: Stats
}

/**
 * `hash` covers exactly the bytes before `offset`, so the two must advance together.
 */
interface DocumentReadSession extends OpenDocument {
  readId: string
  offset: number
  hash: Hash
  busy: boolean
  idleTimer: NodeJS.Timeout
}

export function createDocumentReads(owned: DocumentEntries['owned']) {
  const sessions = new Map<unknown, DocumentReadSession>()

  return {
    async snapshot(fileId: unknown, owner: Owner) {
      const entry = requireOwned(fileId, owner)
      if (!(await isInPlace(entry))) throw codedError('FILE_CHANGED')
      const bytes = await readWhole(entry.realPath)
      // Place and ownership are checked again after the read, since either may have changed while
      // it was awaited.
      if (!(await isInPlace(entry))) throw codedError('FORBIDDEN')
      requireOwned(fileId, owner)
      const versionTag = sha256(bytes)
      return { name: entry.name, bytes, versionTag }
    },

    async beginRead(fileId: unknown, owner: Owner) {
      const entry = requireOwned(fileId, owner)
      // The page collects the chunks in its own storage, which a session without a disk would keep in memory.
      if (!owner.contents.session.isPersistent()) throw codedError('DISK_STAGING_UNAVAILABLE')
      // Taken before the first `await`, so a frame that navigates meanwhile fails the origin check
      // in `checkRead`.
      const origin = originOf(owner)
      if (!(await isInPlace(entry))) throw codedError('FILE_CHANGED')
      requireRoom()
      const handle = await fs.open(entry.realPath, READ_ONLY)
      try {
        const document = { entry, owner, origin, handle, stat: await handle.stat() }
        validateDocumentStat(document.stat)
        await checkRead(document)
        // Other calls may have filled the room during the awaits above. No `await` lies between
        // this check and `startSession`, so the limit holds: of nine simultaneous calls, all can
        // pass the first check but the ninth fails here.
        requireRoom()
        const { readId, stat } = startSession(document)
        return { readId, name: entry.name, size: stat.size, chunkBytes: READ_CHUNK_BYTES }
      } catch (error) {
        // Until a session exists, nothing else would close the handle.
        await handle.close()
        throw error
      }
    },

    async readChunk(readId: unknown, owner: Owner) {
      // Stays outside the `try`: a call refused here must neither end the session nor clear the
      // `busy` mark of the call that holds it.
      const session = occupy(readId, owner)
      try {
        await checkRead(session)
        // A file of 262147 bytes gives chunks of 262144 and 3 bytes, then empty ones.
        const bytes = new Uint8Array(Math.min(READ_CHUNK_BYTES, session.stat.size - session.offset))
        const length = await fill(session.handle, bytes, session.offset)
        if (length < bytes.length) throw codedError('FILE_CHANGED')
        // Checked before the state advances, so bytes read during a change are neither hashed nor
        // returned.
        await checkRead(session)
        session.offset += length
        session.hash.update(bytes)
        session.idleTimer.refresh()
        return { bytes }
      } catch (error) {
        // A failed chunk can't be retried: the session is gone and the page must begin a new read.
        await end(session)
        throw error
      } finally {
        session.busy = false
      }
    },

    // Closes the session whatever the outcome. With `complete` set but bytes left, as at offset 0
    // of 4, it throws `INCOMPLETE_READ` and still frees the place.
    async endRead(readId: unknown, owner: Owner, complete = false) {
      const session = occupy(readId, owner)
      try {
        if (!complete) return {}
        await checkRead(session)
        if (session.offset !== session.stat.size) throw codedError('INCOMPLETE_READ')
        return { versionTag: session.hash.digest('hex') }
      } finally {
        await end(session)
      }
    },

    dispose: () => Promise.all([...sessions.values()].map(end)),
  }

  function requireOwned(fileId: unknown, owner: Owner): DocumentEntry {
    const entry = owned(fileId, owner)
    if (!entry) throw codedError('FORBIDDEN')
    return entry
  }

  function requireRoom() {
    if (sessions.size >= MAX_READS) throw codedError('READ_BUSY')
  }

  /** Throws when the file has changed: the open handle shows a write to it, and the path another file in its place. */
  async function checkRead({ entry, owner, origin, handle, stat }: OpenDocument) {
    const requireSameOwner = () => {
      if (!owned(entry.fileId, owner) || originOf(owner) !== origin) throw codedError('FORBIDDEN')
    }
    requireSameOwner()
    // If the path has vanished, its `stat` rejects and that error, such as `ENOENT`, reaches the
    // caller instead of `FILE_CHANGED`.
    const [inPlace, ...stats] = await Promise.all([
      isInPlace(entry),
      handle.stat(),
      foreignFiles.stat(entry.realPath),
    ])
    const isSame = stats.every(now => VERSION_FIELDS.every(field => now[field] === stat[field]))
    if (!inPlace || !isSame) throw codedError('FILE_CHANGED')
    // Repeated because ownership or origin may have changed during the await.
    requireSameOwner()
  }

  function startSession(document: OpenDocument): DocumentReadSession {
    // The timer is unreferenced, so a forgotten read does not keep the process running.
    const session: DocumentReadSession = {
      ...document,
      readId: randomUUID(),
      offset: 0,
      hash: createHash('sha256'),
      busy: false,
      idleTimer: setTimeout(() => end(session), READ_IDLE_MS).unref(),
    }
    sessions.set(session.readId, session)
    return session
  }

  // An unknown id and another owner's id give the same error. Finding and marking happen without
  // an `await`, so two calls can't both take the session.
  function occupy(readId: unknown, { frame, contents }: Owner): DocumentReadSession {
    const session = sessions.get(readId)
    if (session?.owner.frame !== frame || session.owner.contents !== contents)
      throw codedError('FORBIDDEN')
    if (session.busy) throw codedError('READ_BUSY')
    session.busy = true
    return session
  }

  async function end({ readId, idleTimer, handle }: DocumentReadSession) {
    // Removed before the handle closes, so that no new call can find a session whose handle is
    // closing.
    sessions.delete(readId)
    clearTimeout(idleTimer)
    await handle.close().catch(() => {}) // nothing was written
  }
}

/** Reads into one byte more than the file should have, to notice when it grows. The result is cut to its exact size. */
async function readWhole(filePath: string): Promise<Uint8Array> {
  const handle = await fs.open(filePath, READ_ONLY)
  try {
    const stat = await handle.stat()
    validateDocumentStat(stat)
    if (stat.size > MAX_SNAPSHOT_BYTES) throw codedError('SNAPSHOT_TOO_LARGE')
    // For a file of 4 bytes the room is 5: filling 4 is right, filling 5 shows growth.
    const room = new Uint8Array(stat.size + 1)
    const length = await fill(handle, room, 0)
    if (length > stat.size) throw codedError('FILE_CHANGED')
    // Shortens the buffer itself, not just the view, so the spare byte does not travel with the
    // result. `room` is detached afterwards.
    return new Uint8Array(room.buffer.transferToFixedLength(length))
  } finally {
    await handle.close()
  }
}

/** Returns how many bytes there were. */
async function fill(handle: FileHandle, room: Uint8Array, position: number): Promise<number> {
  let length = 0
  while (length < room.length) {
    // A read may return fewer bytes than asked for, so it repeats from where the last one stopped
    // until the room is full or the file ends.
    const { bytesRead } = await handle.read(room, length, room.length - length, position + length)
    if (bytesRead === 0) break
    length += bytesRead
  }
  return length
}
