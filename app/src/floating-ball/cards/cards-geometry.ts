/** Where the task cards go beside the pet: on which side, how close, and with how much room. */

import type { PetAction, PetLayout } from '../../desktop-pets/records'
import type { Rectangle } from '../../lib/rectangle'
import type { PetCardsLayout } from '../records'

export const PET_CARDS_WIDTH = 378
export const MAX_CARDS_HEIGHT = 520
/** Between the visible pet and the visible cards. */
const PET_CARDS_GAP = 16
const PET_CARDS_DIRECTION_DISTANCE = 60
/** The cards page's transparent margin on the side that faces the pet. */
const CONTENT_INSET = { above: 28, below: 20 }
/** The cards leave their side only when it lacks this much, and the other side has this much more. */
const TOLERATED_SHORTAGE = 24
const NEEDED_ADVANTAGE = 48

export type Placement = PetCardsLayout['placement']

/** During a drag the cards trail the pet: above it on its way down, below it on its way up. */
export interface DragTrend {
  /** The pet's top at the furthest point of its present direction. */
  extremeY: number
  placement: Placement | null
}

export interface Scene {
  ball: Rectangle
  workArea: Rectangle
  pet: PetLayout
  action: PetAction
  desiredHeight: number
  /** The side of the drag's trend, or the one chosen before. */
  placement: Placement | null
  mayFlip: boolean
}

export function layOutCards(scene: Scene): Omit<PetCardsLayout, 'revision'> {
  const { ball, workArea } = scene
  const anchors = {
    above: ball.y - petCardsWindowGap(scene, 'above') - workArea.y,
    below: ball.y + ball.height + petCardsWindowGap(scene, 'below') - workArea.y,
  }
  const space = {
    above: Math.max(0, anchors.above),
    below: Math.max(0, workArea.height - anchors.below),
  }
  const placement = chooseSide(scene, space)
  return {
    maxWidth: Math.min(PET_CARDS_WIDTH, workArea.width),
    maxHeight: Math.max(1, Math.min(MAX_CARDS_HEIGHT, workArea.height, space[placement])),
    viewportHeight: workArea.height,
    anchorY: anchors[placement],
    placement,
  }
}

/** As high as the work area, so that neither a drag nor a change of side waits for a native resize. */
export function cardsWindowBounds(ball: Rectangle, workArea: Rectangle, width: number): Rectangle {
  const centred = Math.round(ball.x + (ball.width - width) / 2)
  const x = Math.max(workArea.x, Math.min(centred, workArea.x + workArea.width - width))
  return { x, y: workArea.y, width, height: workArea.height }
}

export function followDrag(trend: DragTrend, top: number): DragTrend {
  const delta = top - trend.extremeY
  const trailing = delta > 0 ? 'above' : 'below'
  const placement = Math.abs(delta) >= PET_CARDS_DIRECTION_DISTANCE ? trailing : trend.placement
  return { placement, extremeY: placement === trailing ? top : trend.extremeY }
}

function chooseSide(
  { placement, desiredHeight, mayFlip }: Scene,
  space: Record<Placement, number>,
): Placement {
  const preferred = space.above >= Math.min(desiredHeight, space.below) ? 'above' : 'below'
  const side = placement ?? preferred
  const other = side === 'above' ? 'below' : 'above'
  const isCramped = space[side] < desiredHeight - TOLERATED_SHORTAGE
  return mayFlip && isCramped && space[other] - space[side] > NEEDED_ADVANTAGE ? other : side
}

/** From the edge of the pet's window to the cards' anchor. Mostly negative: the transparent margins overlap. */
function petCardsWindowGap({ ball, pet, action }: Scene, placement: Placement) {
  const canvasInset = (ball.height - pet.height) / 2
  const { top = 0, bottom = pet.height } =
    pet.actionBounds?.[action] ?? pet.actionBounds?.idle ?? {}
  const petInset = canvasInset + (placement === 'above' ? top : pet.height - bottom)
  return Math.round(PET_CARDS_GAP - petInset - CONTENT_INSET[placement])
}
