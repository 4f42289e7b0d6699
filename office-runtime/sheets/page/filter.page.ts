/**
 * Rows that a filter hides. What the user does to a range leaves them out, as in Excel: a person changes what shows.
 * Agents name their cells, and reach these rows too.
 */
import { CommandType, Direction, type IRange, RedoCommand, UndoCommand } from '@univerjs/core'
import {
  AutoFillController,
  getVisibleRanges,
  INTERCEPTOR_POINT,
  SheetInterceptorService,
} from '@univerjs/preset-sheets-core'
import type { Range } from '../model'
import { type Grid, type Mutation, SET_CELLS } from './grid.page'
import { UNIT_ID } from './univer.page'

const RESTORES: string[] = [UndoCommand.id, RedoCommand.id]
const FILL = 'sheet.command.auto-fill'
const FORMATS =
  /^sheet\.mutation\.((set|remove)\.numfmt|set-worksheet-row-(height|is-auto-height))$/

/** The part of Univer's filling that is replaced here. */
interface Filling {
  /** For each column, groups of cells that are alike. `index` says where they stand from the start of the source. */
  _getCopyData(
    location: { source: { rows: number[] } },
    direction: Direction,
  ): Record<string, { index: number[] }[]>[]
}

export type Filter = ReturnType<typeof leaveOutFilteredRows>

export function leaveOutFilteredRows(grid: Grid) {
  const { commands, injector, workbook } = grid
  /** Whether the command that runs is one of the user's, on a range that shows. */
  let isForShownRows = false
  let agentCommands = 0

  // Most of Univer's commands ask this.
  injector.get(SheetInterceptorService).intercept(INTERCEPTOR_POINT.ROW_FILTERED, {
    handler: (isFiltered, { subUnitId, row }, next) =>
      next(isFiltered || (isForShownRows && grid.isFiltered(subUnitId, row))),
  })
  commands.beforeCommandExecuted(({ id, type, params }, options) => {
    if (type === CommandType.COMMAND)
      isForShownRows = !agentCommands && !RESTORES.includes(id) && isRangeShown()
    if (!isForShownRows || options?.applyFormulaCalculationResult) return
    if (id === FILL) fillFromShownRow(params as { sourceRange: Range })
    // The others, such as those for borders and decimals, are caught here.
    if (id === SET_CELLS) reduceCells(params as Mutation)
    if (FORMATS.test(id)) reduceRanges(params as Mutation)
  })

  countShownRowsOnly(injector.get(AutoFillController) as unknown as Filling)

  return {
    async runForAgent<Result>(change: () => Result | Promise<Result>): Promise<Result> {
      agentCommands++
      try {
        return await change()
      } finally {
        agentCommands--
      }
    },
  }

  /** A hidden cell whose name the user has entered is meant. */
  function isRangeShown() {
    const sheetId = workbook.getActiveSheet().getSheetId()
    return grid.selectedRanges().some(({ startRow, endRow }) => {
      for (let row = startRow; row <= endRow; row++) if (!grid.isFiltered(sheetId, row)) return true
      return false
    })
  }

  /** Filling a single cell down takes what stands above it. */
  function fillFromShownRow({ sourceRange }: { sourceRange: Range }) {
    const sheetId = workbook.getActiveSheet().getSheetId()
    if (sourceRange.startRow !== sourceRange.endRow) return
    while (grid.isFiltered(sheetId, sourceRange.startRow)) sourceRange.startRow--
    sourceRange.endRow = sourceRange.startRow
  }

  function reduceCells({ subUnitId, cellValue }: Mutation) {
    for (const row in cellValue) if (grid.isFiltered(subUnitId, +row)) delete cellValue[+row]
  }

  function reduceRanges(mutation: Mutation) {
    const shown = (ranges: IRange[]) =>
      injector.invoke(accessor => getVisibleRanges(ranges, accessor, UNIT_ID, mutation.subUnitId))
    if (mutation.ranges) mutation.ranges = shown(mutation.ranges)
    for (const format of Object.values(mutation.values ?? {})) format.ranges = shown(format.ranges)
  }
}

/**
 * When the user fills a column down or up and a filter hides some of the rows he started from, Univer reads only the rows that
 * are shown, but numbers them by their distance on the sheet. It then finds no value for the hidden ones, and throws. So the
 * shown rows are numbered one after the other.
 */
function countShownRowsOnly(filling: Filling) {
  const readSource = filling._getCopyData.bind(filling)
  filling._getCopyData = (location, direction) => {
    const columns = readSource(location, direction)
    if (direction !== Direction.DOWN && direction !== Direction.UP) return columns
    const { rows } = location.source
    for (const group of columns.flatMap(column => Object.values(column).flat()))
      group.index = group.index.map(distance => rows.indexOf(rows[0]! + distance))
    return columns
  }
}
