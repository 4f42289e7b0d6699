/** Which pixels of a film's picture a region covers. */
interface Rectangle {
  x: number
  y: number
  width: number
  height: number
}

/** A product that lands this little above a whole number counts as that number. */
const ROUNDING_ERROR = 0.0000001

/** The smallest rectangle of whole pixels around the region, at least one pixel wide and high. */
export function pixelsOf(region: Rectangle, width: number, height: number): Rectangle {
  const [x, spanX] = span(region.x, region.width, width)
  const [y, spanY] = span(region.y, region.height, height)
  return { x, y, width: spanX, height: spanY }
}

function span(start: number, length: number, total: number): [first: number, size: number] {
  const first = Math.floor(start * total)
  const end = Math.min(total, Math.ceil((start + length) * total - ROUNDING_ERROR))
  return [first, Math.max(1, end - first)]
}
