/** Where the user is in the workbook. An agent's commands act on the selection, as his do, and he gets his own back. */
import {
  CommandType,
  type ICommandInfo,
  type IMutationInfo,
  IUndoRedoService,
} from '@univerjs/core'
import {
  adjustRangeOnMutation,
  getPrimaryForRange,
  type ISetSelectionsOperationParams,
  type MutationsAffectRange,
  SetSelectionsOperation,
  SheetsSelectionsService,
} from '@univerjs/preset-sheets-core'
import { type Grid, type Mutation, rangeAt } from './grid.page'
import { UNIT_ID } from './univer.page'

export const MOVES_CELLS = /^sheet\.mutation\.(insert|remove)-(rows?|col)$/

/** Returns how to bring him back, in each sheet to the same cells, even if they have moved. */
export function rememberUserPlace({ book, commands, injector, workbook }: Grid): () => void {
  const current = injector.get(SheetsSelectionsService)
  const all = current.getWorkbookSelections(UNIT_ID)
  const activeId = workbook.getActiveSheet().getSheetId()
  const selected = new Map(
    workbook.getSheets().map(sheet => {
      const id = sheet.getSheetId()
      return [id, [...all.getSelectionsOfWorksheet(id)]]
    }),
  )
  const following = commands.onCommandExecuted(follow)

  return () => {
    following.dispose()
    for (const [id, selections] of selected) all.setSelectionsOfWorksheet(id, selections)
    if (!workbook.getSheetBySheetId(activeId)) return
    if (workbook.getActiveSheet().getSheetId() !== activeId) book.setActiveSheet(activeId)
    current.setSelections(selected.get(activeId)!)
  }

  function follow({ id, params }: ICommandInfo) {
    if (!MOVES_CELLS.test(id)) return
    const { subUnitId } = params as Mutation
    const sheet = workbook.getSheetBySheetId(subUnitId)!
    const mutation = { id, params } as IMutationInfo<MutationsAffectRange>
    const moved = selected.get(subUnitId)?.map(({ range, primary, style }) => {
      const { actualRow = 0, actualColumn = 0 } = primary ?? {}
      const cell = rangeAt(actualRow, actualColumn)
      return {
        style,
        range: adjustRangeOnMutation(range, mutation) ?? range,
        primary:
          primary && getPrimaryForRange(adjustRangeOnMutation(cell, mutation) ?? cell, sheet),
      }
    })
    if (moved) selected.set(subUnitId, moved)
  }
}

/**
 * Univer's undo selects what was selected before the step, and its redo the changed cells. For a step that is made while
 * nothing is selected, they leave the user where he is, and he types on there. From another sheet they lead him to the changed
 * cells, and further steps lead him back to where he was.
 */
export function stayAtUndo({ book, commands, injector, selectedRanges, workbook }: Grid) {
  const id = 'sheet.operation.select-from-elsewhere'
  const place = () => JSON.stringify([workbook.getActiveSheet().getSheetId(), selectedRanges()])
  /** The sheet where the user was, and the place to which he was led last. */
  let led: { from: string; to: string } | undefined
  commands.registerCommand({
    id,
    type: CommandType.OPERATION,
    handler(_, target: ISetSelectionsOperationParams) {
      const { subUnitId, selections } = target
      const activeId = workbook.getActiveSheet().getSheetId()
      const sheet = workbook.getSheetBySheetId(subUnitId)!
      if (subUnitId === activeId || sheet.isSheetHidden()) return true
      const from = led?.to === place() ? led.from : activeId
      book.setActiveSheet(subUnitId) // first, as only cells of the shown sheet are scrolled into view
      const { startRow, startColumn } = selections[0]!.range
      // What is typed next would replace a hidden cell unseen.
      const isShown = sheet.getRowVisible(startRow) && sheet.getColVisible(startColumn)
      if (subUnitId !== from && isShown)
        commands.syncExecuteCommand(SetSelectionsOperation.id, target)
      led = { from, to: place() }
      return true
    },
  })
  const selections = injector.get(SheetsSelectionsService)
  const history = injector.get(IUndoRedoService)
  const addStep = history.pushUndoRedo.bind(history)
  history.pushUndoRedo = step => {
    const selecting = step.redoMutations.at(-1)
    const isSelected = selections.getCurrentSelections().length > 0
    if (selecting?.id !== SetSelectionsOperation.id || isSelected) return addStep(step)
    const leading = { ...selecting, id }
    addStep({
      ...step,
      redoMutations: [...step.redoMutations.slice(0, -1), leading],
      undoMutations: [...step.undoMutations, leading],
    })
  }
}
