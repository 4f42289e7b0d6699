/** Reads a sprite sheet's headers without decoding it, which bounds what a decoder will allocate. */
import { codedError } from '../../lib/coded-error'
import { MAX_ARCHIVE } from './limits'
import { SHEET } from './manifest'

type OnSize = (width: number, height: number) => void

/** Chunk types are compared as numbers: a hostile file holds millions of chunks. */
const chunkType = (name: string) => Buffer.from(name, 'latin1').readUInt32BE()

const PNG_SIGNATURE = '89504e470d0a1a0a'
/**
 * The chunks that make a PNG animated. A still image has none of them.
 */
const PNG_ANIMATION = ['acTL', 'fcTL', 'fdAT'].map(chunkType)
const IEND = chunkType('IEND')
const WEBP_ANIMATION = ['ANIM', 'ANMF'].map(chunkType)
const [WEBP_CANVAS, WEBP_LOSSY, WEBP_LOSSLESS] = ['VP8X', 'VP8 ', 'VP8L'].map(chunkType)

/** Passes only a still PNG or WebP of the sheet's size. */
export function validateImageHeader(bytes: unknown): asserts bytes is Buffer {
  if (!Buffer.isBuffer(bytes) || bytes.length === 0 || bytes.length > MAX_ARCHIVE) {
    throw codedError('INVALID_IMAGE')
  }
  // Stays undefined until a size is reported, so a file of another kind, or a WebP without a
  // readable size, is refused at the end as well.
  let fits: boolean | undefined
  const onSize: OnSize = (width, height) => {
    // A mismatch sticks. A WebP may report both a canvas and an image size, and a later fitting
    // one must not make up for an earlier wrong one.
    fits = fits !== false && width === SHEET.width && height === SHEET.height
  }
  if (isPng(bytes)) walkPng(bytes, onSize)
  else if (isWebp(bytes)) walkWebp(bytes, onSize)
  if (!fits) throw codedError('INVALID_IMAGE_SIZE')
}

function isPng(bytes: Buffer): boolean {
  const hasSignature = bytes.toString('hex', 0, 8) === PNG_SIGNATURE
  // `walkPng` reads width and height from bytes 16 to 23 without a further check, hence the
  // minimum of 24.
  return bytes.length >= 24 && hasSignature && bytes.toString('latin1', 12, 16) === 'IHDR'
}

function isWebp(bytes: Buffer): boolean {
  return bytes.toString('latin1', 0, 4) === 'RIFF' && bytes.toString('latin1', 8, 12) === 'WEBP'
}

function walkPng(bytes: Buffer, onSize: OnSize) {
  onSize(bytes.readUInt32BE(16), bytes.readUInt32BE(20))
  for (let start = 8; start + 12 <= bytes.length; ) {
    const type = bytes.readUInt32BE(start + 4)
    // A chunk has 12 bytes besides its data: length, type and checksum. The step is therefore at
    // least 12, and the loop cannot stall on an empty chunk.
    start += bytes.readUInt32BE(start) + 12
    // A chunk that claims more than the file holds means a truncated image.
    if (start > bytes.length || PNG_ANIMATION.includes(type)) throw codedError('INVALID_IMAGE')
    if (type === IEND) return
  }
}

function walkWebp(bytes: Buffer, onSize: OnSize) {
  for (let start = 12; start + 8 <= bytes.length; ) {
    // The type is read big-endian only to match `chunkType`; numbers in a WebP are little-endian.
    const type = bytes.readUInt32BE(start)
    const length = bytes.readUInt32LE(start + 4)
    const payload = start + 8
    if (payload + length > bytes.length || WEBP_ANIMATION.includes(type)) {
      throw codedError('INVALID_IMAGE')
    }
    if (type === WEBP_CANVAS && length >= 10) {
      onSize(1 + bytes.readUIntLE(payload + 4, 3), 1 + bytes.readUIntLE(payload + 7, 3))
    } else if (type === WEBP_LOSSY && length >= 10) {
      // The upper two bits of each field are a scaling hint, not part of the size.
      onSize(bytes.readUInt16LE(payload + 6) & 0x3fff, bytes.readUInt16LE(payload + 8) & 0x3fff)
    } else if (type === WEBP_LOSSLESS && length >= 5 && bytes[payload] === 0x2f) {
      const bits = bytes.readUInt32LE(payload + 1)
      // Both sides are packed less one into 14 bits each: 1535 in the low bits means a width of
      // 1536.
      onSize(1 + (bits & 0x3fff), 1 + ((bits >>> 14) & 0x3fff))
    }
    // Chunks start at even offsets, so a payload of 5 bytes takes up 6.
    start = payload + length + (length % 2)
  }
}
