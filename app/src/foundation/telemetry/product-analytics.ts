/** Product events of a part of the client: one GET request each, in order, sent once or lost. */

import { type Fetch, isTimeout } from '../../lib/timed-request'
import { deployment } from '../deployment'
import { PACKAGE_VERSION } from '../version'
import { telemetryRequest } from './request'

export const BEACON_ENDPOINT = `https://${deployment().beaconHost}/tessal/p.htm`
const TIMEOUT_MS = 2000
/**
 * Further events wait in memory: of ten reported at once, eight go out and two stay in `waiting`.
 */
const MAX_IN_FLIGHT = 8

/**
 * A platform without an entry here is reported as `linux`, whatever it is.
 */
const OS_NAMES: Partial<Record<NodeJS.Platform, string>> = { darwin: 'mac', win32: 'windows' }

/**
 * The first four mean that `report` returned false; the last three concern an event that had
 * already been accepted.
 */
export type ProductAnalyticsFailure =
  | 'unsupported_platform'
  | 'transport_unavailable'
  | 'identity_unavailable'
  | 'prepare_failed'
  | 'http_error'
  | 'timeout'
  | 'network_error'

export interface ProductAnalyticsOptions {
  /** Missing where the process has no network stack. */
  fetch?: Fetch
  /** The device mid. */
  getDeviceId: () => string
  getUserId?: () => string
  platform?: NodeJS.Platform
  /** Otherwise only Windows reports. */
  allPlatforms?: boolean
  onFailure?: (failure: ProductAnalyticsFailure) => void
  endpoint?: string
  timeoutMs?: number
}

export function createProductAnalytics({
  fetch,
  getDeviceId,
  getUserId = () => '',
  platform = process.platform,
  allPlatforms = false,
  onFailure = () => {},
  endpoint = BEACON_ENDPOINT,
  timeoutMs = TIMEOUT_MS,
}: ProductAnalyticsOptions) {
  const waiting: string[] = []
  let inFlight = 0

  /** True when the event was accepted, which says nothing about its arrival. */
  return function report(fields: Record<string, unknown>): boolean {
    try {
      // The platform is checked first, so that `getDeviceId` isn't even called where nothing is
      // reported.
      if (platform !== 'win32' && !allPlatforms) return refuse('unsupported_platform')
      if (!fetch) return refuse('transport_unavailable')
      const mid = getDeviceId()
      if (!mid) return refuse('identity_unavailable')

      // The address is complete before it is queued, so an event that has to wait keeps the
      // account and the time of its report.
      waiting.push(`${endpoint}?${buildQuery(platform, mid, getUserId(), fields)}`)
      sendWaiting(fetch)
      return true
    } catch {
      return refuse('prepare_failed')
    }
  }

  function refuse(failure: ProductAnalyticsFailure): false {
    notify(failure)
    return false
  }

  function notify(failure: ProductAnalyticsFailure) {
    try {
      onFailure(failure)
    } catch {
      // A failing observer must not fail the report.
    }
  }

  function sendWaiting(fetch: Fetch) {
    // `send` raises `inFlight` before its first await, so this loop sees the new count at once and
    // stops at the limit.
    while (inFlight < MAX_IN_FLIGHT && waiting.length) void send(fetch, waiting.shift()!)
  }

  async function send(fetch: Fetch, url: string) {
    inFlight++
    try {
      const isOk = await telemetryRequest(fetch, url, { timeoutMs }, response => response.ok)
      if (!isOk) notify('http_error')
    } catch (error) {
      notify(isTimeout(error) ? 'timeout' : 'network_error')
    }
    // Reached after a failure too, since the catch block swallows it and `notify` never throws; a
    // place that was not given back would block the queue for good.
    inFlight--
    sendWaiting(fetch)
  }
}

/** The fields that every beacon begins with. */
export function beaconSender(platform: NodeJS.Platform, mid: string, userId: string) {
  return {
    p: 'LI_06626_0752',
    u: `https://${deployment().workHost}/`,
    platform: 'diro_div',
    os: OS_NAMES[platform] ?? 'linux',
    mid,
    m2: mid,
    user_id: userId,
  }
}

function buildQuery(
  platform: NodeJS.Platform,
  mid: string,
  userId: string,
  fields: Record<string, unknown>,
): string {
  // Later entries win but keep the earlier position: a caller's `key` replaces the default in
  // place, while a caller's `t` is overwritten by the clock.
  const query = {
    ...beaconSender(platform, mid, userId),
    client_version: PACKAGE_VERSION,
    key: 'vude_public',
    ...fields,
    t: Date.now(),
  }
  const parameters = new URLSearchParams()
  // Values are neither skipped nor written as JSON: `undefined` becomes the text "undefined",
  // unlike in the diagnostic log, where it becomes an empty one.
  for (const [name, value] of Object.entries(query)) parameters.append(name, String(value))
  return parameters.toString()
}
