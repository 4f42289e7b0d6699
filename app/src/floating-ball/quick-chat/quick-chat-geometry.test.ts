/*
 * Checks the quick-chat window's frame, opening place, pulling of edges and constraints, without
 * starting Electron. The frame and geometry cases call pure functions with fixed numbers on a work
 * area of 1920 by 1040. The constraint cases run against a fake window, whose events are emitted
 * by hand, and advance fake timers past the debounce. Real timers come back after each test.
 */
import { EventEmitter } from 'node:events'
import type { BrowserWindow, Display, Screen } from 'electron'
import { afterEach, expect, test, vi } from 'vitest'
import { readFrameArguments } from './page/frame-arguments'
import { createQuickChatConstraints, type NativeBounds } from './quick-chat-constraints'
import { quickChatFrame } from './quick-chat-frame'
import { boundsBesideBall, resizeFromEdge } from './quick-chat-geometry'

const workArea = { x: 0, y: 0, width: 1920, height: 1040 }
const WINDOWS_11 = quickChatFrame('win32', '10.0.22000')

afterEach(() => void vi.useRealTimers())

// The last column is the minimum height. Linux gets 476: the 426 allowed outside Windows, plus 17
// and 33 for the shadow.
test.each([
  ['darwin', '24.0.0', 'native', 426],
  ['win32', '10.0.22000', 'native', 540],
  ['win32', '10.0.19045', 'transparent-compact', 540],
  ['linux', '6.1.0', 'transparent', 476],
])('%s %s gets the frame %s', (platform, release, style, minHeight) => {
  expect(quickChatFrame(platform, release)).toMatchObject({ style, limits: { minHeight } })
})

test.each(['1,2', '0,-1,0', '0,x,0', ''])('the insets "%s" give no resize handles', text => {
  const read = readFrameArguments([`--floating-ball-entry-insets=${text}`])
  expect(read).toEqual({ insets: undefined, windowFrame: 'transparent', surface: 'quick_answer' })
})

// First case: the panel ends 10 pixels left of the ball, so x is 1800 - 10 - 360 = 1430, and y is
// 500 + (64 - 540) / 2 = 262. In the second, y would be 752 and is held at 500 by the work area.
// In the fourth, only the card at y 400 overlaps the panel, which moves to 1590 - 16 - 360 = 1214;
// the card at 900 has no effect.
test.each([
  ['right', 1800, 500, WINDOWS_11, [], { x: 1430, y: 262 }],
  ['left', 8, 990, WINDOWS_11, [], { x: 82, y: 500 }],
  ['right', 1800, 500, quickChatFrame('linux', ''), [], { x: 1405, y: 245 }],
  ['right', 1800, 500, WINDOWS_11, [{ y: 400 }, { y: 900 }], { x: 1214, y: 262 }],
  ['left', 8, 500, WINDOWS_11, [{ x: 20, y: 600 }], { x: 366, y: 262 }],
] as const)(
  'opens beside a ball on the %s at %i,%i',
  (edge, x, y, { size, insets }, cards, corner) => {
    const ball = {
      bounds: { x, y, width: 64, height: 64 },
      position: { edge, displayId: '', xRatio: 0, yRatio: 0 },
      display: { workArea } as Display,
      cards: cards.map(card => ({ x: 1590, width: 330, height: 60, ...card })),
    }
    expect(boundsBesideBall(ball, size, insets)).toEqual({ ...corner, ...size })
  },
)

// The right side stays at 860 for 'w', so 100 to the left gives x 400 and width 460, and the
// vertical 9 is ignored. Pulling inwards stops at the minimum of 360. For 'n' the bottom stays at
// 740, which is all the height there is above it.
test.each([
  ['w', -100, 9, { x: 400, width: 460 }],
  ['w', 100, 0, {}],
  ['n', 9, -900, { y: 0, height: 740 }],
  ['se', 2000, 2000, { width: 860, height: 840 }],
] as const)('pulling %s by %i,%i', (edge, x, y, change) => {
  const start = { x: 500, y: 200, width: 360, height: 540 }
  expect(resizeFromEdge(start, { x, y }, edge, workArea, WINDOWS_11.limits)).toEqual({
    ...start,
    ...change,
  })
})

/**
 * The fake keeps a single `bounds` object that its setters change, but `getBounds` hands out
 * copies. Its setters emit no events, so a test must send the echo of a change itself.
 */
function keepWindow(nativeBounds?: NativeBounds) {
  vi.useFakeTimers()
  const display = { workArea, scaleFactor: 1 }
  const bounds = { x: 1400, y: 400, width: 360, height: 540 }
  const log = vi.fn()
  const window = Object.assign(new EventEmitter(), {
    isDestroyed: () => false,
    isVisible: () => true,
    getBounds: () => ({ ...bounds }),
    getContentSize: () => [bounds.width, bounds.height],
    setContentSize: (width: number, height: number) => Object.assign(bounds, { width, height }),
    setBounds: vi.fn(next => Object.assign(bounds, next)),
    setMaximumSize: vi.fn(),
  })
  const screen = { getDisplayMatching: () => display } as unknown as Screen
  const keeper = createQuickChatConstraints(window as unknown as BrowserWindow, screen, {
    maxWidth: 860,
    initialMaximum: [860, 1040],
    nativeBounds,
    log,
  })
  const change = (event: string, next = {}) => {
    Object.assign(bounds, next)
    window.emit(event)
    vi.advanceTimersByTime(400)
  }
  return { ...keeper, window, display, bounds, log, change }
}

test('a window is brought back into its work area, again and again', () => {
  const { window, display, bounds, change, refresh } = keepWindow()
  change('move', { x: 1800 })
  expect(bounds.x).toBe(1560)
  change('move') // its own echo
  // Narrower than the allowed 860, so the maximum changes too. The height is capped to 500, which
  // forces y to 0, and x becomes 800 - 360 = 440.
  display.workArea = { x: 0, y: 0, width: 800, height: 500 }
  refresh()
  expect(window.setMaximumSize.mock.calls).toEqual([[800, 500]])
  expect(bounds).toEqual({ x: 440, y: 0, width: 360, height: 500 })
  expect(window.setBounds).toHaveBeenCalledTimes(2)
})

test('on Windows a change of scale restores the size that the user chose, after the new maximum has settled', () => {
  const { display, bounds, log, change } = keepWindow({ apply() {}, reset() {} })
  change('resized', { width: 500, height: 600 })
  Object.assign(display, { scaleFactor: 1.5, workArea: { ...workArea, height: 690 } })
  // The first run only sets the new maximum and schedules another, so the width is still 750 after
  // 400 ms. The second run restores 500 by 600.
  change('resize', { width: 750, height: 690 })
  expect(bounds.width).toBe(750)
  vi.advanceTimersByTime(400)
  expect(log.mock.calls).toEqual([
    ['entry DPI content restored scale=1.5 target=500x600 actual=500x600'],
  ])
})

test('when the native clamp fails, that is logged once and no other bounds are set', () => {
  const apply = () => {
    throw new Error('NO_MONITOR')
  }
  const { window, log, change } = keepWindow({ apply, reset() {} })
  change('move', { x: 1800 })
  change('move')
  expect(log.mock.calls).toEqual([['entry constraints unavailable code=NO_MONITOR']])
  expect(window.setBounds).not.toHaveBeenCalled()
})
