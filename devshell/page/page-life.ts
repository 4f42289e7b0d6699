/** How a page ends: asked or not, by itself or by a crash. It may have a say before it is left. */
import type { EventEmitter } from 'node:events'
import { isHeadless } from '../chromium/browser.ts'
import { tell } from '../shell-object.ts'
import type { Page } from './page.ts'

interface LifeOptions {
  page: Page
  events: EventEmitter
  /** When the page has gone for good, before that is told. */
  onEnd: () => void
}

export function createPageLife({ page, events, onEnd }: LifeOptions) {
  let isGone = false
  let isCrashed = false
  let closing: PromiseWithResolvers<boolean> | undefined

  page.handle({
    gone: end,
    'Page.javascriptDialogOpening'({ type }) {
      // Without a screen nobody else could answer.
      if (type !== 'beforeunload' && !isHeadless()) return
      const accept = type === 'beforeunload' ? mayLeave() : type === 'alert'
      page.order('Page.handleJavaScriptDialog', { accept })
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

  /** The page wants to stay, and does unless a listener prevents that. */
  function mayLeave(): boolean {
    const stays = tell(events, 'will-prevent-unload')
    if (stays) closing?.resolve(false)
    return !stays
  }

  return {
    isGone: () => isGone,
    isCrashed: () => isCrashed,

    /** Whether the page let itself be closed. */
    async requestClose(): Promise<boolean> {
      closing ??= Promise.withResolvers()
      const { promise } = closing
      if (isCrashed) page.close()
      else page.order('Page.close')
      const isClosed = await promise
      closing = undefined
      return isClosed
    },
    /** Chromium forgets that it was asked when another document arrives just then. */
    repeatRequest() {
      if (closing) page.order('Page.close')
    },
    destroy() {
      end()
      page.close()
    },
  }
}
