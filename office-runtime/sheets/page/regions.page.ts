/** Reads and writes rectangles of cells, for agents and for the selection toolbar. */
import type { Worksheet } from '@univerjs/core'
import { serializeRange } from '@univerjs/preset-sheets-core'
import type { SheetSelection } from '../../../app/src/documents/office-preview/selection/page/editors.page'
import type { CellRecord } from '../../../app/src/editor-service/editor-agents'
import type { Content, Range } from '../model'
import { overlap } from '../rules'
import { isSameContent, textOfRuns, toGridInput } from './cells'
import { type CellMatrix, cellsIn, type Grid, placesIn, rangeAt } from './grid.page'
import { UNIT_ID } from './univer.page'

const MAX_SELECTED_CELLS = 5000
const MAX_SELECTED_RANGES = 20

export const cellCount = (range: Range) =>
  (range.endRow - range.startRow + 1) * (range.endColumn - range.startColumn + 1)

/** A region's text is the JSON of this. Selections and agents' reads both use it, so their hashes agree. */
export function readCells(grid: Grid, sheet: Worksheet, range: Range): CellRecord[][] {
  const rows: CellRecord[][] = []
  for (let row = range.startRow; row <= range.endRow; row++) {
    const cells: CellRecord[] = []
    for (let column = range.startColumn; column <= range.endColumn; column++) {
      const {
        runs,
        formula = null,
        value = runs ? textOfRuns(runs) : null,
      } = grid.contentAt(sheet, row, column)
      cells.push({ row, column, value, formula, richText: runs ?? null })
    }
    rows.push(cells)
  }
  return rows
}

/** The range itself, or its first part where the cells have more letters than that together. Nothing if the first one has. */
export function readablePart(
  grid: Grid,
  sheet: Worksheet,
  range: Range,
  maxLength: number,
): Range | undefined {
  let length = 0
  for (const [row, column] of placesIn([range])) {
    const { value = '', formula = '', runs } = grid.contentAt(sheet, row, column)
    length += formula.length + (runs ? 2 * textOfRuns(runs).length : String(value).length)
    if (length <= maxLength) continue
    if (row > range.startRow) return { ...range, endRow: row - 1 }
    return column > range.startColumn ? { ...range, endRow: row, endColumn: column - 1 } : undefined
  }
  return range
}

/** Whatever the result of its formula is. */
export function holdsContent(
  grid: Grid,
  sheet: Worksheet,
  row: number,
  column: number,
  content: Content,
): boolean {
  const now = grid.contentAt(sheet, row, column)
  return isSameContent(content, now.formula ? { formula: now.formula } : now)
}

/** One step to undo. Cells that hold their content already are left alone, so they may be locked. */
export function writeCells(
  grid: Grid,
  sheet: Worksheet,
  top: number,
  left: number,
  contents: Content[][],
): boolean {
  const value: CellMatrix = {}
  let right = left
  contents.forEach((cells, down) => {
    cells.forEach((content, across) => {
      const [row, column] = [top + down, left + across]
      if (holdsContent(grid, sheet, row, column, content)) return
      value[row] ??= {}
      value[row][column] = toGridInput(content, grid.styleAt(sheet, row, column), grid.isCsv)
      right = Math.max(right, column)
    })
  })
  if (!Object.keys(value).length) return true
  grid.grow(sheet, top + contents.length, right)
  const range = rangeAt(top, left)
  const params = { unitId: UNIT_ID, subUnitId: sheet.getSheetId(), range, value }
  return grid.commands.syncExecuteCommand('sheet.command.set-range-values', params)
}

/** Nothing while a cell is being typed. Of a large range, such as a whole column, only the filled part counts. */
export function readSelection(grid: Grid): SheetSelection | undefined {
  const sheet = grid.workbook.getActiveSheet()
  const selected = grid.selectedRanges()
  if (grid.isEditing() || !selected.length) return
  const parts = selected.map(range => ({ range, contentRange: filledPart(grid, sheet, range) }))
  const count = parts.reduce((sum, part) => sum + cellCount(part.contentRange ?? part.range), 0)
  const place = {
    sheetId: sheet.getSheetId(),
    sheetName: sheet.getName(),
    a1: selected.map(range => serializeRange(range)).join(','),
    range: selected[0],
  }
  if (count > MAX_SELECTED_CELLS || parts.length > MAX_SELECTED_RANGES)
    return { ...place, cells: [], ranges: parts, issue: 'tooManyCells' }
  const ranges = parts.map(part => ({
    ...part,
    cells: readCells(grid, sheet, part.contentRange ?? part.range),
  }))
  return { ...place, cells: ranges[0]!.cells, ranges }
}

function filledPart(grid: Grid, sheet: Worksheet, range: Range): Range | undefined {
  const isWholeLine =
    range.endRow - range.startRow + 1 >= sheet.getRowCount() ||
    range.endColumn - range.startColumn + 1 >= sheet.getColumnCount()
  if (!isWholeLine && cellCount(range) <= MAX_SELECTED_CELLS) return
  const filled = rangeAt(range.startRow, range.startColumn)
  const own = sheet.getCellMatrix().getMatrix() as CellMatrix
  for (const cells of [own, grid.spilledCells(sheet)]) {
    for (const [row, column, cell] of cellsIn(cells)) {
      if ((cell?.v ?? cell?.f ?? null) === null || !overlap(range, rangeAt(row, column))) continue
      filled.endRow = Math.max(filled.endRow, row)
      filled.endColumn = Math.max(filled.endColumn, column)
      if (cellCount(filled) > MAX_SELECTED_CELLS) return filled
    }
  }
  return filled
}
