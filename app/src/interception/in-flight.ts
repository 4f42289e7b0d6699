/** The process's register of network calls under way, for the reports of a white screen and of a crash. */
import { type Forwarder, type Log, safeUrl } from './forwarder'

export interface InFlightRequest {
  /** Whole, with its query: shorten it before it is logged or sent. */
  url: string
  method: string
  ts: number
}

const inFlightUrls = new Map<string, Omit<InFlightRequest, 'url'>>()

export function getInFlightUrls(): InFlightRequest[] {
  return [...inFlightUrls].map(([url, entry]) => ({ url, ...entry }))
}

/** Each as its method and its address without query. */
export function describeRequestsInFlight(): string[] {
  return getInFlightUrls().map(({ method, url }) => `${method} ${safeUrl(url)}`)
}

export function trackInFlight(forward: Forwarder, log: Log): Forwarder {
  return async request => {
    inFlightUrls.set(request.url, { method: request.method, ts: Date.now() })
    try {
      return await forward(request)
    } catch (error) {
      const code = (error as { code?: unknown } | null)?.code || 'NETWORK_REQUEST_FAILED'
      log(`network request failed resource=${safeUrl(request.url)} code=${code}`)
      throw error
    } finally {
      inFlightUrls.delete(request.url)
    }
  }
}
