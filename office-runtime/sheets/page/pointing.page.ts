/** Moves with keys as Excel does, also while the references of a formula are chosen. */
import {
  DeviceInputEventType,
  getPrimaryForRange,
  type IEditorBridgeServiceVisibleParam,
  IEditorService,
  type ISelectionWithStyle,
  IShortcutService,
  isFormulaReferenceAddingTextContext,
  KeyCode,
  SetSelectionsOperation,
  SheetsSelectionsService,
} from '@univerjs/preset-sheets-core'
import { type Grid, rangeAt } from './grid.page'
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
  const editors = injector.get(IEditorService)
  /** What was selected in a sheet when the typing began or first pointed there. */
  const starts = new Map<string, ISelectionWithStyle[]>()

  commands.beforeCommandExecuted(({ id, params }) => {
    if (id === SHOW_EDITOR) return endPointing(params as IEditorBridgeServiceVisibleParam)
    const pointing = (params ?? {}) as Pointing
    if (pointing.extra !== 'formula-editor' || !isReferenceDue()) return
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
    if (isNameBox && grid.isEditing() && !isReferenceDue()) void grid.finishTyping()
  })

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

  function isReferenceDue(): boolean {
    const text = typedText(injector)
    const [caret] = editors.getFocusEditor()?.getSelectionRanges() ?? []
    const place = caret?.startOffset ?? text.length
    return text.startsWith('=') && isFormulaReferenceAddingTextContext(text, place)
  }
}

/**
 * In a formula that stood there already, the arrow keys move the caret until the user types an operator. Univer would write a
 * reference wherever one could stand, even within a text.
 */
export function moveThroughFormulas({ injector, commands, isEditing }: Grid) {
  const editors = injector.get(IEditorService)
  let wasOpen = false
  let isOldFormula = false
  let isPointing = false
  /**
   * The formula when the user pressed the mouse beside it, if he has typed nothing since. If it has changed, he has chosen a
   * reference or a function, which the arrows may go on with.
   */
  let pressedText: string | undefined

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
      pressedText = undefined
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
      const isInText = (target as Element).closest(EDITORS)
      pressedText = isEditing() && !isInText ? (pressedText ?? typedText(injector)) : undefined
      if (isInText) isPointing = false
    },
    true,
  )

  const movesCaret = () => {
    const text = typedText(injector)
    if (!text.startsWith('=')) return false
    const [caret] = editors.getFocusEditor()?.getSelectionRanges() ?? []
    const isInText = text.slice(0, caret?.startOffset).split('"').length % 2 === 0
    // The arrow would end the typing in the middle of a text.
    if (isInText) editingOf(injector)._cursorChange = 2
    const hasChosen = pressedText !== undefined && pressedText !== text
    return isInText || (isOldFormula && !isPointing && !hasChosen)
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
