/**
 * Where a window belongs while the client itself moves it with the cursor.
 *
 * With displays of different scale, device-independent points of the cursor and of the window are no common
 * coordinate system: their difference jumps when the cursor crosses the seam. Physical pixels are one. So the grab
 * point is kept free of any scale, and every tick starts again from the cursor, never from the last result.
 */
import type { Point, Rectangle, Screen, Size } from 'electron'
import { wholePixel } from './screen-geometry'

/** Only some systems have these conversions. On the others, device-independent points can always be compared. */
type PhysicalScreen = Pick<
  Screen,
  'dipToScreenPoint' | 'screenToDipPoint' | 'getDisplayNearestPoint'
>
export type DragScreen = Partial<PhysicalScreen>

export interface DragAnchor {
  /** Whether the offset was measured in physical pixels. */
  physical: boolean
  /** From the window's top-left corner to the cursor, at a scale of 1. */
  offsetX: number
  offsetY: number
  /** Never read back from the window, where each conversion would add its rounding error. */
  width: number
  height: number
}

/** A restored window is held at most this far below its top edge, inside its title bar. */
const TITLE_BAR_GRIP = 20

export function supportsPhysicalDomain(screen: DragScreen): screen is PhysicalScreen {
  return Boolean(
    screen.dipToScreenPoint && screen.screenToDipPoint && screen.getDisplayNearestPoint,
  )
}

/** To be taken when a drag starts. */
export function captureDragAnchor({
  cursor,
  bounds,
  screen,
}: {
  cursor: Point
  bounds: Rectangle
  screen: DragScreen
}): DragAnchor {
  const { x, y, width, height } = bounds
  if (!supportsPhysicalDomain(screen)) {
    return { physical: false, offsetX: cursor.x - x, offsetY: cursor.y - y, width, height }
  }
  const grip = screen.dipToScreenPoint(cursor)
  const corner = screen.dipToScreenPoint({ x, y })
  const scale = scaleAt(cursor, screen)
  return {
    physical: true,
    offsetX: (grip.x - corner.x) / scale,
    offsetY: (grip.y - corner.y) / scale,
    width,
    height,
  }
}

/** The window's bounds for this position of the cursor. */
export function resolveDragBounds(
  anchor: DragAnchor,
  cursor: Point,
  screen: DragScreen,
  { keepOnCursorDisplay = false } = {},
): Rectangle {
  const { physical, offsetX, offsetY, width, height } = anchor
  const plain = { x: cursor.x - offsetX, y: cursor.y - offsetY }
  if (!physical || !supportsPhysicalDomain(screen)) return { ...plain, width, height }
  // A corner beyond the seam would be converted with the wrong display's scale before the caller's clamp moves it back.
  const corner = keepOnCursorDisplay ? plain : physicalCorner(anchor, cursor, screen)
  return { x: wholePixel(corner.x), y: wholePixel(corner.y), width, height }
}

/** A maximized window that is dragged shrinks under the cursor, which keeps its relative place along the top edge. */
export function computeUnmaximizedBounds({
  cursor,
  maximizedBounds,
  restoredSize: { width, height },
}: {
  cursor: Point
  maximizedBounds: Rectangle
  restoredSize: Size
}): Rectangle {
  const ratio = (cursor.x - maximizedBounds.x) / maximizedBounds.width
  const left = Math.min(Math.max(ratio, 0), 1) * width
  const top = Math.min(cursor.y - maximizedBounds.y, TITLE_BAR_GRIP)
  return { x: wholePixel(cursor.x - left), y: wholePixel(cursor.y - top), width, height }
}

function physicalCorner({ offsetX, offsetY }: DragAnchor, cursor: Point, screen: PhysicalScreen) {
  const { x, y } = screen.dipToScreenPoint(cursor)
  const scale = scaleAt(cursor, screen)
  return screen.screenToDipPoint({ x: x - offsetX * scale, y: y - offsetY * scale })
}

function scaleAt(point: Point, screen: PhysicalScreen): number {
  return screen.getDisplayNearestPoint(point).scaleFactor || 1
}
