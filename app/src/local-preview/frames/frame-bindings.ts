/**
 * Remembers which frames show a preview, and which still run the page of a revoked one. Frames are known by their
 * tree-node id, and live while their page lists them: a saved frame object says nothing reliable about either.
 */
import type { WebContents, WebFrameMain } from 'electron'
import { allFrames, readFrameSnapshot } from '../../lib/frames'
import type { LocalPreviewCapability } from '../capabilities/capability'

/** A page may load the next revision into a second frame before it removes the first. */
const MAX_BOUND_FRAMES_PER_CAPABILITY = 2
const MAX_FRAME_DEPTH = 64

type FrameId = number | undefined

export function createFrameBindings() {
  const bound = new Map<FrameId, LocalPreviewCapability>()
  /** By frame, the revoked capability whose page may still run there. */
  const quarantined = new Map<FrameId, LocalPreviewCapability>()

  return {
    boundTo: (frameId: FrameId) => bound.get(frameId),
    quarantineOf: (frameId: FrameId) => quarantined.get(frameId),
    unbindFrame,

    /** False when the capability is shown in as many frames as it may be. */
    bindFrame(capability: LocalPreviewCapability, frameId: number): boolean {
      unbindFrame(frameId)
      for (const id of framesOf(capability))
        if (!isLive(capability.owner.contents, id)) unbindFrame(id)
      if (framesOf(capability).length >= MAX_BOUND_FRAMES_PER_CAPABILITY) return false
      bound.set(frameId, capability)
      return true
    },

    /** The capability that the frame, or the nearest frame above it, is bound to. */
    boundCapabilityForFrame(start: WebFrameMain | null | undefined) {
      let frame = start
      for (let depth = 0; frame && depth < MAX_FRAME_DEPTH; depth++, frame = parentOf(frame)) {
        const capability = bound.get(frameIdOf(frame))
        if (capability) return capability
      }
    },

    /** The page of a revoked preview keeps running, so it stays fenced in until its owner replaces it. */
    revoke(capability: LocalPreviewCapability) {
      for (const id of framesOf(capability)) {
        bound.delete(id)
        if (capability.isHtml) quarantined.set(id, capability)
      }
      for (const [id, { owner }] of quarantined)
        if (!isLive(owner.contents, id)) quarantined.delete(id)
    },
  }

  function unbindFrame(frameId: FrameId) {
    bound.delete(frameId)
    quarantined.delete(frameId)
  }

  function framesOf(capability: LocalPreviewCapability): FrameId[] {
    return [...bound.keys()].filter(id => bound.get(id) === capability)
  }
}

export type FrameBindings = ReturnType<typeof createFrameBindings>

export function frameIdOf(frame: WebFrameMain | null | undefined): FrameId {
  return readFrameSnapshot(frame)?.frameTreeNodeId
}

export function parentOf(frame: WebFrameMain): WebFrameMain | null {
  try {
    return frame.parent
  } catch {
    return null // the frame is gone
  }
}

/** While a living page's frames can't be read, every frame counts as live. */
function isLive(contents: WebContents, frameId: FrameId): boolean {
  const frames = allFrames(contents)
  if (!frames.length) return !contents.isDestroyed()
  return frames.some(frame => frame.frameTreeNodeId === frameId)
}
