/**
 * Keeps a previewed page from leaving its own origin or steering another frame: an address can carry data out, and
 * Chromium does not enforce the content security policy's "navigate-to".
 */
import type { WebContentsWillFrameNavigateEventParams } from 'electron'
import { readFrameSnapshot } from '../../lib/frames'
import {
  isCurrentEntry,
  isEntryRequest,
  type LocalPreviewCapability,
} from '../capabilities/capability'
import { extensionOf, SCRIPTED_EXTENSIONS } from '../capabilities/content-types'
import type { CapabilityRegistry } from '../capabilities/registry'
import { isBuiltinPdfViewerUrl, parseLocalPreviewRequestUrl } from '../preview-urls'
import { type FrameBindings, frameIdOf } from './frame-bindings'

export type FrameNavigation = Pick<
  WebContentsWillFrameNavigateEventParams,
  'url' | 'frame' | 'initiator'
>

export function createNavigationPolicy(registry: CapabilityRegistry, bindings: FrameBindings) {
  /** "pass" leaves the navigation to the window's own rules. */
  return function handleFrameNavigation(navigation: FrameNavigation): 'block' | 'allow' | 'pass' {
    if (isInsidePdfViewer(navigation)) return 'allow'
    if (!mayStart(navigation)) return 'block'

    const targetId = frameIdOf(navigation.frame)
    const shown = bindings.boundTo(targetId)
    const fenced = shown?.isHtml ? shown : bindings.quarantineOf(targetId)
    if (fenced) return mayReplace(fenced, navigation) ? 'allow' : 'block'
    return 'pass' // previews end with their owner's document, and a download leaves that alive
  }

  /** Chromium creates the viewer's documents inside the PDF's frame, with a scheme that the window would refuse. */
  function isInsidePdfViewer({ url, frame, initiator }: FrameNavigation): boolean {
    const capability = bindings.boundCapabilityForFrame(initiator)
    return (
      capability?.mimeType === 'application/pdf' &&
      capability === bindings.boundCapabilityForFrame(frame) &&
      [url, readFrameSnapshot(initiator)?.url].every(isBuiltinPdfViewerUrl)
    )
  }

  /** A preview that runs scripts navigates only itself, within its origin; a revoked HTML preview not at all. */
  function mayStart({ url, frame, initiator }: FrameNavigation): boolean {
    const initiatorId = frameIdOf(initiator)
    const capability = bindings.boundCapabilityForFrame(initiator)
    if (!capability && bindings.quarantineOf(initiatorId)) return false
    if (capability && !SCRIPTED_EXTENSIONS.includes(extensionOf(capability.routePath))) return true
    const token = capability?.isHtml ? capability.token : tokenOf(readFrameSnapshot(initiator)?.url)
    return !token || (initiatorId === frameIdOf(frame) && tokenOf(url) === token)
  }

  /** The frame of an HTML preview leaves it only when its owner blanks it or shows another of its previews there. */
  function mayReplace(fenced: LocalPreviewCapability, { url, frame, initiator }: FrameNavigation) {
    const address = parseLocalPreviewRequestUrl(url)
    const next = registry.byToken(address?.token)
    const ownerId = fenced.owner.frameTreeNodeId
    // A preview may load itself again. Any other document would be refused, and an empty page would replace the preview.
    if (frameIdOf(initiator) !== ownerId)
      return !!address && next === fenced && isCurrentEntry(fenced, address.url)
    if (url === 'about:blank') {
      bindings.unbindFrame(frameIdOf(frame))
      return true
    }
    // The frame stays fenced until the gate binds it to the next preview.
    return !!address && next?.owner.frameTreeNodeId === ownerId && isEntryRequest(next, address.url)
  }
}

function tokenOf(url: string | undefined): string | undefined {
  return parseLocalPreviewRequestUrl(url)?.token
}
