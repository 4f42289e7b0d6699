/*
 * Checks where the ball, its menu and the prompt land on three made-up displays, and which points
 * a pet's outline accepts. A 64-pixel ball leaves 1000 by 800 pixels of free room on PRIMARY and
 * 2000 by 1000 on SECOND, but no width on TINY. The work areas start at y 20, so a lost offset
 * shows.
 */
import type { Display } from 'electron'
import { expect, test } from 'vitest'
import { ballFigure } from './ball-figure'
import {
  positionForBallBounds,
  resolveBallPlacement,
  resolveMenuBounds,
  resolvePromptBounds,
} from './geometry'

const display = (id: number, x: number, width: number, height: number) =>
  ({ id, workArea: { x, y: 20, width, height } }) as Display
const PRIMARY = display(1, 0, 1064, 864)
const SECOND = display(2, -2064, 2064, 1064)
const TINY = display(3, 5000, 60, 200)
const displays = { getAllDisplays: () => [PRIMARY, SECOND, TINY], getPrimaryDisplay: () => PRIMARY }
const BALL = { width: 64, height: 64 }

// On a first start x is 1000 - (24 - 6) = 982 and y is 20 + 800 * 0.5 = 420. A ratio of 7 is
// clamped to 1, and NaN counts as missing.
test.each([
  ['a first start', null, { x: 982, y: 420 }, { displayId: '1', edge: 'right', yRatio: 0.5 }],
  [
    'the left edge without a ratio',
    { displayId: '1', edge: 'left', yRatio: 0 },
    { x: 8, y: 20 },
    { edge: 'left' },
  ],
  [
    'another display',
    { displayId: '2', xRatio: 0.25, yRatio: 7 },
    { x: -1564, y: 1020 },
    { displayId: '2', yRatio: 1 },
  ],
  [
    'a display that is gone',
    { displayId: '9', xRatio: 0.25, yRatio: 0.75 },
    { x: 250, y: 620 },
    { displayId: '1', xRatio: 0.25 },
  ],
  [
    'the very middle',
    { displayId: '1', xRatio: 0.5, yRatio: Number.NaN },
    { x: 500, y: 420 },
    { edge: 'left' },
  ],
  [
    'a work area narrower than the ball',
    { displayId: '3', xRatio: 1 },
    { x: 5000 },
    { xRatio: 0.5 },
  ],
] as const)('places the ball for %s', (_name, stored, bounds, position) => {
  expect(resolveBallPlacement(stored, displays, BALL)).toMatchObject({ bounds, position })
})

// The menu overlaps the ball's window by 8 - 12 = -4 pixels: 982 + 4 - 254 = 732. Its y of 820 is
// held at 20 + 864 - 208 = 676.
test.each([
  [
    'left of a ball on the right',
    { x: 982, y: 820 },
    PRIMARY,
    { x: 732, y: 676, width: 254, height: 208 },
  ],
  [
    'right of a ball on the left',
    { x: 8, y: 100 },
    PRIMARY,
    { x: 68, y: 100, width: 254, height: 208 },
  ],
  [
    'no larger than the work area',
    { x: 5000, y: 100 },
    TINY,
    { x: 5000, y: 20, width: 60, height: 200 },
  ],
])('the menu opens %s', (_name, point, on, bounds) => {
  expect(resolveMenuBounds(positionForBallBounds({ ...point, ...BALL }, on))).toEqual(bounds)
})

test('the prompt stands in the lower right corner, or fills a work area that is too small', () => {
  // 1064 - 452 - 20 = 592, and 20 + 864 - 328 - 20 = 536.
  expect(resolvePromptBounds(PRIMARY)).toEqual({ x: 592, y: 536, width: 452, height: 328 })
  expect(resolvePromptBounds(TINY)).toEqual(TINY.workArea)
})

test('a pet takes the pointer in its hit shape only, without the right and bottom edges', () => {
  const hitShape = [{ x: 10, y: 10, width: 5, height: 1 }]
  const layout = { width: 100, height: 144, windowWidth: 112, windowHeight: 156, hitShape }
  const { size, containsPoint } = ballFigure({ selectedPetId: 'cat', pet: { hash: 'a', layout } })
  expect(size).toEqual({ width: 112, height: 156 })
  const points = [
    { x: 10, y: 10 },
    { x: 15, y: 10 },
    { x: 10, y: 11 },
    { x: 32, y: 32 },
  ]
  // The shape ends before x 15 and y 11. The last point is the plain ball's centre, which a pet
  // doesn't inherit.
  expect(points.map(containsPoint)).toEqual([true, false, false, false])
})
