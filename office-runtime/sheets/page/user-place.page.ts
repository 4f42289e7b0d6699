/** Where the user is in the workbook. An agent's commands act on the selection, as his do, and he gets his own back. */
import type { ICommandInfo, IMutationInfo } from '@univerjs/core'
import {
  adjustRangeOnMutation,
  getPrimaryForRange,
  type MutationsAffectRange,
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
