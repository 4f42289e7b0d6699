/** Keeps deliveries, and tells the main window's workspace about them again and again until it has taken them. */
import { randomUUID } from 'node:crypto'
import type { BrowserWindow } from 'electron'
import { sendToFrame } from '../../lib/frames'
import { createHold } from '../../lib/hold'
import { type ChangeReason, DOCUMENTS_CHANGED, type DocumentDelivery } from './page/channels'
import { documentRecipientFrames } from './recipient-frames'

const ANNOUNCE_AGAIN_MS = 500

export function createAnnouncer() {
  const deliveries = new Map<unknown, { delivery: DocumentDelivery; arrivedAt: number }>()
  let attached: BrowserWindow | undefined
  let timer: NodeJS.Timeout | undefined
  const living = () => (attached?.isDestroyed() ? undefined : attached)
  const { isHeld, holdFor } = createHold(publish)
  const publishFocus = () => publish('analytics')

  return {
    publish,
    pending: () => (isHeld() ? [] : [...deliveries.values()].map(({ delivery }) => delivery)),
    acknowledge: (deliveryId: unknown) => deliveries.delete(deliveryId),
    isWindowFocused: () => living()?.isFocused(),

    deliver(content: Omit<DocumentDelivery, 'deliveryId'>, arrivedAt: number) {
      const deliveryId = randomUUID()
      const delivery = { deliveryId, ...content }
      deliveries.set(deliveryId, { delivery, arrivedAt })
      publish()
    },

    /** Gives the page nothing until the given work is done, after which it may be another. */
    holdFor,

    /** Drops the deliveries that came no later than `time`. Returns whether there were any. */
    dropUntil(time: number): boolean {
      const old = [...deliveries].filter(([, { arrivedAt }]) => arrivedAt <= time)
      for (const [deliveryId] of old) deliveries.delete(deliveryId)
      return old.length > 0
    },

    attachWindow(window: BrowserWindow) {
      detach()
      attached = window.on('focus', publishFocus).on('blur', publishFocus)
      timer = setInterval(
        () => deliveries.size && !isHeld() && publish(),
        ANNOUNCE_AGAIN_MS,
      ).unref()
    },

    dispose() {
      detach()
      deliveries.clear()
    },
  }

  function publish(reason?: ChangeReason) {
    for (const frame of documentRecipientFrames(living()?.webContents))
      sendToFrame(frame, DOCUMENTS_CHANGED, reason)
  }

  function detach() {
    clearInterval(timer)
    attached?.off('focus', publishFocus).off('blur', publishFocus)
    attached = undefined
  }
}

export type Announcer = ReturnType<typeof createAnnouncer>
