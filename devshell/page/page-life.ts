/** How a page ends: closed with or without `beforeunload`, by its own script, or by a crash. */
import type { EventEmitter } from 'node:events'
import { tell } from '../shell-object.ts'
import type { Page } from './page.ts'

interface LifeOptions {
  page: Page
  events: EventEmitter
  /** Shows what the page says or asks. Resolves with whether the user agrees. */
  askUser: (question: Record<'type' | 'message' | 'url', string>) => Promise<boolean>
  /** Called when the page has gone for good, before the `destroyed` event. */
  onEnd: () => void
}

export function createPageLife({ page, events, askUser, onEnd }: LifeOptions) {
  let isGone = false
  let isCrashed = false
  let closing: PromiseWithResolvers<boolean> | undefined

  page.handle({
    gone: end,
    'Page.javascriptDialogOpening'(question) {
      const answer = (accept: boolean) => page.order('Page.handleJavaScriptDialog', { accept })
      if (question.type === 'beforeunload') answer(mayLeave())
      else void askUser(question).then(answer) // the page's other events go on meanwhile
    },
    'Inspector.targetCrashed'() {
      isCrashed = true
      tell(events, 'render-process-gone', { reason: 'crashed', exitCode: 5 })
      if (closing) page.close()
    },
    'Inspector.targetReloadedAfterCrash'() {
      isCrashed = false
    },
  })

  function end() {
    if (isGone) return
    isGone = true
    onEnd()
    tell(events, 'destroyed')
    closing?.resolve(true)
  }

  /** The page's `beforeunload` objects. It stays unless a listener of `will-prevent-unload` overrules it. */
  function mayLeave(): boolean {
    const stays = tell(events, 'will-prevent-unload')
    if (stays) closing?.resolve(false)
    return !stays
  }

  return {
    isGone: () => isGone,
    isCrashed: () => isCrashed,

    /** Resolves with whether the page let itself be closed. */
    async requestClose(): Promise<boolean> {
      closing ??= Promise.withResolvers()
      const { promise } = closing
      if (isCrashed) page.close()
      else page.order('Page.close')
      const isClosed = await promise
      closing = undefined
      return isClosed
    },
    /** Chromium drops a close request when another document commits at that moment. */
    repeatRequest() {
      if (closing) page.order('Page.close')
    },
    destroy() {
      end()
      page.close()
    },
  }
}
