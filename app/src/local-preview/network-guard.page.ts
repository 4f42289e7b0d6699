/** Takes peer-to-peer connections away from a previewed page: they would bypass the client's check of its requests. */

export const BLOCKED_NETWORK_GLOBALS: readonly string[] = [
  'RTCPeerConnection',
  'webkitRTCPeerConnection',
  'RTCIceTransport',
  'RTCIceGatherer',
  'RTCDtlsTransport',
  'RTCSctpTransport',
]

/** Reaches the page's own world as text, so it uses nothing from outside itself. */
export function installLocalPreviewNetworkGuard(names: readonly string[]) {
  for (const name of names) {
    Object.defineProperty(window, name, { value: undefined, writable: false, configurable: false })
  }
}
