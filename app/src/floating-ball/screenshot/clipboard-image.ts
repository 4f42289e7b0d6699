/** What the clipboard monitors of both systems share: reading the image, and telling a new one from the last. */
import { createHash } from 'node:crypto'
import type { Clipboard } from 'electron'
import { type ClipboardImage, MAX_IMAGE_BYTES, PNG_TYPE } from './image-store'

/** The signature and the start of the header chunk, which width and height follow. */
const PNG_START = '89504e470d0a1a0a0000000d49484452'

export interface ClipboardMonitorOptions {
  clipboard: Pick<Clipboard, 'read'>
  /** Must copy what it keeps: the bytes are overwritten when it returns. */
  onImage(image: ClipboardImage): void
  onStatus(status: string): void
}

/**
 * Lends the clipboard's image to `use`, with no bytes when it holds none, and overwrites it afterwards. Electron offers
 * every bitmap on the clipboard as a PNG. One with a text beside it is only the picture of that text, such as copied cells.
 */
export async function withClipboardImage<Value>(
  clipboard: Pick<Clipboard, 'read'>,
  use: (image: ClipboardImage) => Value,
): Promise<Value> {
  const item = (await clipboard.read()).find(
    ({ types }) => types.includes(PNG_TYPE) && !types.includes('text/plain'),
  )
  const blob = await item?.getType(PNG_TYPE)
  const bytes = blob ? Buffer.from(await blob.arrayBuffer()) : Buffer.alloc(0)
  try {
    return use({ bytes, ...sizeOf(bytes), mimeType: PNG_TYPE })
  } finally {
    bytes.fill(0)
  }
}

/**
 * Hands each image on once. Text in between does not make it new again: tools that look up a selected word replace
 * the clipboard for a moment and then put the earlier image back.
 */
export function createImageGate({ onImage, onStatus }: ClipboardMonitorOptions) {
  let lastDigest = ''

  /** Returns whether the image was handed on. */
  return function offer(image: ClipboardImage): boolean {
    const { length } = image.bytes
    if (length === 0 || length > MAX_IMAGE_BYTES) {
      onStatus(length ? 'TOO_LARGE' : 'EMPTY')
      return false
    }
    const digest = createHash('sha256').update(image.bytes).digest('hex')
    if (digest === lastDigest) return false
    lastDigest = digest
    onImage(image)
    return true
  }
}

function sizeOf(png: Buffer) {
  if (png.length < 24 || png.toString('hex', 0, 16) !== PNG_START) return { width: 0, height: 0 }
  return { width: png.readUInt32BE(16), height: png.readUInt32BE(20) }
}
