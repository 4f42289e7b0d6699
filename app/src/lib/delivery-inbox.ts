/**
 * The receiving half of a delivery. The sender repeats itself until it is acknowledged, so the inbox drops the repeats
 * and offers each delivery once, in order of arrival.
 */

const REMEMBERED_IDS = 256

interface DeliveryInboxOptions<Entry> {
  acknowledge: (deliveryId: string, error?: string) => void
  onReceived: (entry: Entry) => void
  /** Called for the oldest entry until it calls `complete`. May return another pause before the next call. */
  offer: (entry: Entry, complete: (error?: string) => void) => Promise<number | undefined>
  retryIntervalMs: number
}

/** Returns the function that takes each arriving delivery. */
export function createDeliveryInbox<Entry extends { deliveryId: string }>({
  acknowledge,
  onReceived,
  offer,
  retryIntervalMs,
}: DeliveryInboxOptions<Entry>) {
  const waiting: Entry[] = []
  const errorsOfCompleted = new Map<string, string | undefined>()
  let isDraining = false

  return function take(entry: Entry) {
    const { deliveryId } = entry
    // The sender has missed or refused the first acknowledgement.
    if (errorsOfCompleted.has(deliveryId))
      return acknowledge(deliveryId, errorsOfCompleted.get(deliveryId))
    if (waiting.some(other => other.deliveryId === deliveryId)) return
    waiting.push(entry)
    onReceived(entry)
    if (!isDraining) void drain()
  }

  async function drain() {
    isDraining = true
    while (waiting[0]) {
      // An offer that fails has not completed its entry, which is offered again.
      const pauseMs = await offer(waiting[0], completeOldest).catch(() => undefined)
      if (waiting.length > 0)
        await new Promise(resolve => setTimeout(resolve, pauseMs ?? retryIntervalMs))
    }
    isDraining = false
  }

  function completeOldest(error?: string) {
    const { deliveryId } = waiting.shift()!
    errorsOfCompleted.set(deliveryId, error)
    if (errorsOfCompleted.size > REMEMBERED_IDS)
      errorsOfCompleted.delete(errorsOfCompleted.keys().next().value!)
    acknowledge(deliveryId, error)
  }
}
