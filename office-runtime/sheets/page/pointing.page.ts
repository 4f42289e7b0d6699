/** Chooses the references of a formula with the arrow keys as Excel does. */
import {
  getPrimaryForRange,
  type IEditorBridgeServiceVisibleParam,
  IEditorService,
  type ISelectionWithStyle,
  isFormulaReferenceAddingTextContext,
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
