/** How a page ends: asked or not, by itself or by a crash. It may have a say before it is left. */
import { createAppEvent } from '../app/app-event.ts'
import { isHeadless } from '../chromium/browser.ts'
import type { Page, PageHandlers } from './page.ts'

interface LifeOptions {
  page: Page
  tell: (name: string, ...args: unknown[]) => void
  /** When the page has gone for good, before that is told. */
  onEnd: () => void
}

export function createPageLife({ page, tell, onEnd }: LifeOptions) {
  let isGone = false
  let isCrashed = false
  let closing: PromiseWithResolvers<boolean> | undefined

  function end() {
    if (isGone) return
    isGone = true
    onEnd()
    tell('destroyed')
    closing?.resolve(true)
  }

  function mayLeave(): boolean {
    const event = createAppEvent()
    tell('will-prevent-unload', event)
    if (!event.defaultPrevented) closing?.resolve(false)
    return event.defaultPrevented
  }

  const handlers: PageHandlers = {
    gone: end,
    'Page.javascriptDialogOpening'({ type }) {
      // Without a screen nobody else could answer.
      if (type !== 'beforeunload' && !isHeadless()) return
      const accept = type === 'beforeunload' ? mayLeave() : type === 'alert'
      page.order('Page.handleJavaScriptDialog', { accept })
    },
    'Inspector.targetCrashed'() {
      isCrashed = true
      tell('render-process-gone', createAppEvent(), { reason: 'crashed', exitCode: 5 })
      if (closing) page.close()
    },
    'Inspector.targetReloadedAfterCrash'() {
      isCrashed = false
    },
  }

  return {
    handlers,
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
