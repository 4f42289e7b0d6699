/** Sends batches of dropped files to a window's page until it acknowledges them. No batch holds back another. */
import type { BrowserWindow } from 'electron'
import { createDeliveryQueue, type Delivery } from '../../lib/delivery-queue'
import { type PageReadiness, watchPageReadiness } from '../../window/page-readiness'

const RESEND_INTERVAL_MS = 250
const BATCH_LIFETIME_MS = 120_000

export interface FileDropQueueOptions<Batch> {
  /** Returns the number of frames reached. */
  broadcast: (window: BrowserWindow, batch: Delivery<Batch>) => number
}

export type FileDropQueue<Batch extends object> = ReturnType<
  typeof createFileDropDeliveryQueue<Batch>
>

export function createFileDropDeliveryQueue<Batch extends object>({
  broadcast,
}: FileDropQueueOptions<Batch>) {
  type Entry = Batch & { lastAttemptAt: number }
  let target: { window: BrowserWindow; page: PageReadiness } | undefined
  let reachedInPass = 0
  const queue = createDeliveryQueue<Entry>({
    name: 'file-drop',
    retryIntervalMs: RESEND_INTERVAL_MS,
    lifetimeMs: BATCH_LIFETIME_MS,
    maxInFlight: Infinity,
    isReachable: () => !!target && !target.window.isDestroyed() && target.page.isReady(),
    send,
  })

  return {
    flush,
    pendingCount: () => queue.pending().length,
    /** Drops the batches that came no later than `time`. Returns how many those were. */
    dropUntil: queue.dropUntil,
    enqueue: (batch: Batch): string => queue.enqueue({ ...batch, lastAttemptAt: -Infinity }),
    acknowledge: (deliveryId: unknown): boolean => queue.acknowledge(deliveryId) !== undefined,

    /** The same record each time, until it is acknowledged or has expired. */
    getPending: (deliveryId: unknown): Delivery<Batch> | undefined =>
      queue.pending().find(entry => entry.deliveryId === deliveryId),

    attachWindow(window: BrowserWindow) {
      if (target?.window === window) return
      target?.page.stop()
      const { webContents } = window
      const isLoaded = !webContents.isLoadingMainFrame()
      target = { window, page: watchPageReadiness(webContents, { isLoaded, onReady: flush }) }
      flush()
    },

    /** Forgets the batches and the window. The queue can be used again. */
    dispose() {
      queue.dispose()
      target?.page.stop()
      target = undefined
      flush() // with nothing to send, this only clears what is left of the last pass
    },
  }

  /** Returns how many batches reached a frame. */
  function flush(): number {
    reachedInPass = 0
    queue.resend()
    return reachedInPass
  }

  function send(entry: Delivery<Entry>) {
    const now = performance.now()
    if (now - entry.lastAttemptAt < RESEND_INTERVAL_MS) return
    entry.lastAttemptAt = now
    if (broadcast(target!.window, entry) > 0) reachedInPass++
  }
}
