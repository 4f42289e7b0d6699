/** Where the quick-chat window opens, and what becomes of it when the user pulls an edge. */
import type { Point, Rectangle, Size } from 'electron'
import {
  BALL_VISUAL_INSET,
  type BallPlacement,
  clamp,
  doOverlap,
  keepInside,
} from '../windows/geometry'
import type { Edge, Insets } from './page/frame-arguments'

/** Between the visible ball, or its task cards, and the visible panel. */
const BALL_GAP = 16

export interface SizeLimits {
  minWidth: number
  minHeight: number
  maxWidth: number
}

export interface BallWithCards extends BallPlacement {
  /** Where a pet's task cards are seen. */
  cards: Rectangle[]
}

/**
 * Beside the ball, towards the middle of the display, with the visible panel centred on the ball. Task cards that the
 * panel would cover keep it further away.
 */
export function boundsBesideBall(
  { bounds: ball, position, display, cards }: BallWithCards,
  { width, height }: Size,
  insets: Insets,
): Rectangle {
  const y = ball.y + (ball.height - height + insets.bottom - insets.top) / 2
  const beside = (left: number, right: number, gap: number) => {
    const x = position.edge === 'right' ? left - gap - width : right + gap
    return keepInside({ x, y, width, height }, display.workArea)
  }
  const bounds = beside(ball.x, ball.x + ball.width, BALL_GAP - BALL_VISUAL_INSET - insets.side)
  const covered = cards.filter(card => doOverlap(card, bounds))
  if (!covered.length) return bounds
  const left = Math.min(...covered.map(({ x }) => x))
  const right = Math.max(...covered.map(({ x, width }) => x + width))
  return beside(left, right, BALL_GAP - insets.side)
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
