/**
 * A pet's size on screen and its clickable shape. Both follow from the union of all its poses, so
 * that neither the animation nor transparent margins in the sheet change them.
 */

import { codedError } from '../../lib/coded-error'
import type { Rectangle } from '../../lib/rectangle'
import { SIZE } from '../pet-size'
import type {
  ActionBounds,
  Extent,
  PetAction,
  PetGeometry,
  PetLayout,
  PetManifest,
} from '../records'
import { CELL } from './manifest'
import { alphaIndex } from './spritesheet'

/** A pixel this faint, such as a shadow's, is drawn but takes no click. */
const FAINT_ALPHA = 16
const WINDOW_MARGIN = 6
const FALLBACK: Extent = { width: 80, height: 87 }

export function measurePet(bitmap: Uint8Array, manifest: PetManifest): PetGeometry {
  const union = new Uint8Array(CELL.width * CELL.height)
  const actionBounds: ActionBounds = {}
  for (const [action, { row, frames }] of Object.entries(manifest.states)) {
    const alphas = new Uint8Array(union.length)
    for (let frame = 0; frame < frames; frame++) overlayCell(alphas, bitmap, row, frame)
    for (let index = 0; index < union.length; index++) {
      if (alphas[index]! > union[index]!) union[index] = alphas[index]!
    }
    const solid = boundsAbove(FAINT_ALPHA, alphas)
    if (solid) actionBounds[action as PetAction] = { top: solid.y, bottom: solid.y + solid.height }
  }
  const bounds = boundsAbove(0, union)
  if (!bounds || bounds.width * 3 > bounds.height * 4) throw codedError('INVALID_VISUAL_BOUNDS')
  return { bounds, mask: union.map(alpha => (alpha > FAINT_ALPHA ? 1 : 0)), actionBounds }
}

export function petLayout(geometry?: PetGeometry | null, size: number = SIZE.sizePx): PetLayout {
  if (!geometry) return withWindow(FALLBACK)
  const { bounds, mask } = geometry
  const drawn = { width: Math.ceil((bounds.width * size) / bounds.height), height: size }
  const toCell = (position: number) => Math.floor((position * bounds.height) / size)
  const hitShape = runsOf(drawn, (x, y) => {
    const column = bounds.x + Math.min(toCell(x), bounds.width - 1)
    return mask[(bounds.y + toCell(y)) * CELL.width + column] === 1
  })
  return { ...withWindow(drawn), bounds, hitShape, actionBounds: scaleActionBounds(geometry, size) }
}

/** Raises each of `alphas` to that of the same pixel in a cell of the sheet. */
function overlayCell(alphas: Uint8Array, bitmap: Uint8Array, row: number, column: number) {
  const { width, height } = CELL
  for (let y = 0, to = 0; y < height; y++) {
    for (let x = 0, from = alphaIndex(row, column, y); x < width; x++, from += 4, to++) {
      if (bitmap[from]! > alphas[to]!) alphas[to] = bitmap[from]!
    }
  }
}

function boundsAbove(threshold: number, alphas: Uint8Array): Rectangle | undefined {
  const { width, height } = CELL
  let [left, top, right, bottom]: [number, number, number, number] = [width, height, -1, -1]
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      if (alphas[y * width + x]! <= threshold) continue
      left = Math.min(left, x)
      right = Math.max(right, x)
      top = Math.min(top, y)
      bottom = y
    }
  }
  if (bottom < 0) return
  return { x: left, y: top, width: right - left + 1, height: bottom - top + 1 }
}

function withWindow({ width, height }: Extent) {
  const margins = 2 * WINDOW_MARGIN
  return { width, height, windowWidth: width + margins, windowHeight: height + margins }
}

/** The set pixels as rectangles one pixel high, in window coordinates. */
function runsOf({ width, height }: Extent, isSet: (x: number, y: number) => boolean): Rectangle[] {
  const runs: Rectangle[] = []
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      const start = x
      while (x < width && isSet(x, y)) x++
      if (x === start) continue
      runs.push({ x: start + WINDOW_MARGIN, y: y + WINDOW_MARGIN, width: x - start, height: 1 })
    }
  }
  return runs
}

function scaleActionBounds({ bounds, actionBounds }: PetGeometry, height: number): ActionBounds {
  const scale = (y: number) => ((y - bounds.y) * height) / bounds.height
  const scaled: ActionBounds = {}
  for (const [action, { top, bottom }] of Object.entries(actionBounds)) {
    scaled[action as PetAction] = { top: scale(top), bottom: scale(bottom) }
  }
  // The sprite page returns from waving to idle by itself, without a new state.
  const { waving, idle } = scaled
  if (waving && idle) {
    waving.top = Math.min(waving.top, idle.top)
    waving.bottom = Math.max(waving.bottom, idle.bottom)
  }
  return scaled
}
