/** Turns a rectangle of a child frame into the top frame's coordinates, where native views are placed. */
import { fieldsOf } from '../../lib/values'

/** Undefined when the child has sent no object. The frame's element may be scaled by a transform. */
export function boundsInWindow(childBounds: unknown, child: HTMLIFrameElement) {
  if (typeof childBounds !== 'object' || childBounds === null) return
  const { x, y, width, height } = fieldsOf(childBounds)
  const place = child.getBoundingClientRect()
  const scaleX = place.width / Math.max(1, child.clientWidth || place.width)
  const scaleY = place.height / Math.max(1, child.clientHeight || place.height)
  return {
    x: place.left + coordinate(x) * scaleX,
    y: place.top + coordinate(y) * scaleY,
    width: coordinate(width) * scaleX,
    height: coordinate(height) * scaleY,
  }
}

function coordinate(value: unknown): number {
  return Number.isFinite(Number(value)) ? Number(value) : 0
}
