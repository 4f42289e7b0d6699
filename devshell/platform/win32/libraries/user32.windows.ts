/** The window manager's functions for devshell's windows and displays. Windows counts in physical pixels. */
import type { BrowserWindow, Rectangle } from 'electron'
import { screen } from '../../../desktop/screen.ts'
import { findOtherWindow } from '../../other-windows.ts'
import { windowOf } from '../../window-handles.ts'

const SWP_NOSIZE = 0x0001
const SWP_NOMOVE = 0x0002
const SWP_NOZORDER = 0x0004
const HWND_TOPMOST = -1
const SW_RESTORE = 9
const MONITORINFO_SIZE = 40

const displayOf = (window: BrowserWindow) => screen.getDisplayMatching(window.getBounds())
const boundsOf = (handle: bigint | number) =>
  windowOf(handle)?.getBounds() ?? findOtherWindow(handle)?.bounds

/** A function whose first argument is a window; it returns 0 for a handle of none. */
function ofWindow<Rest extends unknown[]>(call: (window: BrowserWindow, ...rest: Rest) => number) {
  return (handle: bigint | number, ...rest: Rest) => {
    const window = windowOf(handle)
    return window ? call(window, ...rest) : 0
  }
}

export const SetWindowPos = ofWindow((window, insertAfter: number, ...values: number[]) => {
  // The flags come last, so taking them off leaves x, y, width and height in values.
  const flags = values.pop()!
  // Physical pixels become Electron's scaled ones: at a factor of 1.5, 300 becomes 200. The factor
  // is that of the display the window is on before it moves.
  const [x, y, width, height] = values.map(value =>
    Math.round(value / displayOf(window).scaleFactor),
  )
  if (!(flags & SWP_NOMOVE)) window.setBounds({ x, y })
  if (!(flags & SWP_NOSIZE)) window.setBounds({ width, height })
  if (flags & SWP_NOZORDER) return 1
  // Of the negative values, -1 puts the window on top for good and the others end that. From 0 up
  // the state stays as it is, and the window is only raised.
  if (insertAfter < 0) window.setAlwaysOnTop(Number(insertAfter) === HWND_TOPMOST)
  window.moveTop()
  return 1
})

export const ShowWindow = ofWindow((window, command: number) => {
  if (command !== SW_RESTORE) throw new Error(`not available in devshell: ShowWindow(${command})`)
  // Read before show() changes it, because the result tells the earlier visibility.
  const wasVisible = window.isVisible()
  // One step at a time: a minimized window that was maximized is not unmaximized in the same call.
  if (window.isMinimized()) window.restore()
  else window.unmaximize()
  window.show()
  return Number(wasVisible)
})

export function GetWindowRect(handle: bigint | number, rect: Buffer) {
  const bounds = boundsOf(handle)
  if (bounds) writeRectangle(rect, bounds, screen.getDisplayMatching(bounds).scaleFactor)
  return bounds ? 1 : 0
}

/** The windows that have said why the session must not end yet. */
export const shutdownBlockers = new WeakSet<BrowserWindow>()

export const ShutdownBlockReasonCreate = ofWindow((window, _reason: string) => {
  shutdownBlockers.add(window)
  return 1
})

/**
 * 96 is the density at a factor of 1, so 1.5 gives 144.
 */
export const GetDpiForWindow = ofWindow(window => 96 * displayOf(window).scaleFactor)

/** A monitor's handle is its display's id. */
export function MonitorFromWindow(handle: bigint | number) {
  const bounds = boundsOf(handle)
  return bounds ? screen.getDisplayMatching(bounds).id : 0
}

export function GetMonitorInfoW(monitor: bigint | number, info: Buffer) {
  const display = screen.getAllDisplays().find(({ id }) => id === Number(monitor))
  // The caller must have put the structure's size into its first four bytes; less than 40 is
  // refused before anything is written.
  if (!display || info.readUInt32LE() < MONITORINFO_SIZE) return 0
  // The monitor's rectangle starts at byte 4, the work area at 20, and the flag for the primary
  // display is at 36.
  writeRectangle(info.subarray(4), display.bounds, display.scaleFactor)
  writeRectangle(info.subarray(20), display.workArea, display.scaleFactor)
  info.writeUInt32LE(Number(display === screen.getPrimaryDisplay()), 36)
  return 1
}

function writeRectangle(rect: Buffer, { x, y, width, height }: Rectangle, scaleFactor: number) {
  // Writes left, top, right and bottom, each rounded by itself. With x 10, width 101 and factor
  // 1.5, left is 15 and right is 167, so neighbouring rectangles share their edge.
  for (const [index, edge] of [x, y, x + width, y + height].entries())
    rect.writeInt32LE(Math.round(edge * scaleFactor), index * 4)
}
