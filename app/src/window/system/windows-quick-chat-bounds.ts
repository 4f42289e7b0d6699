/**
 * Keeps the quick-chat window within its display and its maximum width. It calculates in physical pixels: a size that
 * Electron converts to device-independent pixels and back becomes larger, so the window would grow at each
 * notification.
 */
import { isDeepStrictEqual } from 'node:util'
import type { Rectangle } from 'electron'
import { codedError } from '../../lib/coded-error'
import {
  type NativeWindow,
  type WindowsNative,
  windowHandle,
  windowsNative,
} from './windows-native'

const SWP_NOSIZE = 0x0001
const SWP_NOZORDER_NOACTIVATE = 0x0014
const MONITOR_DEFAULTTONEAREST = 2
const DWMWA_EXTENDED_FRAME_BOUNDS = 9
const RECT_SIZE = 16
const MONITORINFO_SIZE = 40
const MONITORINFO_WORK_AREA = 20

export interface Measurement {
  /** With the invisible borders by which the user resizes the window. */
  outer: Rectangle
  /** The frame as the user sees it. */
  visible: Rectangle
  workArea: Rectangle
  dpi: number
}

/** The operations throw errors with a code as their message. After one, the caller must not set other bounds. */
export function createWindowsQuickChatBounds(
  window: NativeWindow,
  { native = windowsNative }: { native?: WindowsNative } = {},
) {
  let settled: { measurement: Measurement; maxWidth: number } | undefined

  return {
    /** The width is in device-independent pixels. */
    apply(maxWidth: number) {
      const hwnd = windowHandle(window)
      const measurement = measure(native, hwnd)
      if (isDeepStrictEqual({ measurement, maxWidth }, settled)) return
      const target = constrainPhysically(measurement, maxWidth)
      if (isDeepStrictEqual(target, measurement.outer)) return

      moveWindow(native, hwnd, measurement.outer, target)
      // Remembers the bounds that the window really has. If it can't be as small as needed, it would otherwise be
      // corrected again at each notification.
      settled = { measurement: measure(native, hwnd), maxWidth }
    },

    /** Makes the next call correct the window even if nothing has changed. */
    reset() {
      settled = undefined
    },
  }
}

/** The outer bounds with which the visible frame lies within the work area. */
export function constrainPhysically(
  { outer, visible, workArea, dpi }: Measurement,
  maxWidth: number,
): Rectangle {
  const width = Math.min(visible.width, Math.round((maxWidth * dpi) / 96), workArea.width)
  const height = Math.min(visible.height, workArea.height)
  const right = workArea.x + workArea.width
  const bottom = workArea.y + workArea.height
  const x = Math.max(workArea.x, Math.min(visible.x, right - width))
  const y = Math.max(workArea.y, Math.min(visible.y, bottom - height))
  return {
    x: outer.x + x - visible.x,
    y: outer.y + y - visible.y,
    width: outer.width + width - visible.width,
    height: outer.height + height - visible.height,
  }
}

function measure(native: WindowsNative, hwnd: bigint): Measurement {
  const outer = Buffer.alloc(RECT_SIZE)
  const visible = Buffer.alloc(RECT_SIZE)
  const monitorInfo = Buffer.alloc(MONITORINFO_SIZE)
  monitorInfo.writeUInt32LE(MONITORINFO_SIZE)

  const monitor = native.MonitorFromWindow(hwnd, MONITOR_DEFAULTTONEAREST)
  const dpi = native.GetDpiForWindow(hwnd)
  const measured =
    monitor &&
    dpi &&
    native.GetWindowRect(hwnd, outer) &&
    native.GetMonitorInfoW(monitor, monitorInfo) &&
    native.DwmGetWindowAttribute(hwnd, DWMWA_EXTENDED_FRAME_BOUNDS, visible, RECT_SIZE) >= 0
  if (!measured) throw codedError('MEASURE_FAILED')

  return {
    outer: readRectangle(outer),
    visible: readRectangle(visible),
    workArea: readRectangle(monitorInfo, MONITORINFO_WORK_AREA),
    dpi,
  }
}

/** Windows returns the positions of the four edges. */
function readRectangle(bytes: Buffer, offset = 0): Rectangle {
  const x = bytes.readInt32LE(offset)
  const y = bytes.readInt32LE(offset + 4)
  const width = bytes.readInt32LE(offset + 8) - x
  const height = bytes.readInt32LE(offset + 12) - y
  if (width <= 0 || height <= 0) throw codedError('INVALID_RECT')
  return { x, y, width, height }
}

function moveWindow(native: WindowsNative, hwnd: bigint, from: Rectangle, to: Rectangle) {
  const { x, y, width, height } = to
  const done =
    width === from.width && height === from.height
      ? native.SetWindowPos(hwnd, 0, x, y, 0, 0, SWP_NOZORDER_NOACTIVATE | SWP_NOSIZE)
      : native.SetWindowPos(hwnd, 0, x, y, width, height, SWP_NOZORDER_NOACTIVATE)
  if (!done) throw codedError('POSITION_FAILED')
}
