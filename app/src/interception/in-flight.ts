/** Records all running network calls of the process, for the reports of a white screen or a crash. */
import { type Forwarder, type Log, safeUrl } from './forwarder'

export interface InFlightRequest {
  /** Stored without its query, so that no report can contain a signature. */
  url: string
  method: string
  ts: number
}

const inFlight = new Set<InFlightRequest>()

export function getInFlightUrls(): InFlightRequest[] {
  return [...inFlight]
}

export function describeRequestsInFlight(): string[] {
  return getInFlightUrls().map(({ method, url }) => `${method} ${url}`)
}

export function trackInFlight(forward: Forwarder, log: Log): Forwarder {
  return async request => {
    const entry = { url: safeUrl(request.url), method: request.method, ts: Date.now() }
    inFlight.add(entry)
    try {
      return await forward(request)
    } catch (error) {
      const code = (error as { code?: unknown } | null)?.code || 'NETWORK_REQUEST_FAILED'
      log(`network request failed resource=${entry.url} code=${code}`)
      throw error
    } finally {
      inFlight.delete(entry)
    }
  }
}
