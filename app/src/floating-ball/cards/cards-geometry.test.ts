/*
 * Checks the geometry of the task cards with plain numbers and no Electron window. The layout
 * tests start from a wanted amount of room, which `sceneWith` turns into a ball and a work area.
 * The limits are tested on both sides, so a changed constant or comparison shows up here.
 */
import { expect, test } from 'vitest'
import {
  cardsWindowBounds,
  type DragTrend,
  followDrag,
  layOutCards,
  type Scene,
} from './cards-geometry'

const PET = { width: 100, height: 144, windowWidth: 112, windowHeight: 156 }

/** With this pet the anchors lie 18 px inside its window's top and 10 px inside its bottom. */
function sceneWith(above: number, below: number, further: Partial<Scene> = {}): Scene {
  // The work area starts at y 40, and 128 is the window's 156 less the 18 and 10, so exactly
  // `above` and `below` remain as room.
  return {
    ball: { x: 500, y: 40 + above - 18, width: 112, height: 156 },
    workArea: { x: 0, y: 40, width: 1000, height: above + 128 + below },
    pet: PET,
    action: 'idle',
    desiredHeight: 120,
    placement: null,
    mayFlip: true,
    ...further,
  }
}

// The wanted height is 120, so 96 is still tolerated and 95 is cramped. From 95 the cards move
// only for more than 48 px extra: 143 keeps them, 144 moves them. The last row is cut to 520.
test.each<[number, number, Partial<Scene>, string, number]>([
  [130, 300, {}, 'above', 130],
  [90, 300, {}, 'below', 300],
  [96, 300, { placement: 'above' }, 'above', 96],
  [95, 143, { placement: 'above' }, 'above', 95],
  [95, 144, { placement: 'above' }, 'below', 144],
  [20, 900, { placement: 'above', mayFlip: false }, 'above', 20],
  [900, 600, { placement: 'below' }, 'below', 520],
])(
  '%i px above, %i below and %o: the cards go %s',
  (above, below, further, placement, maxHeight) => {
    expect(layOutCards(sceneWith(above, below, further))).toMatchObject({ placement, maxHeight })
  },
)

test("the cards keep their distance from the present action's silhouette, or else from the idle one", () => {
  const actionBounds = { idle: { top: 30, bottom: 144 }, jumping: { top: 0, bottom: 120 } }
  const anchorOf = (action: Scene['action']) =>
    layOutCards(sceneWith(300, 0, { pet: { ...PET, actionBounds }, action })).anchorY
  // The idle top of 30 moves the anchor 30 px down, from 300 to 330; 'failed' has no bounds of its
  // own and takes the idle ones.
  expect([anchorOf('jumping'), anchorOf('idle'), anchorOf('failed')]).toEqual([300, 330, 330])
})

test('the window is centred on the pet, within the work area', () => {
  const workArea = { x: 100, y: 40, width: 1000, height: 700 }
  const leftOf = (x: number) =>
    cardsWindowBounds({ x, y: 0, width: 112, height: 156 }, workArea, 378).x
  // Centring subtracts 133, half of 378 less 112. That gives -33, raised to the left edge at 100;
  // then 367; then 855, lowered to 722, where the right edges meet.
  expect([100, 500, 988].map(leftOf)).toEqual([100, 367, 722])
})

test('a drag turns the cards after 60 px, counted from its furthest point', () => {
  let trend: DragTrend = { extremeY: 100, placement: null }
  // 159 is 59 px from the start and decides nothing. The furthest point then follows to 300, so
  // 241 is 59 px back and 240 is the full 60.
  const sides = [159, 160, 300, 241, 240].map(top => {
    trend = followDrag(trend, top)
    return trend.placement
  })
  expect(sides).toEqual([null, 'above', 'above', 'above', 'below'])
})
