/** Finds shapes and their text, and works out where a drag puts them. */
import { type Figure, type Frame, type Shape, textOfBody } from '../model'

const SMALLEST = 2

export type Point = { x: number; y: number }

/** Finds a shape, also within groups. */
export function findShape(shapes: Shape[], id: string | undefined): Shape | undefined {
  for (const shape of shapes) {
    const found = shape.id === id ? shape : shape.kind === 'group' && findShape(shape.shapes, id)
    if (found) return found
  }
}

export const editableText = (shape: Shape | undefined) =>
  shape?.can.editText ? (shape as Figure).text : undefined

export function textOfShape(shape: Shape): string {
  if (shape.kind === 'group') return shape.shapes.map(textOfShape).filter(Boolean).join('\n')
  if (shape.kind === 'table')
    return shape.rows.map(row => row.cells.map(cell => textOfBody(cell.text)).join('\t')).join('\n')
  return 'text' in shape && shape.text ? textOfBody(shape.text) : ''
}

export const moved = (frame: Frame, by: Point): Frame => ({
  ...frame,
  x: frame.x + by.x,
  y: frame.y + by.y,
})

/**
 * `handle` is -1, 0 or 1 on each of the shape's own axes; `by` is how far it was dragged on the slide. The opposite
 * handle stays where it is, however the shape is turned.
 */
export function resized(frame: Frame, handle: Point, by: Point, keepsRatio = false): Frame {
  const along = turned(by, -frame.rotation)
  const grown = (size: number, more: number) => Math.max(size + more, Math.min(size, SMALLEST))
  let width = grown(frame.width, handle.x * along.x)
  let height = grown(frame.height, handle.y * along.y)
  if (keepsRatio && handle.x && handle.y && frame.width && frame.height) {
    const factor = Math.max(width / frame.width, height / frame.height)
    width = frame.width * factor
    height = frame.height * factor
  }
  const half = { x: (width - frame.width) / 2, y: (height - frame.height) / 2 }
  const centre = turned({ x: handle.x * half.x, y: handle.y * half.y }, frame.rotation)
  return { ...moved(frame, { x: centre.x - half.x, y: centre.y - half.y }), width, height }
}

export function turned({ x, y }: Point, degrees: number): Point {
  const angle = (degrees * Math.PI) / 180
  const [sin, cos] = [Math.sin(angle), Math.cos(angle)]
  return { x: x * cos - y * sin, y: x * sin + y * cos }
}
