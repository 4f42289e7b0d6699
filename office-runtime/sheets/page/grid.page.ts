/** The open workbook as the rest of the page sees it: the file as it was opened, and the cells as they are now. */
import {
  type ICellData,
  ICommandService,
  type IObjectMatrixPrimitiveType,
  type IRange,
  type Worksheet,
} from '@univerjs/core'
import {
  FormulaDataModel,
  IEditorBridgeService,
  ILayoutService,
  SheetsSelectionsService,
} from '@univerjs/preset-sheets-core'
import { watchComposition } from '../../../app/src/lib/composition.page'
import type { Shell } from '../../page/shell.page'
import {
  type Content,
  MAX_COLUMNS,
  MAX_ROWS,
  type Range,
  type Style,
  type Workbook,
} from '../model'
import { constantOf, typedValue } from './cells'
import { NEW_SHEET, startUniver, UNIT_ID } from './univer.page'

export const SET_CELLS = 'sheet.mutation.set-range-values'
const SPARE = { rows: 50, columns: 5 }

export type Grid = ReturnType<typeof createGrid>
export type CellMatrix = IObjectMatrixPrimitiveType<ICellData | null>

/** The parameters of the mutations that this page looks into. */
export interface Mutation {
  subUnitId: string
  cellValue?: CellMatrix
  ranges?: IRange[]
  values?: Record<string, { ranges: IRange[] }>
}

export function createGrid(
  container: HTMLElement,
  file: Workbook,
  { fileKey, isDark }: Pick<Shell<void>, 'fileKey' | 'isDark'>,
) {
  const univer = startUniver(container, file, isDark())
  const { injector, book } = univer
  const workbook = book.getWorkbook()
  const commands = injector.get(ICommandService)
  const formulas = injector.get(FormulaDataModel)
  const selections = injector.get(SheetsSelectionsService)
  const rawCell = (sheet: Worksheet, row: number, column: number) =>
    sheet.getCellRaw(row, column) ?? undefined
  const composingField = watchComposition()

  return {
    ...univer,
    file,
    fileKey,
    workbook,
    commands,
    isCsv: file.format === 'csv',
    contentAt,
    styleAt,
    numberFormatAt,
    grow,
    openedSheet,
    isFiltered,
    selectedRanges: () =>
      selections.getCurrentSelections().map(({ range }) => withinSheet(boundsOf(range))),
    spilledCells: (sheet: Worksheet) => spilledIn(sheet.getSheetId()),
    isEditing: () => injector.get(IEditorBridgeService).isVisible().visible,
    focus: () => injector.get(ILayoutService).focus(),

    endComposition,

    finishTyping() {
      endComposition()
      return book.endEditingAsync(true)
    },

    activeCell() {
      const { actualRow = 0, actualColumn = 0 } =
        selections.getCurrentLastSelection()?.primary ?? {}
      return { sheet: workbook.getActiveSheet(), row: actualRow, column: actualColumn }
    },
  }

  /** The later text of an input method would find no editor and be lost. */
  function endComposition() {
    const input = composingField()
    input?.blur()
    input?.focus()
  }

  /** Nothing for a sheet that was added since. */
  function openedSheet(id: string) {
    return file.sheets.find(sheet => sheet.id === id)
  }

  /** Whether a filter hides this row. One that the user hid counts as any other. */
  function isFiltered(sheetId: string, row: number): boolean {
    const { rowData, filtered = [] } = openedSheet(sheetId) ?? {}
    return !!rowData?.[row]?.hd && filtered.some(one => one.startRow <= row && row <= one.endRow)
  }

  /** Whole columns that were named, as in "A:B", come without rows, and named rows without columns. */
  function withinSheet({ startRow, endRow, startColumn, endColumn }: Range): Range {
    const sheet = workbook.getActiveSheet()
    return {
      startRow: startRow || 0,
      endRow: Number.isNaN(endRow) ? sheet.getRowCount() - 1 : endRow,
      startColumn: startColumn || 0,
      endColumn: Number.isNaN(endColumn) ? sheet.getColumnCount() - 1 : endColumn,
    }
  }

  /** The results that formulas have put into the cells beside them. */
  function spilledIn(sheetId: string): CellMatrix {
    return (formulas.getArrayFormulaCellData()[UNIT_ID]?.[sheetId] ?? {}) as CellMatrix
  }

  /** What a cell holds: a formula with its result, or a constant. */
  function contentAt(sheet: Worksheet, row: number, column: number): Content {
    const id = sheet.getSheetId()
    const cell = rawCell(sheet, row, column)
    const spilled = spilledIn(id)[row]?.[column] ?? undefined
    const formula =
      cell?.f || (cell?.si && formulas.getFormulaStringByCell(row, column, id, UNIT_ID))
    if (formula) return { formula, value: typedValue(cell) }
    return constantOf(spilled ?? cell, () => styleAt(sheet, row, column))
  }

  function styleAt(
    sheet: Worksheet,
    row: number,
    column: number,
    cell = rawCell(sheet, row, column),
  ): Style {
    return sheet.getComposedCellStyleByCellData(row, column, cell)
  }

  /**
   * A cell that the grid didn't have yet when the user formatted its whole column has that format too. It is found in the last
   * row of the grid as it was opened, which lies beyond all content.
   */
  function numberFormatAt(sheet: Worksheet, row: number, column: number): Style['n'] {
    const { rowCount } = openedSheet(sheet.getSheetId()) ?? NEW_SHEET
    return styleAt(sheet, row, column).n ?? styleAt(sheet, Math.min(row, rowCount - 1), column).n
  }

  /** The grid's size is no part of the file, so this is neither a change nor a step to undo. */
  function grow(sheet: Worksheet, endRow: number, endColumn: number) {
    const target = { unitId: UNIT_ID, subUnitId: sheet.getSheetId() }
    const rowCount = Math.min(endRow + SPARE.rows, MAX_ROWS)
    const columnCount = Math.min(endColumn + SPARE.columns, MAX_COLUMNS)
    const resize = (what: string, size: object) =>
      commands.syncExecuteCommand(`sheet.mutation.set-worksheet-${what}-count`, {
        ...target,
        ...size,
      })
    if (rowCount > sheet.getRowCount()) resize('row', { rowCount })
    if (columnCount > sheet.getColumnCount()) resize('column', { columnCount })
  }
}

/** The grid's ranges carry further keys. */
export function boundsOf({ startRow, endRow, startColumn, endColumn }: Range): Range {
  return { startRow, endRow, startColumn, endColumn }
}

export const rangeAt = (row: number, column: number): Range => ({
  startRow: row,
  endRow: row,
  startColumn: column,
  endColumn: column,
})

export function* placesIn(ranges: Range[]) {
  for (const { startRow, endRow, startColumn, endColumn } of ranges)
    for (let row = startRow; row <= endRow; row++)
      for (let column = startColumn; column <= endColumn; column++) yield [row, column] as const
}

export function* cellsIn(matrix: CellMatrix = {}) {
  for (const row in matrix)
    for (const column in matrix[row]) yield [+row, +column, matrix[row][+column]] as const
}

/** Whether a mutation sets this cell's content, and not just its style. */
export const setsContent = (cell: ICellData | null | undefined) =>
  !cell || [cell.v, cell.f, cell.si, cell.p].some(part => part !== undefined)

/** One number for a cell's place; they sort row by row. */
export const keyOf = (row: number, column: number) => row * MAX_COLUMNS + column
export const placeOf = (key: number) => [Math.floor(key / MAX_COLUMNS), key % MAX_COLUMNS] as const
