/** Reads the region and the values that an agent gives to the sheet tools. */
import { fieldsOf } from '../../lib/values'
import type { CellInput, CellRegion } from '../editor-agents'
import { isIndex } from './arguments'
import { invalidArgument } from './failures'

const MAX_CELLS = 5000
const MAX_CELL_CHARS = 32_767
/**
 * Accepts "B2" and "b2:C5", but not whole columns such as "B:C" or absolute references such as
 * "$B$2".
 */
const A1_REGION = /^([a-z]{1,3})(\d{1,7})(?::([a-z]{1,3})(\d{1,7}))?$/i
const NO_REGION =
  'range 必须是 A1 区域（如 "B2:C5"）或选区里的 { startRow, endRow, startColumn, endColumn }'

/** A text such as "B2:C5", from any corner, or the `range` in the anchor of a selection. */
export function rangeArg(value: unknown): CellRegion {
  const { startRow, endRow, startColumn, endColumn } = fieldsOf(
    typeof value === 'string' ? parseA1(value) : value,
  )
  // Copies just the four bounds, so other fields of an anchor are dropped and the checks on
  // Object.values see nothing else.
  const region = { startRow, endRow, startColumn, endColumn } as CellRegion
  const bounds = Object.values(region)
  if (!bounds.every(isIndex)) throw invalidArgument(NO_REGION)
  const { rows, columns } = sizeOf(region)
  // Catches reversed bounds given as an object: startRow 3 with endRow 1 makes -1 rows. Corners
  // from a text are already sorted.
  if (rows < 1 || columns < 1) throw invalidArgument(NO_REGION)
  // "A1:Y200" is 25 × 200 = 5000 cells and passes; "A1:Z200" is 5200 and is refused.
  if (rows * columns > MAX_CELLS) throw invalidArgument(`一次最多 ${MAX_CELLS} 个单元格`)
  // Adding 1 to a larger number changes nothing, so the editor's loop over the cells would never end.
  if (!bounds.every(Number.isSafeInteger)) throw invalidArgument(NO_REGION)
  return region
}

/**
 * The shape must match the region exactly: "B2:C5" takes four rows of two values each.
 */
export function cellsFromValues(values: unknown, region: CellRegion): CellInput[][] {
  const { rows, columns } = sizeOf(region)
  const isRow = (row: unknown) => Array.isArray(row) && row.length === columns
  if (!Array.isArray(values) || values.length !== rows || !values.every(isRow)) {
    throw invalidArgument(`values 必须是 ${rows} 行 × ${columns} 列的二维数组，与 range 一致`)
  }
  return values.map((row: unknown[]) => row.map(cellInput))
}

function cellInput(value: unknown): CellInput {
  // NaN and the infinities are numbers to typeof, so they must be stopped before the next check
  // lets them through.
  if (typeof value === 'number' && !Number.isFinite(value)) {
    throw invalidArgument('values 里的数字必须是有限值')
  }
  if (value === null || typeof value === 'boolean' || typeof value === 'number') return { value }
  if (typeof value === 'string' && value.length <= MAX_CELL_CHARS) {
    // "=A1" becomes a formula, while a lone "=" or a text with a space before the sign stays a
    // plain value.
    return value.length > 1 && value.startsWith('=') ? { formula: value } : { value }
  }
  throw invalidArgument(
    `values 里的单元格只能是字符串、数字、布尔或 null，字符串不超过 ${MAX_CELL_CHARS} 字`,
  )
}

/**
 * Both ends are inclusive, hence the 1: rows 1 to 4 are four rows.
 */
function sizeOf({ startRow, endRow, startColumn, endColumn }: CellRegion) {
  return { rows: endRow - startRow + 1, columns: endColumn - startColumn + 1 }
}

/**
 * A single cell serves as both corners through the defaults. "C5:B2" gives rows 4 and 1 and
 * columns 2 and 1, sorted into rows 1 to 4 and columns 1 to 2.
 */
function parseA1(text: string): CellRegion | undefined {
  const [, column, row, otherColumn = column, otherRow = row] = A1_REGION.exec(text.trim()) ?? []
  if (!column || !otherColumn) return
  const rows = [Number(row) - 1, Number(otherRow) - 1]
  const columns = [columnIndex(column), columnIndex(otherColumn)]
  return {
    startRow: Math.min(...rows),
    endRow: Math.max(...rows),
    startColumn: Math.min(...columns),
    endColumn: Math.max(...columns),
  }
}

/** A is 0, Z is 25, AA is 26. */
function columnIndex(letters: string): number {
  // Letters count from 1 in base 26, and the final subtraction makes the index start at 0. For
  // "AB", A gives 1, B gives 1 × 26 + 2 = 28, and the result is 27.
  return [...letters.toUpperCase()].reduce((sum, one) => sum * 26 + one.charCodeAt(0) - 64, 0) - 1
}
