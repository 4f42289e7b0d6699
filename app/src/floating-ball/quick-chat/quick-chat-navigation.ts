/** Where a quick-chat page may go, and what each of its navigations means for the image that is bound to it. */
import { isAllowedUrl } from '../../bridge/trusted-hosts'
import { quietly } from '../../lib/quietly'
import { watchNavigations } from '../../window/navigation-watcher'
import { invalidateImageHandoff } from './handoff-binding'
import type { QuickChatRecord } from './quick-chat-record'
import { isExpectedImageInPageNavigation, originOf } from './surface-address'

export function guardQuickChatNavigation(record: QuickChatRecord) {
  let hasLoaded = false

  record.page.on('will-navigate', refuseForeignTarget).on('will-redirect', refuseForeignTarget)
  watchNavigations(record.page, {
    replaced({ isMainFrame, url, errorCode }) {
      if (!isMainFrame) return
      if (errorCode !== undefined) fail(errorCode)
      else if (isAllowedUrl(url)) enterDocument(url)
    },
    movedInPage({ isMainFrame, url }) {
      if (!isMainFrame || !record.imageHandoff) return
      if (isExpectedImageInPageNavigation(record.url, url)) record.url = url
      else invalidateImageHandoff(record, 'CONTEXT_INVALIDATED')
    },
    loaded() {
      hasLoaded = true
    },
  })

  function refuseForeignTarget(event: { url: string; preventDefault(): void }) {
    const leavesHandoff =
      record.imageHandoff && originOf(event.url) !== record.imageHandoff.trustedOrigin
    if (leavesHandoff || !isAllowedUrl(event.url)) event.preventDefault()
  }

  function enterDocument(url: string) {
    record.url = url
    leaveDocument()
    if (hasLoaded) invalidateImageHandoff(record, 'CONTEXT_INVALIDATED', { releaseOwner: true })
    else if (record.imageHandoff) record.imageHandoff.documentGeneration = record.documentGeneration
  }

  /** Any failed load counts, not only the first: Chromium's error page has no way to hide the window or to leave it. */
  function fail(errorCode: number) {
    const binding = record.imageHandoff
    leaveDocument()
    record.requiresReload = true
    if (binding)
      quietly(() => binding.callbacks.onWindowFailed?.(binding.context.requestId, errorCode))
    record.reportUnavailable('load-url', { errno: errorCode })
  }

  function leaveDocument() {
    record.launchContexts.leaveDocument()
    record.documentGeneration++
  }
}
