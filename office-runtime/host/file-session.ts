/** One document's file. It is replaced atomically, and only while it is still the file that was read. */
import { randomUUID } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { removeLeftover, retryWhileHeld, writeFlushed } from '../../app/src/lib/atomic-file'
import { codedError } from '../../app/src/lib/coded-error'
import { unreadable } from '../package/failure'
import type { Bytes } from '../package/zip'

const MAX_FILE_BYTES = 512 * 1024 * 1024
/** Without O_NONBLOCK a named pipe in the file's place would be waited for. Windows has neither flag. */
const { O_RDONLY, O_NOFOLLOW = 0, O_NONBLOCK = 0 } = fs.constants

const UNTOUCHED = ['dev', 'ino', 'mode', 'size', 'mtimeNs'] as const

export type FileSession = Awaited<ReturnType<typeof openFileSession>>

export async function openFileSession(filePath: string) {
  let known = await readSnapshot(filePath)

  return {
    /** As it was opened. */
    bytes: known.bytes,

    /** Throws "conflict", "readOnly" or the file system's own error. The caller runs one save at a time. */
    async save(bytes: Bytes, isWanted: () => boolean) {
      const verified = await checkUnchanged()
      if (Buffer.compare(bytes, known.bytes) === 0) return
      // A rename would replace a read-only file, and an administrator passes the access test.
      const isWritable = await fs.promises.access(filePath, fs.constants.W_OK).then(
        () => !!(verified.mode & 0o222n),
        () => false,
      )
      if (!isWritable) throw codedError('readOnly')

      const temporary = path.join(path.dirname(filePath), `.orvo-office-${randomUUID()}.tmp`)
      try {
        await writeFlushed(temporary, bytes, Number(verified.mode) & 0o777)
        if (!isWanted()) throw codedError('unavailable')
        // Nothing may come between the last test and the rename.
        retryWhileHeld(() => {
          if (!agree(statOf(filePath), verified, UNTOUCHED)) throw codedError('conflict')
          fs.renameSync(temporary, filePath)
        })
      } catch (error) {
        removeLeftover(temporary)
        throw error
      }
      known = { bytes, stat: statOf(filePath) }
    },
  }

  async function checkUnchanged(): Promise<fs.BigIntStats> {
    const now = await readSnapshot(filePath)
    if (!agree(now.stat, known.stat, ['dev', 'ino']) || Buffer.compare(now.bytes, known.bytes))
      throw codedError('conflict')
    return now.stat
  }
}

/** Windows' file ids don't fit a number. */
const statOf = (filePath: string) => fs.lstatSync(filePath, { bigint: true })

function agree(one: fs.BigIntStats, other: fs.BigIntStats, fields: readonly Field[]) {
  return fields.every(field => one[field] === other[field])
}
type Field = (typeof UNTOUCHED)[number]

async function readSnapshot(filePath: string): Promise<{ stat: fs.BigIntStats; bytes: Bytes }> {
  const stat = await fs.promises.lstat(filePath, { bigint: true })
  if (!stat.isFile()) throw unreadable('type_mismatch', 'it is no file')
  if (stat.size > MAX_FILE_BYTES) throw unreadable('too_large', 'the file is too large')
  const read = await fs.promises.readFile(filePath, { flag: O_RDONLY | O_NOFOLLOW | O_NONBLOCK })
  // A small buffer is a slice of a pool, all of which would go to the page with it.
  const isOwn = read.buffer.byteLength === read.length
  return { stat, bytes: isOwn ? new Uint8Array(read.buffer) : new Uint8Array(read) }
}
