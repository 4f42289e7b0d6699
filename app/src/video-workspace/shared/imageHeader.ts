/** Reads what an image file says of itself, without decoding it: a few bytes can stand for gigabytes of pixels. */

export interface ImageHeader {
  width: number
  height: number
  /** Whether it has several frames. */
  isAnimated: boolean
}

type Bytes = DataView<ArrayBufferLike>

const FORMATS: [start: RegExp, read: (bytes: Bytes) => ImageHeader | undefined][] = [
  [/^\x89PNG/, readPng],
  [/^GIF8/, readGif],
  [/^RIFF.{4}WEBP/s, readWebp],
  [/^\xff\xd8\xff/, readJpeg],
  [/^BM.{12}[\f-|]\0{3}/s, readBmp], // a table can begin with "BM" too, but not go on with a header of 12 to 124 bytes
  [/^.{4}ftyp(avif|avis|mif1|msf1)/s, readAvif],
]
/** "ispe", the name of the box with a size in an AVIF file. */
const ISPE = 0x69737065

/** More than any honest picture needs. An empty one of a gigabyte would take the readers ten seconds. */
const MOST_STEPS = 2 ** 20

/** How many of a file's first bytes tell whether it is an image. */
export const IMAGE_START = 18

/** Whether a file that begins so can be read by `readImageHeader`. */
export const isImage = (start: Uint8Array) => readerOf(viewOf(start)) !== undefined

/** `file` is the whole file. Undefined for anything but an image with pixels. Throws where its size can't be found. */
export function readImageHeader(file: Uint8Array): ImageHeader | undefined {
  const bytes = viewOf(file)
  try {
    return readerOf(bytes)?.(bytes)
  } catch (error) {
    if (error instanceof RangeError) return // it ends too early
    throw error
  }
}

/** Returns a function that throws when it has been called too often. */
function limitSteps() {
  let steps = 0
  return () => {
    if (++steps > MOST_STEPS) throw new Error('This picture has too many parts')
  }
}

const viewOf = ({ buffer, byteOffset, byteLength }: Uint8Array): Bytes =>
  new DataView(buffer, byteOffset, byteLength)

function readerOf(bytes: Bytes) {
  const start = textAt(bytes, 0, IMAGE_START)
  return FORMATS.find(([pattern]) => pattern.test(start))?.[1]
}

function textAt(bytes: Bytes, start: number, length: number): string {
  const end = Math.min(start + length, bytes.byteLength)
  let text = ''
  for (let at = start; at < end; at++) text += String.fromCharCode(bytes.getUint8(at))
  return text
}

function readPng(bytes: Bytes): ImageHeader {
  const size = { width: bytes.getUint32(16), height: bytes.getUint32(20) }
  // The chunk that makes it an animation comes before the pixels.
  let at = 8
  for (let steps = 0; steps < MOST_STEPS && at + 8 <= bytes.byteLength; steps++) {
    const name = textAt(bytes, at + 4, 4)
    if (name === 'acTL') return { ...size, isAnimated: bytes.getUint32(at + 8) > 1 }
    if (name === 'IDAT') break
    at += bytes.getUint32(at) + 12
  }
  return { ...size, isAnimated: false }
}

function readGif(bytes: Bytes): ImageHeader {
  const colours = (flags: number) => (flags & 0x80 ? 3 * 2 ** ((flags & 7) + 1) : 0)
  let [width, height] = [bytes.getUint16(6, true), bytes.getUint16(8, true)]
  const step = limitSteps()
  let frames = 0
  let at = 13 + colours(bytes.getUint8(10))
  while (at + 10 < bytes.byteLength && frames < 2) {
    const kind = bytes.getUint8(at)
    if (kind === 0x2c) {
      frames++
      // A frame may be larger than the picture claims to be.
      width = Math.max(width, bytes.getUint16(at + 1, true) + bytes.getUint16(at + 5, true))
      height = Math.max(height, bytes.getUint16(at + 3, true) + bytes.getUint16(at + 7, true))
      at += 11 + colours(bytes.getUint8(at + 9))
    } else if (kind === 0x21) at += 2
    else break
    for (; at < bytes.byteLength && bytes.getUint8(at); step()) at += bytes.getUint8(at) + 1
    at++
    step()
  }
  return { width, height, isAnimated: frames > 1 }
}

function readWebp(bytes: Bytes): ImageHeader | undefined {
  const at = 20
  const kind = textAt(bytes, 12, 4)
  const uint24 = (at: number) => bytes.getUint16(at, true) + bytes.getUint8(at + 2) * 2 ** 16
  if (kind === 'VP8X')
    return {
      width: uint24(at + 4) + 1,
      height: uint24(at + 7) + 1,
      isAnimated: (bytes.getUint8(at) & 2) > 0,
    }
  if (kind === 'VP8L') {
    const size = bytes.getUint32(at + 1, true)
    return { width: (size & 0x3fff) + 1, height: ((size >> 14) & 0x3fff) + 1, isAnimated: false }
  }
  if (kind !== 'VP8 ') return
  const side = (at: number) => bytes.getUint16(at, true) & 0x3fff
  return { width: side(at + 6), height: side(at + 8), isAnimated: false }
}

function readJpeg(bytes: Bytes): ImageHeader | undefined {
  const step = limitSteps()
  for (let at = 2; at + 9 < bytes.byteLength; step()) {
    const marker = bytes.getUint8(at + 1)
    const isPadding = bytes.getUint8(at) !== 0xff || marker === 0xff || marker === 0
    const isFrame = marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker)
    if (isPadding) at++
    else if (isFrame)
      return { width: bytes.getUint16(at + 7), height: bytes.getUint16(at + 5), isAnimated: false }
    else at += marker >= 0xd0 && marker <= 0xd8 ? 2 : 2 + bytes.getUint16(at + 2)
  }
  return
}

function readBmp(bytes: Bytes): ImageHeader {
  const isOldest = bytes.getUint32(14, true) === 12
  const [width, height] = isOldest
    ? [bytes.getUint16(18, true), bytes.getUint16(20, true)]
    : [bytes.getInt32(18, true), bytes.getInt32(22, true)]
  // The height is below nothing when the rows begin at the top.
  return { width, height: Math.abs(height), isAnimated: false }
}

/** The largest size that it names: a picture may be put together from tiles. */
function readAvif(bytes: Bytes): ImageHeader | undefined {
  const [width, height] = [0, 4].map(part => {
    let most = 0
    for (let at = 8; at + 16 < bytes.byteLength && at < 2 ** 20; at++)
      if (bytes.getUint32(at) === ISPE) most = Math.max(most, bytes.getUint32(at + 8 + part))
    return most
  }) as [number, number]
  return width ? { width, height, isAnimated: textAt(bytes, 8, 4) === 'avis' } : undefined
}
