/** Where the toolbar stands, in viewport pixels. */
import type { AnchorRect, Point } from './editors.page'

export const MARGIN = 8

/** From the selection or the pointer. Closer, it would take the next click, on the line below or the next cell. */
const DISTANCE = 32

export const rectAt = ({ x, y }: Point): AnchorRect => ({ left: x, top: y, bottom: y })

/** The visible line nearest to the pointer, which also suits backward and very tall selections. */
export function anchorRect(lines: Iterable<DOMRect>, pointer: Point): AnchorRect {
  const distance = ({ left, right, top, bottom }: DOMRect) =>
    Math.hypot(
      Math.max(left - pointer.x, 0, pointer.x - right),
      Math.max(top - pointer.y, 0, pointer.y - bottom),
    )
  const [nearest] = [...lines].filter(isVisible).sort((a, b) => distance(a) - distance(b))
  if (!nearest) return rectAt(pointer)
  return {
    left: Math.max(MARGIN, nearest.left),
    top: Math.max(MARGIN, nearest.top),
    bottom: Math.min(innerHeight - MARGIN, nearest.bottom),
  }
}

function isVisible({ width, height, left, right, top, bottom }: DOMRect): boolean {
  const isInView = bottom > 0 && top < innerHeight && right > 0 && left < innerWidth
  return width > 0 && height > 0 && isInView
}

/** Under the anchor, and a little to the right, when there is room; else above it. Never outside the viewport's margin. */
export function placeBeside(anchor: AnchorRect, { width, height }: DOMRect, prefersAbove: boolean) {
  const lowest = innerHeight - height - MARGIN
  const below = anchor.bottom + DISTANCE
  const above = anchor.top - height - DISTANCE
  const top = (prefersAbove && above >= MARGIN) || below > lowest ? above : below
  return {
    left: Math.max(MARGIN, Math.min(anchor.left + DISTANCE, innerWidth - width - MARGIN)),
    top: Math.max(MARGIN, Math.min(top, lowest)),
  }
}
