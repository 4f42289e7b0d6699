/**
 * Where the user is in the workbook. An agent's commands act on the selection, as his do, and he gets his own back. So he
 * does when the page is loaded again with what others have written.
 */
import { type ICommandInfo, type IMutationInfo, RANGE_TYPE, type Worksheet } from '@univerjs/core'
import {
  adjustRangeOnMutation,
  getPrimaryForRange,
  type MutationsAffectRange,
  ScrollCommand,
  SheetsSelectionsService,
} from '@univerjs/preset-sheets-core'
import { describeCaret, findCaret } from '../../../app/src/lib/caret-place'
import { type CellMatrix, cellsIn, type Grid, type Mutation, rangeAt } from './grid.page'
import { UNIT_ID } from './univer.page'

/** The browser's session storage is small. */
const CELL_BEGINNING = 100
export const MOVES_CELLS = /^sheet\.mutation\.(insert|remove)-(rows?|col)$/

export type UserPlace = ReturnType<typeof describeUserPlace>

/** For a page that is loaded again. The sheet is known by its name, and the active cell's row by what it holds. */
export function describeUserPlace({ activeCell, book, injector, selectedRanges }: Grid) {
  const { sheet, row, column } = activeCell()
  const selections = injector.get(SheetsSelectionsService).getCurrentSelections()
  return {
    sheetName: sheet.getName(),
    row: describeCaret(rowTexts(sheet, row), { line: row, column: 0 }),
    column,
    ranges: selectedRanges().map((range, index) => ({
      ...range,
      rangeType: selections[index]!.range.rangeType,
    })),
    zoom: book.getActiveSheet().getZoom(),
    scroll: book.getActiveSheet().getScrollState(),
  }
}

export function returnUser(grid: Grid, { sheetName, row: before, column, ...seen }: UserPlace) {
  const { book, commands, injector, workbook } = grid
  const sheet = workbook.getSheetBySheetName(sheetName)
  if (!sheet) return
  const id = sheet.getSheetId()
  const row = findCaret(rowTexts(sheet, before.line), before).line
  const shift = row - before.line
  book.setActiveSheet(id)
  grid.grow(sheet, row, column)
  const lastRow = sheet.getRowCount() - 1
  const ranges = seen.ranges.map(range =>
    range.rangeType === RANGE_TYPE.COLUMN || range.rangeType === RANGE_TYPE.ALL
      ? { ...range, endRow: lastRow }
      : {
          ...range,
          startRow: Math.max(range.startRow + shift, 0),
          endRow: Math.min(range.endRow + shift, lastRow),
        },
  )
  const active = getPrimaryForRange(rangeAt(row, column), sheet)
  injector.get(SheetsSelectionsService).setSelections(
    ranges.map((range, index) => ({
      range,
      primary: index === ranges.length - 1 ? active : null,
      style: null,
    })),
  )
  book.getActiveSheet().zoom(seen.zoom)
  const sheetViewStartRow = Math.max(seen.scroll.sheetViewStartRow + shift, 0)
  const scroll = { ...seen.scroll, sheetViewStartRow, unitId: UNIT_ID, sheetId: id }
  commands.syncExecuteCommand(ScrollCommand.id, scroll)
}

/** The constants of each row, up to this one at least. What formulas make of them may change with any other row. */
function rowTexts(sheet: Worksheet, last: number): string[] {
  const texts: string[] = Array(last + 1).fill('')
  for (const [row, , cell] of cellsIn(sheet.getCellMatrix().getMatrix() as CellMatrix)) {
    while (texts.length <= row) texts.push('')
    if (cell && !cell.f && !cell.si)
      texts[row] += `${String(cell.v ?? '').slice(0, CELL_BEGINNING)}\t`
  }
  return texts
}

/** Returns how to bring him back, in each sheet to the same cells, even if they have moved. */
export function rememberUserPlace({ book, commands, injector, workbook }: Grid): () => void {
  const current = injector.get(SheetsSelectionsService)
  const all = current.getWorkbookSelections(UNIT_ID)
  const activeId = workbook.getActiveSheet().getSheetId()
  const selected = new Map(
    workbook.getSheets().map(sheet => {
      const id = sheet.getSheetId()
      return [id, [...all.getSelectionsOfWorksheet(id)]]
    }),
  )
  const following = commands.onCommandExecuted(follow)

  return () => {
    following.dispose()
    for (const [id, selections] of selected) all.setSelectionsOfWorksheet(id, selections)
    if (!workbook.getSheetBySheetId(activeId)) return
    if (workbook.getActiveSheet().getSheetId() !== activeId) book.setActiveSheet(activeId)
    current.setSelections(selected.get(activeId)!)
  }

  function follow({ id, params }: ICommandInfo) {
    if (!MOVES_CELLS.test(id)) return
    const { subUnitId } = params as Mutation
    const sheet = workbook.getSheetBySheetId(subUnitId)!
    const mutation = { id, params } as IMutationInfo<MutationsAffectRange>
    const moved = selected.get(subUnitId)?.map(({ range, primary, style }) => {
      const { actualRow = 0, actualColumn = 0 } = primary ?? {}
      const cell = rangeAt(actualRow, actualColumn)
      return {
        style,
        range: adjustRangeOnMutation(range, mutation) ?? range,
        primary:
          primary && getPrimaryForRange(adjustRangeOnMutation(cell, mutation) ?? cell, sheet),
      }
    })
    if (moved) selected.set(subUnitId, moved)
  }
}
