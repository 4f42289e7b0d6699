/*
 * Checks the choice of a work area, and the clamping into it, on two areas of 1000 by 800 that
 * share the edge at x = 1000.
 */
import { expect, test } from 'vitest'
import { clampBoundsToWorkAreas, pickNearestWorkArea } from './screen-geometry'

const rectangle = (x: number, y: number, width: number, height: number) => ({ x, y, width, height })
const left = rectangle(0, 0, 1000, 800)
const right = rectangle(1000, 0, 1000, 800)

// In the first row 100 * 400 lies in the left area and 300 * 400 in the right one. The other two
// rows overlap neither, so the centres decide.
test.each([
  ['the larger part', rectangle(900, 0, 400, 400), right],
  ['the nearest centre when it lies outside', rectangle(2100, 900, 400, 400), right],
  ['the nearest centre when it only touches an edge', rectangle(-400, 0, 400, 400), left],
])('a rectangle belongs to the area with %s', (_, bounds, area) => {
  expect(pickNearestWorkArea(bounds, [left, right])).toBe(area)
})

test('of two areas with equal parts the first one counts, though its centre is further', () => {
  // Both areas hold 200 * 400 of the rectangle, while the squared centre distances are 290000 and
  // 260000, so distance alone would choose the lower one.
  const lower = { ...right, height: 600 }
  expect(pickNearestWorkArea(rectangle(800, 0, 400, 400), [left, lower])).toBe(left)
})

test.each([
  ['moves back what reaches out', rectangle(1500, 100, 700, 500), rectangle(1300, 100, 700, 500)],
  ['shrinks what is too large', rectangle(-50, -50, 1500, 900), rectangle(0, 0, 1000, 800)],
  ['rounds', rectangle(-0.4, 2.5, 500.5, 500), rectangle(0, 3, 501, 500)],
  ['refuses an empty rectangle', rectangle(0, 0, 0, 500), null],
  ['refuses what is no number', { ...left, x: '0' }, null],
  ['refuses nothing', null, null],
])('clamping %s', (_, bounds, clamped) => {
  expect(clampBoundsToWorkAreas(bounds, [left, right])).toEqual(clamped)
  expect(clampBoundsToWorkAreas(bounds, [])).toBeNull()
})
