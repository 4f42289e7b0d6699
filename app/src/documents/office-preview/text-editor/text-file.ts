/**
 * One plain-text file in an editor. It is read as strict UTF-8 and written back with its byte-order mark, line ends
 * and mode, atomically, and only while it is still the file that was read.
 */
import { isUtf8 } from 'node:buffer'
import { randomUUID } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { removeLeftover, retryWhileHeld, writeFlushed } from '../../../lib/atomic-file'
import { codedError } from '../../../lib/coded-error'
import { quietly } from '../../../lib/quietly'

export const MAX_TEXT_BYTES = 10 * 1024 * 1024

const BOM = Buffer.from('\uFEFF')
const SEPARATORS = /\r\n|\r|\n/g
/** Without O_NONBLOCK a named pipe in the file's place would stop the client. Windows has neither flag. */
const { O_RDONLY, O_NOFOLLOW = 0, O_NONBLOCK = 0 } = fs.constants

export interface TextFormat {
  bom: boolean
  /** Every line separator, in the file's order. */
  endings: string[]
  /** The separator of new lines. */
  newline: string
}

interface WriteOptions {
  /** Whether the caller still wants the write. */
  isAlive?: () => boolean
  /** Only for a save that got as far as writing. */
  onResult?: (result: 'success' | 'fail') => void
}

export type TextFileSession = ReturnType<typeof openTextFile>

/** Throws the code "unavailable", "tooLarge" or "encoding", or the file system's own error. */
export function openTextFile(filePath: string) {
  let snapshot = readSnapshot(filePath)
  let { text, ...format } = decodeText(snapshot.bytes)

  return {
    /** As last read or saved, with "\n" between lines. */
    text: () => text,

    /** Also throws "invalid" and "conflict". The caller runs one save at a time. */
    async save(draft: string, { isAlive = () => true, onResult }: WriteOptions = {}) {
      if (!isAlive()) throw codedError('unavailable')
      if (draft === text) return
      const bytes = encodeText(draft, format)
      checkUnchanged()
      fs.accessSync(filePath, fs.constants.W_OK) // a rename would replace a read-only file

      const temporary = path.join(path.dirname(filePath), `.orvo-txt-${randomUUID()}.tmp`)
      try {
        await writeFlushed(temporary, bytes, Number(snapshot.stat.mode) & 0o777)
        // No wait from here on: nothing may come between the last test and the rename.
        if (!isAlive()) throw codedError('unavailable')
        retryWhileHeld(() => {
          checkUnchanged()
          fs.renameSync(temporary, filePath)
        })
        commit(draft, bytes)
      } catch (error) {
        removeLeftover(temporary)
        if (isAlive()) quietly(() => onResult?.('fail'))
        throw error
      }
      quietly(() => onResult?.('success'))
    },
  }

  function checkUnchanged() {
    const now = readSnapshot(filePath)
    const fields = ['dev', 'ino', 'mode'] as const
    const isSameFile = fields.every(field => now.stat[field] === snapshot.stat[field])
    if (!isSameFile || !now.bytes.equals(snapshot.bytes)) throw codedError('conflict')
  }

  /** The mark and the style of new lines stay as found at the start: the saved text may no longer show them. */
  function commit(saved: string, bytes: Buffer) {
    const written = readSnapshot(filePath)
    if (!written.bytes.equals(bytes)) throw codedError('conflict')
    snapshot = written
    text = saved
    format = { ...format, endings: separatorsOf(bytes.toString()) }
  }
}

export function decodeText(bytes: Buffer): TextFormat & { text: string } {
  if (bytes.length > MAX_TEXT_BYTES) throw codedError('tooLarge')
  if (!isUtf8(bytes) || bytes.includes(0)) throw codedError('encoding')
  const bom = bytes.subarray(0, BOM.length).equals(BOM)
  const body = bytes.toString('utf8', bom ? BOM.length : 0)
  const endings = separatorsOf(body)
  return { text: body.replace(/\r\n?/g, '\n'), bom, endings, newline: endings[0] ?? '\n' }
}

export function encodeText(text: string, format: TextFormat): Buffer {
  if (text.length > MAX_TEXT_BYTES) throw codedError('tooLarge')
  if (text.includes('\0') || text.includes('\r')) throw codedError('invalid')
  const bytes = Buffer.from((format.bom ? '\uFEFF' : '') + withSeparators(text, format))
  if (bytes.length > MAX_TEXT_BYTES) throw codedError('tooLarge')
  if (!text.isWellFormed()) throw codedError('invalid')
  return bytes
}

/** While the number of lines is unchanged, each keeps its own separator. */
function withSeparators(text: string, { endings, newline }: TextFormat): string {
  const lines = text.split('\n')
  // A CR and an LF around a line that is now empty would be read as one CRLF, and the line be lost.
  const wouldMerge = (ending: string, at: number) =>
    ending === '\n' && endings[at - 1] === '\r' && lines[at] === ''
  if (lines.length - 1 !== endings.length || endings.some(wouldMerge)) return lines.join(newline)
  return lines.map((line, at) => line + (endings[at] ?? '')).join('')
}

function separatorsOf(text: string): string[] {
  return text.match(SEPARATORS) ?? []
}

function readSnapshot(filePath: string) {
  if (fs.lstatSync(filePath).isSymbolicLink()) throw codedError('unavailable')
  const handle = fs.openSync(filePath, O_RDONLY | O_NOFOLLOW | O_NONBLOCK)
  try {
    const stat = fs.fstatSync(handle, { bigint: true }) // Windows' file ids don't fit a number
    if (!stat.isFile()) throw codedError('unavailable')
    if (stat.size > MAX_TEXT_BYTES) throw codedError('tooLarge')
    // One byte more than expected shows a file that is growing.
    const buffer = Buffer.alloc(Number(stat.size) + 1)
    for (let length = 0; length < buffer.length; ) {
      const count = fs.readSync(handle, buffer, length, buffer.length - length, null)
      if (count === 0) return { stat, bytes: buffer.subarray(0, length) }
      length += count
    }
    throw codedError('unavailable')
  } finally {
    fs.closeSync(handle)
  }
}
