/** Paints the background of an element, and fetches the pictures that takes. */
import { pictureUrl } from '../../../page/pictures.page'
import type { Fill, PictureFill } from '../../model'
import { callModel } from '../model-calls.page'

/** A picture that can't be shown has no URL. */
const pictures = new Map<string, Promise<string | undefined>>()

/** Resolves when the pictures of everything drawn so far are there. */
export const picturesLoaded = () => Promise.all(pictures.values())

export function paint<Box extends HTMLElement>(element: Box, fill?: Fill, onMissing?: () => void) {
  if (fill?.kind === 'solid') element.style.background = fill.color
  if (fill?.kind === 'gradient') {
    const stops = fill.stops.map(({ at, color }) => `${color} ${at * 100}%`)
    element.style.background =
      fill.angle === undefined
        ? `radial-gradient(${stops})`
        : `linear-gradient(${fill.angle + 90}deg, ${stops})`
  }
  if (fill?.kind === 'picture')
    void urlOf(fill.picture).then(url => (url ? showPicture(element, fill, url) : onMissing?.()))
  return element
}

function urlOf(picture: string) {
  if (!pictures.has(picture)) {
    const answer = callModel({ type: 'picture', picture })
    pictures.set(
      picture,
      answer.then(found => (found ? pictureUrl(found.bytes) : undefined)),
    )
  }
  return pictures.get(picture)!
}

function showPicture({ style }: HTMLElement, { crop, opacity, isTiled }: PictureFill, url: string) {
  const size = (near: number, far: number) => `${100 / (1 - near - far)}%`
  const position = (near: number, far: number) => `${(100 * near) / (near + far || 1)}%`
  const { left, top, right, bottom } = crop
  const fitted = `${position(left, right)} ${position(top, bottom)} / ${size(left, right)} ${size(top, bottom)} no-repeat`
  style.background = `url("${url}") ${isTiled ? '' : fitted}`
  style.opacity = String(opacity)
}
