/**
 * Sees every request for a preview before it is made, while its frame is still known, and lets through only what that
 * frame may load. An approval leaves a ticket, without which the request handler serves nothing.
 */
import type { OnBeforeRequestListenerDetails } from 'electron'
import { type FrameSnapshot, readFrameSnapshot } from '../../lib/frames'
import { isEntryRequest, type LocalPreviewCapability } from '../capabilities/capability'
import { frameResourceTypeAllowsPath } from '../capabilities/content-types'
import type { CapabilityRegistry } from '../capabilities/registry'
import { decodeRequestSegments, parseLocalPreviewRequestUrl } from '../preview-urls'
import { type FrameBindings, frameIdOf, parentOf } from './frame-bindings'

const FRAME_REQUEST_TICKET_TTL_MS = 10_000

type GatedRequest = Pick<
  OnBeforeRequestListenerDetails,
  'url' | 'method' | 'resourceType' | 'webContentsId' | 'webContents' | 'frame'
>

export function createRequestGate(
  registry: CapabilityRegistry,
  bindings: FrameBindings,
  now: () => number,
) {
  /** The approved requests, by address. Several equal ones may be approved before the first is handled. */
  const tickets = new Map<string, { token: string; count: number; expiresAt: number }>()

  return {
    /** Whether the request may be made. */
    authorizeBeforeRequest(request: GatedRequest): boolean {
      const address = parseLocalPreviewRequestUrl(request.url)
      const capability = registry.byToken(address?.token)
      if (!address || !capability || !registry.ownerIsActive(capability)) return false
      const { contents } = capability.owner
      const frame = readFrameSnapshot(request.frame)
      if (request.webContentsId !== contents.id || !frame || frame.detached) return false
      if (request.webContents && request.webContents !== contents) return false
      if (!mayLoad(capability, frame, request.resourceType, address.url)) return false

      dropStaleTickets()
      const key = ticketKey(request.method, address.url)
      const count = (tickets.get(key)?.count ?? 0) + 1
      const expiresAt = now() + FRAME_REQUEST_TICKET_TTL_MS
      tickets.set(key, { token: capability.token, count, expiresAt })
      return true
    },

    consumeRequestTicket(method: string, url: URL): boolean {
      dropStaleTickets()
      const key = ticketKey(method, url)
      const ticket = tickets.get(key)
      if (ticket && --ticket.count === 0) tickets.delete(key)
      return ticket !== undefined
    },

    revoke({ token }: LocalPreviewCapability) {
      for (const [key, ticket] of tickets) if (ticket.token === token) tickets.delete(key)
    },
  }

  function mayLoad(
    capability: LocalPreviewCapability,
    { frame, frameTreeNodeId }: FrameSnapshot,
    resourceType: GatedRequest['resourceType'],
    url: URL,
  ): boolean {
    const ownerId = capability.owner.frameTreeNodeId
    const isEntry = isEntryRequest(capability, url)
    const route = decodeRequestSegments(url)?.join('/') ?? ''
    const isAsset = frameResourceTypeAllowsPath(resourceType, route)

    if (frameTreeNodeId === ownerId) {
      // An HTML entry runs in a sandboxed child frame and nowhere else.
      if (capability.isHtml || ['mainFrame', 'subFrame'].includes(resourceType)) return false
      return isEntry || (capability.isMarkdown && isAsset)
    }
    if (resourceType === 'subFrame' && isEntry && frameIdOf(parentOf(frame)) === ownerId)
      return bindings.bindFrame(capability, frameTreeNodeId)
    if (bindings.boundCapabilityForFrame(frame) !== capability) return false
    return capability.isHtml ? isAsset : isEntry
  }

  function dropStaleTickets() {
    for (const [key, { expiresAt }] of tickets) if (expiresAt < now()) tickets.delete(key)
  }
}

export type RequestGate = ReturnType<typeof createRequestGate>

/** Without the fragment, which only one of the hook and the handler may be given. */
function ticketKey(method: string, { origin, pathname, search }: URL): string {
  return `${method.toUpperCase()}\0${origin}${pathname}${search}`
}
