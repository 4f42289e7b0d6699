/** Addresses as the file writes them: "B3", "B3:D5", "B:B", "3:3". */
import { MAX_COLUMNS, MAX_ROWS, type Range } from '../model'

/**
 * Builds the name from its last letter to its first. The letters have no zero, so 1 is taken off
 * before each step left: column 27 gives "B" from 27 % 26, then columnName(0) gives "A", hence
 * "AB".
 */
export function columnName(column: number): string {
  const letter = String.fromCharCode(65 + (column % 26))
  return column < 26 ? letter : columnName(Math.floor(column / 26) - 1) + letter
}

/** The column that the letters at the start of an address name; -1 when there are no letters. */
export function columnOf(address: string): number {
  let number = 0
  for (let at = 0; at < address.length; at++) {
    // Setting bit 32 makes an ASCII capital small, so "b" and "B" both count as 2. A digit or a
    // colon falls outside 1 to 26 and ends the letters.
    const letter = (address.charCodeAt(at) | 32) - 96
    if (letter < 1 || letter > 26) break
    number = number * 26 + letter
  }
  return number - 1
}

export const cellName = (row: number, column: number) => `${columnName(column)}${row + 1}`

export function rangeName({ startRow, endRow, startColumn, endColumn }: Range): string {
  const [first, last] = [cellName(startRow, startColumn), cellName(endRow, endColumn)]
  return first === last ? first : `${first}:${last}`
}

/**
 * Without a second half, the first counts for both corners. Corners may come in either order, and
 * what lies outside the sheet, such as "A0" with its row of -1, gives undefined.
 */
export function parseRange(text = ''): Range | undefined {
  const match = /^([a-z]{0,3})(\d*)(?::([a-z]{0,3})(\d*))?$/i.exec(text.replaceAll('$', ''))
  // Each part of the pattern is optional, so an empty text matches too and is refused here.
  if (!match?.[0]) return undefined
  const [, left = '', top = '', right = left, bottom = top] = match
  const rows = top ? [Number(top) - 1, Number(bottom) - 1] : [0, MAX_ROWS - 1]
  const columns = left ? [columnOf(left), columnOf(right)] : [0, MAX_COLUMNS - 1]
  const range = {
    startRow: Math.min(...rows),
    endRow: Math.max(...rows),
    startColumn: Math.min(...columns),
    endColumn: Math.max(...columns),
  }
  return isInSheet(range.startRow, range.startColumn) && isInSheet(range.endRow, range.endColumn)
    ? range
    : undefined
}

export function isInSheet(row: number, column: number): boolean {
  const isIndex = (index: number, count: number) =>
    Number.isInteger(index) && index >= 0 && index < count
  return isIndex(row, MAX_ROWS) && isIndex(column, MAX_COLUMNS)
}

export function contains(range: Range, row: number, column: number): boolean {
  const { startRow, endRow, startColumn, endColumn } = range
  return row >= startRow && row <= endRow && column >= startColumn && column <= endColumn
}
