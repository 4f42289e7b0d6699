/** Scrolls to the active cell, also beside frozen rows and columns. */
import type { ICommandService, Workbook } from '@univerjs/core'
import {
  type Scene,
  ScrollCommand,
  SHEET_VIEWPORT_KEY,
  type SheetScrollManagerService,
  SheetsScrollRenderController,
  type SpreadsheetSkeleton,
} from '@univerjs/preset-sheets-core'

/**
 * Univer has one step in its own class for this. It measures the frozen rows in the height of the others, so that a cell
 * stays behind a tall frozen row, and doesn't scroll at all where more columns than rows are frozen.
 */
interface Scrolling {
  _context: { unit: Workbook; scene: Scene }
  _commandService: ICommandService
  _scrollManagerService: SheetScrollManagerService
  _getActiveGridSkeleton(): SpreadsheetSkeleton | undefined
  _scrollToCell(row: number, column: number, isFirstRow?: boolean, isFirstColumn?: boolean): boolean
}

/** The lines of a sheet, rows or columns, beside the frozen ones. */
interface View {
  /** How many are frozen. */
  frozen: number
  /** Where each line ends. A hidden one has no size. */
  ends: ArrayLike<number>
  /** What is seen of them. */
  from: number
  to: number
}

export function scrollBesideFrozen() {
  const prototype = SheetsScrollRenderController.prototype as unknown as Scrolling
  prototype._scrollToCell = function (row, column, isFirstRow = false, isFirstColumn = false) {
    const { unit, scene } = this._context
    const skeleton = this._getActiveGridSkeleton()
    const viewport = scene.getViewport(SHEET_VIEWPORT_KEY.VIEW_MAIN)
    if (!skeleton || !viewport) return false
    const sheet = unit.getActiveSheet()
    const { xSplit, ySplit } = sheet.getFreeze()
    const { left, top, right, bottom } = viewport.calcViewportInfo().viewBound
    const scrollBar = (viewport.getScrollBar()?.totalSize ?? 0) / scene.scaleY
    const {
      rowHeaderWidthAndMarginLeft: headerWidth,
      columnHeaderHeightAndMarginTop: headerHeight,
    } = skeleton
    const down = wayTo(row, isFirstRow, {
      frozen: ySplit,
      ends: skeleton.rowHeightAccumulation,
      from: top - headerHeight,
      to: bottom - headerHeight - scrollBar,
    })
    const across = wayTo(column, isFirstColumn, {
      frozen: xSplit,
      ends: skeleton.columnWidthAccumulation,
      from: left - headerWidth,
      to: right - headerWidth - scrollBar,
    })
    if (!down && !across) return false
    const now = this._scrollManagerService.getCurrentScrollState()
    return this._commandService.syncExecuteCommand(ScrollCommand.id, {
      ...now,
      unitId: unit.getUnitId(),
      sheetId: sheet.getSheetId(),
      offsetX: now.offsetX + across,
      offsetY: now.offsetY + down,
    })
  }
}

/** How far to scroll until a line is in view: the first one, or as far as need be, but then by whole lines. */
function wayTo(line: number, isFirst: boolean, { frozen, ends, from, to }: View): number {
  const at = Math.min(line, ends.length - 1)
  const startOf = (index: number) => ends[index - 1] ?? 0
  if (at < frozen || (startOf(at) >= from && ends[at]! <= to)) return 0
  let first = at
  const fits = (index: number) => ends[at]! - startOf(index) <= to - from
  while (!isFirst && startOf(at) >= from && first > frozen && fits(first - 1)) first--
  return startOf(first) - from
}
