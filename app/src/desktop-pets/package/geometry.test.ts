/*
 * Checks the pixel rules for a decoded sheet and the layout computed from it. Sheets are painted
 * in memory as raw pixels, then go through `validateSpritesheet`, or through `measurePet` and on
 * to `petLayout`. The expected numbers follow from scaling the union of all poses to the requested
 * height and adding a margin of 6 on each side.
 */
import { expect, test } from 'vitest'
import { measurePet, petLayout } from './geometry'
import { validateManifest } from './manifest'
import { BODY, imageOf, paint, paintSheet, petJson } from './pet.fixture'
import { validateSpritesheet } from './spritesheet'

const manifest = validateManifest(petJson())
const idleOnly = { ...manifest, states: { idle: manifest.states.idle } }
/**
 * The bottom right corner of a cell of 192 x 208.
 */
const LAST_PIXEL = { x: 191, y: 207, width: 1, height: 1 }
const measure = (width: number, height: number) =>
  measurePet(paintSheet({ x: 0, y: 0, width, height }), manifest)

// `paint` takes the row before the column. Row 4 is waving with four frames, columns 0 to 3, so
// column 4 must stay empty.
test.each([
  ['an empty frame', () => paint(paintSheet(), 0, 3, BODY, 0), 'INVALID_FRAME'],
  ['a pixel beyond the frames', () => paint(paintSheet(), 4, 4, LAST_PIXEL, 1), 'INVALID_FRAME'],
  ['a painted corner', () => paint(paintSheet(), 5, 2, LAST_PIXEL, 1), 'OPAQUE_BACKGROUND'],
  ['a short bitmap', () => paintSheet().subarray(4), 'INVALID_IMAGE'],
])('refuses a sheet with %s', (_what, bitmap, code) => {
  expect(() => validateSpritesheet(imageOf(bitmap()), manifest)).toThrow(code)
})

test('the row of a state that is left out must be empty', () => {
  validateSpritesheet(imageOf(paintSheet(BODY, idleOnly)), idleOnly)
  expect(() => validateSpritesheet(imageOf(paintSheet()), idleOnly)).toThrow('INVALID_FRAME')
})

// The width is rounded up: 150 * 144 / 190 is 113.7, which gives 114. The last case is exactly 4:3
// and still passes.
test.each([
  [150, 190, 144, 114],
  [192, 208, 80, 74],
  [160, 120, 240, 320],
])('a pet of %i x %i at size %i is %i wide and clickable all over', (w, h, size, width) => {
  const layout = petLayout(measure(w, h), size)
  expect(layout).toMatchObject({ width, windowWidth: width + 12, windowHeight: size + 12 })
  expect(layout.hitShape).toEqual(
    Array.from({ length: size }, (_, y) => ({ x: 6, y: y + 6, width, height: 1 })),
  )
})

test('refuses a pet that is wider than 4:3', () => {
  // 161 * 3 = 483 exceeds 120 * 4 = 480.
  expect(() => measure(161, 120)).toThrow('INVALID_VISUAL_BOUNDS')
})

test('faint pixels are drawn but take no click, and waving spans idle too', () => {
  const bitmap = paintSheet({ x: 40, y: 40, width: 40, height: 80 })
  // An alpha of 16 is the highest that still counts as faint. The pixel extends the bounds to x 20
  // and y 20 but sets no bit in the mask.
  paint(bitmap, 1, 0, { x: 20, y: 20, width: 1, height: 1 }, 16)
  paint(bitmap, 0, 5, { x: 40, y: 179, width: 2, height: 1 })
  paint(bitmap, 4, 3, { x: 100, y: 30, width: 20, height: 20 })
  const layout = petLayout(measurePet(bitmap, manifest), 80)
  expect(layout.bounds).toEqual({ x: 20, y: 20, width: 100, height: 160 })
  // The bounds are 160 high and drawn at 80, so all is halved. The waving patch at (100, 30) lands
  // at (100 - 20) / 2 + 6 = 46 and (30 - 20) / 2 + 6 = 11.
  expect(layout.hitShape?.[0]).toEqual({ x: 46, y: 11, width: 10, height: 1 })
  expect(layout.hitShape?.filter(run => run.y === 16).map(run => run.x)).toEqual([16, 46])
  // Waving alone would end at (120 - 20) / 2 = 50; idle's lowest pixels stretch it to 80.
  expect(layout.actionBounds).toMatchObject({
    running: { top: 10, bottom: 50 },
    idle: { top: 10, bottom: 80 },
    waving: { top: 5, bottom: 80 },
  })
})

test('a pet that is not measured has the fallback layout', () => {
  expect(petLayout()).toEqual({ width: 80, height: 87, windowWidth: 92, windowHeight: 99 })
})
