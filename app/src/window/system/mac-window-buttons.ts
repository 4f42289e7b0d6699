/**
 * Small close, minimize and zoom buttons for macOS windows. A native library of the client places them. Without it, the
 * window has the system's normal buttons.
 */
import type { BrowserWindow, WebContents } from 'electron'
import { resolveBundledNativeLib } from '../../foundation/core/native-library'
import { errorMessage } from '../../lib/coded-error'
import { nativeFunction } from '../../lib/native-function'
import { watchNavigations } from '../navigation-watcher'

export const LIBRARY_NAME = 'liborvo_window_controls.dylib'

/** The system lays the buttons out anew at some moment after an event, and more than once. */
const RETRY_DELAYS_MS = [0, 50, 150, 500, 1000, 2000]

export interface MacButtonOptions {
  platform?: NodeJS.Platform
  arch?: NodeJS.Architecture
  findLibrary?: typeof resolveBundledNativeLib
  native?: MacButtonLibrary
  log?: (line: string) => void
}

/** The library's two functions; the path counts only for the first call of each. */
export interface MacButtonLibrary {
  prepare(libraryPath: string): boolean
  apply(libraryPath: string, view: bigint): boolean
}

type MacWindow = Pick<BrowserWindow, 'isDestroyed' | 'getNativeWindowHandle'>
type MacWindowWithEvents = MacWindow &
  Pick<BrowserWindow, 'on' | 'once'> & { webContents: WebContents }

const buttonLibrary: MacButtonLibrary = {
  prepare: nativeFunction<[], boolean>('bool orvo_prepare_window_buttons_small()'),
  apply: nativeFunction<[view: bigint], boolean>('bool orvo_set_window_buttons_small(intptr_t)'),
}

/** Call before each main window is created. */
export function prepareCompactMacWindowButtons(options: MacButtonOptions = {}): boolean {
  return callLibrary(options, '[window] macOS 紧凑窗口按钮预安装失败: ', (native, libraryPath) =>
    native.prepare(libraryPath),
  )
}

export function applyCompactMacWindowButtons(
  window: MacWindow | null | undefined,
  options: MacButtonOptions = {},
): boolean {
  return callLibrary(options, '[window] macOS 紧凑窗口按钮应用失败: ', (native, libraryPath) => {
    if (!window || window.isDestroyed()) return false
    const view = nativeViewPointer(window.getNativeWindowHandle())
    return view !== null && native.apply(libraryPath, view)
  })
}

/** Returns whether the first attempt has worked. It is repeated whenever the system may have moved the buttons. */
export function attachCompactMacWindowButtons(
  window: MacWindowWithEvents,
  {
    retryDelaysMs = RETRY_DELAYS_MS,
    ...options
  }: MacButtonOptions & { retryDelaysMs?: readonly number[] } = {},
): boolean {
  if ((options.platform ?? process.platform) !== 'darwin') return false
  const apply = () => applyCompactMacWindowButtons(window, options)
  const applyRepeatedly = () => {
    for (const delay of retryDelaysMs) setTimeout(apply, delay)
  }

  const applied = apply()
  applyRepeatedly()
  window.once('ready-to-show', applyRepeatedly)
  window.on('show', applyRepeatedly)
  window.on('maximize', applyRepeatedly)
  window.on('unmaximize', applyRepeatedly)
  window.on('leave-full-screen', applyRepeatedly)
  window.webContents.on('dom-ready', applyRepeatedly)
  watchNavigations(window.webContents, { loaded: applyRepeatedly })
  return applied
}

/** The address of the window's content view, or null if the handle contains none. */
export function nativeViewPointer(handle: Buffer): bigint | null {
  return (handle.length >= 8 && handle.readBigUInt64LE()) || null
}

function callLibrary(
  {
    platform = process.platform,
    arch,
    findLibrary = resolveBundledNativeLib,
    native = buttonLibrary,
    log = console.warn,
  }: MacButtonOptions,
  failureText: string,
  call: (native: MacButtonLibrary, libraryPath: string) => boolean,
): boolean {
  if (platform !== 'darwin') return false
  try {
    const libraryPath = findLibrary(LIBRARY_NAME, { platform, arch })
    return libraryPath !== null && call(native, libraryPath)
  } catch (error) {
    log(failureText + errorMessage(error))
    return false
  }
}
