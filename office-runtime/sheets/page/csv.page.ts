/** A csv or tsv file in the grid: what is typed or pasted stays as it is, and a save takes every row as texts. */
import type { IMutationInfo, Nullable } from '@univerjs/core'
import {
  AFTER_CELL_EDIT,
  adjustRangeOnMutation,
  IClipboardInterfaceService,
  ISheetClipboardService,
  LexerTreeBuilder,
  type MutationsAffectRange,
  PREDEFINED_HOOK_NAME_PASTE,
  SheetInterceptorService,
} from '@univerjs/preset-sheets-core'
import type { CellRecord } from '../../../app/src/editor-service/editor-agents'
import { withoutNumbers } from '../../page/copied-numbers.page'
import type { Saveable } from '../../page/saving.page'
import { host } from '../../page/setting.page'
import { parseRecords, textOfField, withLineFeeds } from '../csv/records'
import { type Content, type Range, toBytes } from '../model'
import type { Calculation } from './calculation.page'
import { textOfRuns, toGridInput } from './cells'
import { CSV_TEXT, readItem } from './clipboard.page'
import { formatEnteredCells } from './entered-formats.page'
import { cellsIn, type Grid, rangeAt } from './grid.page'
import { LABELS } from './labels.page'
import { readCells, writeCells } from './regions.page'
import { typedText } from './typing.page'
import { UNIT_ID } from './univer.page'
import { MOVES_CELLS } from './user-place.page'

const BEFORE_NUMBER_FORMATS = 1000
const MOVES_OR_SETS_CELLS = /^sheet\.mutation\.(set-range-values|(insert|remove)-(rows?|col))$/

export function trackCsv(grid: Grid, calculation: Calculation) {
  let rows: string[][] | undefined
  const presentRows = () => (rows ??= readRows(grid))
  let saved = presentRows()
  let isFormatConfirmed = false
  let isAgentSaving = false
  let isUserSaving = false
  /** Until the document closes, since each save starts from the file as it was opened. */
  let isUnicode = false

  grid.commands.onCommandExecuted(({ id }) => {
    if (MOVES_OR_SETS_CELLS.test(id)) rows = undefined
  })
  keepTypedText(grid)
  formatEnteredCells(grid)
  copyAndPasteTexts(grid)

  const saveable: Saveable = {
    isDirty: () => !isSameRows(presentRows(), saved),

    async takeDraft({ background }) {
      isUserSaving = !background && !isAgentSaving
      isAgentSaving = false
      if (isUserSaving && !isFormatConfirmed) {
        const { keepFormat: message, keepFormatDetail: detail, keep: accept } = LABELS
        isFormatConfirmed = await host.confirm({ message, detail, accept })
        if (!isFormatConfirmed) return
      }
      await calculation.settle()
      const taken = presentRows()
      return {
        payload: toBytes({ format: 'csv', rows: taken, isUnicode }),
        onSaved() {
          saved = taken
        },
      }
    },

    async solveFailure(error) {
      if (error !== 'unencodable' || !isUserSaving) return false
      const { unencodable: message, unencodableDetail: detail, saveUnicode: accept } = LABELS
      isUnicode = await host.confirm({ message, detail, accept })
      return isUnicode
    },
  }
  return {
    saveable,
    /** With true, the next save is an agent's, and the user isn't asked about the file's format. */
    setAgentSaving(isOn: boolean) {
      isAgentSaving = isOn
    },
  }
}

/** Empty cells and rows at the end are left out. */
function readRows(grid: Grid): string[][] {
  const sheet = grid.workbook.getActiveSheet()
  const rows: string[][] = []
  for (const [row, column] of cellsIn(sheet.getCellMatrix().getMatrix() as never)) {
    const text = textAt(grid, row, column)
    if (!text) continue
    while (rows.length <= row) rows.push([])
    while (rows[row]!.length < column) rows[row]!.push('')
    rows[row]![column] = text
  }
  return rows
}

function textAt(grid: Grid, row: number, column: number): string {
  const sheet = grid.workbook.getActiveSheet()
  const { value = '', formula, runs } = grid.contentAt(sheet, row, column)
  if (runs) return textOfRuns(runs)
  if (typeof value === 'boolean') return value ? 'TRUE' : 'FALSE'
  const shown = formula && grid.styleAt(sheet, row, column).n && sheet.getCell(row, column)?.v
  if (/^\d/.test(String(shown))) return String(shown) // and not ###### for a day before 1900
  return String(formula && typeof value === 'number' ? Number(value.toPrecision(15)) : value)
}

function isSameRows(one: string[][], other: string[][]): boolean {
  const isSame = (cells: string[], row: number) =>
    cells.length === other[row]!.length &&
    cells.every((text, column) => text === other[row]![column])
  return one === other || (one.length === other.length && one.every(isSame))
}

/** A number only where nothing of the text is lost: "007", "1/2" and "50%" stay texts. */
export function fromText(text: string): Content {
  const number = Number(text)
  return { value: Number.isFinite(number) && String(number) === text ? number : text }
}

/** The text comes from the cell's editor: the grid has by now respelled "true" and "１２３", and dropped a leading quote. */
function keepTypedText(grid: Grid) {
  const { injector } = grid
  injector.get(SheetInterceptorService).writeCellInterceptor.intercept(AFTER_CELL_EDIT, {
    priority: BEFORE_NUMBER_FORMATS,
    handler(cell, { worksheet, row, col }, next) {
      const text = typedText(injector)
      // A text that only looks like a formula stays a text, also when it is changed, until its cell is cleared.
      const { formula, value } = grid.contentAt(worksheet, row, col)
      const isText = !formula && String(value).startsWith('=')
      if (cell?.f && !isText) return next(cell)
      return toGridInput(fromText(text), {}, true)
    },
  })
}

/** The grid would copy numbers rounded as it shows them, and paste formats, dates and numbers in the place of texts. */
function copyAndPasteTexts(grid: Grid) {
  const { injector } = grid
  const formulas = followCopiedFormulas(grid)
  // Ctrl+Shift+V brings the text without its mark.
  let isMarked = false
  const readMark = ({ clipboardData }: ClipboardEvent) => {
    isMarked = clipboardData?.getData(CSV_TEXT) === grid.fileKey
  }
  addEventListener('paste', readMark, { capture: true })
  const paste = (text = '', hasFormulas: boolean) => {
    const [range = rangeAt(0, 0)] = grid.selectedRanges()
    const sheet = grid.workbook.getActiveSheet()
    const sources = hasFormulas ? formulas.sourcesOf(text) : undefined
    const copies = Array.from(parseRecords(text, '\t'), ({ fields }, down) =>
      fields.map((field, across) => ({
        content: fromText(field.endsWith('"') ? textOfField(field) : field),
        source: sources?.[down]?.[across],
      })),
    )
    const { startRow, startColumn } = range
    const contents = repeatWithin(range, grid, copies).map((cells, down) =>
      cells.map(({ content, source }, across) => {
        const formula = source && formulas.movedTo(startRow + down, startColumn + across, source)
        return formula ? { formula } : content
      }),
    )
    return writeCells(grid, sheet, startRow, startColumn, contents)
  }
  const copy = async () => {
    const [range] = grid.selectedRanges()
    const rows = readCells(grid, grid.workbook.getActiveSheet(), range!)
    const lines = rows.map(cells =>
      cells.map(({ row, column }) => quoted(textAt(grid, row, column))).join('\t'),
    )
    const text = `${lines.join('\n')}\n`
    formulas.remember(text, rows)
    await injector.get(IClipboardInterfaceService).writeText(text)
    return true
  }
  const clipboard: Pick<ISheetClipboardService, 'copy' | 'cut' | 'paste' | 'legacyPaste'> = {
    copy,
    async cut() {
      const [ranges, subUnitId] = [
        grid.selectedRanges().slice(0, 1),
        grid.workbook.getActiveSheet().getSheetId(),
      ]
      await copy()
      formulas.forget()
      return grid.commands.executeCommand('sheet.command.clear-selection-content', {
        unitId: UNIT_ID,
        subUnitId,
        ranges,
      })
    },
    legacyPaste: async (html, text) => paste(withoutNumbers(text ?? '', html), isMarked),
    paste: async (item, type) =>
      item.types.includes('text/plain') &&
      paste(
        withoutNumbers(await readItem(item, 'text/plain'), await readItem(item, 'text/html')),
        type !== PREDEFINED_HOOK_NAME_PASTE.SPECIAL_PASTE_VALUE,
      ),
  }
  Object.assign(injector.get(ISheetClipboardService), clipboard)
}

/**
 * The clipboard holds only the results of formulas. The formulas themselves are read when they are pasted, since inserted and
 * deleted rows change them.
 */
function followCopiedFormulas({ injector, commands, contentAt, workbook }: Grid) {
  const lexer = injector.get(LexerTreeBuilder)
  let copied: { text: string; sources: Nullable<Range>[][] } | undefined
  commands.onCommandExecuted(({ id, params }) => {
    if (!copied || !MOVES_CELLS.test(id)) return
    const mutation = { id, params } as IMutationInfo<MutationsAffectRange>
    copied.sources = copied.sources.map(cells =>
      cells.map(source => source && adjustRangeOnMutation(source, mutation)),
    )
  })

  return {
    remember(text: string, rows: CellRecord[][]) {
      const sources = rows.map(cells =>
        cells.map(({ row, column, formula }) => (formula ? rangeAt(row, column) : null)),
      )
      copied = { text: withLineFeeds(text), sources }
    },

    forget() {
      copied = undefined
    },

    /** Where the formulas are whose results this text has. */
    sourcesOf: (text: string) =>
      withLineFeeds(text) === copied?.text ? copied.sources : undefined,

    /** Nothing where the formula would refer to cells beyond the sheet. */
    movedTo(row: number, column: number, { startRow, startColumn }: Range): string | undefined {
      const { formula } = contentAt(workbook.getActiveSheet(), startRow, startColumn)
      const moved =
        formula && lexer.moveFormulaRefOffset(formula, column - startColumn, row - startRow)
      return moved && !moved.includes('#REF!') ? moved : undefined
    },
  }
}

/** Copies fill a selection that is a multiple of what was copied. A whole row or column is only a place. */
function repeatWithin<Copy>(range: Range, grid: Grid, copies: Copy[][]): Copy[][] {
  // The grid may have grown since the column was selected.
  const sheet = grid.workbook.getActiveSheet()
  const opened = grid.openedSheet(sheet.getSheetId())!
  const rowCount = Math.min(sheet.getRowCount(), opened.rowCount)
  const columnCount = Math.min(sheet.getColumnCount(), opened.columnCount)
  const rows = range.endRow - range.startRow + 1
  const columns = range.endColumn - range.startColumn + 1
  const width = copies[0]?.length ?? 0
  const isMultiple =
    rows % copies.length === 0 &&
    columns % width === 0 &&
    copies.every(cells => cells.length === width)
  if (!isMultiple || rows >= rowCount || columns >= columnCount) return copies
  return Array.from({ length: rows }, (_, down) =>
    Array.from({ length: columns }, (_, across) => copies[down % copies.length]![across % width]!),
  )
}

const quoted = (text: string) => (/["\t\n]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text)
