/**
 * Electron's `nativeImage`. Like Electron it decodes only PNG and JPEG, and takes anything else for an empty image.
 * Pixels are worked out when they are asked for, so that a tray icon loads no decoder.
 */
import fs from 'node:fs'
import { createRequire } from 'node:module'
import type { NativeImage, Rectangle, Size } from 'electron'
import { gap, shellObject } from '../shell-object.ts'

type Codecs = typeof import('@napi-rs/image')
type Transformer = InstanceType<Codecs['Transformer']>

/** One representation of an image. The size is in pixels. */
interface Picture extends Size {
  png(): Buffer
}

const PNG_SIGNATURE = '89504e470d0a1a0a'
const JPEG_SIGNATURE = 'ffd8ff'
const NO_BYTES = Buffer.alloc(0)

const codecs = (): Codecs => createRequire(import.meta.url)('@napi-rs/image')
const open = (file: Buffer) => new (codecs().Transformer)(file)

export const nativeImage = shellObject<typeof import('electron').nativeImage>('nativeImage', {
  createEmpty: () => createImage(),
  createFromPath: (file: string) =>
    createImage(fs.existsSync(file) ? decode(fs.readFileSync(file)) : undefined),
  createFromBuffer: (buffer: Buffer, { scaleFactor = 1 } = {}) =>
    createImage(decode(Buffer.from(buffer)), scaleFactor),
  createFromDataURL(url: string) {
    const prefix = /^data:image\/(png|jpeg);base64,/.exec(url)?.[0]
    return createImage(prefix ? decode(Buffer.from(url.slice(prefix.length), 'base64')) : undefined)
  },
})

function createImage(picture?: Picture, scaleFactor = 1): NativeImage {
  const pictures = new Map(picture ? [[scaleFactor, picture]] : [])
  const pictureFor = (factor = 1) => pictures.get(factor) ?? pictures.values().next().value
  const toPNG = ({ scaleFactor = 1 } = {}) =>
    Buffer.from(pictureFor(scaleFactor)?.png() ?? NO_BYTES)
  let template = false

  return shellObject<NativeImage>('NativeImage', {
    isEmpty: () => pictures.size === 0,
    getScaleFactors: () => [...pictures.keys()],
    getSize,
    toPNG,
    toDataURL: options => `data:image/png;base64,${toPNG(options).toString('base64')}`,
    toJPEG: quality => (pictures.size ? open(toPNG()).jpegSync(quality) : NO_BYTES),
    toBitmap: options => (pictures.size ? bitmapOf(toPNG(options)) : NO_BYTES),
    addRepresentation({ scaleFactor = 1, buffer }) {
      if (!buffer) throw gap('addRepresentation without a buffer')
      const added = decode(buffer)
      if (added) pictures.set(scaleFactor, added)
    },
    setTemplateImage(option) {
      template = option
    },
    isTemplateImage: () => template,

    resize({ width, height }) {
      const before = getSize()
      const factor = width ? width / before.width : height ? height / before.height : 1
      const size = {
        width: width ?? Math.round(before.width * factor),
        height: height ?? Math.round(before.height * factor),
      }
      return derive(size, image => image.resize({ ...size, fit: codecs().ResizeFit.Fill }))
    },

    crop(rect: Rectangle) {
      const whole = pictureFor() ?? { width: 0, height: 0 }
      const [x, y] = [Math.max(rect.x, 0), Math.max(rect.y, 0)]
      const width = Math.min(rect.x + rect.width, whole.width) - x
      const height = Math.min(rect.y + rect.height, whole.height) - y
      return derive({ width, height }, image => image.crop(x, y, width, height))
    },
  })

  function getSize(factor = 1): Size {
    const { width = 0, height = 0 } = pictureFor(factor) ?? {}
    return { width: Math.round(width / factor), height: Math.round(height / factor) }
  }

  function derive(size: Size, change: (image: Transformer) => Transformer): NativeImage {
    const source = pictureFor()
    if (!source || !(size.width > 0 && size.height > 0)) return createImage()
    return createImage({ ...size, png: () => change(open(source.png())).pngSync() })
  }
}

function decode(file: Buffer): Picture | undefined {
  try {
    if (file.toString('hex', 0, 8) === PNG_SIGNATURE && file.includes('IEND'))
      return { width: file.readUInt32BE(16), height: file.readUInt32BE(20), png: () => file }
    if (file.toString('hex', 0, 3) !== JPEG_SIGNATURE) return
    const { width, height } = open(file).metadataSync()
    return { width, height, png: () => open(file).pngSync() }
  } catch {
    return // a damaged file is an empty image
  }
}

/** Premultiplied BGRA, whichever channels the file has. */
function bitmapOf(png: Buffer): Buffer {
  // Lossless WebP holds only 8-bit RGB or RGBA, to which grey and 16-bit pictures are brought on the way.
  const plain = open(png).webpLosslessSync()
  const { width, height } = open(plain).metadataSync()
  const pixels = open(plain).rawPixelsSync()
  const channels = pixels.length / (width * height)
  const bitmap = Buffer.alloc(width * height * 4)
  for (let from = 0, to = 0; to < bitmap.length; from += channels, to += 4) {
    const alpha = channels === 4 ? pixels[from + 3]! : 255
    for (let colour = 0; colour < 3; colour++)
      bitmap[to + colour] = Math.round((pixels[from + 2 - colour]! * alpha) / 255)
    bitmap[to + 3] = alpha
  }
  return bitmap
}
