/** Gives a cell without a number format the one that its new content asks for, and its column the room to show it. */
import {
  type CellValue,
  type ICellData,
  type IMutationInfo,
  isDefaultFormat,
  numfmt,
} from '@univerjs/core'
import {
  FontCache,
  factoryRemoveNumfmtUndoMutation,
  factorySetNumfmtUndoMutation,
  getFontStyleString,
  RemoveNumfmtMutation,
  SetNumfmtMutation,
  SetWorksheetColWidthMutation,
  SetWorksheetColWidthMutationFactory,
  SheetInterceptorService,
} from '@univerjs/preset-sheets-core'
import { formatOfResult, showsDay } from '../formulas/result-format'
import type { Range, Style } from '../model'
import { cellsIn, type Grid, keyOf, type Mutation, rangeAt } from './grid.page'
import { PADDING } from './numbers.page'
import { UNIT_ID } from './univer.page'

const SET_VALUES = 'sheet.command.set-range-values'
/** In 2028, on 28 December before midnight: as wide as any. The result of a new formula isn't known yet. */
const LONG_DATE = 47115.957

interface TypedNumber {
  value: CellValue
  /** See `readNumber`. */
  pattern?: string
}

interface Formatted {
  row: number
  column: number
  pattern: string
  value: number
}

/** Returns how to announce a typed number, whose cell is about to be set. */
export function formatEnteredCells(grid: Grid) {
  let typed: TypedNumber | undefined
  grid.injector.get(SheetInterceptorService).interceptCommand({
    getMutations({ id, params }) {
      if (id !== SET_VALUES) return { redos: [], undos: [] }
      const { value, pattern } = typed ?? {}
      const steps = formatsFor(grid, params as Mutation, (_, cell) =>
        cell?.v === value ? pattern : undefined,
      )
      if (steps.redos.length) typed = undefined
      return steps
    },
  })
  return (value: CellValue, pattern?: string) => {
    typed = { value, pattern }
  }
}

/** While `write` sets the content of cells, takes their number formats away in the same step. */
export function takeFormats(
  { injector }: Grid,
  subUnitId: string,
  ranges: Range[],
  write: () => boolean,
): boolean {
  const target = { unitId: UNIT_ID, subUnitId, ranges }
  const interception = injector.get(SheetInterceptorService).interceptCommand({
    getMutations: ({ id }) =>
      id === SET_VALUES && ranges.length
        ? {
            redos: [{ id: RemoveNumfmtMutation.id, params: target }],
            undos: factoryRemoveNumfmtUndoMutation(injector, target),
          }
        : { redos: [], undos: [] },
  })
  try {
    return write()
  } finally {
    interception.dispose()
  }
}

/**
 * For new formulas, and for the numbers whose format `patternOf` knows. To be done in the same step as the mutation, also
 * on a protected sheet.
 */
export function formatsFor(
  grid: Grid,
  { subUnitId, cellValue }: Mutation,
  patternOf?: (key: number, cell?: ICellData | null) => string | undefined,
): { redos: IMutationInfo[]; undos: IMutationInfo[] } {
  const { injector, workbook, styleAt } = grid
  const sheet = workbook.getSheetBySheetId(subUnitId)!
  /** By the keys of their cells, for the formulas further on that refer to them. */
  const newFormats = new Map<number, string>()
  const cells = [...formattedCells()]
  if (!cells.length) return { redos: [], undos: [] }
  const target = { unitId: UNIT_ID, subUnitId }
  const format = {
    ...target,
    values: Object.fromEntries(
      cells.map(({ row, column }, index) => [index, { ranges: [rangeAt(row, column)] }]),
    ),
    refMap: Object.fromEntries(cells.map(({ pattern }, index) => [index, { pattern }])),
  }
  const colWidth = neededWidths()
  const ranges = Object.keys(colWidth).map(column => rangeAt(0, +column))
  const widths = { ...target, colWidth, ranges }
  const { id: setWidths } = SetWorksheetColWidthMutation
  return {
    redos: [
      { id: SetNumfmtMutation.id, params: format },
      { id: setWidths, params: widths },
    ],
    undos: [
      ...factorySetNumfmtUndoMutation(injector, format),
      { id: setWidths, params: SetWorksheetColWidthMutationFactory(widths, sheet) },
    ],
  }

  function* formattedCells(): Generator<Formatted> {
    for (const [row, column, cell] of cellsIn(cellValue)) {
      const { n } = (cell?.s as Style | undefined) ?? {}
      if (cell?.f && isDefaultFormat((n ?? styleAt(sheet, row, column).n)?.pattern)) {
        const pattern = formatOfResult(cell.f, dateFormatAt)
        if (!pattern) continue
        newFormats.set(keyOf(row, column), pattern)
        yield { row, column, pattern, value: showsDay(pattern) ? LONG_DATE : LONG_DATE % 1 }
        continue
      }
      const pattern = patternOf?.(keyOf(row, column), cell)
      if (pattern) yield { row, column, pattern, value: Number(cell?.v) }
    }
  }

  function dateFormatAt({ startRow, startColumn }: Range, name?: string): string | undefined {
    const read = name === undefined ? sheet : workbook.getSheetBySheetName(name)
    const newFormat = read === sheet && newFormats.get(keyOf(startRow, startColumn))
    const pattern = newFormat || (read && styleAt(read, startRow, startColumn).n?.pattern) || ''
    return numfmt.isDateFormat(pattern) ? pattern : undefined
  }

  /** For columns without a width of their own in the file. As in Excel, they grow for a number, and not for a text. */
  function neededWidths(): Record<number, number> {
    const { columnData, protection } = grid.openedSheet(subUnitId) ?? {}
    const widths: Record<number, number> = {}
    for (const { row, column, pattern, value } of protection ? [] : cells) {
      const isChosen = !grid.isCsv && columnData?.[column]?.w
      if (isChosen || sheet.getMergedCell(row, column)) continue
      const text = numfmt.format(pattern, value, { throws: false })
      // The grid writes cells in this font, without the substitutes that `fontString` names for a missing one.
      const { fontCache } = getFontStyleString(styleAt(sheet, row, column))
      const width = Math.ceil(FontCache.getMeasureText(text, fontCache).width) + PADDING + 1
      if (width > (widths[column] ?? sheet.getColumnWidth(column))) widths[column] = width
    }
    return widths
  }
}
