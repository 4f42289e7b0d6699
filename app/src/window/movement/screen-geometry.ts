/** Calculates with rectangles and the displays' work areas, without using any window. */
import type { Rectangle } from 'electron'

/** The user can find and grab a window if at least this much of it lies within one work area. */
const VISIBLE_MARGIN = 100

export function isVisibleOnWorkAreas(bounds: Rectangle, workAreas: readonly Rectangle[]): boolean {
  return workAreas.some(area => {
    const { width, height } = overlap(bounds, area)
    return width >= VISIBLE_MARGIN && height >= VISIBLE_MARGIN
  })
}

/** The area that contains most of the rectangle, or else the one with the nearest centre. The first wins a tie. */
export function pickNearestWorkArea(
  bounds: Rectangle | null | undefined,
  workAreas: readonly Rectangle[] | null | undefined,
): Rectangle | null {
  if (!bounds || !workAreas?.length) return null
  const shown = (area: Rectangle) => {
    const { width, height } = overlap(bounds, area)
    return width * height
  }
  const largest = workAreas.toSorted((one, other) => shown(other) - shown(one))[0]!
  if (shown(largest) > 0) return largest
  const distance = (area: Rectangle) => squaredCentreDistance(bounds, area)
  return workAreas.toSorted((one, other) => distance(one) - distance(other))[0]!
}

/** Shrinks and moves the rectangle into its nearest work area. Null if it is invalid, or there are no displays. */
export function clampBoundsToWorkAreas(
  bounds: unknown,
  workAreas: readonly Rectangle[] | null | undefined,
): Rectangle | null {
  const wanted = readRectangle(bounds)
  const area = pickNearestWorkArea(wanted, workAreas)
  if (!wanted || !area || wanted.width <= 0 || wanted.height <= 0) return null
  const width = Math.min(wanted.width, area.width)
  const height = Math.min(wanted.height, area.height)
  return roundRectangle({
    x: Math.min(Math.max(wanted.x, area.x), area.x + area.width - width),
    y: Math.min(Math.max(wanted.y, area.y), area.y + area.height - height),
    width,
    height,
  })
}

/** Nothing unless all four values are finite numbers. */
export function readRectangle(value: unknown): Rectangle | null {
  const { x, y, width, height } = (value ?? {}) as Rectangle
  return [x, y, width, height].every(Number.isFinite) ? { x, y, width, height } : null
}

export function roundRectangle({ x, y, width, height }: Rectangle): Rectangle {
  return {
    x: wholePixel(x),
    y: wholePixel(y),
    width: wholePixel(width),
    height: wholePixel(height),
  }
}

/** Never returns a negative zero, for which Electron throws. */
export function wholePixel(value: number): number {
  return Math.round(value) || 0
}

function overlap(one: Rectangle, other: Rectangle) {
  const width = Math.min(one.x + one.width, other.x + other.width) - Math.max(one.x, other.x)
  const height = Math.min(one.y + one.height, other.y + other.height) - Math.max(one.y, other.y)
  return { width: Math.max(0, width), height: Math.max(0, height) }
}

function squaredCentreDistance(one: Rectangle, other: Rectangle) {
  const x = one.x + one.width / 2 - (other.x + other.width / 2)
  const y = one.y + one.height / 2 - (other.y + other.height / 2)
  return x * x + y * y
}
