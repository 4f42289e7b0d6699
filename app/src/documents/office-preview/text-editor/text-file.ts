/** One plain-text file in an editor. It is read as strict UTF-8, and written back with its byte-order mark and line ends. */
import { isUtf8 } from 'node:buffer'
import { codedError } from '../../../lib/coded-error'
import { type Bytes, openDocumentFile, type WriteOptions } from '../../saving/document-file'

export const MAX_TEXT_BYTES = 10 * 1024 * 1024

const BOM = Buffer.from('\uFEFF')
const SEPARATORS = /\r\n|\r|\n/g

interface TextFormat {
  bom: boolean
  /** Every line separator, in the file's order. */
  endings: string[]
  /** The separator of new lines. */
  newline: string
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
      file.exportCopy(encodeText(draft, format), chosenPath),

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
  async function write(draft: string, save: (bytes: Bytes) => Promise<void>) {
    const bytes = encodeText(draft, format)
    await save(bytes)
    text = draft
    format = { ...format, endings: separatorsOf(Buffer.from(bytes).toString()) }
  }
}

function decodeText(file: Bytes): TextFormat & { text: string } {
  const bytes = Buffer.from(file.buffer, file.byteOffset, file.length)
  if (!isUtf8(bytes) || bytes.includes(0)) throw codedError('encoding')
  const bom = bytes.subarray(0, BOM.length).equals(BOM)
  const body = bytes.toString('utf8', bom ? BOM.length : 0)
  const endings = separatorsOf(body)
  return { text: body.replace(/\r\n?/g, '\n'), bom, endings, newline: endings[0] ?? '\n' }
}

function encodeText(text: string, format: TextFormat): Bytes {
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
