/*
 * Runs the three window operations with a simulated window and mocked native calls, and checks the
 * arguments, the results and the log. The options set `platform` to Windows, so the tests don't
 * depend on the system they run on. Failures must end in `false` and, where something was tried, a
 * log line, but never in an exception.
 */
import { expect, test, vi } from 'vitest'
import { type WindowsNative, windowsNative } from './windows-native'
import {
  bringWindowsWindowForward,
  hideWindowsWindowBorder,
  restoreWindowsWindow,
} from './windows-window'

const HANDLE = Buffer.from([0x34, 0x12, 0, 0, 0, 0, 0, 0])
const WINDOWS_11 = '10.0.22000'

test.each([
  [1, 1, true],
  [0, 1, false],
  [1, 0, false],
])('lifts and lowers the window whatever the first call answers: %i, %i', (first, second, done) => {
  const options = createOptions()
  const { SetWindowPos } = options.native
  // With 0 as the first answer, the operation must still make the second call, though its result
  // is already false.
  SetWindowPos.mockReturnValueOnce(first).mockReturnValueOnce(second)
  expect(bringWindowsWindowForward(createWindow(), options)).toBe(done)
  // -1 puts the window among the topmost ones and -2 takes it out again. Flags 0x13 keep place and
  // size, so the zeros for them have no effect.
  expect(SetWindowPos.mock.calls).toEqual([
    [0x1234n, -1, 0, 0, 0, 0, 0x13],
    [0x1234n, -2, 0, 0, 0, 0, 0x13],
  ])
})

test('restoring counts as done for a window that was hidden before too', () => {
  const options = createOptions()
  // 0 says that the window was hidden before, not that the call failed.
  options.native.ShowWindow.mockReturnValue(0)
  expect(restoreWindowsWindow(createWindow(), options)).toBe(true)
  expect(options.native.ShowWindow.mock.calls).toEqual([[0x1234n, 9]])
})

// The build counts only within version 10: 99999 doesn't help version 6, and 1 is enough for
// version 11.
test.each([
  ['6.3.99999', 0],
  ['10.0.21999', 0],
  [WINDOWS_11, 1],
  ['11.0.1', 1],
])('Windows %s has %i border to hide', (osRelease, borders) => {
  const options = { ...createOptions(), osRelease }
  expect(hideWindowsWindowBorder(createWindow(), options)).toBe(borders === 1)
  // `Array(0).fill` gives an empty list, so older systems must get no call at all. The bytes are
  // 0xfffffffe in little-endian order.
  expect(options.native.DwmSetWindowAttribute.mock.calls).toEqual(
    Array(borders).fill([0x1234n, 34, Buffer.from([0xfe, 0xff, 0xff, 0xff]), 4]),
  )
})

test('a refused border colour is logged', () => {
  const options = { ...createOptions(), osRelease: WINDOWS_11 }
  options.native.DwmSetWindowAttribute.mockReturnValue(-2147024809)
  expect(hideWindowsWindowBorder(createWindow(), options)).toBe(false)
  expect(options.log.mock.calls).toEqual([
    ['[window-border] DwmSetWindowAttribute failed hresult=-2147024809'],
  ])
})

test.each([
  ['[window-front] native activation unavailable', 'SetWindowPos', bringWindowsWindowForward],
  ['[window-restore] native restore unavailable', 'ShowWindow', restoreWindowsWindow],
  [
    '[window-border] native border override unavailable:',
    'DwmSetWindowAttribute',
    hideWindowsWindowBorder,
  ],
] as const)('%s', (complaint, name, operation) => {
  // Only the border operation reads `osRelease`. Without it, that operation would take the release
  // of the machine running the test and might return before it reaches the native call.
  const options = { ...createOptions(), osRelease: WINDOWS_11 }
  const call = options.native[name]
  expect(operation(createWindow(), { ...options, platform: 'darwin' })).toBe(false)
  // The handle of a destroyed window can't be read without an exception, which would be logged.
  // The empty log shows that `isDestroyed` is asked first.
  expect(operation(createWindow({ isDestroyed: true }), options)).toBe(false)
  expect(options.log).not.toHaveBeenCalled()

  // The zero handle is refused before the native function is reached, and the refusal is caught
  // and logged.
  expect(operation(createWindow({ handle: Buffer.alloc(8) }), options)).toBe(false)
  expect(call).not.toHaveBeenCalled()
  call.mockImplementation(() => {
    throw new Error('no such function')
  })
  expect(operation(createWindow(), options)).toBe(false)
  expect(options.log.mock.calls).toEqual([
    [`${complaint} INVALID_HWND`],
    [`${complaint} no such function`],
  ])
})

function createWindow({ isDestroyed = false, handle = HANDLE } = {}) {
  return {
    isDestroyed: () => isDestroyed,
    getNativeWindowHandle() {
      if (isDestroyed) throw new Error('Object has been destroyed')
      return handle
    },
  }
}

/**
 * Makes new mocks for each test, so that calls and answers don't carry over.
 */
function createOptions() {
  const native = {
    ...windowsNative,
    SetWindowPos: vi.fn<WindowsNative['SetWindowPos']>(() => 1),
    ShowWindow: vi.fn<WindowsNative['ShowWindow']>(() => 1),
    DwmSetWindowAttribute: vi.fn<WindowsNative['DwmSetWindowAttribute']>(() => 0),
  }
  return { platform: 'win32' as const, native, log: vi.fn<(line: string) => void>() }
}
