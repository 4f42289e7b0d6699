/** What agents can do in the open workbook: read and write regions, and run the commands that have a description. */
import { isDefaultFormat, numfmt, type Worksheet } from '@univerjs/core'
import {
  deserializeRangeWithSheet,
  SheetsSelectionsService,
  serializeRange,
} from '@univerjs/preset-sheets-core'
import type {
  CellInput,
  CellRecord,
  NativeAnswer,
  NativeExecute,
  NativeInspect,
  SheetAnswer,
  SheetRead,
  SheetsAgent,
  SheetWrite,
  Written,
} from '../../../app/src/editor-service/editor-agents'
import { type Fields, fieldsOf } from '../../../app/src/lib/values'
import { editable } from '../../page/setting.page'
import { type Content, MAX_COLUMNS, MAX_ROWS, type Range, type Run } from '../model'
import { refusalOf } from '../rules'
import type { Calculation } from './calculation.page'
import { type Argument, COMMANDS, commandOf, runCommand } from './commands.page'
import { fromText } from './csv.page'
import { takeFormats } from './entered-formats.page'
import type { Filter } from './filter.page'
import { boundsOf, type Grid, placesIn, rangeAt } from './grid.page'
import type { Guard, Refused } from './guard.page'
import { LABELS, REFUSALS } from './labels.page'
import { cellCount, holdsContent, readablePart, readCells, writeCells } from './regions.page'
import type { ToldRegions } from './told-places.page'
import { isCode, readNumber, readShownDate } from './typed-numbers'
import { pauseTyping } from './typing.page'
import { NUMBER_LOCALE } from './univer.page'
import { rememberUserPlace, stayAtUndo } from './user-place.page'

const MAX_COMMAND_CELLS = 200_000
/** A longer text would hold up the client. Excel allows 32,767 letters in each cell. */
const MAX_READ_LENGTH = 2_000_000
const A1 = /^[A-Z]{1,3}[1-9]\d{0,6}(:[A-Z]{1,3}[1-9]\d{0,6})?$/i

/** Every command takes them; they are the selection while it runs. */
const TARGET: Record<string, Argument> = {
  sheetId: {
    description: 'optional; the current sheet without it',
    accepts: (id, _, grid) =>
      id === undefined || (typeof id === 'string' && isShown(sheetOf(grid, id))),
  },
  range: {
    description: `such as "B2:C5", at most ${MAX_COMMAND_CELLS} cells; optional, the selection without it`,
    accepts: a1 =>
      a1 === undefined ||
      (typeof a1 === 'string' &&
        A1.test(a1) &&
        isOnSheet(rangeOf(a1)) &&
        cellCount(rangeOf(a1)) <= MAX_COMMAND_CELLS),
  },
}

interface AgentOptions {
  grid: Grid
  calculation: Calculation
  guard: Guard
  filter: Filter
  told: ToldRegions
  /** Whether the cell that is open holds nothing new. */
  isWritten(): boolean
  /** Only for a csv or tsv file. */
  setAgentSaving?(isOn: boolean): void
}

export function createAgent({
  grid,
  calculation,
  guard,
  filter,
  told,
  isWritten,
  setAgentSaving,
}: AgentOptions): SheetsAgent {
  const { workbook } = grid
  stayAtUndo(grid)
  let revision = 0
  grid.commands.onCommandExecuted(({ id }, options) => {
    const isLayout = /-(count|row-auto-height)$/.test(id)
    if (id.startsWith('sheet.mutation.') && !options?.onlyLocal && !isLayout) revision++
  })

  return {
    read,
    write,
    nativeCommand: input => (input.op === 'inspect' ? inspect(input) : execute(input)),
    cancelCsvSave: () => setAgentSaving?.(false),
    prepareCsvSave() {
      setAgentSaving?.(true)
      return setAgentSaving ? 'ready' : 'not-csv'
    },
  }

  async function read({ sheetId, range, isTold }: SheetRead): Promise<SheetAnswer> {
    await calculation.settle()
    const sheet = sheetOf(grid, sheetId)
    if (!sheet) return { error: 'SHEET_NOT_FOUND' }
    if (await calculation.isAwaited(sheet, range)) return { error: 'RANGE_NOT_LOADED' }
    const readable = readablePart(grid, sheet, range, MAX_READ_LENGTH)
    if (readable !== range) {
      const detail = readable
        ? `${LABELS.longTexts} ${serializeRange(readable)}`
        : `${LABELS.longText} ${serializeRange(rangeAt(range.startRow, range.startColumn))}`
      return { error: 'INVALID_ARGUMENT', detail }
    }
    const text = textOf(sheet, range)
    if (isTold) told.tell(sheet.getSheetId(), range)
    else if (sheetId === undefined && isAlsoElsewhere(sheet, range, text))
      return { error: 'INVALID_ARGUMENT', detail: LABELS.whichSheet }
    return regionOf(sheet, range, text)
  }

  /** Whether an agent could mean another sheet: it has read this region only there, or the same text on both. */
  function isAlsoElsewhere(sheet: Worksheet, range: Range, text: string): boolean {
    const isKnownHere = told.isKnown(sheet.getSheetId(), range)
    return workbook
      .getSheets()
      .some(
        other =>
          other !== sheet &&
          told.isKnown(other.getSheetId(), range) &&
          (!isKnownHere || textOf(other, range) === text),
      )
  }

  async function write({
    sheetId,
    range,
    expectedText,
    cells,
    undone,
  }: SheetWrite): Promise<SheetAnswer> {
    await calculation.settle()
    const sheet = sheetOf(grid, sheetId)
    if (!editable) return { error: 'READ_ONLY_VIEW' }
    if (!sheet) return { error: 'SHEET_NOT_FOUND' }
    if (grid.isEditing() && !isWritten()) return { error: 'EDITOR_BUSY' }
    if (told.hasLeft(sheet.getSheetId(), range, undone?.placeId))
      return { error: undone ? 'CHANGED_AFTER_EDIT' : 'STALE_SELECTION' }
    if (textOf(sheet, range) !== expectedText) return { error: 'STALE_SELECTION' }
    const opened = grid.openedSheet(sheet.getSheetId())
    // An undo also brings back cells that no edit can reach, such as an array's results. They follow by themselves.
    const isLocked = (cell: CellInput | CellRecord): cell is CellRecord =>
      'row' in cell &&
      !cell.formula &&
      !!opened &&
      !!refusalOf(opened, rangeAt(cell.row, cell.column))
    if (!isOnSheet(range)) return { error: 'INVALID_ARGUMENT', detail: REFUSALS.tooLarge }
    const contents = cells.map((row, down) =>
      row.map((cell, across) => {
        if (isLocked(cell)) return grid.contentAt(sheet, cell.row, cell.column)
        const content = toContent(cell)
        // An undo brings back what the cell held.
        if ('row' in cell || typeof content.value !== 'string') return content
        return readText(content.value, sheet, range.startRow + down, range.startColumn + across)
      }),
    )
    const refused = refuseCovered(sheet, range, cells)
    if (refused) return refused
    const place = { sheetId: sheet.getSheetId(), range }
    const formatAt = (row: number, column: number) => grid.styleAt(sheet, row, column).n?.pattern
    const formats = Array.from(placesIn([range]), at => formatAt(...at))
    const taken = (undone?.broughtFormats ?? [])
      .filter(({ row, column, pattern }) => formatAt(row, column) === pattern)
      .map(({ row, column }) => rangeAt(row, column))
    let cellsThen: CellRecord[][] = []
    let written: Written | undefined
    let writtenRevision = 0
    const refusal = await attempt(() => {
      // The user may be elsewhere when he undoes this. See `stayAtUndo`.
      grid.injector.get(SheetsSelectionsService).clearCurrentSelections()
      const isDone = takeFormats(grid, place.sheetId, taken, () =>
        writeCells(grid, sheet, range.startRow, range.startColumn, contents),
      )
      cellsThen = readCells(grid, sheet, range)
      written = {
        placeId: told.tell(place.sheetId, range),
        broughtFormats: cellsThen
          .flat()
          .map(({ row, column }) => ({ row, column, pattern: formatAt(row, column) ?? '' }))
          .filter(({ pattern }, index) => pattern && pattern !== formats[index]),
      }
      writtenRevision = revision
      return isDone
    })
    if (refusal) return explainRefusal(refusal, place)
    // An undo must notice what the user has changed here during the calculation, which by itself changes arrays.
    const isChanged =
      revision !== writtenRevision &&
      inputsOf(readCells(grid, sheet, range)) !== inputsOf(cellsThen)
    // New formulas can have results that are too long to read.
    const isReadable = readablePart(grid, sheet, range, MAX_READ_LENGTH) === range
    const text = isChanged || !isReadable ? JSON.stringify(cellsThen) : textOf(sheet, range)
    return { ...regionOf(sheet, range, text), written }
  }

  /**
   * Where a number is or belongs, a text that shows one counts as this number. Other texts stay as they are, and so do
   * dates in cells that would show them as a number of days, or wouldn't show which of two numbers is the day.
   */
  function readText(value: string, sheet: Worksheet, row: number, column: number): Content {
    if (grid.isCsv) return fromText(value)
    const { value: present } = grid.contentAt(sheet, row, column)
    const { pattern } = grid.styleAt(sheet, row, column).n ?? {}
    const isForNumbers =
      pattern !== '@' &&
      (present === undefined ? !isDefaultFormat(pattern) : typeof present === 'number')
    if (!isForNumbers || isCode(value)) return { value }
    const setting = { locale: NUMBER_LOCALE, dateSystem: workbook.getDateSystem() }
    const isDate = (format = '') => numfmt.isDateFormat(format)
    const date = isDate(pattern) ? readShownDate(value, { ...setting, pattern }) : undefined
    if (date !== undefined) return { value: date ?? value }
    // Without the cell's format, so that "1" means the same as 1 in a cell for percents, and long numbers keep all digits.
    const number = readNumber(value, setting)
    return { value: number && isDate(number.pattern) === isDate(pattern) ? number.value : value }
  }

  /** New content in a covered cell of a merged range can't be seen, but counts. */
  function refuseCovered(
    sheet: Worksheet,
    range: Range,
    cells: SheetWrite['cells'],
  ): SheetAnswer | undefined {
    for (const [index, [row, column]] of [...placesIn([range])].entries()) {
      const cell = cells[row - range.startRow]![column - range.startColumn]!
      const merged = sheet.getMergedCell(row, column)
      if (!merged || (merged.startRow === row && merged.startColumn === column)) continue
      const content = toContent(cell)
      const isEmpty = !content.formula && (content.value ?? '') === ''
      // An undo brings back what the cell held.
      if ('row' in cell || isEmpty || holdsContent(grid, sheet, row, column, content)) continue
      const detail = `${LABELS.covered} ${serializeRange(boundsOf(merged))}`
      return { error: 'INVALID_ARGUMENT', detail, index }
    }
  }

  function inspect({ command: name, includeDocument }: NativeInspect): NativeAnswer {
    const command = name === undefined ? undefined : commandOf(grid, name)
    if (name !== undefined && !command?.description) return { error: 'UNKNOWN_COMMAND' }
    const takes = Object.entries({ ...TARGET, ...command?.arguments })
    const definition = {
      description: command?.description,
      arguments: Object.fromEntries(takes.map(([key, { description }]) => [key, description])),
    }
    return {
      snapshot: snapshot(),
      commands: Object.keys(COMMANDS).filter(id => commandOf(grid, id)?.description),
      context: { ...context(), sheets: workbook.getSheets().map(nameOf) },
      ...(name && { command: { name, argumentsType: 'object', definition } }),
      ...(includeDocument && { document: { sheets: workbook.getSheets().map(outlineOf) } }),
    }
  }

  async function execute(input: NativeExecute): Promise<NativeAnswer> {
    const command = commandOf(grid, input.command)
    if (!editable) return { error: 'READ_ONLY_VIEW' }
    if (grid.isEditing() && !isWritten()) return { error: 'EDITOR_BUSY' }
    if (snapshot() !== input.expectedSnapshot) return { error: 'STALE_DOCUMENT' }
    if (!command?.description) return { error: 'UNKNOWN_COMMAND' }
    if (Array.isArray(input.arguments)) return { error: 'INVALID_ARGUMENT' }
    const args = fieldsOf(input.arguments)
    const wrong = wrongArgument(args, { ...TARGET, ...command.arguments })
    if (wrong) return { error: 'INVALID_ARGUMENT', detail: wrong }
    const { sheetId, range, ...own } = args as { sheetId?: string; range?: string }
    // While a formula is open, a selection would be its next reference.
    const resumeTyping = await pauseTyping(grid)
    const refusal = await attempt(() => {
      select(sheetOf(grid, sheetId)!, range)
      return runCommand(grid, input.command, own)
    }, resumeTyping)
    if (!refusal) return { applied: true }
    return { error: 'COMMAND_REJECTED', detail: refusal.reason && REFUSALS[refusal.reason] }
  }

  function wrongArgument(args: Fields, takes: Record<string, Argument>): string | undefined {
    const unknown = Object.keys(args).find(key => !Object.hasOwn(takes, key))
    return unknown ?? Object.keys(takes).find(key => !takes[key]!.accepts(args[key], args, grid))
  }

  function select(sheet: Worksheet, a1?: string) {
    if (sheet !== workbook.getActiveSheet()) grid.book.setActiveSheet(sheet.getSheetId())
    if (!a1) return
    const range = rangeOf(a1)
    grid.grow(sheet, range.endRow, range.endColumn)
    grid.book.getActiveSheet().getRange(range).activate()
  }

  /** A command reports success even when the guard takes its step back. */
  async function attempt(
    change: () => boolean | Promise<boolean>,
    resumeTyping?: () => void,
  ): Promise<Partial<Refused> | undefined> {
    const { count } = guard.refusals
    const bringUserBack = rememberUserPlace(grid)
    // At once: during the calculation the user may move on.
    const isDone = await filter.runForAgent(change).finally(() => {
      bringUserBack()
      resumeTyping?.()
    })
    await calculation.settle()
    if (guard.refusals.count > count) return guard.refusals.last
    return isDone ? undefined : {}
  }

  function textOf(sheet: Worksheet, range: Range): string {
    return JSON.stringify(readCells(grid, sheet, range))
  }

  function context() {
    const selection = grid.selectedRanges().map(range => serializeRange(range))
    return { ...nameOf(workbook.getActiveSheet()), selection }
  }

  /** The time tells this opening of the file from others. */
  function snapshot(): string {
    return JSON.stringify([performance.timeOrigin, revision, context()])
  }
}

const regionOf = (sheet: Worksheet, range: Range, text: string) => ({
  ...nameOf(sheet),
  a1: serializeRange(range),
  range,
  text,
})
const nameOf = (sheet: Worksheet) => ({ sheetId: sheet.getSheetId(), sheetName: sheet.getName() })
const isShown = (sheet?: Worksheet) => !!sheet && !sheet.isSheetHidden()
const isOnSheet = (range: Range) => range.endRow < MAX_ROWS && range.endColumn < MAX_COLUMNS

function sheetOf({ workbook }: Grid, id?: string): Worksheet | undefined {
  return (
    (id === undefined ? workbook.getActiveSheet() : workbook.getSheetBySheetId(id)) ?? undefined
  )
}

function rangeOf(a1: string): Range {
  const { startRow, endRow, startColumn, endColumn } = deserializeRangeWithSheet(
    a1.toUpperCase(),
  ).range
  return {
    startRow: Math.min(startRow, endRow),
    endRow: Math.max(startRow, endRow),
    startColumn: Math.min(startColumn, endColumn),
    endColumn: Math.max(startColumn, endColumn),
  }
}

/** Only a protected workbook is to be made editable. Otherwise the agent must write something else, or elsewhere. */
function explainRefusal(
  { reason, at }: Partial<Refused>,
  { sheetId, range }: { sheetId: string; range: Range },
): SheetAnswer {
  const detail = reason && REFUSALS[reason]
  if (!reason || reason === 'protected') return { error: 'WRITE_FAILED', detail }
  // Another cell can be the cause, such as an older formula whose input has changed.
  const isCause = ([row, column]: readonly [number, number]) =>
    at?.sheetId === sheetId && at.row === row && at.column === column
  const index = [...placesIn([range])].findIndex(isCause)
  return { error: 'INVALID_ARGUMENT', detail, ...(index >= 0 && { index }) }
}

/** The cells themselves are read region by region. */
function outlineOf(sheet: Worksheet) {
  const [endRow, endColumn] = [sheet.getLastRowWithContent(), sheet.getLastColumnWithContent()]
  return {
    ...nameOf(sheet),
    hidden: !isShown(sheet),
    usedRange: serializeRange({
      startRow: 0,
      startColumn: 0,
      endRow: Math.max(endRow, 0),
      endColumn: Math.max(endColumn, 0),
    }),
    merges: sheet.getMergeData().map(range => serializeRange(boundsOf(range))),
  }
}

/** What was entered in the cells, without the results of formulas. */
function inputsOf(rows: CellRecord[][]): string {
  return JSON.stringify(
    rows.flat().map(({ formula, richText, value }) => formula ?? richText ?? value),
  )
}

function toContent(cell: CellInput | CellRecord): Content {
  const { formula, richText, value } = cell as Partial<CellRecord>
  if (formula) return { formula }
  return richText ? { runs: richText as Run[] } : { value: value ?? undefined }
}
