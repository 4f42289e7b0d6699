/** Moves with keys as Excel does, also while the references of a formula are chosen. */
import {
  getPrimaryForRange,
  type IEditorBridgeServiceVisibleParam,
  IEditorService,
  type ISelectionWithStyle,
  isFormulaReferenceAddingTextContext,
  SetSelectionsOperation,
  SheetsSelectionsService,
} from '@univerjs/preset-sheets-core'
import { type Grid, rangeAt } from './grid.page'
import { editingOf, SHOW_EDITOR, typedText } from './typing.page'
import { UNIT_ID } from './univer.page'

/** The commands that an arrow key runs, and the operation by which they choose cells. */
const MOVE = /^sheet\.command\.(move|expand)-selection$/
const CHOOSE = 'sheet.operation.set-selections'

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
