/**
 * The screenshot that the prompt offers, and the one that an action has claimed. The first expires, the second is handed
 * out once. Both are overwritten with zeros when they go: a screenshot may show anything that was on the screen.
 */
import { randomUUID } from 'node:crypto'
import {
  type ConsumedImage,
  type ImagePreview,
  type Result,
  refusal,
  type ScreenshotIntent,
} from '../records'

export const MAX_IMAGE_BYTES = 20 * 1024 * 1024
export const PROMPT_TTL_MS = 6000
export const INTENTS: readonly ScreenshotIntent[] = ['extract_text', 'translate', 'ask']
export const PNG_TYPE = 'image/png'

export interface ClipboardImage {
  bytes: Buffer
  width: number
  height: number
  mimeType?: string
}

export interface ImageSummary {
  handle: string
  width: number
  height: number
  mimeType: string
  byteLength: number
}

interface StoredImage {
  summary: ImageSummary
  bytes: Buffer
}

export function createFloatingImageStore({ onExpired }: { onExpired: (reason: string) => void }) {
  let offered: StoredImage | undefined
  /** What an action has taken. It waits for its page, whatever is copied meanwhile. */
  let claimed: (StoredImage & { intent: ScreenshotIntent }) | undefined
  let expiry: NodeJS.Timeout | undefined

  return {
    /** Removes the image that was offered before it, even when the new one is refused. */
    put({ bytes, width, height, mimeType = PNG_TYPE }: ClipboardImage): Result<ImageSummary> {
      clearOffered('REPLACED')
      const byteLength = Buffer.isBuffer(bytes) ? bytes.length : 0
      if (byteLength > MAX_IMAGE_BYTES) return refusal('TOO_LARGE')
      if (!byteLength || !isPixelSize(width, height) || mimeType !== PNG_TYPE)
        return refusal('INVALID_ARGUMENT')
      const summary = { handle: randomUUID(), width, height, mimeType, byteLength }
      offered = { summary, bytes: copyOf(bytes) }
      expiry = setTimeout(() => clearOffered('EXPIRED'), PROMPT_TTL_MS).unref()
      return { ok: true, value: { ...summary } }
    },

    peek: () => offered && { ...offered.summary },

    preview(handle: string): Result<ImagePreview> {
      if (offered?.summary.handle !== handle) return refusal('SOURCE_GONE')
      return { ok: true, value: { bytes: copyOf(offered.bytes), mimeType: PNG_TYPE } }
    },

    claim(handle: string, wanted: string): Result<{ type: ScreenshotIntent; imageHandle: string }> {
      const intent = INTENTS.find(known => known === wanted)
      if (!intent) return refusal('INVALID_ARGUMENT')
      if (offered?.summary.handle !== handle) return refusal('SOURCE_GONE')
      clearTimeout(expiry)
      dropClaimed()
      claimed = { ...offered, intent }
      offered = undefined
      return { ok: true, value: { type: intent, imageHandle: handle } }
    },

    isClaimed,

    consume(handle: string): Result<ConsumedImage> {
      if (!claimed || !isClaimed(handle)) return refusal('SOURCE_GONE')
      const { width, height, mimeType } = claimed.summary
      const value = { bytes: copyOf(claimed.bytes), width, height, mimeType }
      dropClaimed()
      return { ok: true, value }
    },

    /** For an action that could not open. */
    drop(handle: string) {
      if (isClaimed(handle)) dropClaimed()
    },

    clear(reason: string) {
      dropClaimed()
      clearOffered(reason)
    },
    clearOffered,
  }

  function isClaimed(handle: string | undefined): boolean {
    return !!claimed && claimed.summary.handle === handle
  }

  function clearOffered(reason: string) {
    clearTimeout(expiry)
    if (!offered) return
    offered.bytes.fill(0)
    offered = undefined
    onExpired(reason)
  }

  function dropClaimed() {
    claimed?.bytes.fill(0)
    claimed = undefined
  }
}

export function isPixelSize(width: number, height: number): boolean {
  return [width, height].every(length => Number.isInteger(length) && length > 0)
}

/** Not `Buffer.from`: it puts small copies into a shared pool, all of which a message to a page would carry along. */
function copyOf(bytes: Buffer): Buffer {
  return Buffer.alloc(bytes.length, bytes)
}
