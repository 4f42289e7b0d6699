/** The live preview's size, and its place within the main window's content. */
import type { Point, Size } from 'electron'

export const WIDTH = 310
export const MAX_HEIGHT = 360
const HEIGHT = 215
const MARGIN = 16

/** The picture fitted into the bounds; a small one is enlarged. */
export function previewSize({ width, height }: { width?: unknown; height?: unknown } = {}): Size {
  if (!isLength(width) || !isLength(height)) return { width: WIDTH, height: HEIGHT }
  const scale = Math.min(WIDTH / width, MAX_HEIGHT / height)
  return {
    width: Math.max(1, Math.round(width * scale)),
    height: Math.max(1, Math.round(height * scale)),
  }
}

/**
 * Without a wanted position the top right corner, below the title bar. A view that is larger than the area sits at its
 * left or top edge.
 */
export function previewPosition(
  area: Size | undefined,
  size: Size,
  wanted?: Point,
  titleBar = 0,
): Point {
  const { width, height } = area ?? { width: WIDTH + 2 * MARGIN, height: MAX_HEIGHT + 2 * MARGIN }
  const { x, y } = wanted ?? { x: width - size.width - MARGIN, y: titleBar + MARGIN }
  return {
    x: Math.max(0, Math.min(x, width - size.width)),
    y: Math.max(titleBar, Math.min(y, height - size.height)),
  }
}

function isLength(value: unknown): value is number {
  return typeof value === 'number' && Number.isFinite(value) && value > 0
}
