/** Where the quick-chat window opens, and what becomes of it when the user pulls an edge. */
import type { Display, Point, Rectangle, Size } from 'electron'
import type { BallPosition } from '../records'
import { BALL_VISUAL_INSET, clamp, keepInside } from '../windows/geometry'
import type { Edge, Insets } from './page/frame-arguments'

/** Between the visible ball and the visible panel. */
const BALL_GAP = 16

export interface SizeLimits {
  minWidth: number
  minHeight: number
  maxWidth: number
}

/** Beside the ball, towards the middle of the display, with the visible panel centred on the ball. */
export function boundsBesideBall(
  ball: Rectangle,
  { edge }: Pick<BallPosition, 'edge'>,
  { workArea }: Pick<Display, 'workArea'>,
  { width, height }: Size,
  insets: Insets,
): Rectangle {
  const distance = BALL_GAP - BALL_VISUAL_INSET - insets.side
  const x = edge === 'right' ? ball.x - distance - width : ball.x + ball.width + distance
  const y = ball.y + (ball.height - height + insets.bottom - insets.top) / 2
  return keepInside({ x, y, width, height }, workArea)
}

export function centredIn(area: Rectangle, { width, height }: Size): Rectangle {
  const x = area.x + Math.round((area.width - width) / 2)
  const y = area.y + Math.round((area.height - height) / 2)
  return { x, y, width, height }
}

/** The opposite side stays where it is, and the window never leaves the work area. */
export function resizeFromEdge(
  start: Rectangle,
  delta: Point,
  edge: Edge,
  area: Rectangle,
  limits: SizeLimits,
): Rectangle {
  const bounds = { ...start }
  const pull = (
    axis: 'x' | 'y',
    side: 'width' | 'height',
    isLeading: boolean,
    min: number,
    limit = Infinity,
  ) => {
    const fixed = isLeading ? start[axis] + start[side] : start[axis]
    const available = isLeading ? fixed - area[axis] : area[axis] + area[side] - fixed
    const max = Math.max(1, Math.min(limit, available))
    const wanted = start[side] + (isLeading ? -delta[axis] : delta[axis])
    bounds[side] = clamp(Math.round(wanted), Math.min(min, max), max)
    if (isLeading) bounds[axis] = fixed - bounds[side]
  }
  if (/[ew]/.test(edge)) pull('x', 'width', edge.includes('w'), limits.minWidth, limits.maxWidth)
  if (/[ns]/.test(edge)) pull('y', 'height', edge.includes('n'), limits.minHeight)
  return bounds
}
