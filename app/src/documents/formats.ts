/**
 * The documents that the client opens, a row an extension. For another extension of a known format add a row: whatever
 * depends on a file's type asks here.
 */
import path from 'node:path'

const MIB = 1024 ** 2

/** Each kind of document has an editor of its own. */
export type DocumentKind = 'docx' | 'xlsx' | 'pptx' | 'markdown' | 'text' | 'pdf'

interface Format {
  kind: DocumentKind
  /** The format's usual extension. The workspace has its selection menus and its statistics under this name. */
  name: string
  /** The largest file that the editor opens, in MiB. */
  limit: number
  /** Whether the files that cloud tasks produce can be edited here, too. */
  cloud: boolean
  /** Whether programs keep settings and keys in such files. A page gets those from fewer folders. */
  secrets: boolean
}

export const FORMATS: Readonly<Record<string, Format>> = Object.freeze({
  docx: { kind: 'docx', name: 'docx', limit: 256, cloud: true, secrets: false },
  xlsx: { kind: 'xlsx', name: 'xlsx', limit: 256, cloud: true, secrets: false },
  csv: { kind: 'xlsx', name: 'csv', limit: 10, cloud: false, secrets: false },
  tsv: { kind: 'xlsx', name: 'tsv', limit: 10, cloud: false, secrets: false },
  pptx: { kind: 'pptx', name: 'pptx', limit: 256, cloud: true, secrets: false },
  md: { kind: 'markdown', name: 'md', limit: 10, cloud: true, secrets: false },
  markdown: { kind: 'markdown', name: 'md', limit: 10, cloud: true, secrets: false },
  txt: { kind: 'text', name: 'txt', limit: 10, cloud: false, secrets: false },
  json: { kind: 'text', name: 'json', limit: 10, cloud: false, secrets: true },
  pdf: { kind: 'pdf', name: 'pdf', limit: 64, cloud: false, secrets: false },
})

/** In lower case, without the dot. */
export function extensionOf(filePath: string): string {
  return path.extname(filePath).slice(1).toLowerCase()
}

/** Undefined for an extension that no document has. */
export function formatOf(extension: string): Format | undefined {
  return Object.hasOwn(FORMATS, extension) ? FORMATS[extension] : undefined
}

/** The extensions of these formats, with their dots. */
export function extensionsWhere(isMeant: (format: Format) => boolean): string[] {
  return Object.entries(FORMATS).flatMap(([extension, format]) =>
    isMeant(format) ? `.${extension}` : [],
  )
}

/** The largest file that a native view opens, in bytes. */
export function previewLimitForPath(filePath: string): number {
  return (formatOf(extensionOf(filePath))?.limit ?? 0) * MIB
}
