/** Rows whose height nobody has chosen follow their content, in the grid and in the file. */
import type { Worksheet } from '@univerjs/core'
import {
  AFTER_CELL_EDIT,
  IRenderManagerService,
  MarkDirtyRowAutoHeightOperation,
  SheetInterceptorService,
  SheetSkeletonManagerService,
} from '@univerjs/preset-sheets-core'
import type { Cell, Sheet, SheetChange } from '../model'
import { GRID } from '../read/styles'
import { type Grid, rangeAt } from './grid.page'
import { UNIT_ID } from './univer.page'

const MAX_MEASURED_ROWS = 2000
/** By how many pixels a height may differ: the grid and Excel measure the same line a little differently. */
const TOLERANCE = 4

/** Excel measures the rows that have no height in the file, and so does this when their sheet first shows. */
export function fitRows(grid: Grid) {
  const render = grid.injector.get(IRenderManagerService).getRenderUnitById(UNIT_ID)!
  const unmeasured = new Set(grid.file.sheets)
  render.with(SheetSkeletonManagerService).currentSkeleton$.subscribe(current => {
    const sheet = current && grid.openedSheet(current.sheetId)
    if (!sheet || !unmeasured.delete(sheet)) return
    const ranges = tallRows(grid, sheet).map(row => rangeAt(row, 0))
    const params = { unitId: UNIT_ID, subUnitId: sheet.id, id: sheet.id, ranges }
    if (ranges.length) grid.commands.syncExecuteCommand(MarkDirtyRowAutoHeightOperation.id, params)
  })
}

/** Excel shows a line break only in a cell that wraps. */
export function wrapTypedLines({ injector, workbook }: Grid) {
  injector.get(SheetInterceptorService).writeCellInterceptor.intercept(AFTER_CELL_EDIT, {
    priority: Number.MAX_SAFE_INTEGER,
    handler(cell, _, next) {
      if (!cell?.p?.body?.dataStream.match(/\r(?!\n$)/)) return next(cell)
      return next({ ...cell, s: { ...workbook.getStyles().get(cell.s), tb: GRID.wrap } })
    },
  })
}

/** Other programs show the stored height of a row, also when an edit has made its content taller or lower. */
export function addMeasuredHeights(grid: Grid, sheet: Worksheet, change: SheetChange) {
  const { rowData, defaultRowHeight } = sheet.getConfig()
  const openedRows = grid.openedSheet(change.id)?.rowData
  const edited = new Set(change.cells?.map(cell => cell.row))
  for (const { index } of change.rows ?? []) edited.delete(index)
  for (const index of edited) {
    const stored = openedRows?.[index]?.h ?? defaultRowHeight
    const { ia, ah = stored } = rowData[index] ?? {}
    if (ia === 0 || Math.abs(ah - stored) <= TOLERANCE) continue
    change.rows ??= []
    change.rows.push({ index, size: ah, isMeasured: true })
  }
}

function tallRows({ file: { styles } }: Grid, { cellData, rowData }: Sheet): number[] {
  const isTall = ({ s = '0', v, runs }: Cell) =>
    v !== undefined && (runs || styles[s]!.tb === GRID.wrap || styles[s]!.fs! > styles[0]!.fs!)
  return Object.keys(cellData)
    .map(Number)
    .filter(row => !rowData[row]?.h && Object.values(cellData[row]!).some(isTall))
    .slice(0, MAX_MEASURED_ROWS)
}
