/** The outline of what the ball's window shows: the plain disc, or the pet that stands in for it. */
import type { Point, Rectangle, Size } from 'electron'
import type { ShownPet } from '../records'
import { BALL_CONTENT_SIZE, BALL_SIZE } from './geometry'
import { pointInRects } from './mouse-hit-test'

const FALLBACK_PET_WINDOW = { width: 92, height: 99 }

export interface BallFigure {
  size: Size
  /** Where the window paints and takes input on Windows. */
  shape: Rectangle[]
  /** Changes whenever the shape does. */
  shapeKey: string
  containsPoint(point: Point): boolean
}

const PLAIN_BALL: BallFigure = {
  size: { width: BALL_SIZE, height: BALL_SIZE },
  shape: [{ x: 0, y: 0, width: BALL_SIZE, height: BALL_SIZE }],
  shapeKey: '',
  containsPoint: ({ x, y }) =>
    Math.hypot(x - BALL_SIZE / 2, y - BALL_SIZE / 2) <= BALL_CONTENT_SIZE / 2,
}

export function ballFigure(pets: ShownPet | undefined): BallFigure {
  if (!pets?.pet) return PLAIN_BALL
  const { hash, layout } = pets.pet
  const size = {
    width: layout?.windowWidth ?? FALLBACK_PET_WINDOW.width,
    height: layout?.windowHeight ?? FALLBACK_PET_WINDOW.height,
  }
  const shape = layout?.hitShape ?? [{ x: 0, y: 0, ...size }]
  return {
    size,
    shape,
    shapeKey: [hash, layout?.width, layout?.height].join(':'),
    containsPoint: point => pointInRects(point, shape),
  }
}
