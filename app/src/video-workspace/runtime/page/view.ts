/** What the page shows now: its player, and the surface of the scene on it. */
import type { PlayerHandle } from '@lattice/player'
import type { VideoProject } from '../../shared/videoEdit'

export interface View {
  /** Fills the page and holds the player. */
  region: HTMLElement
  player: PlayerHandle
  /** The project that is drawn, which may be newer than the compiled one. */
  project(): VideoProject
  currentSurface(): HTMLElement | undefined
}

export interface Point {
  x: number
  y: number
}

export function createView(
  region: HTMLElement,
  player: PlayerHandle,
  project: () => VideoProject,
): View {
  return {
    region,
    player,
    project,
    currentSurface: () =>
      [...region.querySelectorAll<HTMLElement>('[data-video-scene]')].find(
        surface => surface.getBoundingClientRect().width > 0,
      ),
  }
}

/** A place in the window as a fraction of the box, which it may lie outside of. */
export function pointIn(box: Element | undefined, x: number, y: number): Point | undefined {
  const { left, top, width, height } = box?.getBoundingClientRect() ?? new DOMRect()
  return width && height ? { x: (x - left) / width, y: (y - top) / height } : undefined
}

const within = (value: number, least: number, most: number) =>
  Math.min(most, Math.max(least, value))

/** The box of a node on the surface, as fractions, also where it lies outside. */
export function boxOf(surface: Element | undefined, node: Element) {
  const box = node.getBoundingClientRect()
  const x = box.width ? 0 : 1 // a line would cover nothing
  const y = box.height ? 0 : 1
  const from = pointIn(surface, box.left - x, box.top - y)
  const to = pointIn(surface, box.right + x, box.bottom + y)
  return from && to && { x: from.x, y: from.y, width: to.x - from.x, height: to.y - from.y }
}

/** The part of such a box that is seen. */
export function visibleRegion(box: ReturnType<typeof boxOf>) {
  if (!box) return
  const { x, y, width, height } = box
  const [left, top] = [within(x, 0, 1), within(y, 0, 1)]
  const region = {
    x: left,
    y: top,
    width: within(x + width, 0, 1) - left,
    height: within(y + height, 0, 1) - top,
  }
  return region.width > 0 && region.height > 0 ? region : undefined
}

/** A small square around a place on the empty canvas. */
export const regionAround = ({ x, y }: Point) => ({
  x: within(x - 0.01, 0, 0.98),
  y: within(y - 0.01, 0, 0.98),
  width: 0.02,
  height: 0.02,
})
