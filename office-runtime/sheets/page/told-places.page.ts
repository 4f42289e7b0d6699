/** Follows the regions that agents were told of, while rows and columns are inserted and deleted. */
import { type ICommandInfo, type IMutationInfo, IUndoRedoService } from '@univerjs/core'
import { adjustRangeOnMutation, type MutationsAffectRange } from '@univerjs/preset-sheets-core'
import { createToldPlaces } from '../../../app/src/lib/told-places.page'
import type { Range } from '../model'
import { boundsOf, type Grid, type Mutation } from './grid.page'
import type { History } from './guard.page'
import { UNIT_ID } from './univer.page'
import { MOVES_CELLS } from './user-place.page'

const TRAVELS = /^univer\.command\.(undo|redo)$/

export type ToldRegions = ReturnType<typeof followRegions>

export function followRegions({ commands, injector }: Grid) {
  const history = injector.get(IUndoRedoService) as unknown as History
  /** It stands for the state of the workbook. */
  const newestStep = () => history._undoStacks.get(UNIT_ID)?.at(-1)
  const places = createToldPlaces<Range & { sheetId: string }, object | undefined>(Object.is)

  commands.onCommandExecuted(({ id, params }: ICommandInfo) => {
    if (TRAVELS.test(id)) places.returnTo(newestStep())
    if (!MOVES_CELLS.test(id)) return
    const mutation = { id, params } as IMutationInfo<MutationsAffectRange>
    // A step is added only once all its mutations have run.
    places.follow(newestStep(), place => {
      const { sheetId, ...range } = place
      if (sheetId !== (params as Mutation).subUnitId) return { place, isGone: false }
      const moved = adjustRangeOnMutation(range, mutation)
      if (!moved || !isSameSize(moved, range)) return { place, isGone: true }
      return { place: placeOf(sheetId, moved), isGone: false }
    })
  })

  return {
    tell: (sheetId: string, range: Range) => places.tell(placeOf(sheetId, range)),
    hasLeft: (sheetId: string, range: Range, id?: string) =>
      places.hasLeft(placeOf(sheetId, range), id),
    /** Whether agents were told of this region, and it is still there. */
    isKnown: (sheetId: string, range: Range) => places.isKnown(placeOf(sheetId, range)),
  }
}

const placeOf = (sheetId: string, range: Range) => ({ ...boundsOf(range), sheetId })

const isSameSize = (one: Range, other: Range) =>
  one.endRow - one.startRow === other.endRow - other.startRow &&
  one.endColumn - one.startColumn === other.endColumn - other.startColumn
