/**
 * Copied cells as they are, for another workbook: values with their types, formulas and formats. They travel in an
 * attribute of the copied table, which other programs ignore and any page can forge.
 */
import { type ICellData, numfmt, ObjectMatrix, type Worksheet } from '@univerjs/core'
import type { ISheetClipboardService } from '@univerjs/preset-sheets-core'
import { isRecord, parseJson } from '../../../app/src/lib/values'
import { parseFormula, termsOf } from '../formulas/syntax'
import { type Content, MAX_COLUMNS, MAX_ROWS, type Range, type Style } from '../model'
import type { Calculation } from './calculation.page'
import { toGridInput, writableStyle } from './cells'
import { type Grid, keyOf, placesIn, rangeAt } from './grid.page'

type CopyContent = Extract<
  ReturnType<ISheetClipboardService['generateCopyContent']>,
  { html: string }
>

interface CopiedCells {
  /** See `OpenedDocument`. */
  fileKey: string
  is1904: boolean
  /** Those that the workbook's formulas can use, its tables' included. */
  names: string[]
  /** Where the cells were, as the references in formulas move with them. */
  rows: number[]
  columns: number[]
  styles: Style[]
  /** Row by row, so as many as `rows` times `columns`. `style` is a place in `styles`. */
  cells: (Content & { style: number; rowSpan?: number; colSpan?: number })[]
}

/** As Univer pastes it. */
export interface CopiedTable {
  cellMatrix: ObjectMatrix<ICellData & { rowSpan?: number; colSpan?: number }>
  source: { rows: number[]; cols: number[] }
}

/** What a value must be, or what its members must. */
type Shape = ((value: unknown) => boolean) | [Shape] | { [key: string]: Shape }

const ATTRIBUTE = 'data-cells'
/** From the first day of one calendar to that of the other. */
const DAYS_TO_1904 = 1462
const MAX_NAME_LENGTH = 255
const MAX_FONT_SIZE = 409

const isText = (value: unknown) => typeof value === 'string'
const isName = (value: unknown) => typeof value === 'string' && value.length <= MAX_NAME_LENGTH
const isSize = (value: unknown) => typeof value === 'number' && Math.abs(value) <= MAX_FONT_SIZE
const isSpan = (value: unknown) => Number.isInteger(value) && (value as number) >= 1
const COLOR = { rgb: isName }
const LINE = { s: isSize, t: isSize, cl: COLOR }
const STYLE: Shape = {
  ff: isName,
  ...Object.fromEntries(
    ['fs', 'bl', 'it', 'va', 'ht', 'vt', 'tb', 'stf'].map(key => [key, isSize] as const),
  ),
  ul: LINE,
  st: LINE,
  cl: COLOR,
  bg: COLOR,
  bd: { t: LINE, r: LINE, b: LINE, l: LINE, tl_br: LINE, bl_tr: LINE },
  n: { pattern: isName },
  tr: { a: isSize, v: isSize },
  bbl: { s: isSize },
}
const COPIED_CELLS: Shape = {
  fileKey: isName,
  is1904: value => typeof value === 'boolean',
  names: [isName],
  rows: [value => Number.isInteger(value) && (value as number) < MAX_ROWS],
  columns: [value => Number.isInteger(value) && (value as number) < MAX_COLUMNS],
  styles: [STYLE],
  cells: [
    {
      formula: value => /^=./s.test(`${value}`),
      value: value => /^(string|number|boolean)$/.test(typeof value),
      runs: [{ text: isText, style: STYLE }],
      style: Number.isInteger,
      rowSpan: isSpan,
      colSpan: isSpan,
    },
  ],
}

/** Returns the HTML of the copied table with the cells in it. */
export function writeCopiedCells(grid: Grid, sheet: Worksheet, content: CopyContent): string {
  const { rows, cols: columns } = content.discreteRange
  const styles = new Map<string, number>()
  const cells = rows.flatMap((row, down) =>
    columns.map((column, across) => {
      const style = JSON.stringify(writableStyle(grid.styleAt(sheet, row, column)))
      if (!styles.has(style)) styles.set(style, styles.size)
      const { rowSpan = 1, colSpan } = content.matrixFragment.getValue(down, across) ?? {}
      // Without the rows that a filter hides.
      const height = rows.slice(down, down + rowSpan).filter(one => one < row + rowSpan).length
      return {
        ...grid.contentAt(sheet, row, column),
        style: styles.get(style)!,
        ...(colSpan && { colSpan, rowSpan: height }),
      }
    }),
  )
  const copied: CopiedCells = {
    fileKey: grid.fileKey,
    is1904: grid.file.is1904,
    names: [...grid.file.names, ...grid.file.tables].map(({ name }) => name),
    rows,
    columns,
    styles: Array.from(styles.keys(), style => JSON.parse(style)),
    cells,
  }
  const json = JSON.stringify(copied).replace(
    /[<>&']/g,
    sign => `\\u00${sign.charCodeAt(0).toString(16)}`,
  )
  return content.html.replace('<table', () => `<table ${ATTRIBUTE}='${json}'`)
}

/** Nothing when the HTML has none, or when they can't be true. */
export function readCopiedCells(
  html: string,
  grid: Grid,
  calculation: Calculation,
): CopiedTable | undefined {
  const copied = parseCells(html)
  if (!copied) return
  const { rows, columns, styles, cells, is1904 } = copied
  const names = copied.names.map(name => name.toUpperCase())
  const cellMatrix: CopiedTable['cellMatrix'] = new ObjectMatrix()
  for (const [index, { formula, value, runs, style, ...spans }] of cells.entries()) {
    const look = styles[style] ?? {}
    const constant = runs ? { runs } : { value: inOwnCalendar(value, look) }
    const cell = { ...toGridInput(constant, look, false), ...spans, s: look }
    if (formula && isUsable(formula)) cell.f = formula
    cellMatrix.setValue(Math.floor(index / columns.length), index % columns.length, cell)
  }
  return { cellMatrix, source: { rows, cols: columns } }

  /** In another workbook, a sheet, table or name may have the same name and hold something else. */
  function isUsable(formula: string): boolean {
    if (!calculation.isWellFormed(formula)) return false
    if (copied!.fileKey === grid.fileKey) return true
    return !termsOf(parseFormula(formula)!).some(
      term =>
        ('sheet' in term && term.sheet !== undefined) ||
        ('name' in term && names.includes(term.name)),
    )
  }

  /** A date stays the same day, unless it lies before the calendar that starts in 1904. */
  function inOwnCalendar(value: Content['value'], { n }: Style): Content['value'] {
    if (is1904 === grid.file.is1904 || typeof value !== 'number' || !n?.pattern) return value
    const { year, month, day, seconds } = numfmt.getFormatDateInfo(n.pattern)
    const moved = is1904 ? value + DAYS_TO_1904 : value - DAYS_TO_1904
    // The month of "mm:ss" is one of minutes.
    return (year || day || (month && !seconds)) && value >= 0 && moved >= 0 ? moved : value
  }
}

/** Excel calls a file damaged whose merged cells overlap, as those of a page may. The later ones become single. */
export function separateMergedCells(cells: CopiedTable['cellMatrix']) {
  const { endRow, endColumn } = cells.getDataRange()
  const taken = new Set<number>()
  cells.forValue((row, column, cell) => {
    const { rowSpan = 1, colSpan = 1 } = cell
    if (rowSpan === 1 && colSpan === 1) return
    const range = {
      ...rangeAt(row, column),
      endRow: row + rowSpan - 1,
      endColumn: column + colSpan - 1,
    }
    if (range.endRow > endRow || range.endColumn > endColumn || overlapsOthers(range))
      Object.assign(cell, { rowSpan: 1, colSpan: 1 })
    else for (const place of placesIn([range])) taken.add(keyOf(...place))
  })

  function overlapsOthers(range: Range): boolean {
    for (const place of placesIn([range])) if (taken.has(keyOf(...place))) return true
    return false
  }
}

function parseCells(html: string): CopiedCells | undefined {
  // The attribute holds no "<", so this is all of the table's own tag.
  const head = html.slice(0, html.search(/<(colgroup|tbody|tr)\b/i))
  if (!head.includes(ATTRIBUTE)) return
  const table = new DOMParser().parseFromString(head, 'text/html').querySelector('table')
  const found = fitted(parseJson(table?.getAttribute(ATTRIBUTE) ?? ''), COPIED_CELLS)
  const { names, rows, columns, styles, cells } = (found ?? {}) as Partial<CopiedCells>
  const isWhole = names && rows && columns && styles && cells?.length
  return isWhole && cells.length === rows.length * columns.length
    ? (found as CopiedCells)
    : undefined
}

/** What of a value has the wanted shape. */
function fitted(value: unknown, shape: Shape): unknown {
  if (typeof shape === 'function') return shape(value) ? value : undefined
  if (Array.isArray(shape))
    return Array.isArray(value)
      ? value.map(one => fitted(one, shape[0])).filter(one => one !== undefined)
      : undefined
  if (!isRecord(value)) return
  const members = Object.entries(shape).map(([key, inner]) => [key, fitted(value[key], inner)])
  return Object.fromEntries(members.filter(([, inner]) => inner !== undefined))
}
