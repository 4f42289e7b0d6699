/*
 * Checks the arithmetic of dragging with plain points and a fake screen, without any window. An
 * anchor captured at the press is resolved against later cursor positions, by way of physical
 * pixels where the screen can convert. The last table covers the separate calculation for a window
 * dragged out of its maximized state.
 */
import type { Display, Point } from 'electron'
import { expect, test } from 'vitest'
import { captureDragAnchor, computeUnmaximizedBounds, resolveDragBounds } from './drag-geometry'

const SIZE = { width: 900, height: 700 }

/** Two displays side by side, as the system reports them: at 100 %, and right of it at 150 %. */
const DISPLAYS = [
  { left: 0, physicalLeft: 0, scaleFactor: 1 },
  { left: 1920, physicalLeft: 1920, scaleFactor: 1.5 },
]
/**
 * Picks the last display that starts at or before x, so the list must run from left to right. A
 * point left of both falls to the first.
 */
const displayAt = (x: number, side: 'left' | 'physicalLeft') =>
  DISPLAYS.findLast(d => x >= d[side]) ?? DISPLAYS[0]!
const mixedScreen = {
  dipToScreenPoint({ x, y }: Point) {
    const { left, physicalLeft, scaleFactor } = displayAt(x, 'left')
    return { x: physicalLeft + (x - left) * scaleFactor, y: y * scaleFactor }
  },
  screenToDipPoint({ x, y }: Point) {
    const { left, physicalLeft, scaleFactor } = displayAt(x, 'physicalLeft')
    return { x: left + (x - physicalLeft) / scaleFactor, y: y / scaleFactor }
  },
  getDisplayNearestPoint: ({ x }: Point) => displayAt(x, 'left') as unknown as Display,
}

test('the window stays under the cursor across the seam of two scales', () => {
  const screen = mixedScreen
  const bounds = { x: 2020, y: 100, ...SIZE }
  const anchor = captureDragAnchor({ cursor: { x: 2120, y: 130 }, bounds, screen })
  // The cursor is at physical 1920 + 200 * 1.5 = 2220 and the corner at 2070; the 150 between them
  // divided by 1.5 gives 100.
  expect(anchor).toEqual({ physical: true, offsetX: 100, offsetY: 30, ...SIZE })

  // Just right of the seam the window's corner lies 150 physical pixels left of the cursor, on the other display.
  const onScaled = resolveDragBounds(anchor, { x: 1930, y: 130 }, screen)
  // Cursor 1930 is physical 1935; less 100 * 1.5 that is 1785, which lies on the unscaled display
  // and stays 1785.
  expect(onScaled).toEqual({ x: 1785, y: 150, ...SIZE })
  const onPlain = resolveDragBounds(anchor, { x: 1919, y: 195 }, screen)
  expect(onPlain).toEqual({ x: 1819, y: 165, ...SIZE })
})

test('a window kept on the display of the cursor is placed in that display, at whole pixels', () => {
  const anchor = { physical: true, offsetX: 100, offsetY: 30.4, ...SIZE }
  const options = { keepOnCursorDisplay: true }
  // By way of physical pixels x would become 1785, on the left display; here it is simply 1930 -
  // 100.
  const bounds = resolveDragBounds(anchor, { x: 1930, y: 30 }, mixedScreen, options)
  expect(bounds).toEqual({ x: 1830, y: 0, ...SIZE }) // a negative zero would not be equal
})

test.each(['dipToScreenPoint', 'screenToDipPoint', 'getDisplayNearestPoint'])(
  'without %s the points are taken as they are',
  missing => {
    const screen = { ...mixedScreen, [missing]: undefined }
    const bounds = { x: 2020, y: 100, ...SIZE }
    const anchor = captureDragAnchor({ cursor: { x: 2120, y: 130 }, bounds, screen })
    expect(anchor).toEqual({ physical: false, offsetX: 100, offsetY: 30, ...SIZE })
    // The half pixel survives because this path subtracts the offset without rounding.
    expect(resolveDragBounds(anchor, { x: 1930.5, y: 130 }, screen)).toEqual({
      x: 1830.5,
      y: 100,
      ...SIZE,
    })
  },
)

// In the second row the cursor is at 1900 / 1920 of the width, so 1266.7 of the 1280 lie left of
// it and x rounds to 633; y is 300 - 20, the longest grip. The last two rows hold the ratio at 0
// and 1.
test.each([
  [
    { x: 960, y: 10 },
    { x: 320, y: 0 },
  ],
  [
    { x: 1900, y: 300 },
    { x: 633, y: 280 },
  ],
  [
    { x: -5, y: 50 },
    { x: -5, y: 30 },
  ],
  [
    { x: 2000, y: 20 },
    { x: 720, y: 0 },
  ],
])('a maximized window dragged at %o is restored at %o', (cursor, corner) => {
  const maximizedBounds = { x: 0, y: 0, width: 1920, height: 1040 }
  const restoredSize = { width: 1280, height: 800 }
  const bounds = computeUnmaximizedBounds({ cursor, maximizedBounds, restoredSize })
  expect(bounds).toEqual({ ...corner, ...restoredSize })
})
