/**
 * The core admits only WebSocket handshakes that carry its own Origin, which a page cannot set. Setting it passes that
 * check on the page's behalf, so it is done for trusted frames alone, and only while the core itself holds its port.
 */
import type { OnBeforeSendHeadersListenerDetails } from 'electron'
import { isAllowedUrl } from '../../bridge/trusted-hosts'
import type { CoreAddress } from '../../foundation/core/core-address'
import type { RequestHooks } from '../../interception/request-hooks'

type Handshake = Pick<OnBeforeSendHeadersListenerDetails, 'frame' | 'requestHeaders'>

const isOrigin = (header: string) => header.toLowerCase() === 'origin'

export function registerVudeWsOriginRewrite(
  hooks: Pick<RequestHooks, 'onBeforeSendHeaders'>,
  coreAddr: CoreAddress,
  isCoreVerified: () => boolean,
) {
  // Not a pattern made of the address: that comes from a setting, and Electron throws on an invalid pattern.
  hooks.onBeforeSendHeaders(['ws://*/*'], request => {
    const { url, resourceType, requestHeaders } = request
    if (!shouldRewriteOrigin(url, resourceType, coreAddr, resolveInitiatorOrigin(request))) return
    if (!isCoreVerified()) return
    const others = Object.entries(requestHeaders).filter(([name]) => !isOrigin(name))
    return { ...Object.fromEntries(others), Origin: `http://${coreAddr.addr}` }
  })
}

function shouldRewriteOrigin(
  address: string,
  resourceType: string,
  { addr }: CoreAddress,
  initiatorOrigin: string | undefined,
): boolean {
  if (resourceType !== 'webSocket' || !isAllowedUrl(initiatorOrigin)) return false
  const url = URL.parse(address)
  return url?.protocol === 'ws:' && url.host === addr
}

function resolveInitiatorOrigin(request: Handshake): string | undefined {
  try {
    const origin = request.frame?.origin
    if (origin && origin !== 'null') return origin
  } catch {
    // The frame is gone. Chromium wrote the header, so a page cannot forge that either.
  }
  return Object.entries(request.requestHeaders).find(([name]) => isOrigin(name))?.[1]
}
