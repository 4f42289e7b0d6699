/** What the user types into a cell, and what its editor shows, where Univer by itself would change values. */
import {
  BaselineOffset,
  CellValueType,
  type DocumentDataModel,
  DOCS_NORMAL_EDITOR_UNIT_ID_KEY as EDITOR,
  DOCS_FORMULA_BAR_EDITOR_UNIT_ID_KEY as FORMULA_BAR,
  type IDocumentBody,
  type Injector,
  type ITextStyle,
  IUndoRedoService,
  IUniverInstanceService,
  isDefaultFormat,
  numfmt,
  UndoCommandId,
} from '@univerjs/core'
import {
  AFTER_CELL_EDIT,
  BEFORE_CELL_EDIT,
  CoverContentCommand,
  DeviceInputEventType,
  DocSelectAllCommand,
  DocSelectionManagerService,
  DocStateChangeManagerService,
  EditingRenderController,
  IEditorBridgeService,
  type IEditorBridgeServiceVisibleParam,
  INumfmtService,
  IShortcutService,
  KeyCode,
  SetSelectionsOperation,
  SheetInterceptorService,
} from '@univerjs/preset-sheets-core'
import { withLineFeeds } from '../csv/records'
import { CELL_TYPES, type Content } from '../model'
import { constantOf, isSameContent, toGridInput } from './cells'
import { formatEnteredCells } from './entered-formats.page'
import type { Grid } from './grid.page'
import { editText, isForeign, isSum, isWholeDate, readNumber } from './typed-numbers'
import { IS_DAY_FIRST, NUMBER_LOCALE, UNIT_ID } from './univer.page'
import { MOVES_CELLS } from './user-place.page'

export const SHOW_EDITOR = 'sheet.operation.set-cell-edit-visible'
/** Univer's own steps of reading and showing a cell have the priority 0, and its end of them has -1. */
const [FIRST, LAST] = [Number.MAX_SAFE_INTEGER, -0.5]
/** F2 closes and opens a cell without moving on. */
const PAUSE = {
  eventType: DeviceInputEventType.Keyboard,
  keycode: KeyCode.F2,
  unitId: UNIT_ID,
  isPause: true,
}
const BOOLEAN = /^(true|false)$/i
const SETS_NUMBER_FORMAT = /^sheet\.mutation\.(set|remove)\.numfmt$/

/** Univer's `EditingRenderController`, with what it keeps to itself. */
interface Editing {
  submitCellData(editor: DocumentDataModel): Promise<boolean>
  /** 2 while the arrow keys move the caret, and not on to another cell. */
  _cursorChange: number
  _clearEditorHistory(): void
}

interface TypedValue {
  value: number | boolean
  /** See `readNumber`. */
  pattern?: string
}

/**
 * An edit that was begun by F2 or a double click, and ends with the same words and formats, writes nothing. Neither does one
 * that was typed over the cell and then undone or cancelled.
 */
export function keepUnchangedCells(grid: Grid) {
  const { injector, commands, workbook } = grid
  const bridge = injector.get(IEditorBridgeService)
  const history = injector.get(IUndoRedoService)
  const pending = injector.get(DocStateChangeManagerService)
  const typed = (): Content => {
    const value = typedText(injector)
    // The colours of a formula's parts come and go.
    if (value.startsWith('=')) return { value }
    return constantOf({ p: editorOf(injector).getSnapshot() }, () => ({}))
  }
  /** True also after Escape in an input method. Backspace has emptied the cell by itself. */
  const isUndone = () => {
    pending.flushPendingChanges(EDITOR)
    const { undos, redos } = history.getUndoRedoStatus(EDITOR)
    const isEmptied = bridge.isVisible().keycode === KeyCode.BACKSPACE && !redos
    return !undos && !isEmptied && !typedText(injector)
  }
  let editing: { from?: Content } | undefined
  const endEdit = () => {
    if (!editing) return
    const isUnchanged = editing.from ? isSameContent(editing.from, typed()) : isUndone()
    if (isUnchanged) bridge.changeEditorDirty(false)
    editing = undefined
  }

  commands.beforeCommandExecuted(({ id, params }) => {
    if (id === SHOW_EDITOR && !(params as IEditorBridgeServiceVisibleParam)?.visible) endEdit()
  })
  commands.onCommandExecuted(({ id, params }) => {
    const { visible, eventType, keycode } = (params ?? {}) as IEditorBridgeServiceVisibleParam
    if (id !== SHOW_EDITOR) return
    // Univer shows the cell again after a double click on one that its formula needs. It would take the formula as unchanged, and
    // not write it.
    if (editing) return bridge.changeEditorDirty(true)
    // The line break of Ctrl+Enter would stay in the editor, and come before the next letter.
    if (!visible) {
      if (bridge.getEditorDirty()) return
      bridge.refreshEditCellState()
      return bridge.changeEditorDirty(false)
    }
    const isTypedOver = eventType === DeviceInputEventType.Keyboard && keycode !== KeyCode.F2
    editing = isTypedOver ? {} : { from: typed() }
  })

  return {
    /** Writes what is typed so far, and leaves the cell open. */
    writeTyped() {
      const { sheetId } = bridge.getEditLocation() ?? {}
      // Univer would write a formula that has led to another sheet with the format of a cell there.
      if (!grid.isEditing() || sheetId !== workbook.getActiveSheet().getSheetId())
        return grid.finishTyping()
      grid.endComposition()
      endEdit()
      const controller = editingOf(injector)
      void controller.submitCellData(editorOf(injector))
      controller._clearEditorHistory()
      commands.syncExecuteCommand(SHOW_EDITOR, { ...PAUSE, visible: true })
    },

    /** Whether nothing was typed since. The user may have turned to the chat, and left the cell open. */
    isWritten: () =>
      'isPause' in bridge.isVisible() && !!editing?.from && isSameContent(editing.from, typed()),
  }
}

/**
 * The next letter and F2 go to the cell that is selected. When rows or columns come or go, Univer would follow the cell that was
 * there before. It does so once the grid is rendered, so this comes after.
 */
export function typeWhereSelected({ injector, commands, isEditing }: Grid) {
  // Of a text with several lines, Univer would first select one.
  for (const shortcut of injector.get(IShortcutService).getAllShortcuts())
    if (shortcut.id === DocSelectAllCommand.id) shortcut.staticParameters = { wholeDocument: true }
  commands.onCommandExecuted(({ id }) => {
    if (MOVES_CELLS.test(id) && !isEditing())
      injector.get(IEditorBridgeService).refreshEditCellState()
  })
}

export function typeAsExcel(grid: Grid) {
  const { injector, commands, workbook, styleAt } = grid
  const dateSystem = workbook.getDateSystem()
  const locale = NUMBER_LOCALE
  // Univer would look only into the cell itself, and miss the format of its column.
  injector.get(INumfmtService).getValue = (_, sheetId, row, column) =>
    styleAt(workbook.getSheetBySheetId(sheetId)!, row, column).n
  const { writeCellInterceptor } = injector.get(SheetInterceptorService)
  const setFormat = formatEnteredCells(grid)
  // Over a percentage that the user has just made a number, Univer would still add the percent sign to what he types.
  commands.onCommandExecuted(({ id }) => {
    if (!SETS_NUMBER_FORMAT.test(id) || grid.isEditing()) return
    injector.get(IEditorBridgeService).refreshEditCellState()
  })

  const typedValueAt = (pattern?: string, body?: IDocumentBody): TypedValue | undefined => {
    const text = typedText(injector)
    if (pattern === '@' || (body && hasRaisedLetters(body))) return
    if (BOOLEAN.test(text)) return { value: /true/i.test(text) }
    return readNumber(text, { pattern, locale, dateSystem, isDayFirst: IS_DAY_FIRST })
  }

  writeCellInterceptor.intercept(BEFORE_CELL_EDIT, {
    priority: LAST,
    handler(cell, { worksheet, row, col }, next) {
      const { v, t, f, si, p } = worksheet.getCellRaw(row, col) ?? {}
      if (f || si || p || t !== CELL_TYPES.number || typeof v !== 'number') return next(cell)
      const { pattern } = styleAt(worksheet, row, col).n ?? {}
      return next({ ...cell, v: editText(v, { pattern, locale, dateSystem }) })
    },
  })

  writeCellInterceptor.intercept(AFTER_CELL_EDIT, {
    priority: FIRST,
    handler(cell, { worksheet, row, col }, next) {
      const style = styleAt(worksheet, row, col)
      const { pattern } = style.n ?? {}
      const text = typedText(injector)
      // Univer would write "true" in capitals, and a formula in the colours of its parts.
      if (pattern === '@' && cell && (!cell.p || text.startsWith('=')))
        return {
          ...toGridInput({ value: text }, style, false),
          ...(!text.startsWith('=') && { s: cell.s }),
        }
      if (isSum(text)) return next({ ...cell, f: `=${text}`, si: null, v: null, p: null })
      const typed = typedValueAt(pattern, cell?.p?.body)
      // Over a text, Univer would make a number of a long code, which would lose its last digits.
      const isCode = !typed && /^\d{16,}$/.test(text)
      if (isCode || (!typed && isForeign(text, locale)))
        return next({ ...cell, t: CellValueType.FORCE_STRING })
      // Univer reads a text by other rules, and leaves a plain 0 alone. The last step sets the value.
      return next(typed ? { ...cell, v: 0, p: null } : cell)
    },
  })
  writeCellInterceptor.intercept(AFTER_CELL_EDIT, {
    priority: LAST,
    handler(cell, { worksheet, row, col }, next) {
      const style = styleAt(worksheet, row, col)
      const { pattern } = style.n ?? {}
      const typed = typedValueAt(pattern, cell?.p?.body)
      if (!typed) {
        // In an empty cell, Univer gives the first letter a font of its own. But it would fill a long code on with zeros.
        const isPlain = cell?.p && !cell.f && !/\d{16}/.test(typedText(injector))
        const { value } = isPlain ? constantOf(cell, () => style) : {}
        if (value) return next({ ...cell, ...toGridInput({ value }, style, false) })
        // A forced text would stay one when the user corrects 7,5% to 7.5%.
        const isForced = cell && !cell.f && isForeign(typedText(injector), locale)
        return next(isForced ? { ...cell, t: CELL_TYPES.text } : cell)
      }
      const n = grid.numberFormatAt(worksheet, row, col)
      if (n?.pattern === '@') {
        const text = typedText(injector)
        setFormat(text, n.pattern)
        return next({ ...cell, ...toGridInput({ value: text }, { n }, false) })
      }
      const input = toGridInput({ value: typed.value }, style, false)
      // A date would show as 4608500% in a cell for percentages.
      const isDate = isWholeDate(typed.pattern) && numfmt.isPercentFormat(pattern ?? '')
      setFormat(input.v!, isDate || isDefaultFormat(pattern) ? typed.pattern : undefined)
      return next({ ...cell, ...input })
    },
  })
}

/**
 * Writes what is typed, and stays in the cell. Returns how to go on with the same text, its caret at the end. No key may
 * come in between, so this doesn't wait for a timer as `finishTyping` does.
 */
export async function pauseTyping(grid: Grid): Promise<() => void> {
  const { injector, commands, workbook } = grid
  const bridge = injector.get(IEditorBridgeService)
  if (!grid.isEditing()) return () => {}
  grid.endComposition()
  const text = typedText(injector)
  // A formula may have led to another sheet, where Univer would stay.
  const { sheetId } = bridge.getEditLocation()!
  if (sheetId !== workbook.getActiveSheet().getSheetId()) grid.book.setActiveSheet(sheetId)
  commands.syncExecuteCommand(SHOW_EDITOR, { ...PAUSE, visible: false })
  // After a save the cell is unchanged, but may hold 1 for "1.0".
  const isChanged = bridge.getEditorDirty() || text !== typedText(injector)
  // Univer selects the cell again when it is done.
  const { promise: isSelected, resolve } = Promise.withResolvers<void>()
  const selecting = commands.onCommandExecuted(({ id }) => {
    if (id === SetSelectionsOperation.id) resolve()
  })
  await Promise.race([isSelected, grid.finishTyping()])
  selecting.dispose()

  return () => {
    bridge.refreshEditCellState()
    commands.syncExecuteCommand(SHOW_EDITOR, { ...PAUSE, visible: true })
    if (!isChanged || text === typedText(injector)) return
    // The cell has made a number of "1.0" or "007", and closed the brackets of "=SUM(".
    const textRanges = [{ startOffset: text.length, endOffset: text.length }]
    const content = { unitId: EDITOR, body: { dataStream: text }, textRanges }
    commands.syncExecuteCommand(CoverContentCommand.id, content)
    const place = { unitId: EDITOR, subUnitId: EDITOR }
    injector.get(DocSelectionManagerService).replaceDocRanges(textRanges, place)
  }
}

/** Undo goes back beyond a pause once nothing is left that was typed after it. */
export function undoBeyondPause({ injector, commands, book }: Grid) {
  const bridge = injector.get(IEditorBridgeService)
  const history = injector.get(IUndoRedoService)
  commands.beforeCommandExecuted(({ id }) => {
    if (id !== UndoCommandId || !('isPause' in bridge.isVisible())) return
    if (![EDITOR, FORMULA_BAR].some(id => history.getUndoRedoStatus(id).undos))
      void book.abortEditingAsync()
  })
}

/** As the cell's editor holds it. */
export function typedText(injector: Injector): string {
  return withLineFeeds(editorOf(injector).getBody()!.dataStream.replace(/\r\n$/, ''))
}

export const editingOf = (injector: Injector) =>
  injector.get(EditingRenderController) as unknown as Editing

function editorOf(injector: Injector): DocumentDataModel {
  const units = injector.get(IUniverInstanceService)
  return units.getUnit<DocumentDataModel>(EDITOR)!
}

/** 10² is no number. */
function hasRaisedLetters({ dataStream, textRuns = [] }: IDocumentBody): boolean {
  const length = dataStream.replace(/\r\n$/, '').length
  const isRaised = (style?: ITextStyle) => (style?.va ?? 0) > BaselineOffset.NORMAL
  return textRuns.some(({ st, ed, ts }) => isRaised(ts) && ed - st < length)
}
