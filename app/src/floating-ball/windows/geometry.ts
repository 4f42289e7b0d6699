/** Where the ball, its menu and the screenshot prompt stand. All measures are logical pixels. */
import type { Display, Point, Rectangle, Screen, Size } from 'electron'
import type { BallPosition } from '../records'

export const BALL_SIZE = 64
/** The visible disc; the rest of the window is room for its shadow. */
export const BALL_CONTENT_SIZE = 52
export const BALL_VISUAL_INSET = (BALL_SIZE - BALL_CONTENT_SIZE) / 2
/** The quiet time after which a window counts as put down. */
export const MOVED_DEBOUNCE_MS = 400

const DEFAULT_BALL_RIGHT_MARGIN = 24
const EDGE_INSET = 8
const WINDOW_GAP = 8
const MENU_SHADOW_INSET = 12
const MENU_SIZE = { width: 254, height: 208 }
const PROMPT_SIZE = { width: 452, height: 328 }
const PROMPT_MARGIN = 20

export interface BallPlacement {
  bounds: Rectangle
  position: BallPosition
  display: Display
}

/** A ball whose display is gone lands on the primary display, at the same ratios. */
export function resolveBallPlacement(
  position: Partial<BallPosition> | null,
  displays: Pick<Screen, 'getAllDisplays' | 'getPrimaryDisplay'>,
  { width, height }: Size,
): BallPlacement {
  const display =
    displays.getAllDisplays().find(({ id }) => String(id) === position?.displayId) ??
    displays.getPrimaryDisplay()
  const area = display?.workArea
  if (!area) throw new Error('No display work area available')
  const free = freeRoom(area, { width, height })
  const xRatio = ratioOf(position?.xRatio)
  const defaultX =
    position?.edge === 'left'
      ? EDGE_INSET
      : free.x - (DEFAULT_BALL_RIGHT_MARGIN - BALL_VISUAL_INSET)
  const x = area.x + (xRatio === undefined ? defaultX : Math.round(free.x * xRatio))
  const y = area.y + Math.round(free.y * (ratioOf(position?.yRatio) ?? 0.5))
  return positionForBallBounds({ x, y, width, height }, display)
}

/** The ball is never snapped to an edge: `edge` only says in which half it stands. */
export function positionForBallBounds(wanted: Rectangle, display: Display): BallPlacement {
  const area = display.workArea
  const bounds = keepInside(wanted, area)
  const free = freeRoom(area, bounds)
  const position: BallPosition = {
    displayId: String(display.id ?? ''),
    edge: bounds.x + bounds.width / 2 <= area.x + area.width / 2 ? 'left' : 'right',
    xRatio: free.x === 0 ? 0.5 : (bounds.x - area.x) / free.x,
    yRatio: free.y === 0 ? 0.5 : (bounds.y - area.y) / free.y,
  }
  return { bounds, position, display }
}

/** A dragged ball stays inside the work area of the display under the cursor. */
export function constrainBallBounds(
  bounds: Rectangle,
  cursor: Point,
  displays: Pick<Screen, 'getDisplayNearestPoint'>,
): Rectangle {
  return keepInside(bounds, displays.getDisplayNearestPoint(cursor).workArea)
}

/** Beside the ball, towards the middle of the display. */
export function resolveMenuBounds({ bounds: ball, position, display }: BallPlacement): Rectangle {
  const distance = WINDOW_GAP - MENU_SHADOW_INSET
  const x =
    position.edge === 'right' ? ball.x - distance - MENU_SIZE.width : ball.x + ball.width + distance
  return keepInside({ x, y: ball.y, ...cappedTo(display.workArea, MENU_SIZE) }, display.workArea)
}

/** In the lower right corner. */
export function resolvePromptBounds({ workArea }: Display): Rectangle {
  const x = workArea.x + workArea.width - PROMPT_SIZE.width - PROMPT_MARGIN
  const y = workArea.y + workArea.height - PROMPT_SIZE.height - PROMPT_MARGIN
  return keepInside({ x, y, ...cappedTo(workArea, PROMPT_SIZE) }, workArea)
}

/** Moves the bounds, without changing their size. What is too large starts at the area's top left corner. */
export function keepInside(bounds: Rectangle, area: Rectangle): Rectangle {
  const free = freeRoom(area, bounds)
  const x = clamp(Math.round(bounds.x), area.x, area.x + free.x)
  const y = clamp(Math.round(bounds.y), area.y, area.y + free.y)
  return { x, y, width: bounds.width, height: bounds.height }
}

export function doOverlap(one: Rectangle, other: Rectangle): boolean {
  return (
    one.x < other.x + other.width &&
    other.x < one.x + one.width &&
    one.y < other.y + other.height &&
    other.y < one.y + one.height
  )
}

export function cappedTo(area: Size, { width, height }: Size): Size {
  return { width: Math.min(width, area.width), height: Math.min(height, area.height) }
}

export function clamp(value: number, min: number, max: number): number {
  return Math.min(Math.max(value, min), max)
}

function freeRoom(area: Size, { width, height }: Size): Point {
  return { x: Math.max(0, area.width - width), y: Math.max(0, area.height - height) }
}

function ratioOf(value: number | undefined): number | undefined {
  return Number.isFinite(value) ? clamp(value!, 0, 1) : undefined
}
