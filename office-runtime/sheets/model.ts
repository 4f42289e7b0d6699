/**
 * What the sheets page opens and what it sends back. Both cross as JSON in UTF-8, which the main process only hands on.
 * Where the grid has a shape for something, this is that shape. Rows and columns count from 0; sizes are pixels.
 */
import type { IColumnData, IFreeze, IRowData, IStyleData } from '@univerjs/core'
import type { IConditionFormattingRule } from '@univerjs/preset-sheets-conditional-formatting'
import type { ChartData } from '../package/chart'

export const MAX_ROWS = 1_048_576
export const MAX_COLUMNS = 16_384
export const MAX_CELLS = 2_000_000
export const MAX_TEXT_LENGTH = 32_767

/** Both ends included. */
export interface Range {
  startRow: number
  endRow: number
  startColumn: number
  endColumn: number
}

export type Value = string | number | boolean

/** Read and written: ff, fs, bl, it, ul, st, va, cl, bg, bd (t, r, b, l, tl_br, bl_tr), n, ht, vt, tb, tr, stf. */
export type Style = IStyleData

/** Only the font's keys count in its style. */
export interface Run {
  text: string
  style?: Style
}

/** The grid's own numbers. */
export const CELL_TYPES = { text: 1, number: 2, boolean: 3 } as const

export interface Cell {
  /** A boolean is 1 or 0, an error its text ("#N/A"). A formula without it has never been calculated. */
  v?: string | number
  t?: 1 | 2 | 3
  /** With its "=" and without the file's prefixes ("_xlfn."). Every member of a shared formula has its own text. */
  f?: string
  /** On the first cell of an array formula, its range ("D2:D4"). The other cells hold their stored results. */
  ref?: string
  /** A key of the workbook's `styles`. */
  s?: string
  /** A text with formats inside it; `v` is its plain text. */
  runs?: Run[]
  /** The address of its link. A place in the workbook begins with "#". */
  custom?: { link: string }
}

/** Its values and merges can't be changed; its formats can. */
export interface Lock {
  range: Range
  reason: 'arrayFormula' | 'dataTable' | 'tableHeader' | 'pivotTable'
}

export interface Corner {
  row: number
  column: number
  rowOffset: number
  columnOffset: number
}

export type DrawingContent =
  /** A key of the workbook's `pictures`. */
  | { kind: 'picture'; picture: string }
  | { kind: 'chart'; chart: ChartData }
  /** Shown as a labelled frame, with the text that it holds. */
  | { kind: 'frame'; what: 'picture' | 'chart' | 'shape' | 'object'; text: string }

/** The box is measured from the corner of A1, without the headers. */
export type Drawing = DrawingContent & {
  name: string
  from: Corner
  to: Corner
  box: { left: number; top: number; width: number; height: number }
}

export interface Note {
  row: number
  column: number
  text: string
}

export interface Sheet {
  /** The grid's `IWorksheetData`, down to `columnData`. */
  id: string
  name: string
  hidden: 0 | 1 | 2
  tabColor: string
  showGridlines: 0 | 1
  rightToLeft: 0 | 1
  freeze: IFreeze
  /** They cover the cells, merges and drawings, with some room to spare. */
  rowCount: number
  columnCount: number
  defaultRowHeight: number
  defaultColumnWidth: number
  mergeData: Range[]
  cellData: Record<number, Record<number, Cell>>
  /** h, hd, s; `ia` is 0 where the user chose the height. */
  rowData: Record<number, IRowData>
  /** w, hd, s. */
  columnData: Record<number, IColumnData>

  /** The strongest first. */
  conditionalFormats: IConditionFormattingRule[]
  drawings: Drawing[]
  notes: Note[]
  locks: Lock[]
  /** The hidden rows in these were hidden by a filter. */
  filtered?: Range[]
  /**
   * On a protected sheet only the values of cells with these styles can be changed. A sheet that is no worksheet (a chart
   * sheet) is protected and has none.
   */
  protection?: { unlockedStyles: string[] }
}

export interface Workbook {
  /** "csv" stands for tsv too: one sheet, of texts and of those numbers that are written as JavaScript writes them. */
  format: 'xlsx' | 'csv'
  is1904: boolean
  /** A change would break the signature, so everything is protected. */
  isSigned?: boolean
  /** No sheet can be added. */
  isStructureLocked: boolean
  /** Excel repeats its circular formulas, or rounds its numbers as they show. The grid does neither. */
  calculatesOtherwise?: boolean
  /** The stored results may be wrong, as the file asks whoever opens it to calculate all formulas. */
  hasStaleResults?: boolean
  /** An engine that has these functions calculates all the file's formulas. Absent when that isn't enough. */
  neededFunctions?: string[]
  activeSheetId: string
  /** By the number that cells, rows and columns have in `s`. Each lists all its properties. One without `s` has style "0". */
  styles: Record<string, Style>
  sheets: Sheet[]
  /** The formula has its "=". */
  names: { name: string; formula: string; localSheetId?: string; hidden: boolean }[]
  /** For formulas such as SUM(Sales[Total]). */
  tables: Table[]
  /** Data URLs. */
  pictures: Record<string, string>
}

export interface Table {
  name: string
  sheetId: string
  range: Range
  columns: string[]
  hasHeader: boolean
  hasTotals: boolean
}

/** Always the whole difference from the file as it was OPENED, also after a save. */
export type Draft = XlsxDraft | CsvDraft

export interface XlsxDraft {
  format: 'xlsx'
  /** The changed sheets and all new ones. New ones go last, in this order. */
  sheets: SheetChange[]
}

export interface SheetChange {
  id: string
  /** Only for a sheet that the file doesn't have; see `isSheetName`. */
  newName?: string
  cells?: CellChange[]
  /** Fresh results of formulas that were not edited, array members included. Null where the engine failed. */
  results?: [row: number, column: number, value: Value | null][]
  rows?: LineChange[]
  columns?: LineChange[]
  /** All of them, when any differs. */
  merges?: Range[]
}

export interface CellChange {
  row: number
  column: number
  /** Absent: unchanged. */
  content?: Content
  /** The whole style that the cell shows now; the writer finds what differs. A missing ff or fs is that of style "0". */
  style?: Style
  /** The address of a link that was copied into the cell; empty if it has lost its own. It comes with the content. */
  link?: string
}

/** Empty for a cleared cell. A text is never a formula or a number; "#N/A" and its like are errors. */
export interface Content {
  /** Beside a formula its result; absent where the engine failed. */
  value?: Value
  /** One that Excel couldn't parse is stored as a text. */
  formula?: string
  /** Instead of `value`. */
  runs?: Run[]
}

export interface LineChange {
  index: number
  /** Null: the default, or for a row the height of its content. */
  size: number | null
  /** The height that a row's content needs now. The row goes on following its content. */
  isMeasured?: true
}

/** The writer finds the untouched records by itself, wherever they have moved. */
export interface CsvDraft {
  format: 'csv'
  /** Every row, as texts (`String(v)` for what was not edited). Empty cells and rows may be null, and at the end left out. */
  rows: ((string | null)[] | null)[]
  /** Whether the user has given up the file's own encoding, which lacks a letter that he has typed. */
  isUnicode?: boolean
}

export const toBytes = (data: Workbook | Draft) => new TextEncoder().encode(JSON.stringify(data))

export const fromBytes = (bytes: Uint8Array): Draft => JSON.parse(new TextDecoder().decode(bytes))
