/*
 * Checks when the small buttons are applied and what happens when they cannot be. Most tests pass
 * a mocked library and a window made of event emitters, so that they can fire events and count the
 * calls. Time is faked throughout, because attaching schedules its repetitions with setTimeout.
 * The last test leaves the mock out and has the real binding load a library from disk, first a
 * damaged file and then one that gcc has built.
 */
import { execFileSync, spawnSync } from 'node:child_process'
import { EventEmitter } from 'node:events'
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import type { BrowserWindow } from 'electron'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import {
  applyCompactMacWindowButtons,
  attachCompactMacWindowButtons,
  LIBRARY_NAME,
  type MacButtonLibrary,
  prepareCompactMacWindowButtons,
} from './mac-window-buttons'

beforeEach(() => {
  vi.useFakeTimers()
})
afterEach(() => {
  vi.useRealTimers()
})

test('each event that lays the buttons out anew leads to six more applications', () => {
  const window = createWindow()
  const { native, ...options } = createOptions()
  expect(attachCompactMacWindowButtons(asBrowserWindow(window), { native, ...options })).toBe(true)
  // The first attempt is made at once, before any timer runs, and its result is what attaching
  // returns.
  expect(native.apply.mock.calls).toEqual([['/controls.dylib', 0x1234n]])

  // The waits are the steps between the default delays: 0, 50, 150, 500, 1000 and 2000 ms after
  // attaching. The immediate attempt is subtracted from each count.
  const applied = [0, 50, 100, 350, 500, 1000].map(wait => {
    vi.advanceTimersByTime(wait)
    return native.apply.mock.calls.length - 1
  })
  expect(applied).toEqual([1, 2, 3, 4, 5, 6])

  const triggers = [
    ...['ready-to-show', 'show', 'maximize', 'unmaximize', 'leave-full-screen'].map(
      event => () => window.emit(event),
    ),
    ...['dom-ready', 'did-finish-load'].map(event => () => window.webContents.emit(event)),
  ]
  for (const trigger of triggers) trigger()
  vi.runAllTimers()
  // One immediate attempt, six repetitions of it and six for each of the seven events make 49.
  expect(native.apply).toHaveBeenCalledTimes(1 + 6 + 7 * 6)
  window.emit('ready-to-show') // counts only once
  expect(vi.getTimerCount()).toBe(0)

  // The window goes away after the six timers are set. They still fire, but the library must not
  // be given the view of a destroyed window.
  window.emit('show')
  window.destroyed = true
  vi.runAllTimers()
  expect(native.apply).toHaveBeenCalledTimes(1 + 6 + 7 * 6)
})

test('answers false without a word where there is nothing to do', () => {
  const { native, log, findLibrary, ...options } = createOptions()
  const missing = { native, log, ...options, findLibrary: () => null }
  expect(prepareCompactMacWindowButtons(missing)).toBe(false)
  expect(applyCompactMacWindowButtons(createWindow(), missing)).toBe(false)

  const present = { native, log, ...options, findLibrary }
  // Seven bytes are too few for a 64-bit address, and eight zero bytes read as address 0, which
  // counts as no view.
  for (const handle of [Buffer.alloc(7, 1), Buffer.alloc(8)])
    expect(applyCompactMacWindowButtons(createWindow(handle), present)).toBe(false)
  expect(applyCompactMacWindowButtons(null, present)).toBe(false)

  // The cases above have looked for the library; from here on even the search would be wrong.
  findLibrary.mockClear()
  const elsewhere = { ...present, platform: 'win32' as const }
  const window = createWindow()
  expect(prepareCompactMacWindowButtons(elsewhere)).toBe(false)
  expect(applyCompactMacWindowButtons(window, elsewhere)).toBe(false)
  expect(attachCompactMacWindowButtons(asBrowserWindow(window), elsewhere)).toBe(false)
  // Attaching has to give up before it registers any listener.
  expect(window.eventNames()).toEqual([])
  expect(findLibrary).not.toHaveBeenCalled()
  expect(native.apply).not.toHaveBeenCalled()
  expect(log).not.toHaveBeenCalled()
})

/** The content view with this address takes the small buttons. */
const LIBRARY_SOURCE = `
#include <stdbool.h>
static bool prepared;
bool orvo_prepare_window_buttons_small(void) { return prepared = true; }
bool orvo_set_window_buttons_small(void *view) { return prepared && view == (void *)0x1234; }
`
/**
 * Without gcc, spawnSync reports a null status and does not throw, so the test is skipped.
 */
const hasCompiler = process.platform !== 'win32' && spawnSync('gcc', ['--version']).status === 0

test.skipIf(!hasCompiler)('calls the native library (needs gcc to build one)', context => {
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'mac-window-buttons-'))
  context.onTestFinished(() => fs.rmSync(folder, { recursive: true }))
  const library = path.join(folder, LIBRARY_NAME)
  const log = vi.fn()
  // No `native` here, so the calls go through the module's own binding.
  const options = { platform: 'darwin' as const, findLibrary: () => library, log }

  // Loading this file fails, and each of the two functions has to log that and answer false
  // instead of throwing.
  fs.writeFileSync(library, 'damaged')
  expect(prepareCompactMacWindowButtons(options)).toBe(false)
  expect(applyCompactMacWindowButtons(createWindow(), options)).toBe(false)
  expect(log.mock.calls).toEqual([
    [expect.stringMatching(/^\[window\] macOS 紧凑窗口按钮预安装失败: ./)],
    [expect.stringMatching(/^\[window\] macOS 紧凑窗口按钮应用失败: ./)],
  ])

  fs.rmSync(library)
  // The same path now holds a working library, so the failed attempts before must not have been
  // remembered.
  execFileSync('gcc', ['-shared', '-fPIC', '-x', 'c', '-', '-o', library], {
    input: LIBRARY_SOURCE,
  })
  // The order matters: the C code refuses every view until its prepare function has run.
  expect(prepareCompactMacWindowButtons(options)).toBe(true)
  expect(applyCompactMacWindowButtons(createWindow(), options)).toBe(true)
  // These bytes give an address other than 0x1234, so the false comes from the library itself.
  const other = Buffer.from([1, 2, 3, 4, 5, 6, 7, 8])
  expect(applyCompactMacWindowButtons(createWindow(other), options)).toBe(false)
})

/**
 * The address is read with its lowest byte first, so 0x34, 0x12 and six zeros give 0x1234, the one
 * view that the C code accepts.
 */
function createWindow(handle = Buffer.from([0x34, 0x12, 0, 0, 0, 0, 0, 0])) {
  const window = Object.assign(new EventEmitter(), {
    destroyed: false,
    // Reads the field at each call, so a test can destroy the window after attaching.
    isDestroyed: () => window.destroyed,
    getNativeWindowHandle: () => handle,
    webContents: new EventEmitter(),
  })
  return window
}

const asBrowserWindow = (window: object) => window as BrowserWindow

function createOptions() {
  return {
    platform: 'darwin' as const,
    findLibrary: vi.fn<() => string | null>(() => '/controls.dylib'),
    native: {
      prepare: vi.fn<MacButtonLibrary['prepare']>(() => true),
      apply: vi.fn<MacButtonLibrary['apply']>(() => true),
    },
    log: vi.fn<(line: string) => void>(),
  }
}
