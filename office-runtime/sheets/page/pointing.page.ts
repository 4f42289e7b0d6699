/** Moves with keys as Excel does, and writes the cells that are clicked or gone to into the formula that is typed. */
import { getIntersectRange, type Injector, type IRange, type Worksheet } from '@univerjs/core'
import {
  CoverContentCommand,
  DeviceInputEventType,
  getPrimaryForRange,
  HoverManagerService,
  IEditorBridgeService,
  type IEditorBridgeServiceVisibleParam,
  IEditorService,
  type IPointerEvent,
  IRenderManagerService,
  type ISelectionWithStyle,
  type ISetSelectionsOperationParams,
  IShortcutService,
  KeyCode,
  LexerTreeBuilder,
  RefSelectionsRenderService,
  SetSelectionsOperation,
  SheetsSelectionsService,
  serializeRange,
  serializeRangeWithSheet,
} from '@univerjs/preset-sheets-core'
import { LIST } from './function-list.page'
import { type Grid, rangeAt } from './grid.page'
import { isReferenceDue, toFormula } from './typed-formula'
import { editingOf, SHOW_EDITOR, typedText } from './typing.page'
import { UNIT_ID } from './univer.page'

/** The commands that an arrow key runs, and the operation by which they choose cells. */
const MOVE = /^sheet\.command\.(move|expand)-selection$/
const CHOOSE = 'sheet.operation.set-selections'
/** The arrow keys within a formula, without those of the list of functions. */
const ARROWS = /^sheet\.formula-embedding-editor\.(?!search_function)/
const STEPS: Record<number, [down: number, right: number]> = {
  [KeyCode.ARROW_UP]: [-1, 0],
  [KeyCode.ARROW_DOWN]: [1, 0],
  [KeyCode.ARROW_LEFT]: [0, -1],
  [KeyCode.ARROW_RIGHT]: [0, 1],
}
const EDITORS = '[data-u-comp=editor], [data-u-comp=formula-bar]'
const SHEET_TAB = '[data-u-comp=slide-tab-item]'
/** What a reference may follow. */
const OPERATOR = /[-=+*/^&<>,;:({]$/
/** After an operator, these keys leave it to the arrows to point. */
const KEEPS_POINTING = /^(Arrow\w+|Shift|Control|Alt|AltGraph|Meta|F4| )$/
const PLUS = /^[+＋]$/

interface Pointing {
  /** Whether the formula stood there when the cell was opened, or F2 was pressed since. */
  isOld: boolean
  /** Whether an operator was typed last, or a function or reference chosen. */
  isOn: boolean
  /** Where the reference just chosen begins. It ends at the caret. */
  chosenAt?: number
  /** With Ctrl, a click adds a reference to the one just chosen. */
  isAdding: boolean
}

/** The parameters of the commands that an arrow key runs. */
interface Move {
  /** Set while a formula is typed. */
  extra?: 'formula-editor'
  fromCurrentSelection?: boolean
  selections?: ISelectionWithStyle[]
}

/** Univer's `RefSelectionsRenderService`, with what it keeps to itself. */
interface Drag {
  /** Set while the mouse is pressed. */
  _escapeShortcutDisposable: object | null
  endSelection(): void
}

/**
 * A click or an arrow key writes a reference where an operand may stand, or over the reference just chosen. Anywhere else it ends
 * the typing.
 */
export function pointAsExcel(grid: Grid) {
  const { injector, commands, workbook } = grid
  const editors = injector.get(IEditorService)
  const pointing = followPointing(grid)
  startAtTypedCell(grid, pointing)
  endElsewhere(grid, pointing)
  moveThroughFormulas(grid, pointing)

  // Univer asks for these, see `scripts/office-runtime.ts`.
  Object.assign(injector.get(LexerTreeBuilder), {
    isPointing: () => isPointing(injector, pointing),
    writeReference,
  })

  // Univer locks the name box while a cell is typed, where the address would land then.
  addEventListener('pointerdown', ({ target }) => {
    const isNameBox = (target as Element).closest('[data-u-comp=defined-name]')
    if (isNameBox && grid.isEditing() && !needsReference(injector)) void grid.finishTyping()
  })

  // Where a drag ends beside the grid, as over the typed cell, Univer would go on, and take all keys until the mouse moves.
  addEventListener('pointerup', () => {
    const view = injector.get(IRenderManagerService).getRenderUnitById(UNIT_ID)!
    const drag = view.with(RefSelectionsRenderService) as unknown as Drag
    if (drag._escapeShortcutDisposable) drag.endSelection()
  })

  /** Returns the formula without its equals sign, and the caret in it. Nothing where the frame of an old reference is dragged. */
  function writeReference(range: IRange): [formula: string, caret: number] | undefined {
    const typed = typedText(injector)
    const { startOffset: caret } = caretIn(typed, injector)
    const { chosenAt, isAdding } = pointing
    if (!isPointing(injector, pointing)) return
    const comma = chosenAt !== undefined && isAdding ? ',' : ''
    const start = comma ? caret : (chosenAt ?? caret)
    Object.assign(pointing, { chosenAt: start + comma.length, isOn: true, isAdding: false })

    const formula = toFormula(typed)
    // Univer writes only into a text that begins with "=".
    if (formula !== typed) {
      const unitId = editors.getFocusEditor()!.getEditorId()
      commands.syncExecuteCommand(CoverContentCommand.id, { unitId, body: { dataStream: formula } })
    }
    const before = formula.slice(1, start) + comma + nameOf(range)
    return [before + formula.slice(caret), before.length]
  }

  function nameOf(range: IRange): string {
    const sheet = workbook.getActiveSheet()
    const { sheetId } = injector.get(IEditorBridgeService).getEditLocation()!
    if (sheet.getSheetId() === sheetId) return serializeRange(range)
    return serializeRangeWithSheet(sheet.getName(), range)
  }
}

const isPointing = (injector: Injector, { chosenAt }: Pointing) =>
  chosenAt !== undefined || needsReference(injector)

function needsReference(injector: Injector): boolean {
  const text = typedText(injector)
  const { startOffset, endOffset } = caretIn(text, injector)
  return startOffset === endOffset && isReferenceDue(text, startOffset)
}

function caretIn({ length }: string, injector: Injector) {
  const [caret] = injector.get(IEditorService).getFocusEditor()?.getSelectionRanges() ?? []
  return caret ?? { startOffset: length, endOffset: length }
}

/** What was done last in the open cell decides what the next click or arrow key does. */
function followPointing({ injector, commands, isEditing }: Grid): Pointing {
  const pointing: Pointing = { isOld: false, isOn: false, isAdding: false }
  const end = (isOn = false) => Object.assign(pointing, { isOn, chosenAt: undefined })
  let wasOpen = false

  commands.beforeCommandExecuted(({ id }) => {
    if (id === SHOW_EDITOR) wasOpen = isEditing()
  })
  commands.onCommandExecuted(({ id, params }) => {
    const shown = (params ?? {}) as IEditorBridgeServiceVisibleParam
    // A pause shows the cell again, and so does a click into the formula bar.
    if (id !== SHOW_EDITOR || !shown.visible || wasOpen || 'isPause' in shown) return
    const isTypedOver =
      shown.eventType === DeviceInputEventType.Keyboard && shown.keycode !== KeyCode.F2
    pointing.isOld = !isTypedOver && typedText(injector).startsWith('=')
    end()
  })
  addEventListener(
    'keydown',
    ({ key }) => {
      // Univer knows F2 only where no cell is open. There too, arrows move the caret from then on.
      if (key === 'F2' && isEditing()) {
        pointing.isOld = true
        editingOf(injector)._cursorChange = 2
      }
      // Tab takes a function from the list, with its bracket, or ends the typing.
      if (!KEEPS_POINTING.test(key)) end(key === 'Tab')
    },
    true,
  )
  addEventListener(
    'input',
    event => {
      const { data } = event as InputEvent
      if (data) end(pointing.isOn || OPERATOR.test(data))
    },
    true,
  )
  addEventListener(
    'pointerdown',
    ({ target, ctrlKey, metaKey }) => {
      pointing.isAdding = ctrlKey || metaKey
      if ((target as Element).closest(EDITORS)) end()
      if ((target as Element).closest(LIST)) end(true)
    },
    true,
  )
  return pointing
}

/**
 * Each new reference starts at the cell that is typed or, on another sheet, at the selected one. Univer would start at the
 * last reference. It also moves the selection, from which Enter and Tab then would move on.
 */
function startAtTypedCell({ injector, commands, workbook }: Grid, pointing: Pointing) {
  const selections = injector.get(SheetsSelectionsService)
  /** What was selected in a sheet when the typing began or first pointed there. */
  const starts = new Map<string, ISelectionWithStyle[]>()

  commands.beforeCommandExecuted(({ id, params }) => {
    if (id === SHOW_EDITOR) return endPointing(params as IEditorBridgeServiceVisibleParam)
    const move = (params ?? {}) as Move
    if (move.extra !== 'formula-editor' || pointing.chosenAt !== undefined) return
    if (MOVE.test(id)) {
      selections.setSelections(UNIT_ID, workbook.getActiveSheet().getSheetId(), findStart())
      move.fromCurrentSelection = true
    }
    // Univer drops a reference that equals the last one. Where a range has this key, that is what it compares.
    if (id === CHOOSE) for (const { range } of move.selections!) Object.assign(range, { range: {} })
  })
  commands.onCommandExecuted(({ id, params }) => {
    const { visible } = (params ?? {}) as IEditorBridgeServiceVisibleParam
    if (id === SHOW_EDITOR && visible && !starts.size) findStart()
  })

  function endPointing({ visible, keycode }: IEditorBridgeServiceVisibleParam) {
    if (visible) return
    // While a reference could be chosen, Univer doesn't empty the editor. The next cell would begin with a line break.
    injector.get(IEditorBridgeService).disableForceKeepVisible()
    const all = selections.getWorkbookSelections(UNIT_ID)
    for (const [id, selected] of keycode === undefined ? [] : starts) {
      const hasMoved = JSON.stringify(all.getSelectionsOfWorksheet(id)) !== JSON.stringify(selected)
      if (hasMoved) selections.setSelections(UNIT_ID, id, selected)
    }
    starts.clear()
  }

  function findStart(): ISelectionWithStyle[] {
    const sheet = workbook.getActiveSheet()
    const id = sheet.getSheetId()
    const known = starts.get(id)
    if (known) return known
    const selected = [...selections.getCurrentSelections()]
    const range = rangeAt(0, 0)
    // A sheet that wasn't open yet has no selection.
    if (!selected.length)
      selected.push({ range, primary: getPrimaryForRange(range, sheet), style: null })
    starts.set(id, selected)
    return selected
  }
}

/**
 * In a formula that stood there already, and after F2, the arrow keys move the caret until the user types an operator. Univer would
 * write a reference wherever one could stand, even within a text.
 */
function moveThroughFormulas(grid: Grid, pointing: Pointing) {
  const { injector, activeCell } = grid
  const points = (key: number) => {
    const text = typedText(injector)
    const isInText = text.slice(0, caretIn(text, injector).startOffset).split('"').length % 2 === 0
    // The arrow would end the typing in the middle of a text.
    if (isInText && text.startsWith('=')) editingOf(injector)._cursorChange = 2
    const { row, column } = activeCell()
    const [down, right] = STEPS[key]!
    return (
      isPointing(injector, pointing) &&
      (pointing.isOn || !pointing.isOld) &&
      !isMark(grid, row + down, column + right)
    )
  }
  const shortcuts = injector.get(IShortcutService)
  const register = shortcuts.registerShortcut.bind(shortcuts)
  shortcuts.registerShortcut = shortcut => {
    if (!ARROWS.test(shortcut.id)) return register(shortcut)
    const { preconditions } = shortcut
    const { keyCode } = shortcut.staticParameters as { keyCode: number }
    return register({
      ...shortcut,
      preconditions: context => points(keyCode) && (preconditions?.(context) ?? true),
    })
  }
}

/**
 * Ends the typing where a click writes no reference. Univer asks for that only when the text or the caret has changed, so not
 * after F2, and takes a "+" in a list for the beginning of a sum.
 */
function endElsewhere(grid: Grid, pointing: Pointing) {
  const { injector } = grid
  const hover = injector.get(HoverManagerService)
  let hovered: { row: number; col: number } | undefined
  hover.currentPosition$.subscribe(one => {
    hovered = one?.location
  })
  addEventListener(
    'pointerdown',
    event => {
      const { target } = event
      // The text that is typed stands on a canvas, too.
      const isGrid = target instanceof HTMLCanvasElement && !target.closest(EDITORS)
      if (!isGrid && !(target as Element).closest(SHEET_TAB)) return
      if (!injector.get(IEditorBridgeService).isForceKeepVisible()) return
      // The pointer may not have moved since.
      if (isGrid) hover.triggerMouseMove(UNIT_ID, event as unknown as IPointerEvent)
      const { row = -1, col = -1 } = (isGrid && hovered) || {}
      if (!isPointing(injector, pointing) || isMark(grid, row, col)) void grid.finishTyping()
    },
    true,
  )
}

/** A "+" alone begins a sum only if the cell that is clicked or gone to holds a number. Otherwise it marks something in a list. */
function isMark({ injector, workbook, contentAt }: Grid, row: number, column: number): boolean {
  if (!PLUS.test(typedText(injector))) return false
  return typeof contentAt(workbook.getActiveSheet(), row, column).value !== 'number'
}

/**
 * Where a row's number or a column's letter was clicked, Tab and Enter go through its cells. Univer would take them all for the
 * active one.
 */
export function typeThroughLines({ commands, workbook }: Grid) {
  commands.beforeCommandExecuted(({ id, params }) => {
    if (id !== SetSelectionsOperation.id) return
    const { subUnitId, selections } = params as ISetSelectionsOperationParams
    const sheet = workbook.getSheetBySheetId(subUnitId)
    for (const { range, primary } of selections) {
      if (!range.rangeType || !primary || !sheet) continue
      const shown = findShownCell(sheet, primary.actualRow, primary.actualColumn)
      const cell = sheet.getCellInfoInMergeData(...shown)
      Object.assign(primary, cell, getIntersectRange(cell, range))
    }
  })
}

/**
 * Univer has no such keys, and what is typed next would replace the cell that the user has left. He never comes to a hidden row
 * or column, where he wouldn't see what he types.
 */
export function moveByPages({ book, commands, workbook, activeCell, isEditing }: Grid) {
  addEventListener('keydown', event => {
    const { key, target, shiftKey, altKey } = event
    const isInGrid = !isEditing() && (target as HTMLElement).isContentEditable
    if (!isInGrid || shiftKey || altKey || !/^(Home|End|Page(Up|Down))$/.test(key)) return
    const isFar = event.ctrlKey || event.metaKey
    const way = key === 'PageUp' ? -1 : 1
    if (isFar && key.startsWith('Page')) return showSheet(way)

    const { sheet, row, column } = activeCell()
    const { xSplit, ySplit } = sheet.getFreeze()
    if (key === 'Home') return select(isFar ? ySplit : row, xSplit)
    const used = sheet.getDataRealRange()
    if (key === 'End') return isFar && select(used.endRow, used.endColumn, -1)
    const { startRow, endRow } = book.getActiveSheet().getVisibleRange()!
    select(row + way * Math.max(endRow - startRow, 1), column, way)
  })

  function showSheet(way: number) {
    const shown = workbook.getSheets().filter(sheet => !sheet.isSheetHidden())
    const next = shown[shown.indexOf(workbook.getActiveSheet()) + way]
    if (next) book.setActiveSheet(next.getSheetId())
  }

  /** Or the next cell that is shown, first looking this way. */
  function select(atRow: number, atColumn: number, way = 1) {
    const sheet = workbook.getActiveSheet()
    const [row, column] = findShownCell(sheet, atRow, atColumn, way)
    const range = sheet.getMergedCell(row, column) ?? rangeAt(row, column)
    commands.syncExecuteCommand(SetSelectionsOperation.id, {
      unitId: UNIT_ID,
      subUnitId: sheet.getSheetId(),
      selections: [{ range, primary: getPrimaryForRange(range, sheet), style: null }],
      reveal: true,
    })
  }
}

function findShownCell(sheet: Worksheet, row: number, column: number, way = 1): [number, number] {
  return [
    findShown(row, way, sheet.getRowCount(), at => sheet.getRowVisible(at)),
    findShown(column, way, sheet.getColumnCount(), at => sheet.getColVisible(at)),
  ]
}

function findShown(at: number, way: number, count: number, isShown: (line: number) => boolean) {
  const start = Math.max(0, Math.min(at, count - 1))
  for (const step of [way, -way])
    for (let line = start; line >= 0 && line < count; line += step) if (isShown(line)) return line
  return start
}
