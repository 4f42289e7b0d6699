/**
 * Accepts a request as soon as its launch is seen, since its manifest expires long before a slow start has a window,
 * and answers for it until the controller has taken it over.
 */
import { CANCELLED, dropOldest, type ErrorCode, failure, INTERNAL } from './constants'
import type { Acceptance, ImageHandoffStore } from './store/store'
import type { HandoffTelemetry } from './telemetry'

const MAX_WITHDRAWN = 1024

export interface EarlyTakeoverOptions {
  store: Pick<ImageHandoffStore, 'accept' | 'report'>
  telemetry: HandoffTelemetry
}

export type EarlyTakeover = ReturnType<typeof createEarlyImageHandoffTakeover>
export type LaunchGate = ReturnType<typeof createImageHandoffLaunchGate>

export function createEarlyImageHandoffTakeover({ store, telemetry }: EarlyTakeoverOptions) {
  const pending = new Map<string, Promise<Acceptance>>()
  const withdrawn = new Set<string>()
  let isDisposed = false

  return {
    /** All launches of one request share one acceptance. */
    async accept(id: string): Promise<Acceptance> {
      if (withdrawn.has(id)) return CANCELLED
      const shared = pending.get(id)
      if (shared) return shared
      const acceptance = acceptInStore(id).then(result => {
        if (!isLive(result) && pending.get(id) === acceptance) pending.delete(id)
        return result
      })
      if (!isDisposed) pending.set(id, acceptance)
      return acceptance
    },

    adopt(id: string) {
      pending.delete(id)
      withdrawn.delete(id)
    },

    /** A request that has not been launched yet is refused when it comes. */
    async cancel(id: string) {
      if (!id) return failure('INVALID_REQUEST_ID')
      withdrawn.delete(id)
      dropOldest(withdrawn.add(id), MAX_WITHDRAWN)
      const acceptance = await pending.get(id)
      if (!acceptance) return { ok: true, pending: true }
      if (!isLive(acceptance)) return acceptance
      pending.delete(id)
      return reportFailed(id, 'CANCELLED').catch(() => INTERNAL)
    },

    /** The controller ends what it has taken over; the viewers of all other requests learn of the quit from here. */
    async dispose() {
      isDisposed = true
      const unfinished = [...pending]
      pending.clear()
      withdrawn.clear()
      const end = async ([id, acceptance]: (typeof unfinished)[number]) =>
        isLive(await acceptance) && reportFailed(id, 'WINDOW_UNAVAILABLE', true)
      await Promise.allSettled(unfinished.map(end))
    },
  }

  async function acceptInStore(requestId: string): Promise<Acceptance> {
    try {
      const result = await store.accept(requestId)
      if (!result.ok)
        telemetry('failed', { requestId, reason: 'VALIDATION_FAILED', code: result.code })
      if (!isLive(result) || !withdrawn.has(requestId)) return result
      await reportFailed(requestId, 'CANCELLED')
      return CANCELLED
    } catch {
      telemetry('failed', { requestId, reason: 'INTERNAL', code: 'INTERNAL' })
      return INTERNAL
    }
  }

  function reportFailed(requestId: string, errorCode: ErrorCode, retryable = false) {
    return store.report({ requestId, stage: 'failed', errorCode, retryable })
  }
}

/** Once the user has left the work window, no acceptance that began before may still succeed. */
export function createImageHandoffLaunchGate({
  accept,
  cancel,
}: Pick<EarlyTakeover, 'accept' | 'cancel'>) {
  if (!accept || !cancel) throw new TypeError('accept and cancel are required')
  const inFlight = new Set<{ id: string; isCancelled?: true }>()

  return {
    async accept(id: string): Promise<Acceptance> {
      const flight: { id: string; isCancelled?: true } = { id }
      inFlight.add(flight)
      const result = await accept(id).finally(() => inFlight.delete(flight))
      return flight.isCancelled ? CANCELLED : result
    },

    cancelAll() {
      for (const flight of inFlight) flight.isCancelled = true
      const ids = new Set([...inFlight].map(({ id }) => id))
      return Promise.allSettled([...ids].map(id => cancel(id)))
    },
  }
}

function isLive(acceptance: Acceptance): boolean {
  return acceptance.ok && !acceptance.terminal
}
