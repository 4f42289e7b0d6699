/** A csv or tsv file as the page opens it. */
import { unreadable } from '../../package/failure'
import type { Bytes } from '../../package/zip'
import { CELL_TYPES, type Cell, MAX_COLUMNS, MAX_ROWS, type Sheet, type Workbook } from '../model'
import { checkCellCount, cover, emptySheet } from '../read/sheet'
import { GRID, HORIZONTAL } from '../read/styles'
import { decodeFile } from './encoding'
import { findDialect, parseRecords, textOfField } from './records'

const FONT = { ff: 'Calibri', fs: 11 }
const STYLES = {
  0: FONT,
  numeral: { ...FONT, ht: HORIZONTAL.indexOf('right') },
  lines: { ...FONT, tb: GRID.wrap },
}
/**
 * Column widths are measured on the first 200 rows only, while row heights are set wherever a text
 * has a line break.
 */
const FIT = { rows: 200, narrow: 8, wide: 15, padding: 14, maxWidth: 360, line: 18, maxLines: 10 }
/** The grid shows no more digits than this, and would round a longer number. */
const MAX_NUMBER_LENGTH = 11

export function readCsv(file: Bytes, extension: string, region?: string): Workbook {
  const { text } = decodeFile(file, region)
  const { preamble, delimiter } = findDialect(text, extension)
  const sheet = emptySheet('sheet-1', 'Sheet1')
  let row = 0
  let cellCount = 0
  for (const { fields } of parseRecords(text, delimiter, preamble.length)) {
    cellCount += fields.length
    // Empty fields count too. Records are parsed one at a time, so a file over a limit stops here
    // before the rest of it is read.
    checkCellCount(cellCount)
    if (row >= MAX_ROWS || fields.length > MAX_COLUMNS)
      throw unreadable('too_large', 'there are more rows or columns than a sheet holds')
    addRow(sheet, row++, fields.map(textOfField))
  }
  return {
    format: 'csv',
    is1904: false,
    isStructureLocked: true,
    activeSheetId: sheet.id,
    styles: STYLES,
    sheets: [sheet],
    names: [],
    tables: [],
    pictures: {},
  }
}

/**
 * An empty field gets no cell, yet `cover` is given the full number of fields, trailing empty ones
 * included.
 */
function addRow(sheet: Sheet, row: number, texts: string[]) {
  const cells: Record<number, Cell> = {}
  for (const [column, text] of texts.entries()) {
    if (!text) continue
    cells[column] = toCell(text)
    if (row < FIT.rows) fitColumn(sheet, column, text)
    if (text.includes('\n')) fitRow(sheet, row, text)
  }
  sheet.cellData[row] = cells
  cover(sheet, row, texts.length)
}

/** "007", "1.50" and an identity number stay texts, so that they show and are saved as they were written. */
function toCell(text: string): Cell {
  if (text.includes('\n')) return { v: text, t: CELL_TYPES.text, s: 'lines' }
  if (!/^-?\d+(\.\d+)?$/.test(text)) return { v: text, t: CELL_TYPES.text }
  // Only a text that survives the round trip becomes a number: "1.50" would come back as "1.5",
  // "007" as "7" and "-0" as "0".
  if (text.length <= MAX_NUMBER_LENGTH && String(Number(text)) === text)
    return { v: Number(text), t: CELL_TYPES.number }
  // Still a text, but aligned to the right as a number would be.
  return { v: text, t: CELL_TYPES.text, s: 'numeral' }
}

function fitColumn({ columnData, defaultColumnWidth }: Sheet, column: number, text: string) {
  for (const line of text.split('\n', FIT.maxLines)) {
    // Characters from the space up to U+2E7F are narrow, all others wide: "USB线" needs 3 × 8 + 15
    // + 14 = 53. A character outside the basic plane counts as two wide ones.
    const narrow = line.replace(/[^ -\u2e7f]/g, '').length
    const needed = narrow * FIT.narrow + (line.length - narrow) * FIT.wide + FIT.padding
    // A column only ever grows, and gets no entry while the default width suffices.
    if (needed > (columnData[column]?.w ?? defaultColumnWidth))
      columnData[column] = { w: Math.min(needed, FIT.maxWidth) }
  }
}

function fitRow({ rowData, defaultRowHeight }: Sheet, row: number, text: string) {
  // The default height already holds the first line, so three lines add 2 × 18 = 36, and ten or
  // more add 162.
  const needed = defaultRowHeight + (text.split('\n', FIT.maxLines).length - 1) * FIT.line
  // The cell with the most lines decides the height of its row.
  if (needed > (rowData[row]?.h ?? 0)) rowData[row] = { h: needed, ah: needed, ia: 1 }
}
