/** Decodes a WebP sprite sheet with Chromium's own decoder, and hands it back as PNG. */
import { SHEET } from '../package/manifest'

Object.assign(window, { decodePetImage })

async function decodePetImage(base64: string): Promise<string> {
  const image = new Image()
  image.src = `data:image/webp;base64,${base64}`
  await image.decode()
  if (image.naturalWidth !== SHEET.width || image.naturalHeight !== SHEET.height) {
    throw new Error('INVALID_IMAGE_SIZE')
  }
  const canvas = Object.assign(document.createElement('canvas'), SHEET)
  canvas.getContext('2d')?.drawImage(image, 0, 0)
  return canvas.toDataURL('image/png')
}
