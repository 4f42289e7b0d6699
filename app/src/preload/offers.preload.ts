/** Collects what the subsystems offer to a frame. */
import { offerCommands } from '../bridge/external.preload'
import { isAllowedHost } from '../bridge/trusted-hosts'
import { offerToFailurePage } from '../offline-page/failure-pages.preload'
import { relayHeartbeat } from '../startup/recovery/heartbeat.preload'
import { showZoomIndicator } from '../window/zoom/zoom.preload'

export function offerToFrame() {
  if (location.protocol === 'file:') offerToFailurePage()
  if (!isAllowedHost(location.hostname)) return
  offerCommands()
  if (window !== window.top) return
  relayHeartbeat()
  showZoomIndicator()
}
