/** Copies and pastes as Excel does, where Univer by itself would be late or lose some of it. */
import {
  type ICellData,
  type IMutationInfo,
  isDefaultFormat,
  type ObjectMatrix,
  Worksheet,
} from '@univerjs/core'
import {
  CopyShortcutItem,
  CutShortcutItem,
  IClipboardInterfaceService,
  type ISheetClipboardHook,
  ISheetClipboardService,
  LexerTreeBuilder,
  SheetClipboardController,
} from '@univerjs/preset-sheets-core'
import { withoutNumbers } from '../../page/copied-numbers.page'
import type { Range, Style } from '../model'
import type { Calculation } from './calculation.page'
import { constantOf, textOfRuns, toGridInput } from './cells'
import {
  type CopiedTable,
  readCopiedCells,
  separateMergedCells,
  writeCopiedCells,
} from './clipboard-cells.page'
import { type HtmlReader, linesInsteadOf, readTablesAsExcel } from './clipboard-html.page'
import { formatsFor } from './entered-formats.page'
import { cellsIn, type Grid, keyOf, type Mutation, SET_CELLS } from './grid.page'
import { isCode, isForeign, readNumber } from './typed-numbers'
import { IS_DAY_FIRST, NUMBER_LOCALE } from './univer.page'

const DEFAULT_PASTE = 'default-paste'
const TEXT_FORMAT = '@'
/** Marks the plain text that a csv file copies, by the file's key. Other programs ignore it. */
export const CSV_TEXT = 'application/x-orvodesk-csv'
/** 3-1 may be a place in the store, and 12/5 a house number. */
const SHORT_DATE = /^\d\d?[-/]\d\d?$/
/** What holds the keyboard while the grid, a cell or the formula bar does. */
const EDITOR = '[data-u-comp=editor]'

/** Number formats by the keys of their cells. */
type Formats = Map<number, string>
interface Place {
  sheetId: string
  row: number
  column: number
}
type ClipboardSteps = Record<'redos' | 'undos', IMutationInfo[]>

/** The parts of Univer's clipboard that are replaced here. */
interface Clipboard
  extends Pick<
    ISheetClipboardService,
    'capturePasteTarget' | 'copyContentCache' | 'generateCopyContent' | 'getClipboardHooks'
  > {
  paste(item: ClipboardItem, type?: string, target?: unknown): Promise<boolean>
  legacyPaste(
    html: string | undefined,
    text: string | undefined,
    files: unknown,
    formulas: unknown,
    target: unknown,
  ): Promise<boolean>
  _generateFormulaClipboardPayload(): undefined
  _pasteExternal(html: string, type: string, formulas: unknown, target: unknown): Promise<boolean>
  _pasteExternalData(
    table: Pick<CopiedTable, 'cellMatrix'>,
    type: string,
    source: CopiedTable['source'],
    target: unknown,
  ): boolean
  _pastePlainText(text: string, type: string, target: unknown): Promise<boolean>
  _htmlToUSM: HtmlReader
}

/**
 * The page's own `copy` and `cut` events are the only way to the clipboard: keys, the system's Edit menu and the menu of
 * the right mouse button all raise them. What is written while they last is there before the next key.
 */
export function copyByEvents({ injector, commands, fileKey, isCsv, isEditing }: Grid) {
  let event: ClipboardEvent | undefined
  const write = async (text: string, html?: string) => {
    event?.preventDefault()
    event?.clipboardData?.setData('text/plain', text)
    if (html) event?.clipboardData?.setData('text/html', html)
    if (isCsv && !isEditing()) event?.clipboardData?.setData(CSV_TEXT, fileKey)
  }
  Object.assign(injector.get(IClipboardInterfaceService), { write, writeText: write })
  for (const type of ['copy', 'cut'] as const)
    addEventListener(type, raised => {
      if (!(raised.target as Element).closest(EDITOR)) return
      event = raised
      // A workbook refuses to cut cells. Without this, the next paste would bring something older.
      if (type === 'cut' && !isCsv && !isEditing())
        void commands.executeCommand('univer.command.copy')
      void commands.executeCommand(`univer.command.${type}`)
      event = undefined
    })
  // Univer would keep these keys from raising the events.
  for (const shortcut of [CopyShortcutItem, CutShortcutItem]) shortcut.preconditions = () => false
  // A paste would wait for the browser's asynchronous clipboard, and end while the user types on.
  Object.assign(injector.get(SheetClipboardController), {
    _readFormulaClipboardPayload: async () => {},
  })
}

/** An open cell takes only the words. In the text of a copied table, each row ends with a line break, also the last one. */
export function pasteWords({ isEditing }: Grid) {
  const paste = (event: ClipboardEvent) => {
    const [html, text] = ['html', 'plain'].map(type => event.clipboardData!.getData(`text/${type}`))
    if (!html || !text || !isEditing()) return
    event.preventDefault()
    event.stopImmediatePropagation()
    const clipboardData = new DataTransfer()
    clipboardData.setData('text/plain', /<table/i.test(html) ? text.replace(/\r?\n$/, '') : text)
    const words = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true })
    event.target!.dispatchEvent(words)
  }
  addEventListener('paste', paste, { capture: true })
}

/**
 * Over a formula, Univer would paste a value without its type, so that TRUE became 1. It would make further copies of a
 * formula from the first one, in which references may have left the sheet. And it would make numbers of foreign dates, and of
 * the codes in a csv file.
 */
export function pasteWholeCells(grid: Grid) {
  const lexer = grid.injector.get(LexerTreeBuilder)
  const clipboard = grid.injector.get(ISheetClipboardService) as unknown as Clipboard
  const pasteText = clipboard._pastePlainText.bind(clipboard)
  const copiesOf = followCopies(clipboard, grid)
  const isFromCsv = followCsvTexts()
  const staysText = (text: string) =>
    isForeign(text, NUMBER_LOCALE) || (hasCodes && (isCode(text) || SHORT_DATE.test(text)))
  let hasCodes = false
  let isPlainText = false
  let copies: Copies | undefined
  // Univer reads a pasted text by this format, and would look for it only in the cell itself.
  Worksheet.prototype.getCellStyle = function (row, column) {
    return { n: grid.numberFormatAt(this, row, column) }
  }
  clipboard._pastePlainText = async (text, _, target) => {
    isPlainText = true
    hasCodes = isFromCsv(text)
    copies = copiesOf(text)
    try {
      // All its lines and tabs count, also when only values are pasted.
      return await pasteText(text, DEFAULT_PASTE, target)
    } finally {
      isPlainText = hasCodes = false
      copies = undefined
    }
  }
  for (const hook of clipboard.getClipboardHooks()) {
    keepSingleText(hook, grid, staysText, () => copies)
    const paste = hook.onPasteCells?.bind(hook)
    if (!paste) continue
    hook.onPasteCells = (from, to, source, payload) => {
      const steps = paste(from, to, source, payload)
      const formats: Formats = new Map()
      const putCopy = copies?.fits(source.getDataRange()) && copies.put
      for (const { id, params } of steps.redos) {
        if (id !== SET_CELLS) continue
        const { cellValue } = params as Mutation
        source.forValue((down, across, { f, t, v, custom }) => {
          const [row, column] = [to.range.rows[down]!, to.range.cols[across]!]
          const cell = cellValue?.[row]?.[column]
          if (cell && putCopy)
            return putCopy(cell, { down, across }, { sheetId: to.subUnitId, row, column }, formats)
          // Univer would leave the link behind, and keep that of a cell before. Values or formats alone come without it.
          if (cell?.v !== undefined && cell.s !== undefined) cell.custom = custom ?? null
          // Other programs fill empty cells with blanks, which no formula could calculate with.
          if (!from && typeof cell?.v === 'string' && !cell.v.trim())
            Object.assign(cell, { v: null, t: null, p: null })
          if (cell?.si && f && from) {
            const { rows, cols } = from.range
            const [sourceRow, sourceColumn] = [
              rows[down % rows.length]!,
              cols[across % cols.length]!,
            ]
            cell.f = lexer.moveFormulaRefOffset(f, column - sourceColumn, row - sourceRow)
            cell.si = null
          } else if (cell?.f === null && cell.v !== null) cell.t ??= t
          // Where only values are pasted, a date would show as a number of days.
          const hasFormat = cell?.s !== undefined && !cell.p && !cell.f
          const isTyped = hasFormat && !from && !staysText(String(v))
          if (isTyped && readDate(cell, String(v), { sheetId: to.subUnitId, row, column }, grid))
            return
          if (typeof cell?.v !== 'number' || !staysText(String(v))) return
          Object.assign(cell, toGridInput({ value: v! }, {}, false))
          if (!cell.s) return // only values are pasted
          const { n: _, ...style } = cell.s as Style
          cell.s = Object.keys(style).length ? style : null
        })
        if (isPlainText) keepFormats(params as Mutation)
      }
      return from ? steps : withFormats(steps, grid, formats)
    }
  }
}

/** A pasted date is the same as a typed one. Univer would always take the first number for the month. */
function readDate(
  cell: ICellData,
  text: string,
  { sheetId, row, column }: Place,
  { workbook, numberFormatAt, isCsv }: Grid,
): boolean {
  const style = cell.s as Style | undefined
  const { pattern } = numberFormatAt(workbook.getSheetBySheetId(sheetId)!, row, column) ?? {}
  if (isCsv || [pattern, style?.n?.pattern].includes(TEXT_FORMAT)) return false
  const dateSystem = workbook.getDateSystem()
  const setting = { pattern, locale: NUMBER_LOCALE, dateSystem, isDayFirst: IS_DAY_FIRST }
  const date = readNumber(text, setting)
  if (!date?.pattern?.startsWith('d')) return false
  const n = { pattern: date.pattern }
  Object.assign(cell, toGridInput({ value: date.value }, { n }, false))
  cell.s = { ...style, n }
  return true
}

/** Returns whether this text was last pasted from a csv file. */
function followCsvTexts() {
  let last: string | undefined
  const paste = ({ clipboardData }: ClipboardEvent) => {
    if (clipboardData?.types.includes(CSV_TEXT)) last = clipboardData.getData('text/plain')
  }
  addEventListener('paste', paste, { capture: true })
  return (text: string) => text === last
}

type Copies = NonNullable<ReturnType<ReturnType<typeof followCopies>>>

/**
 * Ctrl+Shift+V brings only a text. Where that is what the last copied cells show, this returns how to put their values in
 * its place: an amount would else become a text, and 5 March 3 May.
 */
function followCopies(clipboard: Clipboard, grid: Grid) {
  // Windows has its own line breaks on the clipboard.
  const unified = (text: string) => text.replaceAll('\r\n', '\n')
  let last: {
    text: string
    cells: ObjectMatrix<ICellData>
    sheet: Worksheet
    rows: number[]
    cols: number[]
  }
  const copy = clipboard.generateCopyContent.bind(clipboard)
  clipboard.generateCopyContent = (unitId, sheetId, ...rest) => {
    const content = copy(unitId, sheetId, ...rest)
    const sheet = grid.workbook.getSheetBySheetId(sheetId)
    if (content && sheet) {
      const { plain, matrixFragment: cells, discreteRange } = content
      last = { text: unified(plain), cells, sheet, ...discreteRange }
    }
    return content
  }

  return (text: string) => {
    if (!last?.text || unified(text) !== last.text) return
    const { cells, sheet, rows, cols } = last
    return {
      /** Whether these are all the copied cells, once or several times. */
      fits: ({ endRow, endColumn }: Range) =>
        (endRow + 1) % rows.length === 0 && (endColumn + 1) % cols.length === 0,

      put(cell: ICellData, from: { down: number; across: number }, to: Place, formats: Formats) {
        const [down, across] = [from.down % rows.length, from.across % cols.length]
        const copied = cells.getValue(down, across) ?? undefined
        const { runs, value = runs && textOfRuns(runs) } = constantOf(copied, () => ({}))
        const target = grid.workbook.getSheetBySheetId(to.sheetId)!
        const n = grid.numberFormatAt(target, to.row, to.column)
        Object.assign(cell, toGridInput({ value }, { n }, false))
        delete cell.s
        const { pattern } = grid.styleAt(sheet, rows[down]!, cols[across]!).n ?? {}
        if (typeof value === 'number' && pattern && isDefaultFormat(n?.pattern))
          formats.set(keyOf(to.row, to.column), pattern)
      },
    }
  }
}

/** A plain text has no formats, so the cells keep theirs. */
function keepFormats(mutation: Mutation & { isOverrideStyle?: boolean }) {
  mutation.isOverrideStyle = false
  for (const [, , cell] of cellsIn(mutation.cellValue)) if (cell?.s === null) delete cell.s
}

/** What comes as a text gets the formats that it would have if it were typed. */
function withFormats(
  { redos, undos }: ClipboardSteps,
  grid: Grid,
  formats: Formats,
): ClipboardSteps {
  const steps = redos
    .filter(({ id }) => id === SET_CELLS)
    .map(({ params }) => formatsFor(grid, params as Mutation, key => formats.get(key)))
  return {
    redos: [...redos, ...steps.flatMap(one => one.redos)],
    undos: [...undos, ...steps.flatMap(one => one.undos)],
  }
}

/** Univer would make numbers of "3-4" in a cell for texts, and of other texts that are none. */
function keepSingleText(
  hook: ISheetClipboardHook,
  grid: Grid,
  staysText: (text: string) => boolean,
  copies: () => Copies | undefined,
) {
  const { workbook, numberFormatAt } = grid
  const paste = hook.onPastePlainText?.bind(hook)
  if (!paste) return
  hook.onPastePlainText = (to, text, payload) => {
    const steps = paste(to, text, payload)
    const sheet = workbook.getSheetBySheetId(to.subUnitId)!
    const { cellValue } = steps.redos[0]!.params as Mutation
    const formats: Formats = new Map()
    const putCopy = copies()?.put
    for (const [row, column, cell] of cellsIn(cellValue)) {
      if (!cell) continue
      if (putCopy) {
        putCopy(cell, { down: 0, across: 0 }, { sheetId: to.subUnitId, row, column }, formats)
        continue
      }
      cell.p ??= null // the old rich text would hide the new value
      const n = numberFormatAt(sheet, row, column)
      const isText = n?.pattern === TEXT_FORMAT
      if (cell.f || cell.p) continue
      if (!isText && !staysText(text)) {
        readDate(cell, text, { sheetId: to.subUnitId, row, column }, grid)
        continue
      }
      delete cell.s
      Object.assign(cell, toGridInput({ value: text }, { n }, false), isText && { s: { n } })
    }
    return withFormats(steps, grid, formats)
  }
}

export function copyAndPasteAsExcel(grid: Grid, calculation: Calculation) {
  const clipboard = grid.injector.get(ISheetClipboardService) as unknown as Clipboard
  carryCells(clipboard, grid, calculation)
  readTablesAsExcel(clipboard._htmlToUSM)
  pasteLines(clipboard)
}

/** Another workbook gets the cells themselves, and not what they show. */
function carryCells(clipboard: Clipboard, grid: Grid, calculation: Calculation) {
  const copy = clipboard.generateCopyContent.bind(clipboard)
  clipboard._generateFormulaClipboardPayload = () => undefined
  clipboard.generateCopyContent = (unitId, sheetId, ...rest) => {
    const content = copy(unitId, sheetId, ...rest)
    const sheet = grid.workbook.getSheetBySheetId(sheetId)
    if (!content || !sheet) return content
    return { ...content, html: writeCopiedCells(grid, sheet, content) }
  }
  const paste = clipboard._pasteExternal.bind(clipboard)
  clipboard._pasteExternal = async (html, type, _, target) => {
    const table = readCopiedCells(html, grid, calculation)
    if (!table) return paste(html, type, undefined, target)
    return clipboard._pasteExternalData(table, type, table.source, target)
  }
  const insert = clipboard._pasteExternalData.bind(clipboard)
  clipboard._pasteExternalData = (table, ...rest) => {
    separateMergedCells(table.cellMatrix)
    return insert(table, ...rest)
  }
}

export const readItem = async (item: ClipboardItem, type: string) =>
  item.types.includes(type) ? (await item.getType(type)).text() : ''

/** Where a page's HTML holds more than tables, its lines come from the clipboard's plain text. */
function pasteLines(clipboard: Clipboard) {
  const linesOf = (html = '', text = '') => {
    const [, id = ''] = /data-copy-id="(\w+)"/.exec(html) ?? []
    const isOwnCopy = !!clipboard.copyContentCache().get(id)
    return html && !isOwnCopy ? linesInsteadOf(html, withoutNumbers(text, html)) : ''
  }
  const paste = clipboard.paste.bind(clipboard)
  clipboard.paste = async (item, type, target = clipboard.capturePasteTarget()) => {
    const lines = linesOf(await readItem(item, 'text/html'), await readItem(item, 'text/plain'))
    return lines
      ? clipboard._pastePlainText(lines, DEFAULT_PASTE, target)
      : paste(item, type, target)
  }
  const pasteByKey = clipboard.legacyPaste.bind(clipboard)
  clipboard.legacyPaste = async (html, text, files, formulas, target) => {
    const lines = linesOf(html, text)
    return lines
      ? clipboard._pastePlainText(lines, DEFAULT_PASTE, target)
      : pasteByKey(html, text, files, formulas, target)
  }
}
