/*
 * Checks the timeline's scale, slider and ruler arithmetic against worked numbers.
 */
import { expect, test } from 'vitest'
import {
  positionOf,
  timelineGeometry,
  timelineStep,
  timelineTicks,
  zoomFloor,
} from './timeline-geometry'

test.for([
  // seconds, pixels a second, floor, slider, ruler step
  [12, 50, 4, 548, 2],
  [600, 1, 1, 0, 120],
  [1, 600, 4, 1000, 0.2],
])('a film of %d seconds in a strip of 624 pixels', ([duration, pps, floor, position, step]) => {
  // Fitting ignores the scale of 40: 12 seconds in 624 - 24 pixels give 50 a second.
  const geometry = timelineGeometry(624, duration!, 40, true)
  expect(geometry).toEqual({ pps, width: 624 })
  expect(zoomFloor(624, duration!)).toBe(floor)
  expect(positionOf(pps!, floor!)).toBe(position)
  expect(timelineStep(pps!)).toBe(step)
})

test('the ruler has its ends, and what is in view', () => {
  const times = (left: number) => timelineTicks(600, 40, left, 400, 2).map(({ time }) => time)
  expect(times(0)).toEqual([0, 2, 4, 6, 8, 10, 600])
  // The first index is floor(9988 / 40 / 2) = 124, hence 248.
  expect(times(10_000)).toEqual([0, 248, 250, 252, 254, 256, 258, 260, 600])
})
