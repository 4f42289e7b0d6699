/**
 * What a quick-chat page was opened for, in the user's order. The page loads for seconds, and until it has asked,
 * everything waits here: it gets the first as its answer, and the others directly afterwards.
 */
import type { LaunchContext } from '../records'

export type LaunchContexts = ReturnType<typeof createLaunchContexts>

export function createLaunchContexts(push: (context: LaunchContext) => unknown) {
  /** Each stays until the page acknowledges it: a page that reloads is told again. */
  let entries: { context: LaunchContext; isTold: boolean }[] = []
  /** The page has had its first answer. */
  let consumerReady = false

  return {
    /** Whether the page has asked what it was opened for, as only quick chat does. */
    haveListener: () => consumerReady,

    /** Whether the page has yet to hear of something that was asked before. */
    areWaiting: () => !consumerReady || !!nextUntold(),

    /** One that brings nothing gives way to the others. A newer picture or spoken message replaces the waiting one. */
    add(context: LaunchContext) {
      const isTelling = !!nextUntold()
      const givesWay = (earlier: LaunchContext) =>
        bringsNothing(earlier) || (!bringsNothing(context) && kindOf(earlier) === kindOf(context))
      entries = entries.filter(entry => entry.isTold || !givesWay(entry.context))
      if (entries.length && bringsNothing(context)) return
      entries.push({ context, isTold: false })
      if (consumerReady && !isTelling) void tellWaiting()
    },

    /** For the page's question. */
    first(): LaunchContext {
      const [first] = entries
      if (!first) return { type: 'open' }
      first.isTold = true
      return first.context
    },

    /** The page has its answer, and from now on hears of everything at once. */
    noteAnswer() {
      if (consumerReady) return
      consumerReady = true
      void tellWaiting()
    },

    remove(requestId: unknown): boolean {
      const index = entries.findIndex(({ context }) => requestId && context.requestId === requestId)
      if (index >= 0) entries.splice(index, 1)
      return index >= 0
    },

    clear() {
      entries = []
    },

    /** The next document asks for itself. */
    leaveDocument() {
      consumerReady = false
      for (const entry of entries) entry.isTold = false
    },
  }

  async function tellWaiting() {
    for (let next = nextUntold(); next && consumerReady; next = nextUntold()) {
      next.isTold = true
      await push(next.context)
    }
  }

  function nextUntold() {
    return entries.find(({ isTold }) => !isTold)
  }
}

/** It only brings quick chat to the front, as a click on the ball does. */
export function bringsNothing({ type, action }: LaunchContext): boolean {
  return type === 'open' && !action?.query?.trim()
}

function kindOf({ type, imageHandle }: LaunchContext) {
  return imageHandle ? 'picture' : type
}
