/** What is typed into a cell that has a format, where Univer by itself would take it otherwise than Excel. */
import {
  DOCS_NORMAL_EDITOR_UNIT_ID_KEY,
  type DocumentDataModel,
  type Injector,
  IUniverInstanceService,
} from '@univerjs/core'
import {
  AFTER_CELL_EDIT,
  INumfmtService,
  SheetInterceptorService,
} from '@univerjs/preset-sheets-core'
import { withLineFeeds } from '../csv/records'
import { toGridInput } from './cells'
import type { Grid } from './grid.page'

/** Not one that is quoted or escaped, and only shown behind the number. */
const PERCENT = /^(?:"[^"]*"|\\.|[^"\\%])*%/
const BOOLEAN = /^(true|false)$/i
const GROUPED = /^\s*[-+]?\d{1,3}(,\d{3})+(\.\d*)?\s*$/

export function typeAsExcel({ injector, workbook, styleAt }: Grid) {
  // Univer would look only into the cell itself, and miss the format of its column.
  injector.get(INumfmtService).getValue = (_, sheetId, row, column) =>
    styleAt(workbook.getSheetBySheetId(sheetId)!, row, column).n
  injector.get(SheetInterceptorService).writeCellInterceptor.intercept(AFTER_CELL_EDIT, {
    priority: Number.MAX_SAFE_INTEGER,
    handler(cell, { worksheet, row, col }, next) {
      const style = styleAt(worksheet, row, col)
      const pattern = style.n?.pattern ?? ''
      const text = typedText(injector)
      // Univer would write "true" in capitals, and a formula in the colours of its parts.
      if (pattern === '@' && cell && (!cell.p || text.startsWith('=')))
        return {
          ...toGridInput({ value: text }, style, false),
          ...(!text.startsWith('=') && { s: cell.s }),
        }
      // Univer would keep these as texts, with which no formula can calculate.
      if (pattern !== '@' && BOOLEAN.test(text))
        return { ...cell, ...toGridInput({ value: /true/i.test(text) }, style, false) }
      // For a number with separators, such as 1,234, Univer would replace the cell's format.
      const number = pattern && GROUPED.test(text) ? text.replaceAll(',', '') : text
      const isNumber = /^[-+]?[\d.]+$/.test(number.trim())
      const isWholePercent = PERCENT.test(pattern) && isNumber && Math.abs(Number(number)) >= 1
      if (isWholePercent) return next({ ...cell, v: `${number}%` })
      return next(number === text ? cell : { ...cell, v: number })
    },
  })
}

/** As the cell's editor holds it. */
export function typedText(injector: Injector): string {
  const editor = injector
    .get(IUniverInstanceService)
    .getUnit<DocumentDataModel>(DOCS_NORMAL_EDITOR_UNIT_ID_KEY)
  return withLineFeeds(editor!.getBody()!.dataStream.replace(/\r\n$/, ''))
}
