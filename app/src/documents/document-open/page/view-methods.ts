/** The `office` methods of `orvoDocumentOpen` that only pass on to the manager of views, which checks the owner itself. */
import { type Fields, textOf } from '../../../lib/values'
import type { OfficePreviewManager } from '../../office-preview/contracts'
import type { OfficeOpenRequests } from '../../office-preview/open-requests'
import type { DocumentCaller } from './callers'

/**
 * The fields come from a page and may hold anything, so methods narrow them before use.
 */
export type Methods = Record<
  string,
  (input: Fields, caller: DocumentCaller, scope: string) => object | Promise<object>
>

/**
 * The result is `unknown` because `onView` accepts nothing but the value `true` as success.
 */
type ViewOperation = (viewId: string, caller: DocumentCaller, input: Fields) => unknown

/**
 * Takes `office` as a function, so the manager is asked for at each call and not while this table
 * is built.
 */
export function viewMethods(office: () => OfficePreviewManager, openRequests: OfficeOpenRequests) {
  /** Cancelling or polling an open never waits for anything. */
  const immediate: Methods = {
    configure: (input, caller) => ({ succ: office().configure(caller, input) }),
    cancelOpen: ({ requestId }, caller) => ({ succ: openRequests.cancel(caller, requestId) }),
    status: ({ viewId }, caller) => office().status(textOf(viewId), caller),
  }

  const ordinary: Methods = {
    configureSelection: onView((...all) => office().configureSelection(...all)),
    completeSelection: onView((...all) => office().completeSelection(...all)),
    // Passes on the manager's own answer, so it can't use `onView`, which would reduce it to
    // `succ`. A `since` of 0, `NaN`, `Infinity` or `'5'` is refused before the manager is asked.
    checkSelection({ viewId, since }, caller) {
      const isTime = typeof since === 'number' && Number.isFinite(since) && since > 0
      if (typeof viewId !== 'string' || !isTime) return { succ: false }
      return office().checkSelection(viewId, caller, since)
    },
    layout: onView((...all) => office().layout(...all)),
    tooltip: onView((...all) => office().showTooltip(...all)),
    theme: onView((viewId, caller, { theme }) => office().setTheme(viewId, caller, theme)),
    save: onView((viewId, caller) => office().save(viewId, caller)),
    close: onView((viewId, caller) => office().close(viewId, caller)),
    discard: onView((viewId, caller) => office().discard(viewId, caller)),
    play: onView((viewId, caller) => office().play(viewId, caller)),
    // In the plain case `succ` says that the question was put and `proceed` holds the answer, so a
    // refusal to close is `{ succ: true, proceed: false }`.
    async requestClose({ viewId, backgroundSave }, caller) {
      if (backgroundSave !== true)
        return { succ: true, proceed: await office().requestClose(textOf(viewId), caller) }
      // For a task switch both fields carry the same result: a view that was not released counts
      // as a failed call.
      const isReleased = await office().releaseForTaskSwitch(textOf(viewId), caller)
      return { succ: isReleased, proceed: isReleased }
    },
  }
  return { immediate, ordinary }
}

/**
 * Without a string `viewId` the operation is not called and `succ` is false. An operation that
 * throws rejects the call instead of giving `succ: false`.
 */
function onView(operation: ViewOperation): Methods[string] {
  return async (input, caller) => ({
    succ:
      typeof input.viewId === 'string' && (await operation(input.viewId, caller, input)) === true,
  })
}
