/** Makes Univer's formula engine calculate as Excel does, where it wouldn't by itself. */
import { CellValueType } from '@univerjs/core'
import {
  BaseReferenceObject,
  IFunctionService,
  ISheetRowFilteredService,
} from '@univerjs/preset-sheets-core'
import type { Grid } from './grid.page'

export function adjustEngine(grid: Grid) {
  countNumbersFormattedAsText()
  // SUBTOTAL(9, …) counts the rows that the user hid, but not those that a filter did.
  grid.injector.get(ISheetRowFilteredService).register((_, sheetId, row) => {
    const { rowData, filtered = [] } = grid.openedSheet(sheetId) ?? {}
    return !!rowData?.[row]?.hd && filtered.some(one => one.startRow <= row && row <= one.endRow)
  })
  for (const name of ['SUMIF', 'AVERAGEIF']) {
    const executor = grid.injector.get(IFunctionService).getExecutor(name)!
    const calculate = executor.calculate.bind(executor)
    executor.calculate = (...operands) => {
      // They resize their last range in place, and all formulas that spell it alike share that object.
      const last: unknown = operands[2]
      if (last instanceof BaseReferenceObject) last.setRangeData({ ...last.getRangeData() })
      return calculate(...operands)
    }
  }
}

/** A number stays one when its cell is given the text format afterwards. */
function countNumbersFormattedAsText() {
  const { prototype } = BaseReferenceObject
  const read = prototype.getCellValueObject
  prototype.getCellValueObject = function (cell) {
    const value = read.call(this, cell)
    const isMisread = cell.t === CellValueType.NUMBER && value.isString()
    return isMisread ? read.call(this, { ...cell, s: undefined }) : value
  }
}
