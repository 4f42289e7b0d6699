/** Paints the background of an element, and fetches the pictures that takes. */
import { pictureUrl } from '../../../page/pictures.page'
import type { Fill, PictureFill } from '../../model'
import { callModel } from '../model-calls.page'

/** The URLs of the pictures, or undefined for one that can't be shown. */
const pictures = new Map<string, Promise<string | undefined>>()

/** Resolves when all pictures that have been drawn so far are loaded. */
export const picturesLoaded = () => Promise.all(pictures.values())

export function paint<Box extends HTMLElement>(element: Box, fill?: Fill, onMissing?: () => void) {
  if (fill?.kind === 'solid') element.style.background = fill.color
  if (fill?.kind === 'gradient') {
    const stops = fill.stops.map(({ at, color }) => `${color} ${at * 100}%`)
    const { angle, centre } = fill
    element.style.background = centre
      ? `radial-gradient(at ${centre.x * 100}% ${centre.y * 100}%, ${stops})`
      : `linear-gradient(${angle + 90}deg, ${stops})`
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

function showPicture(
  { style }: HTMLElement,
  { crop, opacity, isGrey, tileScale }: PictureFill,
  url: string,
) {
  const size = (near: number, far: number) => `${100 / (1 - near - far)}%`
  const position = (near: number, far: number) => `${(100 * near) / (near + far || 1)}%`
  const { left, top, right, bottom } = crop
  const fitted = `${position(left, right)} ${position(top, bottom)} / ${size(left, right)} ${size(top, bottom)} no-repeat`
  // A picture's pixel is three quarters of a point.
  const tiled = `image-set("${url}" ${4 / 3 / (tileScale || 1)}x)`
  style.background = tileScale === undefined ? `url("${url}") ${fitted}` : tiled
  style.filter = isGrey ? 'grayscale(1)' : ''
  style.opacity = String(opacity)
}
