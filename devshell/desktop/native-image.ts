/** Electron's `nativeImage`. Images are never decoded; only the size is read from a PNG file's header. */
import fs from 'node:fs'
import type { NativeImage, Size } from 'electron'
import { gap, shellObject } from '../shell-object.ts'

/** A resized image keeps its original bytes and only reports the new size. */
function createImage(file: Buffer = Buffer.alloc(0), scaleFactor = 1, resized?: Size): NativeImage {
  const files = new Map(file.length ? [[scaleFactor, file]] : [])
  const fileFor = (factor = 1) =>
    files.get(factor) ?? files.values().next().value ?? Buffer.alloc(0)
  const getSize = (factor?: number) => resized ?? sizeOf(fileFor(factor), factor)
  let template = false
  return shellObject<NativeImage>('NativeImage', {
    isEmpty: () => files.size === 0,
    getScaleFactors: () => [...files.keys()],
    getSize,
    toPNG: options => fileFor(options?.scaleFactor),
    addRepresentation({ scaleFactor = 1, buffer }) {
      if (!buffer) throw gap('addRepresentation without a buffer')
      files.set(scaleFactor, buffer)
    },
    setTemplateImage(option) {
      template = option
    },
    isTemplateImage: () => template,
    resize({ width, height }) {
      const size = getSize()
      const factor = width ? width / size.width : height ? height / size.height : 1
      return createImage(fileFor(), 1, {
        width: width ?? Math.round(size.width * factor),
        height: height ?? Math.round(size.height * factor),
      })
    },
  })
}

export const nativeImage = shellObject<typeof import('electron').nativeImage>('nativeImage', {
  createEmpty: () => createImage(),
  createFromPath: (file: string) =>
    createImage(fs.existsSync(file) ? fs.readFileSync(file) : undefined),
  createFromBuffer: (buffer: Buffer, { scaleFactor = 1 } = {}) => createImage(buffer, scaleFactor),
})

const PNG_SIGNATURE = '89504e470d0a1a0a'

function sizeOf(file: Buffer, scaleFactor = 1): Size {
  if (file.toString('hex', 0, 8) !== PNG_SIGNATURE) return { width: 0, height: 0 }
  return {
    width: Math.round(file.readUInt32BE(16) / scaleFactor),
    height: Math.round(file.readUInt32BE(20) / scaleFactor),
  }
}
