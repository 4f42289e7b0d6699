/** Rectangles and points on the canvas, in fractions of its width and height. */
import type { ElementInfo, Region, VideoAnnotationPoint } from './state'

/** Rounding errors can bring a sum of fractions this far above 1. */
const ROUNDING = 0.000001
const LONGEST_STYLE = 128

const partsOf = (value: unknown) => (value ?? {}) as Record<string, unknown>

/** Returns the rectangle, cut to the canvas, or undefined if it doesn't begin on the canvas. */
export function readRegion(value: unknown): Region | undefined {
  const region = readBox(value)
  if (!region) return
  const { x, y, width, height } = region
  if (x < 0 || x >= 1 || y < 0 || y >= 1 || x + width > 1 + ROUNDING || y + height > 1 + ROUNDING)
    return
  return { x, y, width: Math.min(width, 1 - x), height: Math.min(height, 1 - y) }
}

/** Reads a rectangle that may also lie outside the canvas. */
export function readBox(value: unknown): Region | undefined {
  const { x, y, width, height } = partsOf(value)
  const numbers = [x, y, width, height]
  if (!numbers.every(Number.isFinite) || !(Number(width) > 0) || !(Number(height) > 0)) return
  return { x, y, width, height } as Region
}

/** Returns undefined if no part of the rectangle lies on the canvas. */
export function cutToCanvas({ x, y, width, height }: Region): Region | undefined {
  const left = Math.max(0, x)
  const top = Math.max(0, y)
  return readRegion({
    x: left,
    y: top,
    width: Math.min(1, x + width) - left,
    height: Math.min(1, y + height) - top,
  })
}

export const centre = ({ x, y, width, height }: Region): VideoAnnotationPoint => ({
  x: x + width / 2,
  y: y + height / 2,
})

/** The rectangle between two points in client pixels, over a box in client pixels. */
export function dragRegion(
  from: VideoAnnotationPoint,
  to: VideoAnnotationPoint,
  box: { left: number; top: number; width: number; height: number },
): Region | undefined {
  if (!(box.width > 0 && box.height > 0)) return
  const across = [from.x, to.x].map(x => clamp((x - box.left) / box.width))
  const down = [from.y, to.y].map(y => clamp((y - box.top) / box.height))
  const x = Math.min(...across)
  const y = Math.min(...down)
  return readRegion({ x, y, width: Math.max(...across) - x, height: Math.max(...down) - y })
}

const clamp = (value: number) => Math.min(1, Math.max(0, value))

export function readAnnotationPoint(value: unknown): VideoAnnotationPoint | undefined {
  const { x, y } = partsOf(value)
  const isFraction = (part: unknown) =>
    Number.isFinite(part) && Number(part) >= 0 && Number(part) <= 1
  if (isFraction(x) && isFraction(y)) return { x: x as number, y: y as number }
}

export function readElementInfo(value: unknown): ElementInfo | undefined {
  const { tag, width, height, color, font } = partsOf(value)
  const isSize = (part: unknown) =>
    Number.isFinite(part) && Number(part) > 0 && Number(part) < 100_000
  if (typeof tag !== 'string' || !/^[a-z0-9-]{1,32}$/.test(tag)) return
  if (!isSize(width) || !isSize(height) || typeof color !== 'string' || typeof font !== 'string')
    return
  return {
    tag,
    width: width as number,
    height: height as number,
    color: color.slice(0, LONGEST_STYLE),
    font: font.slice(0, LONGEST_STYLE),
  }
}
