/** Moves with keys as Excel does, also while the references of a formula are chosen. */
import { getIntersectRange, type Injector, type ITextRange } from '@univerjs/core'
import {
  DeviceInputEventType,
  getPrimaryForRange,
  HoverManagerService,
  type IEditorBridgeServiceVisibleParam,
  IEditorService,
  type IPointerEvent,
  type ISelectionWithStyle,
  type ISetSelectionsOperationParams,
  IShortcutService,
  KeyCode,
  LexerTreeBuilder,
  SetSelectionsOperation,
  SheetsSelectionsService,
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
const EDITORS = '[data-u-comp=editor], [data-u-comp=formula-bar]'
/** What a reference may follow. */
const OPERATOR = /[-=+*/^&<>,;:({]$/
/** After an operator, these keys leave it to the arrows to point. */
const KEEPS_POINTING = /^(Arrow\w+|Shift|Control|Alt|AltGraph|Meta|F4| )$/

const PLUS = /^[+＋]$/

interface Pointing {
  /** Set while a formula is typed. */
  extra?: 'formula-editor'
  fromCurrentSelection?: boolean
  selections?: ISelectionWithStyle[]
}

/**
 * Each new reference starts at the cell that is typed or, on another sheet, at the selected one. Univer would start at the
 * last reference. It also moves the selection, from which Enter and Tab then would move on.
 */
export function pointAsExcel(grid: Grid) {
  const { injector, commands, workbook } = grid
  const selections = injector.get(SheetsSelectionsService)
  /** What was selected in a sheet when the typing began or first pointed there. */
  const starts = new Map<string, ISelectionWithStyle[]>()

  commands.beforeCommandExecuted(({ id, params }) => {
    if (id === SHOW_EDITOR) return endPointing(params as IEditorBridgeServiceVisibleParam)
    const pointing = (params ?? {}) as Pointing
    if (pointing.extra !== 'formula-editor' || !needsReference(injector)) return
    if (MOVE.test(id)) {
      selections.setSelections(UNIT_ID, workbook.getActiveSheet().getSheetId(), findStart())
      pointing.fromCurrentSelection = true
    }
    // Univer drops a reference that equals the last one. Where a range has this key, that is what it compares.
    if (id === CHOOSE)
      for (const { range } of pointing.selections!) Object.assign(range, { range: {} })
  })
  commands.onCommandExecuted(({ id, params }) => {
    const { visible } = (params ?? {}) as IEditorBridgeServiceVisibleParam
    if (id === SHOW_EDITOR && visible && !starts.size) findStart()
  })

  // Univer knows F2 only where no cell is open. There too, arrows move the caret from then on.
  addEventListener(
    'keydown',
    ({ key }) => {
      if (key !== 'F2' || !grid.isEditing() || typedText(injector).startsWith('=')) return
      editingOf(injector)._cursorChange = 2
    },
    true,
  )

  // Univer locks the name box while a cell is typed, where the address would land then.
  addEventListener('pointerdown', ({ target }) => {
    const isNameBox = (target as Element).closest('[data-u-comp=defined-name]')
    if (isNameBox && grid.isEditing() && !needsReference(injector)) void grid.finishTyping()
  })

  // A list may be marked with "+". It begins a sum only where an amount is clicked.
  let hovered: { row: number; col: number } | undefined
  const hover = injector.get(HoverManagerService)
  hover.currentPosition$.subscribe(one => {
    hovered = one?.location
  })
  addEventListener(
    'pointerdown',
    event => {
      const { target } = event
      const isGrid = target instanceof HTMLCanvasElement
      if (!isGrid && !(target as Element).closest('[data-u-comp=slide-tab-item]')) return
      if (!grid.isEditing() || !PLUS.test(typedText(injector))) return
      // The pointer may not have moved since.
      if (isGrid) hover.triggerMouseMove(UNIT_ID, event as unknown as IPointerEvent)
      const { row = -1, col = -1 } = (isGrid && hovered) || {}
      const { v = '' } = workbook.getActiveSheet().getCellRaw(row, col) ?? {}
      if (!/^[-+]?\d/.test(String(v))) void grid.finishTyping()
    },
    true,
  )

  function endPointing({ visible, keycode }: IEditorBridgeServiceVisibleParam) {
    if (visible) return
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

function needsReference(injector: Injector): boolean {
  const text = typedText(injector)
  const [caret = atEnd(text)] =
    injector.get(IEditorService).getFocusEditor()?.getSelectionRanges() ?? []
  return isReferenceDue(text, caret.startOffset, caret.endOffset)
}

const atEnd = ({ length }: string): ITextRange => ({
  startOffset: length,
  endOffset: length,
  collapsed: true,
})

/**
 * In a formula that stood there already, the arrow keys move the caret until the user types an operator. Univer would write a
 * reference wherever one could stand, even within a text.
 */
export function moveThroughFormulas({ injector, commands, isEditing }: Grid) {
  const editors = injector.get(IEditorService)
  let wasOpen = false
  let isOldFormula = false
  /** After an operator, or a reference or function that was chosen. */
  let isPointing = false
  // Univer asks for these, see `scripts/office-runtime.ts`.
  Object.assign(injector.get(LexerTreeBuilder), {
    isReferenceDue,
    isPointing: () => isPointing,
    /** The formula into which a reference is written, in place of the marked part. */
    takeFormula(text: string, { startOffset, endOffset }: ITextRange = atEnd(text)) {
      isPointing ||= isReferenceDue(text, startOffset, endOffset)
      return toFormula(text.slice(0, startOffset) + text.slice(endOffset))
    },
  })

  commands.beforeCommandExecuted(({ id }) => {
    if (id === SHOW_EDITOR) wasOpen = isEditing()
  })
  commands.onCommandExecuted(({ id, params }) => {
    const shown = (params ?? {}) as IEditorBridgeServiceVisibleParam
    // A pause shows the cell again, and so does a click into the formula bar.
    if (id !== SHOW_EDITOR || !shown.visible || wasOpen || 'isPause' in shown) return
    const isTypedOver =
      shown.eventType === DeviceInputEventType.Keyboard && shown.keycode !== KeyCode.F2
    isOldFormula = !isTypedOver && typedText(injector).startsWith('=')
    isPointing = false
  })
  addEventListener(
    'keydown',
    ({ key }) => {
      if (KEEPS_POINTING.test(key)) return
      isPointing = key === 'Tab' // it takes a function from the list, with its bracket, or ends the typing
    },
    true,
  )
  addEventListener(
    'input',
    event => {
      const { data } = event as InputEvent
      if (data && OPERATOR.test(data)) isPointing = true
    },
    true,
  )
  addEventListener(
    'pointerdown',
    ({ target }) => {
      if ((target as Element).closest(EDITORS)) isPointing = false
      if ((target as Element).closest(LIST)) isPointing = true
    },
    true,
  )

  const movesCaret = () => {
    const text = typedText(injector)
    if (PLUS.test(text)) return true
    if (!text.startsWith('=')) return false
    const [caret] = editors.getFocusEditor()?.getSelectionRanges() ?? []
    const isInText = text.slice(0, caret?.startOffset).split('"').length % 2 === 0
    // The arrow would end the typing in the middle of a text.
    if (isInText) editingOf(injector)._cursorChange = 2
    return isInText || (isOldFormula && !isPointing)
  }
  const shortcuts = injector.get(IShortcutService)
  const register = shortcuts.registerShortcut.bind(shortcuts)
  shortcuts.registerShortcut = shortcut => {
    if (!ARROWS.test(shortcut.id)) return register(shortcut)
    const { preconditions } = shortcut
    return register({
      ...shortcut,
      preconditions: context => !movesCaret() && (preconditions?.(context) ?? true),
    })
  }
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
      const cell = sheet.getCellInfoInMergeData(primary.actualRow, primary.actualColumn)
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
    const row = findShown(atRow, way, sheet.getRowCount(), at => sheet.getRowVisible(at))
    const column = findShown(atColumn, way, sheet.getColumnCount(), at => sheet.getColVisible(at))
    const range = sheet.getMergedCell(row, column) ?? rangeAt(row, column)
    commands.syncExecuteCommand(SetSelectionsOperation.id, {
      unitId: UNIT_ID,
      subUnitId: sheet.getSheetId(),
      selections: [{ range, primary: getPrimaryForRange(range, sheet), style: null }],
      reveal: true,
    })
  }
}

function findShown(at: number, way: number, count: number, isShown: (line: number) => boolean) {
  const start = Math.max(0, Math.min(at, count - 1))
  for (const step of [way, -way])
    for (let line = start; line >= 0 && line < count; line += step) if (isShown(line)) return line
  return start
}
