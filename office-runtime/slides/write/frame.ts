/** Moves and sizes a shape. A placeholder that took its place from the layout gets a transform of its own. */
import type { XmlNode } from '../../package/xml'
import { contentRange, element, rewrite } from '../../package/xml-edit'
import type { Frame } from '../model'
import { transformHolderOf, transformOf } from '../read/shapes'
import { EMU_PER_POINT, UNITS_PER_DEGREE } from '../read/values'
import { replacedIn } from './pieces'

/**
 * The format takes whole numbers here, so fractions are rounded away.
 */
const emu = (points: number) => Math.round(points * EMU_PER_POINT)

export function writeFrame(shape: XmlNode, frame: Frame): string {
  const children = {
    'a:off': element('a:off', { x: emu(frame.x), y: emu(frame.y) }),
    'a:ext': element('a:ext', { cx: emu(frame.width), cy: emu(frame.height) }),
  }
  // A rotation that rounds to 0 becomes undefined, as an unset flip does, so neither is passed on
  // as a 0.
  const attributes = {
    rot: Math.round(frame.rotation * UNITS_PER_DEGREE) || undefined,
    flipH: frame.flipH ? 1 : undefined,
    flipV: frame.flipV ? 1 : undefined,
  }
  const own = transformOf(shape)
  if (own) {
    const order = Object.keys(children)
    return replacedIn(shape, [[own, rewrite(own, { attributes, children, order })]])
  }
  const transform = (name: string) => element(name, attributes, Object.values(children).join(''))
  // Without a transform of its own, the shape gets one inserted: right behind p:nvGraphicFramePr
  // if the shape itself is the holder, otherwise inside the holder.
  const holder = transformHolderOf(shape)!
  if (holder === shape) {
    const order = ['p:nvGraphicFramePr', 'p:xfrm']
    return rewrite(shape, { children: { 'p:xfrm': transform('p:xfrm') }, order })
  }
  // The format wants a:xfrm ahead of the geometry and the fill, so the holder's old content
  // follows it unchanged.
  const { start, end } = contentRange(holder)
  const content = transform('a:xfrm') + holder.source.slice(start, end)
  return replacedIn(shape, [[holder, rewrite(holder, { content })]])
}
