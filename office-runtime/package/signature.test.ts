/*
 * Reads a Word file, a workbook and a presentation through their own readers and checks that a
 * signature locks them against changes. Each row pairs the bytes with a function that digs out the
 * reason for refusing, and the shared body runs it on two results of `withSignature`.
 */
import { expect, test } from 'vitest'
import { readWordFile } from '../docs/read/document'
import { paragraph, run, wordFile } from '../docs/report.fixture'
import { parseRange } from '../sheets/read/address'
import { readWorkbook } from '../sheets/read/workbook'
import { refusalOf } from '../sheets/rules'
import { workbookOf } from '../sheets/workbooks.fixture'
import { SAMPLE } from '../slides/decks.fixture'
import { readPresentation } from '../slides/read/presentation'
import { withSignature } from './archives.fixture'
import { openPackage } from './package'
import type { Bytes } from './zip'

test.each<[string, Bytes, (file: Bytes) => Promise<unknown>]>([
  ['docx', await wordFile(paragraph(run('a'))), async file => (await readWordFile(file)).lock],
  [
    'xlsx',
    await workbookOf({ sheet: '<sheetData/>' }),
    async file => refusalOf((await readWorkbook(file)).sheets[0]!, parseRange('A1')!),
  ],
  ['pptx', SAMPLE, async file => (await readPresentation(openPackage(file))).lock],
])(
  'a signed %s file takes no change, and one without its signature does',
  async (_, file, lockOf) => {
    // Any reason will do here, but the second check wants exactly undefined, so an empty reason
    // would fail.
    expect(await lockOf(await withSignature(file))).toBeTruthy()
    expect(await lockOf(await withSignature(file, true))).toBeUndefined()
  },
)
