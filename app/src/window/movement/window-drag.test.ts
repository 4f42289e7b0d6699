/*
 * Drives window drags with fake timers, a cursor held in a variable and windows that record the
 * bounds written to them. The screen sends no events, so a test sets the cursor and lets a tick
 * pass for the drag to read it. The tests follow a drag from the press to its end, including the
 * detour where a maximized window must first be restored. Fake windows throw once destroyed, so
 * touching one too late fails the test.
 */
import { EventEmitter } from 'node:events'
import type { Display, Point, Rectangle } from 'electron'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createWindowDrags, type DraggedWindow, type WindowDragServices } from './window-drag'

const TICK = 16
const SIZE = { width: 900, height: 700 }
const NORMAL = { x: 20, y: 10, ...SIZE }
const MAXIMIZED = { x: 0, y: 0, width: 1800, height: 1000 }
/**
 * Lies 80 right of and 5 below the corner of NORMAL, so a dragged window's x is the cursor's x
 * minus 80.
 */
const PRESS = { x: 100, y: 15 }

beforeEach(() => {
  vi.useFakeTimers()
})
afterEach(() => {
  vi.useRealTimers()
})

test('a press moves nothing until the cursor is 4 pixels away on an axis', () => {
  const { drags, moveCursor } = createScene()
  const window = createWindow()
  const onDragStarted = vi.fn()
  drags.startWindowDrag(window, { onDragStarted })
  expect(drags.isDragging(window)).toBe(true)
  // 3 pixels on both axes are more than 4 along the diagonal, yet start nothing, as each axis
  // counts by itself.
  moveCursor(103, 12)
  expect(onDragStarted).not.toHaveBeenCalled()
  drags.startWindowDrag(window) // is ignored, or it would grab the window at another place
  moveCursor(100, 19)
  // Back at the press the window still follows: the threshold holds only until the drag has begun.
  moveCursor(100, 15)
  expect(onDragStarted).toHaveBeenCalledOnce()
  expect(window.written).toEqual([{ ...NORMAL, y: 14 }, NORMAL])
})

test.each<[string, (window: FakeWindow, stop: (window: FakeWindow) => void) => void]>([
  ['the page tells of the release', (window, stop) => stop(window)],
  ['the mouse button goes up', ({ webContents }) => sendInput(webContents, 'mouseUp')],
  ['the window loses the focus', window => window.emit('blur')],
  ['the cursor stands still', () => vi.advanceTimersByTime(30 * TICK)],
])('a drag ends when %s', (_end, act) => {
  const { drags, moveCursor } = createScene()
  const window = createWindow()
  drags.startWindowDrag(window)
  moveCursor(200, 15)
  // One tick short of the 30 that end a resting drag. The move after it must restart the count, or
  // the drag would be over before the act.
  vi.advanceTimersByTime(29 * TICK)
  moveCursor(201, 15)
  sendInput(window.webContents, 'mouseMove')
  expect(drags.isDragging(window)).toBe(true)

  act(window, drags.stopWindowDrag)
  expect(drags.isDragging(window)).toBe(false)
  // Listeners left on the window or its page would pile up with every further drag.
  expect([...window.eventNames(), ...window.webContents.eventNames()]).toEqual([])
  expect(vi.getTimerCount()).toBe(0)
})

test('a page that captures the pointer may pause its drag', () => {
  const { drags, moveCursor } = createScene()
  const window = createWindow()
  drags.startWindowDrag(window, { isPointerCaptured: true })
  moveCursor(200, 15)
  // Far beyond the 480 ms of rest that end a drag without pointer capture.
  vi.advanceTimersByTime(60_000)
  moveCursor(300, 15)
  expect(window.written.at(-1)).toEqual({ ...NORMAL, x: 220 })
  drags.stopWindowDrag(window)
})

test('windows are dragged independently', () => {
  const { drags, moveCursor } = createScene()
  const [window, other] = [createWindow(), createWindow()]
  drags.startWindowDrag(window)
  drags.startWindowDrag(other)
  window.emit('blur')
  moveCursor(200, 15)
  expect(window.written).toEqual([])
  expect(other.written).toEqual([{ ...NORMAL, x: 120 }])
})

// In the maximized row the restore is reported as begun but never happens, so the window is
// destroyed while the drag still waits for it.
test.each([NORMAL, MAXIMIZED])('the drag of a window that is destroyed ends: %o', bounds => {
  const { drags, moveCursor } = createScene({ restoreWindowsWindow: () => true })
  const window = createWindow(bounds)
  drags.startWindowDrag(window)
  moveCursor(200, 15)
  // Emits no event, so the drag can notice the loss only by asking isDestroyed.
  window.destroy()
  moveCursor(300, 15)
  expect(drags.isDragging(window)).toBe(false)
  expect(vi.getTimerCount()).toBe(0)
})

/** Half as wide, and so held at half the distance from its left edge. */
const UNDER_CURSOR = { x: 100, y: 0, ...SIZE }

test.each([
  ['the system restores it later', { isNative: true, isAtOnce: false }],
  ['the system restores it at once', { isNative: true, isAtOnce: true }],
  ['it restores itself', { isNative: false, isAtOnce: true }],
])('a maximized window is put under the cursor: %s', (_case, { isNative, isAtOnce }) => {
  const window = createWindow(MAXIMIZED)
  // Returning false means that the system does not restore the window, and the drag has to call
  // unmaximize itself.
  const restoreWindowsWindow = vi.fn((_window: DraggedWindow) => {
    if (isNative && isAtOnce) window.unmaximize()
    return isNative
  })
  const { drags, moveCursor } = createScene({ restoreWindowsWindow })
  const onDragStarted = vi.fn()
  drags.startWindowDrag(window, { onDragStarted })
  moveCursor(200, 15)
  expect(onDragStarted).toHaveBeenCalledOnce()
  expect(restoreWindowsWindow.mock.calls).toEqual([[window]])
  // Until the window is restored, a blur does not end the drag, and neither cursor moves nor the
  // passing of 150 ms write bounds to a window that is still maximized.
  if (!isAtOnce) {
    window.emit('blur')
    moveCursor(230, 15)
    vi.advanceTimersByTime(200)
    expect(window.written).toEqual([])
    window.unmaximize()
  }
  // The cursor at 200 is 200 / 1800 along the maximized width, which is 100 of 900, so x is 200 -
  // 100. The late case gives the same place, although the cursor has meanwhile gone to 230.
  expect(window.written).toEqual([UNDER_CURSOR])
  moveCursor(250, 20)
  expect(window.written.slice(1)).toEqual([{ ...UNDER_CURSOR, x: 150, y: 5 }])
  window.emit('blur')
  expect(drags.isDragging(window)).toBe(false)
})

test('a restored window whose event is lost is placed after 150 ms', () => {
  const { drags, moveCursor } = createScene({ restoreWindowsWindow: () => true })
  const window = createWindow(MAXIMIZED)
  drags.startWindowDrag(window)
  moveCursor(200, 15)
  window.unmaximize({ isSilent: true })
  // The 150 ms count from the tick that asked for the restore, which moveCursor has already let
  // pass.
  vi.advanceTimersByTime(149)
  expect(window.written).toEqual([])
  vi.advanceTimersByTime(1)
  expect(window.written).toEqual([UNDER_CURSOR])
})

test('the owner of a window may keep it on the display of the cursor', () => {
  const { drags, moveCursor } = createScene({
    dipToScreenPoint: ({ x, y }: Point) => ({ x: x * 2, y: y * 2 }),
    // These coordinates would turn up in the written bounds if the corner were converted back in
    // spite of keepOnCursorDisplay.
    screenToDipPoint: () => ({ x: -1, y: -1 }), // as for a point on another display
    getDisplayNearestPoint: () => ({ scaleFactor: 2 }) as Display,
  })
  const window = createWindow()
  const inside = { ...NORMAL, x: 0 }
  // Returning undefined accepts the target as it is: the first move writes x = 110 - 80 = 30,
  // while the second, at -10, is replaced.
  const constrainBounds = vi.fn((target: Rectangle) => (target.x < 0 ? inside : undefined))
  drags.startWindowDrag(window, { constrainBounds, keepOnCursorDisplay: true })
  moveCursor(110, 15)
  moveCursor(70, 15)
  expect(constrainBounds.mock.lastCall).toEqual([
    { ...NORMAL, x: -10 },
    { x: 70, y: 15 },
  ])
  expect(window.written).toEqual([{ ...NORMAL, x: 30 }, inside])
})

type FakeWindow = ReturnType<typeof createWindow>

function createWindow(bounds = NORMAL) {
  // Compares identity, so a copy of MAXIMIZED would make a window that is not maximized.
  let isMaximized = bounds === MAXIMIZED
  let isDestroyed = false
  const written: Rectangle[] = []
  const alive = <T>(value: T) => {
    if (isDestroyed) throw new Error('Object has been destroyed')
    return value
  }
  const window = Object.assign(new EventEmitter(), {
    webContents: new EventEmitter(),
    written,
    destroy() {
      isDestroyed = true
    },
    isDestroyed: () => isDestroyed,
    isMaximized: () => alive(isMaximized),
    // Stays at the first bounds whatever setBounds records, so a drag that read its position back
    // would go wrong here.
    getBounds: () => alive(bounds),
    getNormalBounds: () => alive(NORMAL),
    setBounds: (next: Rectangle) => void alive(written).push(next),
    unmaximize({ isSilent = false } = {}) {
      isMaximized = alive(false)
      if (!isSilent) window.emit('unmaximize')
    },
  })
  return window as typeof window & DraggedWindow
}

function createScene({
  restoreWindowsWindow = () => false,
  ...conversions
}: Partial<WindowDragServices & WindowDragServices['screen']> = {}) {
  let cursor = PRESS
  const screen = { getCursorScreenPoint: () => cursor, ...conversions }
  return {
    drags: createWindowDrags({ screen, restoreWindowsWindow }),
    // One cursor serves all windows of a scene, and the tick that follows lets each running drag
    // see it.
    moveCursor(x: number, y: number) {
      cursor = { x, y }
      vi.advanceTimersByTime(TICK)
    },
  }
}

function sendInput(page: EventEmitter, type: string) {
  page.emit('input-event', {}, { type })
}
