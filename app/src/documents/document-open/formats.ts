/** Which files are documents, and how large they may be. */
import type { Stats } from 'node:fs'
import path from 'node:path'
import { codedError } from '../../lib/coded-error'

const MIB = 1024 ** 2
export const MAX_DOCUMENT_BYTES = 4096 * MIB
export const MAX_SNAPSHOT_BYTES = 64 * MIB
const TEXT_EXTENSIONS = ['txt', 'json', 'md', 'markdown', 'csv', 'tsv']

/** The kind of document by extension. */
export const FORMATS: Readonly<Record<string, string>> = Object.freeze({
  docx: 'docx',
  xlsx: 'xlsx',
  csv: 'xlsx',
  tsv: 'xlsx',
  pptx: 'pptx',
  md: 'markdown',
  markdown: 'markdown',
  txt: 'text',
  json: 'text',
  pdf: 'pdf',
})

/** In lower case, without the dot. */
export function extensionOf(filePath: string): string {
  return path.extname(filePath).slice(1).toLowerCase()
}

export function kindOf(filePath: string): string | undefined {
  const extension = extensionOf(filePath)
  return Object.hasOwn(FORMATS, extension) ? FORMATS[extension] : undefined
}

/** The largest file that a native view opens. */
export function previewLimitForPath(filePath: string): number {
  const extension = extensionOf(filePath)
  if (TEXT_EXTENSIONS.includes(extension)) return 10 * MIB
  return extension === 'pdf' ? MAX_SNAPSHOT_BYTES : 256 * MIB
}

export function validateDocumentStat(stat: Stats) {
  if (!stat.isFile()) throw codedError('NOT_A_FILE')
  if (stat.size > MAX_DOCUMENT_BYTES) throw codedError('FILE_TOO_LARGE')
}
