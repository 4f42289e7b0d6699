/** Draws pictures anew, as sharp as a good print needs them. */
import { html } from '../../page/dom.page'
import type { ForeignPicture } from '../paste/new-picture'
import { readPicture } from './foreign-text.page'

/** From the pixels of the page to those of the print. */
const PRINT_SCALE = 2.5

/** In parts of its line's length, so that a page has room for it. */
const TALLEST = 1.4

/** Screenshots and drawings, whose lines a photo's format would blur. */
const EXACT = ['image/png', 'image/gif']

/** A data address of a photo without the detail that only shows when it is enlarged. */
export function asPrinted(picture: HTMLImageElement, shownWidth: number): string {
  const { naturalWidth, naturalHeight } = picture
  const scale = Math.min(1, (shownWidth * PRINT_SCALE) / naturalWidth)
  const [width, height] = [naturalWidth * scale, naturalHeight * scale].map(Math.ceil)
  const canvas = html('canvas', { width, height })
  // Chromium draws by the camera's own mark unless the canvas stands in the page and has this style, too.
  canvas.style.imageOrientation = picture.style.imageOrientation
  if (canvas.style.imageOrientation) document.body.append(canvas)
  const context = canvas.getContext('2d')!
  context.fillStyle = 'white'
  context.fillRect(0, 0, width!, height!)
  context.drawImage(picture, 0, 0, width!, height!)
  canvas.remove()
  return canvas.toDataURL('image/jpeg', 0.9)
}

/** A screenshot, or a photo from a folder, as large as `room` and a page allow. Nothing for what Chromium can't show. */
export async function readPictureFile(
  file: File,
  room: number,
): Promise<ForeignPicture | undefined> {
  const picture = html('img', { src: URL.createObjectURL(file) })
  try {
    await picture.decode()
    const { naturalWidth, naturalHeight } = picture
    const scale = Math.min(1, room / naturalWidth, (room * TALLEST) / naturalHeight)
    const [width, height] = [naturalWidth * scale, naturalHeight * scale].map(Math.ceil)
    const isExact = EXACT.includes(file.type)
    const bytes = isExact && new Uint8Array(await file.arrayBuffer()).toBase64()
    const src = bytes ? `data:${file.type};base64,${bytes}` : asPrinted(picture, width!)
    return readPicture(html('img', { src, width, height }))
  } catch {
    return
  } finally {
    URL.revokeObjectURL(picture.src)
  }
}
