/** The agents' work as the pet shows it: the reports that come in, and what the user does with their cards. */
import type { PetCallbacks } from '../../floating-ball/contracts'
import type { Ball } from '../../floating-ball/controller/ball'
import { type CardsRevision, refusal } from '../../floating-ball/records'
import type { Fields } from '../../lib/values'
import type { PetStatus } from '../records'
import { createPetStateStore } from '../status/state-store'
import type { HeldPetState } from './pets'
import { createStatusFile } from './status-file'

type CardCallbacks = Pick<
  PetCallbacks,
  'onPetOpenTask' | 'onPetDismissTask' | 'onPetDismissTasks' | 'onPetActivityMode'
>

/**
 * Card changes flow through the state store, whose callback tells the pages and saves the cards.
 * The epoch in held ties requests to the present context.
 */
export function presentTasks(ball: Ball, held: HeldPetState, petRoot: string) {
  const { state, rules } = ball
  const statusFile = createStatusFile(petRoot, ball.log)
  const petState = createPetStateStore({
    onChanged(_presentation, change) {
      ball.broadcast()
      // A change without details counts as lasting and is written. Transient ones reach the pages
      // only, and without a profile there is no file to write to.
      if (!change?.transient && state.profileKey)
        statusFile.write(state.profileKey, petState.snapshot())
    },
  })
  const hasAccount = () => rules.contextAvailable() && !state.disposed

  const cardCallbacks: CardCallbacks = {
    onPetDismissTask: identity => petState.dismiss(identity),
    // refusalOf gives undefined for a valid request, and only then does the right side run.
    onPetActivityMode: request => refusalOf(request) ?? petState.setActivityMode(request.mode),

    /** Only a folded stack has a button for all its cards. */
    onPetDismissTasks(request) {
      // The page may have shown a folded stack that has been expanded since; such a click is
      // stale.
      const isExpanded = petState.getState().activityMode === 'expanded'
      return (
        refusalOf(request) ??
        (isExpanded ? refusal('STALE') : petState.dismissMany(request.identities))
      )
    },

    // Takes either a position in the present list or a pair of task and turn, both of which must
    // match. A position out of range finds no card, and a card without a target is refused in the
    // same way.
    onPetOpenTask(wanted) {
      const { cards } = petState.getState()
      const card =
        typeof wanted === 'number'
          ? cards[wanted]
          : cards.find(({ taskId, turnId }) => taskId === wanted.taskId && turnId === wanted.turnId)
      if (!card?.target) return refusal('NOT_FOUND')
      ball.report({
        page: 'desktop_pet',
        action: 'click',
        set: 'task_card',
        task_id: card.taskId,
        task_title: card.title || '',
        card_type: card.slot,
      })
      return ball.openMain(card.target)
    },
  }

  return {
    cardCallbacks,
    presentation: petState.getState,
    reset: petState.reset,
    dispose: petState.dispose,
    whenWritten: statusFile.whenWritten,

    restore(profileKey: string) {
      // Comes before the read, so that the cards of the previous profile go even when this one has
      // no stored file.
      petState.reset()
      const stored = statusFile.read(profileKey)
      if (stored) petState.restore(stored)
    },

    updatePetStatus: (status: PetStatus) =>
      hasAccount() ? petState.apply(status) : refusal('DISABLED'),

    /** Answers once the file no longer holds the tasks. */
    async deletePetTasks({ contextEpoch, taskIds }: Fields) {
      // Stricter than hasAccount: the file belongs to a profile, so a context and a profile key
      // are both needed.
      if (!state.context || !state.profileKey || state.disposed) return refusal('DISABLED')
      if (contextEpoch !== held.petContextEpoch) return refusal('STALE')
      const result = petState.deleteTasks(taskIds)
      // A refused deletion has nothing to wait for and is answered at once.
      if (result.ok) await statusFile.whenWritten()
      return result
    },
  }

  /** A click counts only for the cards that the page was showing. */
  function refusalOf({ contextEpoch, activityRevision }: CardsRevision) {
    // Asked first, so that a missing account answers DISABLED even if the revision is old as well.
    // With an account, a click made at revision 7 is STALE once the cards are at 8.
    if (!hasAccount()) return refusal('DISABLED')
    const isCurrent =
      contextEpoch === held.petContextEpoch &&
      activityRevision === petState.getState().activityRevision
    return isCurrent ? undefined : refusal('STALE')
  }
}
