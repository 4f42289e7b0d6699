/*
 * Checks how a window's place is saved to a file and turned into the plan for the next window. The
 * files are real and lie in a temporary folder; the clock is faked, and an event emitter plays the
 * window. A test changes `state`, which the emitter's methods read, then emits `move`, `resize` or
 * `close` and reads the file back.
 */
import { EventEmitter } from 'node:events'
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import type { BrowserWindow } from 'electron'
import { beforeEach, expect, test, vi } from 'vitest'
import {
  createWindowStateKeeper,
  readWindowState,
  resolveInitialWindow,
  writeWindowState,
} from './window-state'

const SCREEN = { x: 0, y: 0, width: 1366, height: 768 }
const PLACE = { x: 10, y: 20, width: 900, height: 700 }
/**
 * Expected whenever the saved bounds can't be used. It has no x and y, and it is maximized even if
 * the file says otherwise.
 */
const DEFAULT_PLAN = { width: 1280, height: 800, isMaximized: true }

let folder: string
let filePath: string
beforeEach(() => {
  vi.useFakeTimers()
  folder = fs.mkdtempSync(path.join(os.tmpdir(), 'window-state-'))
  // The `data` folder doesn't exist yet. Tests that only read create it themselves; the others
  // rely on saving to create it.
  filePath = path.join(folder, 'data', 'window-state.json')
  // Vitest runs the returned function after each test.
  return () => {
    vi.useRealTimers()
    fs.rmSync(folder, { recursive: true })
  }
})

// With x = 666 the window ends at 666 + 900 = 1566, which is 200 beyond the screen's 1366, so it
// moves back to 466. At 1316 only 50 pixels would show, and the place is dropped instead of moved.
// A width of 799.6 is refused although it would round to 800.
test.each([
  ['its saved place', PLACE, PLACE],
  ['a smaller display', { x: 0, y: 0, width: 3840, height: 2160 }, SCREEN],
  ['what reached out by 200', { ...PLACE, x: 666 }, { ...PLACE, x: 466 }],
  ['what is hardly visible', { ...PLACE, x: 1316 }, null],
  ['a display that is gone', { ...PLACE, x: 5000 }, null],
  ['too narrow a window', { ...PLACE, width: 799.6 }, null],
  ['a coordinate as text', { ...PLACE, x: '10' }, null],
  ['nothing', null, null],
])('a window opens after %s', (_, bounds, expected) => {
  fs.mkdirSync(path.dirname(filePath))
  fs.writeFileSync(filePath, JSON.stringify({ bounds, isMaximized: false }))
  const plan = resolveInitialWindow(readWindowState(filePath), [SCREEN])
  expect(plan).toEqual(expected ? { ...expected, isMaximized: false } : DEFAULT_PLAN)
})

// The text `null` is valid JSON, so catching parse errors alone would not cover it.
test.each(['', '{"bounds":{"x":1', 'null'])('the damaged file %j reads as nothing saved', text => {
  fs.mkdirSync(path.dirname(filePath))
  fs.writeFileSync(filePath, text)
  expect(readWindowState(filePath)).toEqual({ bounds: null, isMaximized: false })
})

test('saves once after the last move, and at once when the window is asked to close', () => {
  const { window, state } = openWindow()
  window.emit('move')
  vi.advanceTimersByTime(399)
  // Starts the wait of 400 ms again. After 399 + 399 = 798 ms there is still no file; one
  // millisecond later, 400 after this event, there is.
  window.emit('resize')
  vi.advanceTimersByTime(399)
  expect(fs.existsSync(filePath)).toBe(false)
  vi.advanceTimersByTime(1)
  expect(fs.readFileSync(filePath, 'utf8')).toBe(
    '{"bounds":{"x":10,"y":20,"width":900,"height":700},"isMaximized":false}',
  )
  state.bounds = { ...PLACE, x: 50 }
  window.emit('move')
  window.emit('close')
  expect(readWindowState(filePath).bounds).toEqual(state.bounds)
  // The last move had started a wait. If closing didn't cancel it, running the timers would create
  // the file again.
  fs.rmSync(filePath)
  vi.runAllTimers()
  expect(fs.existsSync(filePath)).toBe(false)
})

test('a maximized window keeps its last normal place; a hidden or full one saves nothing', () => {
  const { window, state } = openWindow()
  // Saves the normal place first, so that a wrong save in the loop would show as `SCREEN` in the
  // file.
  window.emit('close')
  state.bounds = SCREEN
  for (const change of ['isMinimized', 'isFullScreen', 'isDestroyed'] as const) {
    state[change] = true
    window.emit('close')
    state[change] = false
  }
  expect(readWindowState(filePath)).toEqual({ bounds: PLACE, isMaximized: false })
  // `getBounds` still returns `SCREEN` here, but the file must keep the place from before and
  // change only the flag.
  state.isMaximized = true
  window.emit('close')
  expect(readWindowState(filePath)).toEqual({ bounds: PLACE, isMaximized: true })
})

test('a window created hidden is maximized when first shown, and stays so in the file until then', () => {
  const { window, state, keeper } = openWindow()
  window.emit('close')
  // The result is false because maximizing is put off, not dropped.
  expect(keeper.applyInitialMaximize(window, { isMaximized: true, show: false })).toBe(false)
  // Until the window is shown, neither its present bounds nor its unmaximized state may replace
  // what is saved.
  state.bounds = { ...PLACE, width: 1280 }
  window.emit('close')
  expect(state.isMaximized).toBe(false)
  expect(readWindowState(filePath)).toEqual({ bounds: PLACE, isMaximized: true })

  expect(keeper.restoreDeferredMaximize(window)).toBe(true)
  expect(state.isMaximized).toBe(true)
  // The postponed maximizing is used up by the first call.
  expect(keeper.restoreDeferredMaximize(window)).toBe(false)
})

test('a window created shown is maximized at once', () => {
  const { window, state, keeper } = openWindow()
  expect(keeper.applyInitialMaximize(window, { isMaximized: false })).toBe(false)
  expect(state.isMaximized).toBe(false)
  expect(keeper.applyInitialMaximize(window, { isMaximized: true })).toBe(true)
  expect(state.isMaximized).toBe(true)
  expect(keeper.restoreDeferredMaximize(window)).toBe(false)
})

test('a folder that cannot be written costs nothing but the saved place', () => {
  // A file where the folder should be makes saving fail. `emit` runs its listeners directly, so an
  // exception from saving would fail the test at the next line.
  fs.writeFileSync(path.dirname(filePath), '')
  openWindow().window.emit('close')
  expect(readWindowState(filePath).bounds).toBeNull()
})

function openWindow() {
  const state = {
    bounds: PLACE,
    isDestroyed: false,
    isFullScreen: false,
    isMinimized: false,
    isMaximized: false,
  }
  const window = Object.assign(new EventEmitter(), {
    isDestroyed: () => state.isDestroyed,
    isFullScreen: () => state.isFullScreen,
    isMinimized: () => state.isMinimized,
    isMaximized: () => state.isMaximized,
    getBounds: () => state.bounds,
    // Changes only the flag: it emits no event and leaves the bounds alone, so a test must do both
    // itself.
    maximize: () => {
      state.isMaximized = true
    },
  }) as unknown as BrowserWindow & EventEmitter
  const keeper = createWindowStateKeeper()
  keeper.attachBoundsPersistence(window, { filePath })
  return { window, state, keeper }
}

test('a write that breaks off leaves the saved place whole', () => {
  writeWindowState(filePath, { bounds: PLACE, isMaximized: false })
  const write = fs.writeFileSync
  // Imitates a disk that fills up: part of the text reaches whichever file is being written, then
  // the call throws. The saved place survives only if the new text goes to another file first;
  // written straight to `filePath`, it would leave cut-off JSON there.
  const breaking = vi.spyOn(fs, 'writeFileSync').mockImplementationOnce(file => {
    write(file, '{"bou')
    throw new Error('ENOSPC')
  })
  writeWindowState(filePath, { bounds: SCREEN, isMaximized: true })
  breaking.mockRestore()
  expect(readWindowState(filePath)?.bounds).toEqual(PLACE)
})
