/**
 * What Electron's own calls cannot do to a window on Windows. Every operation returns whether it
 * was done, and false on other systems.
 */
import os from 'node:os'
import { errorMessage } from '../../lib/coded-error'
import {
  type NativeWindow,
  type WindowsNative,
  windowHandle,
  windowsNative,
} from './windows-native'

const HWND_TOPMOST = -1
const HWND_NOTOPMOST = -2
const SWP_NOMOVE_NOSIZE_NOACTIVATE = 0x0013
const SW_RESTORE = 9
const DWMWA_BORDER_COLOR = 34
const DWMWA_COLOR_NONE = 0xfffffffe
const FIRST_WINDOWS_11_BUILD = 22000

export interface WindowsWindowOptions {
  platform?: NodeJS.Platform
  log?: (line: string) => void
  native?: WindowsNative
}

/** Puts the window above all others without activating it. The caller does that afterwards. */
export function bringWindowsWindowForward(
  window: NativeWindow,
  options: WindowsWindowOptions = {},
): boolean {
  return callNative(
    window,
    options,
    '[window-front] native activation unavailable',
    (native, hwnd) => {
      const place = (insertAfter: number) =>
        native.SetWindowPos(hwnd, insertAfter, 0, 0, 0, 0, SWP_NOMOVE_NOSIZE_NOACTIVATE) !== 0
      // The second call is made even when the first failed, or the window could stay on top for good.
      const raised = place(HWND_TOPMOST)
      return place(HWND_NOTOPMOST) && raised
    },
  )
}

/**
 * Restores a maximized window the way the system's title bar does. While the mouse button is held,
 * Windows may ignore Electron's own call.
 */
export function restoreWindowsWindow(
  window: NativeWindow,
  options: WindowsWindowOptions = {},
): boolean {
  return callNative(
    window,
    options,
    '[window-restore] native restore unavailable',
    (native, hwnd) => {
      native.ShowWindow(hwnd, SW_RESTORE) // returns whether the window was visible before
      return true
    },
  )
}

/** Windows 11 draws a coloured line around windows. Corners, shadow and resize frame stay. */
export function hideWindowsWindowBorder(
  window: NativeWindow,
  {
    osRelease = os.release(),
    log = () => {},
    ...options
  }: WindowsWindowOptions & { osRelease?: string } = {},
): boolean {
  if (!isWindows11(osRelease)) return false
  return callNative(
    window,
    { ...options, log },
    '[window-border] native border override unavailable:',
    (native, hwnd) => {
      const color = Buffer.alloc(4)
      color.writeUInt32LE(DWMWA_COLOR_NONE)
      const hresult = native.DwmSetWindowAttribute(hwnd, DWMWA_BORDER_COLOR, color, color.length)
      if (hresult < 0) log(`[window-border] DwmSetWindowAttribute failed hresult=${hresult}`)
      return hresult >= 0
    },
  )
}

export function isWindows11(osRelease: string): boolean {
  const [major = 0, , build = 0] = osRelease.split('.').map(Number)
  return major > 10 || (major === 10 && build >= FIRST_WINDOWS_11_BUILD)
}

function callNative(
  window: NativeWindow,
  { platform = process.platform, native = windowsNative, log = console.warn }: WindowsWindowOptions,
  complaint: string,
  call: (native: WindowsNative, hwnd: bigint) => boolean,
): boolean {
  if (platform !== 'win32' || window.isDestroyed()) return false
  try {
    return call(native, windowHandle(window))
  } catch (error) {
    log(`${complaint} ${errorMessage(error)}`)
    return false
  }
}
