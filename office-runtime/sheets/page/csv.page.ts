/** A csv or tsv file in the grid: what is typed or pasted stays as it is, and a save takes every row as texts. */
import {
  AFTER_CELL_EDIT,
  IClipboardInterfaceService,
  ISheetClipboardService,
  SheetInterceptorService,
} from '@univerjs/preset-sheets-core'
import type { Saveable } from '../../page/saving.page'
import { host } from '../../page/setting.page'
import { parseRecords, textOfField } from '../csv/records'
import { type Content, type Range, toBytes } from '../model'
import type { Calculation } from './calculation.page'
import { textOfRuns, toGridInput } from './cells'
import { formatEnteredCells } from './entered-formats.page'
import { cellsIn, type Grid, rangeAt } from './grid.page'
import { LABELS } from './labels.page'
import { readCells, writeCells } from './regions.page'
import { typedText } from './typing.page'
import { UNIT_ID } from './univer.page'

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
  const paste = (text = '') => {
    const [range = rangeAt(0, 0)] = grid.selectedRanges()
    const sheet = grid.workbook.getActiveSheet()
    const contents = Array.from(parseRecords(text, '\t'), ({ fields }) =>
      fields.map(field => fromText(field.endsWith('"') ? textOfField(field) : field)),
    )
    const filling = repeatWithin(range, grid, contents)
    return writeCells(grid, sheet, range.startRow, range.startColumn, filling)
  }
  const copy = async () => {
    const [range] = grid.selectedRanges()
    const rows = readCells(grid, grid.workbook.getActiveSheet(), range!)
    const lines = rows.map(cells =>
      cells.map(({ row, column }) => quoted(textAt(grid, row, column))).join('\t'),
    )
    await injector.get(IClipboardInterfaceService).writeText(`${lines.join('\n')}\n`)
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
      return grid.commands.executeCommand('sheet.command.clear-selection-content', {
        unitId: UNIT_ID,
        subUnitId,
        ranges,
      })
    },
    legacyPaste: async (_html, text) => paste(text),
    paste: async item =>
      item.types.includes('text/plain') && paste(await (await item.getType('text/plain')).text()),
  }
  Object.assign(injector.get(ISheetClipboardService), clipboard)
}

/** Copies fill a selection that is a multiple of what was copied. A whole row or column is only a place. */
function repeatWithin(range: Range, grid: Grid, contents: Content[][]): Content[][] {
  // The grid may have grown since the column was selected.
  const sheet = grid.workbook.getActiveSheet()
  const opened = grid.openedSheet(sheet.getSheetId())!
  const rowCount = Math.min(sheet.getRowCount(), opened.rowCount)
  const columnCount = Math.min(sheet.getColumnCount(), opened.columnCount)
  const rows = range.endRow - range.startRow + 1
  const columns = range.endColumn - range.startColumn + 1
  const width = contents[0]?.length ?? 0
  const isMultiple =
    rows % contents.length === 0 &&
    columns % width === 0 &&
    contents.every(cells => cells.length === width)
  if (!isMultiple || rows >= rowCount || columns >= columnCount) return contents
  return Array.from({ length: rows }, (_, down) =>
    Array.from(
      { length: columns },
      (_, across) => contents[down % contents.length]![across % width]!,
    ),
  )
}

const quoted = (text: string) => (/["\t\n]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text)
