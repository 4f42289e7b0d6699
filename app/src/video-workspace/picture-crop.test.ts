/*
 * Checks `pixelsOf` on a picture of 30 by 20 pixels: 0.1 + 0.2 comes out slightly above 0.3, yet
 * that region must end at column 9, not 10.
 */
import { expect, test } from 'vitest'
import { pixelsOf } from './picture-crop'

test.each([
  ['the whole picture', { x: 0, y: 0, width: 1, height: 1 }, [0, 0, 30, 20]],
  ['every pixel that it touches', { x: 0.05, y: 0.05, width: 0.1, height: 0.5 }, [1, 1, 4, 10]],
  ['no pixel for a rounding error', { x: 0.1, y: 0, width: 0.2, height: 1 }, [3, 0, 6, 20]],
  ['at least one pixel', { x: 0.5, y: 0.5, width: 0, height: 0 }, [15, 10, 1, 1]],
])('a region covers %s', (_, region, [x, y, width, height]) => {
  expect(pixelsOf(region, 30, 20)).toEqual({ x, y, width, height })
})
