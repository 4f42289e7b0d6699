/** Launches that ask for quick chat or the main window. An early one waits until the workspace page names the account. */
import { OK, type Result, refusal } from '../records'
import { type Actions, MAIN_WINDOW_ACTION, outcomeOf, QUICK_CHAT_ACTION } from './actions'
import type { Ball } from './ball'

/**
 * Counts as a success: the launch is held, not refused. The value tells it from one that has
 * opened.
 */
const PENDING = { ok: true, value: 'pending' } as const

type LaunchResult = Result<'pending' | undefined>

export type HeldLaunches = ReturnType<typeof holdLaunches>

export function holdLaunches(ball: Ball, actions: Actions) {
  const { state, rules, transitions } = ball

  return {
    async requestOpenEntry({ forFileAttach = false } = {}): Promise<LaunchResult> {
      if (!rules.supported || state.disposed) return refusal('UNAVAILABLE')
      state.pendingQuickChat = true
      // Stays set once a request for files has come: a plain request after it doesn't turn the
      // held launch back into a plain one.
      state.pendingQuickChatForFiles ||= forFileAttach
      // If two requests are queued before the first has its turn, the first step opens the chat
      // and clears the flag, and the second finds nothing pending and returns `OK`.
      return transitions.run(openPendingQuickChat)
    },

    async requestOpenMainAction(): Promise<LaunchResult> {
      // The later request replaces a plain quick chat, but not one that is to take files. Then
      // both may open.
      if (!state.pendingQuickChatForFiles) state.pendingQuickChat = false
      if (state.context) return transitions.run(openInMainWindow)
      state.pendingMainWindow = true
      return PENDING
    },

    cancelPendingEntry() {
      state.pendingQuickChat = false
      state.pendingQuickChatForFiles = false
      state.pendingMainWindow = false
    },

    /** Call it in the queued step that sets the account. Quick chat opens even when the ball could not start. */
    releaseAfterContext(isBallReady: boolean) {
      openPendingQuickChat()
      // Read before the flag is cleared. If the ball isn't ready, the held launch is dropped, not
      // kept for the next account.
      const opensBig = state.pendingMainWindow && isBallReady
      state.pendingMainWindow = false
      if (opensBig) openInMainWindow()
    },
  }

  function openInMainWindow() {
    return state.disposed ? refusal('DISABLED') : actions.openConfiguredAction(MAIN_WINDOW_ACTION)
  }

  function openPendingQuickChat(): LaunchResult {
    if (!state.pendingQuickChat) return OK
    // The flags stay set here, so that `releaseAfterContext` can open the chat later.
    if (!state.context && !rules.anonymousAvailable()) return PENDING
    const forFileAttach = state.pendingQuickChatForFiles
    // Cleared before the checks below, so a launch that they refuse isn't tried again.
    state.pendingQuickChat = false
    state.pendingQuickChatForFiles = false
    if (!rules.isRunning() || !rules.quickChatAvailable()) return refusal('DISABLED')

    const result = forFileAttach
      ? actions.openResolvedAction(QUICK_CHAT_ACTION, undefined, {
          presentation: { fromClientLaunch: true, surfaceOverride: 'work' },
        })
      : actions.openConfiguredAction(QUICK_CHAT_ACTION, {
          presentation: { fromClientLaunch: true },
        })
    ball.log(`client-launch small outcome=${outcomeOf(result)}`)
    return result
  }
}
