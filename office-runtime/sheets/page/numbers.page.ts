/** Shows numbers without a format as Excel does: with as many decimals as their column has room for. */
import {
  type ICellDataForSheetInterceptor,
  type Injector,
  type IStyleData,
  isDefaultFormat,
  type Worksheet,
} from '@univerjs/core'
import {
  FontCache,
  getFontStyleString,
  INumfmtService,
  SpreadsheetSkeleton,
} from '@univerjs/preset-sheets-core'

/** A cell's padding on the left and the right together, in pixels. */
export const PADDING = 4
/** Smaller numbers are shown with an exponent, as in Excel. */
const SMALLEST = 0.0001

interface ShownCell {
  cellData: ICellDataForSheetInterceptor
  fontString: string
  displayText?: string
}

/** Univer has one step in its own class for this. It would show 1/3 as "3E-01" and 1234.567 as "1E+03". */
interface NumberDisplay extends Pick<SpreadsheetSkeleton, 'getCellWithCoordByIndex'> {
  _applyNumberDisplay(row: number, column: number, cell: ShownCell, style: IStyleData): void
}

export function roundNumbersToFit() {
  const prototype = SpreadsheetSkeleton.prototype as unknown as NumberDisplay
  const display = prototype._applyNumberDisplay
  prototype._applyNumberDisplay = function (row, column, cell, style) {
    const full = cell.displayText
    display.call(this, row, column, cell, style)
    if (cell.displayText === full || !isDefaultFormat(style.n?.pattern)) return
    const { isMergedMainCell, mergeInfo, ...own } = this.getCellWithCoordByIndex(row, column, false)
    const { startX, endX } = isMergedMainCell ? mergeInfo : own
    const { leftOffset = 0, rightOffset = 0 } = cell.cellData.fontRenderExtension ?? {}
    const width = endX - startX - PADDING - leftOffset - rightOffset
    const fits = (text: string) => FontCache.getMeasureText(text, cell.fontString).width <= width
    cell.displayText = shorten(full!, fits) ?? cell.displayText
  }
}

/** The buttons for more and fewer decimals count those that are shown. */
export function countShownDecimals(
  injector: Injector,
  styleAt: (sheet: Worksheet, row: number, column: number) => IStyleData,
) {
  const shownNumber = (sheet: Worksheet, row: number, column: number, value: number) => {
    const { fontCache } = getFontStyleString(styleAt(sheet, row, column))
    const width = sheet.getColumnWidth(column) - PADDING
    const fits = (text: string) => FontCache.getMeasureText(text, fontCache).width <= width
    return shorten(String(value), fits) ?? String(value)
  }
  Object.assign(injector.get(INumfmtService), { shownNumber })
}

/** Nothing where even the whole number is too long. */
function shorten(full: string, fits: (text: string) => boolean): string | undefined {
  const value = Number(full)
  if (!/^-?\d+(\.\d+)?$/.test(full) || (value && Math.abs(value) < SMALLEST)) return
  for (let decimals = full.split('.')[1]?.length ?? 0; decimals >= 0; decimals--) {
    const text = String(Number(value.toFixed(decimals)))
    if (fits(text)) return text
  }
}
