/** Tells the page of the first edit and of every save of a cloud file's copy; the page reports them itself. */
import { isUnchanged } from '../../../bridge/frame-owner'
import { sendToFrame } from '../../../lib/frames'
import type { Sender } from '../../../lib/message-handlers'
import type { AnalyticsLedger } from '../../document-open/analytics'
import { VIEW_STATUS } from '../channels'

const RELAYED_EVENTS: unknown[] = ['file_edit_start', 'file_save_result']

export type CreateOutbox = (publish: () => void) => AnalyticsLedger

export function createAnalyticsRelay(
  createOutbox: CreateOutbox,
  { owner, resourceId, filePath }: { owner: Sender; resourceId: string; filePath: string },
) {
  const ledger = createOutbox(relay)
  const context = ledger.cycle(filePath)
  let viewId: string | undefined

  return {
    documentAnalytics: { ledger, context: () => context },

    start(openedViewId: string) {
      viewId = openedViewId
      relay()
    },
  }

  /** What can't be sent now waits in the outbox for the next event. */
  function relay() {
    if (!viewId || !isUnchanged(owner)) return
    for (const analyticsEvent of ledger.pending()) {
      const status = { resourceId, viewId, state: 'analytics', analyticsEvent } as const
      const isRelayed = RELAYED_EVENTS.includes(analyticsEvent.fields.arrt)
      if (isRelayed && !sendToFrame(owner, VIEW_STATUS, status)) return
      ledger.ack([analyticsEvent.id])
    }
  }
}
