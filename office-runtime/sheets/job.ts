/** What the sidecar does: it reads a file for the page, or applies the page's draft to it. */
import { unreadable } from '../package/failure'
import type { Bytes } from '../package/zip'
import { readCsv } from './csv/read'
import { writeCsv } from './csv/write'
import { fromBytes, toBytes } from './model'
import { readWorkbook } from './read/workbook'
import { writeWorkbook } from './write/workbook'

/** A small file can repeat one long shared string in a million cells. */
const MAX_CONTENT_BYTES = 256 * 1024 * 1024

interface Job {
  file: Bytes
  extension: string
  /** The country that the computer is set to, for csv files in an older encoding. */
  region?: string
  draft?: Uint8Array
}

export async function doJob({ file, extension, region, draft }: Job): Promise<Bytes> {
  const isCsv = extension === 'csv' || extension === 'tsv'
  if (!draft) {
    const content = toBytes(isCsv ? readCsv(file, extension, region) : await readWorkbook(file))
    if (content.length > MAX_CONTENT_BYTES)
      throw unreadable('too_large', 'the content is too large')
    return content
  }

  const changes = fromBytes(draft)
  if (isCsv && changes.format === 'csv') return writeCsv(file, extension, changes, region)
  if (!isCsv && changes.format === 'xlsx') return writeWorkbook(file, changes)
  throw new TypeError('the draft is for another format')
}
