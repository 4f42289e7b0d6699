/**
 * The one screenshot that the prompt offers. It expires unless an action claims it, is handed out once, and is
 * overwritten with zeros whenever it goes: a screenshot may show anything that was on the screen.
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
  intent?: ScreenshotIntent
}

export function createFloatingImageStore({ onExpired }: { onExpired: (reason: string) => void }) {
  let stored: StoredImage | undefined
  let expiry: NodeJS.Timeout | undefined

  return {
    /** Removes the image before it, even a claimed one, and even when the new one is refused. */
    put({ bytes, width, height, mimeType = PNG_TYPE }: ClipboardImage): Result<ImageSummary> {
      clear('REPLACED')
      const byteLength = Buffer.isBuffer(bytes) ? bytes.length : 0
      if (byteLength > MAX_IMAGE_BYTES) return refusal('TOO_LARGE')
      if (!byteLength || !isPixelSize(width, height) || mimeType !== PNG_TYPE)
        return refusal('INVALID_ARGUMENT')
      const summary = { handle: randomUUID(), width, height, mimeType, byteLength }
      stored = { summary, bytes: copyOf(bytes) }
      expiry = setTimeout(() => clear('EXPIRED'), PROMPT_TTL_MS).unref()
      return { ok: true, value: { ...summary } }
    },

    peek: () => stored && { ...stored.summary, intent: stored.intent },

    preview(handle: string): Result<ImagePreview> {
      const image = find(handle)
      if (!image || image.intent) return refusal('SOURCE_GONE')
      return { ok: true, value: { bytes: copyOf(image.bytes), mimeType: PNG_TYPE } }
    },

    claim(handle: string, wanted: string): Result<{ type: ScreenshotIntent; imageHandle: string }> {
      const intent = INTENTS.find(known => known === wanted)
      if (!intent) return refusal('INVALID_ARGUMENT')
      const image = find(handle)
      if (!image || image.intent) return refusal('SOURCE_GONE')
      clearTimeout(expiry)
      image.intent = intent
      return { ok: true, value: { type: intent, imageHandle: handle } }
    },

    consume(handle: string): Result<ConsumedImage> {
      const image = find(handle)
      if (!image?.intent) return refusal('SOURCE_GONE')
      const { width, height, mimeType } = image.summary
      const value = { bytes: copyOf(image.bytes), width, height, mimeType }
      clear('CONSUMED')
      return { ok: true, value }
    },

    clear,
    clearUnclaimed: (reason: string) => !stored?.intent && clear(reason),
  }

  function find(handle: string) {
    return stored?.summary.handle === handle ? stored : undefined
  }

  function clear(reason: string): boolean {
    clearTimeout(expiry)
    if (!stored) return false
    stored.bytes.fill(0)
    stored = undefined
    onExpired(reason)
    return true
  }
}

export function isPixelSize(width: number, height: number): boolean {
  return [width, height].every(length => Number.isInteger(length) && length > 0)
}

/** Not `Buffer.from`: it puts small copies into a shared pool, all of which a message to a page would carry along. */
function copyOf(bytes: Buffer): Buffer {
  return Buffer.alloc(bytes.length, bytes)
}
