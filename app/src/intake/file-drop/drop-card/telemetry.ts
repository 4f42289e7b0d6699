/** Counts each showing of the drop card, in the fields of the workspace's own beacons. Sent once or lost. */
import { BEACON_ENDPOINT, beaconSender } from '../../../foundation/telemetry/product-analytics'
import { telemetryRequest } from '../../../foundation/telemetry/request'
import type { Fetch } from '../../../lib/timed-request'

const TIMEOUT_MS = 2000
const MAX_IN_FLIGHT = 8
const EXPOSURE = {
  key: 'vude_public',
  action: 'block_show',
  page: 'windows_tarn_entry',
  block: 'drag_overlay',
}

export function createDragOverlayTelemetry(fetch: Fetch, getDeviceId: () => string) {
  let inFlight = 0

  /** Never rejects. */
  return async function reportDragOverlayShow() {
    if (inFlight >= MAX_IN_FLIGHT) return
    inFlight++
    try {
      const mid = getDeviceId()
      const fields = { ...beaconSender('win32', mid, ''), ...EXPOSURE, t: String(Date.now()) }
      const url = `${BEACON_ENDPOINT}?${new URLSearchParams(fields)}`
      if (mid.trim()) await telemetryRequest(fetch, url, { timeoutMs: TIMEOUT_MS }, () => {})
    } catch {
      // The card works without it.
    }
    inFlight--
  }
}
