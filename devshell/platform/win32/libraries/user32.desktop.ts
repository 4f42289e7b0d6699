/** The top-level windows of the whole desktop: the client's own and those of other programs. */
import { activate } from '../../../window/window.ts'
import { windows } from '../../../window/window-list.ts'
import { changeOtherWindow, findOtherWindow, readOtherWindows } from '../../other-windows.ts'
import { handleOf, windowOf } from '../../window-handles.ts'

const GWL_STYLE = -16
const DESKTOP_WINDOW = 0x10

export const GetShellWindow = () => 0
export const GetDesktopWindow = () => DESKTOP_WINDOW

/** Another program's window, while there is one that came to the front after the client's. */
export function GetForegroundWindow() {
  const own = [...windows.keys()].find(window => window.isFocused())
  const other = readOtherWindows().at(-1)?.id
  // The client's focused window wins only while the last of the other windows is still the one
  // noted in activatedAbove. With 7 in both places the client's handle is returned; once 9 is
  // last, the answer is 9.
  if (own && other === windows.get(own)!.activatedAbove) return handleOf(own)
  return other ?? 0
}

export function SetForegroundWindow(handle: bigint) {
  const own = windowOf(handle)
  if (own) own.focus()
  else if (findOtherWindow(handle)) {
    changeOtherWindow(Number(handle), {})
    activate(null)
  } else return 0
  return 1
}

export function EnumWindows(
  visit: (handle: bigint, parameter: number) => number,
  parameter: number,
) {
  // The others are reversed because their last entry is the foremost, so the visit begins at the
  // front. The client's windows follow in the order of their map.
  const handles = [
    ...readOtherWindows()
      .reverse()
      .map(({ id }) => BigInt(id)),
    ...[...windows.keys()].map(handleOf),
  ]
  // A visit that returns 0 ends the enumeration, and the result is then 0 too.
  return Number(handles.every(handle => visit(handle, parameter)))
}

export const IsWindow = (handle: bigint) => Number(!!(windowOf(handle) ?? findOtherWindow(handle)))

/** True also for a minimized window. */
export function IsWindowVisible(handle: bigint) {
  const own = windowOf(handle)
  if (own) return Number(own.isVisible() || own.isMinimized())
  // A handle that belongs to no window counts as hidden.
  return Number((findOtherWindow(handle)?.state ?? 'hidden') !== 'hidden')
}

/**
 * The other programs are asked only if the handle is not the client's, since a plain false does
 * not pass the ??.
 */
export const IsIconic = (handle: bigint) =>
  Number(windowOf(handle)?.isMinimized() ?? findOtherWindow(handle)?.state === 'minimized')

export const IsZoomed = (handle: bigint) =>
  Number(windowOf(handle)?.isMaximized() ?? findOtherWindow(handle)?.isMaximized ?? false)

/**
 * The | 0 makes the result a signed 32-bit number, so a style of 0x80000000 comes out as
 * -2147483648. A handle not found gives 0.
 */
export const GetWindowLongW = (handle: bigint, index: number) =>
  (findOtherWindow(handle)?.[index === GWL_STYLE ? 'style' : 'extendedStyle'] ?? 0) | 0

export function GetWindowThreadProcessId(handle: bigint, processId: Buffer) {
  const pid = windowOf(handle) ? process.pid : findOtherWindow(handle)?.pid
  // Without a window the buffer keeps its old content, so callers must look at the result first.
  if (pid) processId.writeUInt32LE(pid)
  return pid ? 1 : 0
}

export function ShowWindowAsync(handle: number) {
  changeOtherWindow(handle, { state: 'normal' })
  return 1
}
