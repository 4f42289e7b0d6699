/** One plain-text file in an editor. It is read as strict UTF-8, and written back with its byte-order mark and line ends. */
import { isUtf8 } from 'node:buffer'
import { codedError } from '../../../lib/coded-error'
import { difference } from '../../../lib/text-difference'
import { type Bytes, openDocumentFile, type WriteOptions } from '../../saving/document-file'

export const MAX_TEXT_BYTES = 10 * 1024 * 1024

const BOM = Buffer.from('\uFEFF')
const LF = 10
const CR = 13
const CRLF = 0

interface ReadText {
  /** With "\n" between lines. */
  text: string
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
  let read = decodeText(file.bytes())

  return {
    path: file.path,
    isThere: file.isThere,
    /** As last read or saved, with "\n" between lines. */
    text: () => read.text,

    /** Also throws "invalid", "conflict" and "readOnly". The caller runs one save at a time. */
    async save(draft: string, options?: WriteOptions) {
      if (draft !== read.text) await write(draft, bytes => file.save(bytes, options))
    },

    /** Throws as `save` does, but for "conflict". */
    saveCopy: (draft: string, chosenPath?: string) =>
      write(draft, bytes => file.saveCopy(bytes, chosenPath)),
    exportCopy: async (draft: string, chosenPath: string) =>
      file.exportCopy(encodeText(draft, read).bytes, chosenPath),

    /** Offers what others have written since, which counts as read once `show` returns true. */
    async refresh(show: (text: string) => Promise<boolean>) {
      const change = await file.readChange()
      if (!change) return
      const changed = decodeText(change.bytes)
      if (!(await show(changed.text))) return
      change.accept()
      read = changed
    },
  }

  /** The mark and the style of new lines stay as found at the start: the saved text may no longer show them. */
  async function write<Result>(draft: string, save: (bytes: Bytes) => Promise<Result>) {
    const { bytes, endings } = encodeText(draft, read)
    const result = await save(bytes)
    read = { ...read, text: draft, endings }
    return result
  }
}

function decodeText(file: Bytes): ReadText {
  const bytes = Buffer.from(file.buffer, file.byteOffset, file.length)
  if (!isUtf8(bytes) || bytes.includes(0)) throw codedError('encoding')
  const bom = bytes.subarray(0, BOM.length).equals(BOM)
  const { text, endings } = splitSeparators(bytes.subarray(bom ? BOM.length : 0))
  return { text, bom, endings, newline: usualSeparator(endings) }
}

function encodeText(draft: string, read: ReadText): { bytes: Bytes; endings: Uint8Array } {
  if (draft.length > MAX_TEXT_BYTES) throw codedError('tooLarge')
  if (draft.includes('\0') || draft.includes('\r')) throw codedError('invalid')
  const lines = Buffer.from((read.bom ? '\uFEFF' : '') + draft)
  const endings = endingsFor(draft, read)
  const bytes = withSeparators(lines, endings)
  if (bytes.length > MAX_TEXT_BYTES) throw codedError('tooLarge')
  if (!draft.isWellFormed()) throw codedError('invalid')
  return { bytes, endings }
}

/** Of new lines: the more frequent one, and CR only in a file that has nothing else. */
function usualSeparator(endings: Uint8Array): number {
  const counts = new Uint32Array(CR + 1)
  for (const ending of endings) counts[ending]!++
  if (counts[CRLF] || counts[LF]) return counts[CRLF]! < counts[LF]! ? LF : CRLF
  return counts[CR] ? CR : LF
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

/** What stands around the changed lines keeps its separators. So do these, while their number is unchanged. */
function endingsFor(draft: string, { text, endings, newline }: ReadText): Uint8Array {
  const change = difference({ from: 0, text }, draft)
  if (!change) return endings.slice()
  const old = text.slice(change.from, change.to).split('\n')
  const lines = change.text.split('\n')
  if (old.length === lines.length) return endings.slice()

  let first = 0
  for (let at = text.indexOf('\n'); at >= 0 && at < change.from; at = text.indexOf('\n', at + 1))
    first++
  const last = first + old.length - 1
  const between = endingsOfKept(lines, old, endings.subarray(first, last), newline)
  return Buffer.concat([endings.subarray(0, first), between, endings.subarray(last)])
}

/** Between two changes, a line that is still there keeps its separator too. The last line has none. */
function endingsOfKept(lines: string[], old: string[], endings: Uint8Array, newline: number) {
  const places = new Map<string, number>()
  const nextSame = new Int32Array(endings.length)
  for (let place = endings.length - 1; place >= 0; place--) {
    nextSame[place] = places.get(old[place]!) ?? -1
    places.set(old[place]!, place)
  }
  const kept = new Uint8Array(lines.length - 1).fill(newline)
  for (const index of kept.keys()) {
    const place = places.get(lines[index]!) ?? -1
    if (place < 0) continue
    kept[index] = endings[place]!
    places.set(lines[index]!, nextSame[place]!)
  }
  return kept
}

/** An LF right after a CR becomes a CRLF. They would be read as one, and the empty line between them be lost. */
function withSeparators(lines: Buffer, endings: Uint8Array): Bytes {
  const bytes = Buffer.allocUnsafe(lines.length + endings.length)
  let [length, line] = [0, 0]
  for (let at = 0; at < lines.length; at++) {
    const byte = lines[at]!
    if (byte === LF) {
      if (endings[line] === LF && bytes[length - 1] === CR) endings[line] = CRLF
      if (endings[line] !== LF) bytes[length++] = CR
      if (endings[line++] === CR) continue
    }
    bytes[length++] = byte
  }
  return bytes.subarray(0, length)
}
