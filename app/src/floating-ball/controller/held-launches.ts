/** Launches for the small or the large window. One that comes before the page has set its context waits for it. */
import { OK, type Result, refusal } from '../records'
import { type Actions, BIG_WINDOW_ACTION, outcomeOf, SMALL_WINDOW_ACTION } from './actions'
import type { Ball } from './ball'

const PENDING = { ok: true, value: 'pending' } as const

type LaunchResult = Result<'pending' | undefined>

export type HeldLaunches = ReturnType<typeof holdLaunches>

export function holdLaunches(ball: Ball, actions: Actions) {
  const { state, rules, transitions } = ball

  return {
    async requestOpenEntry({ forFileAttach = false } = {}): Promise<LaunchResult> {
      if (!rules.supported || state.disposed) return refusal('UNAVAILABLE')
      state.pendingEntryRequest = true
      state.pendingFileAttachEntry ||= forFileAttach
      return transitions.run(flushEntryRequest)
    },

    async requestOpenMainAction(): Promise<LaunchResult> {
      if (!state.pendingFileAttachEntry) state.pendingEntryRequest = false
      if (state.context) return transitions.run(openBigAction)
      state.pendingBigRequest = true
      return PENDING
    },

    cancelPendingEntry() {
      state.pendingEntryRequest = false
      state.pendingFileAttachEntry = false
      state.pendingBigRequest = false
    },

    /** Inside the context's own step of the queue. A ball that failed never costs the user the small window. */
    releaseAfterContext(isBallReady: boolean) {
      flushEntryRequest()
      const opensBig = state.pendingBigRequest && isBallReady
      state.pendingBigRequest = false
      if (opensBig) openBigAction()
    },
  }

  function openBigAction() {
    return state.disposed ? refusal('DISABLED') : actions.openConfiguredAction(BIG_WINDOW_ACTION)
  }

  function flushEntryRequest(): LaunchResult {
    if (!state.pendingEntryRequest) return OK
    if (!state.context && !rules.anonymousAvailable()) return PENDING
    const forFileAttach = state.pendingFileAttachEntry
    state.pendingEntryRequest = false
    state.pendingFileAttachEntry = false
    if (!rules.isRunning() || !rules.entryAvailable()) return refusal('DISABLED')

    const result = forFileAttach
      ? actions.openResolvedAction(SMALL_WINDOW_ACTION, undefined, {
          presentation: { fromClientLaunch: true, surfaceOverride: 'work' },
        })
      : actions.openConfiguredAction(SMALL_WINDOW_ACTION, {
          presentation: { fromClientLaunch: true },
        })
    ball.log(`client-launch small outcome=${outcomeOf(result)}`)
    return result
  }
}
