/** One plain-text file in an editor. It is read as strict UTF-8, and written back with its byte-order mark and line ends. */
import { isUtf8 } from 'node:buffer'
import { codedError } from '../../../lib/coded-error'
import { type Bytes, openDocumentFile, type WriteOptions } from '../../saving/document-file'

export const MAX_TEXT_BYTES = 10 * 1024 * 1024

const BOM = Buffer.from('\uFEFF')
const LF = 10
const CR = 13
const CRLF = 0

interface TextFormat {
  bom: boolean
  /** Every line separator, in the file's order: LF, CR or CRLF. One byte each, as a file can consist of them. */
  endings: Uint8Array
  /** The separator of new lines. */
  newline: number
}

export type TextFileSession = Awaited<ReturnType<typeof openTextFile>>

/** Throws the code "unavailable", "tooLarge" or "encoding", or the file system's own error. */
export async function openTextFile(filePath: string, { editable = true } = {}) {
  const file = await openDocumentFile(filePath, { maxBytes: MAX_TEXT_BYTES, editable })
  let { text, ...format } = decodeText(file.bytes())

  return {
    path: file.path,
    isThere: file.isThere,
    /** As last read or saved, with "\n" between lines. */
    text: () => text,

    /** Also throws "invalid", "conflict" and "readOnly". The caller runs one save at a time. */
    async save(draft: string, options?: WriteOptions) {
      if (draft !== text) await write(draft, bytes => file.save(bytes, options))
    },

    /** Throws as `save` does, but for "conflict". */
    saveCopy: (draft: string, chosenPath?: string) =>
      write(draft, bytes => file.saveCopy(bytes, chosenPath)),
    exportCopy: async (draft: string, chosenPath: string) =>
      file.exportCopy(encodeText(draft, format).bytes, chosenPath),

    /** Offers what others have written since, which counts as read once `show` returns true. */
    async refresh(show: (text: string) => Promise<boolean>) {
      const change = await file.readChange()
      if (!change) return
      const read = decodeText(change.bytes)
      if (!(await show(read.text))) return
      change.accept()
      ;({ text, ...format } = read)
    },
  }

  /** The mark and the style of new lines stay as found at the start: the saved text may no longer show them. */
  async function write<Result>(draft: string, save: (bytes: Bytes) => Promise<Result>) {
    const { bytes, endings } = encodeText(draft, format)
    const result = await save(bytes)
    text = draft
    format = { ...format, endings }
    return result
  }
}

function decodeText(file: Bytes): TextFormat & { text: string } {
  const bytes = Buffer.from(file.buffer, file.byteOffset, file.length)
  if (!isUtf8(bytes) || bytes.includes(0)) throw codedError('encoding')
  const bom = bytes.subarray(0, BOM.length).equals(BOM)
  const { text, endings } = splitSeparators(bytes.subarray(bom ? BOM.length : 0))
  return { text, bom, endings, newline: endings[0] ?? LF }
}

function encodeText(text: string, format: TextFormat): { bytes: Bytes; endings: Uint8Array } {
  if (text.length > MAX_TEXT_BYTES) throw codedError('tooLarge')
  if (text.includes('\0') || text.includes('\r')) throw codedError('invalid')
  const lines = Buffer.from((format.bom ? '\uFEFF' : '') + text)
  const endings = endingsFor(lines, format)
  const bytes = withSeparators(lines, endings)
  if (bytes.length > MAX_TEXT_BYTES) throw codedError('tooLarge')
  if (!text.isWellFormed()) throw codedError('invalid')
  return { bytes, endings }
}

/** The text gets "\n" between its lines. */
function splitSeparators(bytes: Buffer): { text: string; endings: Uint8Array } {
  const lines = Buffer.allocUnsafe(bytes.length)
  const endings = new Uint8Array(bytes.length)
  let [length, count] = [0, 0]
  for (let at = 0; at < bytes.length; at++) {
    const byte = bytes[at]!
    const isPair = byte === CR && bytes[at + 1] === LF
    if (byte === CR || byte === LF) endings[count++] = isPair ? CRLF : byte
    lines[length++] = byte === CR ? LF : byte
    if (isPair) at++
  }
  return { text: lines.toString('utf8', 0, length), endings: endings.slice(0, count) }
}

/** While the number of lines is unchanged, each keeps its own separator. */
function endingsFor(lines: Buffer, { endings, newline }: TextFormat): Uint8Array {
  let count = 0
  let wouldMerge = false
  for (let at = 0; at < lines.length; at++) {
    if (lines[at] !== LF) continue
    // A CR and an LF around a line that is now empty would be read as one CRLF, and the line be lost.
    wouldMerge ||= lines[at - 1] === LF && endings[count - 1] === CR && endings[count] === LF
    count++
  }
  return count === endings.length && !wouldMerge ? endings : new Uint8Array(count).fill(newline)
}

function withSeparators(lines: Buffer, endings: Uint8Array): Bytes {
  const bytes = Buffer.allocUnsafe(lines.length + endings.length)
  let [length, line] = [0, 0]
  for (let at = 0; at < lines.length; at++) {
    const byte = lines[at]!
    const ending = byte === LF ? endings[line++] : undefined
    if (ending === CR || ending === CRLF) bytes[length++] = CR
    if (ending !== CR) bytes[length++] = byte
  }
  return bytes.subarray(0, length)
}
