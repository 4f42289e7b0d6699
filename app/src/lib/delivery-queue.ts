/** The sending half of a delivery: keeps each payload, and sends it again and again, until it is acknowledged. */

/** `receivedAt` is by `performance.now()`. */
export type Delivery<Payload> = Payload & { deliveryId: string; receivedAt: number }

interface DeliveryQueueOptions<Payload> {
  /** Begins every id. */
  name: string
  retryIntervalMs: number
  /** While this is false no timer runs for the delivery: call `resend` when it has changed. */
  isReachable: (delivery: Delivery<Payload>) => boolean
  send: (delivery: Delivery<Payload>) => void
  /** How many of the oldest are sent, and may be acknowledged. With 1 the order is kept. */
  maxInFlight?: number
  /** Older deliveries are dropped silently. */
  lifetimeMs?: number
}

export function createDeliveryQueue<Payload extends object>({
  name,
  retryIntervalMs,
  isReachable,
  send,
  maxInFlight = 1,
  lifetimeMs = Infinity,
}: DeliveryQueueOptions<Payload>) {
  let waiting: Delivery<Payload>[] = []
  /** The deliveries that have gone out since the last retry. */
  const sent = new Set<Delivery<Payload>>()
  let sequence = 0
  let timer: NodeJS.Timeout | undefined

  return {
    /** Oldest first; each is the same record for as long as it waits. */
    pending,
    resend,

    enqueue(payload: Payload, receivedAt = performance.now()): string {
      const deliveryId = `${name}-${process.pid}-${Date.now()}-${++sequence}`
      waiting.push({ ...payload, deliveryId, receivedAt })
      flush()
      return deliveryId
    },

    /** Returns the delivery that is done now. The next one goes out at once. */
    acknowledge(deliveryId: unknown): Delivery<Payload> | undefined {
      const done = inFlight().find(delivery => delivery.deliveryId === deliveryId)
      if (!done) return
      waiting = waiting.filter(delivery => delivery !== done)
      sent.delete(done)
      if (sent.size === 0) resend()
      else flush()
      return done
    },

    /** Acknowledged deliveries go out again with their own ids, before all others. */
    putBack(deliveries: Delivery<Payload>[]) {
      if (deliveries.length === 0) return
      waiting.unshift(...deliveries)
      resend()
    },

    /** Drops every delivery that was received up to `time`. Returns how many those were. */
    dropUntil(time: number): number {
      const kept = waiting.filter(({ receivedAt }) => receivedAt > time)
      const dropped = waiting.length - kept.length
      waiting = kept
      if (dropped) resend()
      return dropped
    },

    dispose() {
      waiting = []
      clearTimeout(timer)
    },
  }

  function pending(): readonly Delivery<Payload>[] {
    waiting = waiting.filter(({ receivedAt }) => performance.now() - receivedAt < lifetimeMs)
    return waiting
  }

  function inFlight() {
    return pending().slice(0, maxInFlight)
  }

  function resend() {
    clearTimeout(timer)
    timer = undefined
    sent.clear()
    flush()
  }

  function flush() {
    for (const delivery of inFlight()) {
      if (sent.has(delivery) || !isReachable(delivery)) continue
      sent.add(delivery)
      send(delivery)
    }
    if (sent.size > 0) timer ??= setTimeout(resend, retryIntervalMs).unref()
  }
}
