/**
 * The functions of the Windows window manager that the client calls. Their libraries are loaded at the first call, so
 * other systems never look for them.
 */
import type { BaseWindow } from 'electron'
import { codedError } from '../../lib/coded-error'
import { nativeFunction } from '../../lib/native-function'

/** Handles are integers as long as a pointer; 0 means none. Data that a call reads or writes is in a buffer. */
export interface WindowsNative {
  SetWindowPos(
    hwnd: bigint,
    insertAfter: number,
    x: number,
    y: number,
    width: number,
    height: number,
    flags: number,
  ): number
  ShowWindow(hwnd: bigint, command: number): number
  GetWindowRect(hwnd: bigint, rect: Buffer): number
  MonitorFromWindow(hwnd: bigint, flags: number): number | bigint
  GetMonitorInfoW(monitor: number | bigint, info: Buffer): number
  GetDpiForWindow(hwnd: bigint): number
  /** This function and the next return a negative value on failure. */
  DwmGetWindowAttribute(hwnd: bigint, attribute: number, value: Buffer, size: number): number
  DwmSetWindowAttribute(hwnd: bigint, attribute: number, value: Buffer, size: number): number
}

export type NativeWindow = Pick<BaseWindow, 'isDestroyed' | 'getNativeWindowHandle'>

export const windowsNative: WindowsNative = {
  SetWindowPos: bindWhenCalled(
    'user32.dll',
    'int SetWindowPos(intptr_t, intptr_t, int, int, int, int, uint32_t)',
  ),
  ShowWindow: bindWhenCalled('user32.dll', 'int ShowWindow(intptr_t, int)'),
  GetWindowRect: bindWhenCalled('user32.dll', 'int GetWindowRect(intptr_t, void *)'),
  MonitorFromWindow: bindWhenCalled('user32.dll', 'intptr_t MonitorFromWindow(intptr_t, uint32_t)'),
  GetMonitorInfoW: bindWhenCalled('user32.dll', 'int GetMonitorInfoW(intptr_t, void *)'),
  GetDpiForWindow: bindWhenCalled('user32.dll', 'uint32_t GetDpiForWindow(intptr_t)'),
  DwmGetWindowAttribute: bindWhenCalled(
    'dwmapi.dll',
    'int32_t DwmGetWindowAttribute(intptr_t, uint32_t, void *, uint32_t)',
  ),
  DwmSetWindowAttribute: bindWhenCalled(
    'dwmapi.dll',
    'int32_t DwmSetWindowAttribute(intptr_t, uint32_t, void *, uint32_t)',
  ),
}

function bindWhenCalled<Arguments extends unknown[], Result>(library: string, declaration: string) {
  const call = nativeFunction<Arguments, Result>(declaration)
  return (...args: Arguments) => call(library, ...args)
}

/** The window's HWND, from the bytes that Electron returns. */
export function windowHandle(window: NativeWindow): bigint {
  const handle = window.getNativeWindowHandle()
  // Pointers are 8 bytes wide on every Windows that the client runs on.
  const hwnd = handle.length === 8 ? handle.readBigInt64LE() : 0n
  if (hwnd === 0n) throw codedError('INVALID_HWND')
  return hwnd
}
