/** The quick-chat work window, as image handoff uses it to show a picture from another program. */
import type { HandoffCallbacks, HandoffContext, WorkPage } from '../contracts'
import { type HandoffCancelReason, OK, type Result, refusal } from '../records'
import { withWindows } from './actions'
import type { Ball } from './ball'

type CancelHandler = (reason: HandoffCancelReason) => unknown

export type FloatingWorkHost = ReturnType<typeof hostWorkWindow>['host']

export function hostWorkWindow(ball: Ball) {
  const { state, rules, windows } = ball
  // Shared by the two returned parts: setCancelHandler stores it, and onCancelImageHandoffs reads
  // it at each call, so a replaced handler counts at once.
  let cancelHandler: CancelHandler | null = null

  const host = {
    open(context: HandoffContext, workPage: WorkPage, callbacks: HandoffCallbacks): Result<string> {
      // Quick chat ignores hiddenUntilRestart, but a handoff does not: it is refused while the
      // ball is hidden until restart.
      if (!rules.isRunning() || !rules.contextAvailable() || state.hiddenUntilRestart)
        return refusal('UNAVAILABLE')
      return withWindows(ball, manager => manager.openImageHandoff(context, workPage, callbacks))
    },
    // Without windows there is nothing to clear, and the answer is false.
    clearContext: (requestId: string, options?: { collapse?: boolean; reason?: string }) =>
      windows()?.clearImageHandoff(requestId, options) ?? false,
    setCancelHandler(handler: CancelHandler | null) {
      cancelHandler = handler
    },
    revokeBinding: (bindingKey: string) => windows()?.revokeImageBinding(bindingKey) ?? false,
    collapse() {
      windows()?.hideQuickChat()
      return OK
    },
    // Passes no options, so it asks neither for a collapse nor for a reason to be given.
    dispose: (requestId: string) => windows()?.clearImageHandoff(requestId) ?? false,
    getWindow: () => windows()?.getQuickChatWindow() ?? null,
  }

  return {
    host,
    // With no handler, or one that returns nothing, the cancellation counts as done.
    onCancelImageHandoffs: (reason: HandoffCancelReason) => cancelHandler?.(reason) ?? OK,
  }
}
