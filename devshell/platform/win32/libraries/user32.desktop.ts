/** The top-level windows of the whole desktop: the client's own and those of other programs. */
import { stackedWindows, windows } from '../../../window/window-list.ts'
import { changeOtherWindow, findOtherWindow, readOtherWindows } from '../../other-windows.ts'
import { handleOf, windowOf } from '../../window-handles.ts'

const GWL_STYLE = -16
const DESKTOP_WINDOW = 0x10

export const GetShellWindow = () => 0
export const GetDesktopWindow = () => DESKTOP_WINDOW

/** Another program's window, while there is one. */
export function GetForegroundWindow() {
  const own = stackedWindows().find(window => window.isFocused()) ?? stackedWindows()[0]
  return readOtherWindows().at(-1)?.id ?? (own ? handleOf(own) : 0)
}

export function EnumWindows(
  visit: (handle: bigint, parameter: number) => number,
  parameter: number,
) {
  const handles = [
    ...readOtherWindows()
      .reverse()
      .map(({ id }) => BigInt(id)),
    ...[...windows.keys()].map(handleOf),
  ]
  return Number(handles.every(handle => visit(handle, parameter)))
}

export const IsWindow = (handle: bigint) => Number(!!(windowOf(handle) ?? findOtherWindow(handle)))

export const IsWindowVisible = (handle: bigint) =>
  Number(windowOf(handle)?.isVisible() ?? (findOtherWindow(handle)?.state ?? 'hidden') !== 'hidden')

export const IsIconic = (handle: bigint) =>
  Number(windowOf(handle)?.isMinimized() ?? findOtherWindow(handle)?.state === 'minimized')

export const IsZoomed = (handle: bigint) =>
  Number(windowOf(handle)?.isMaximized() ?? findOtherWindow(handle)?.isMaximized ?? false)

export const GetWindowLongW = (handle: bigint, index: number) =>
  (findOtherWindow(handle)?.[index === GWL_STYLE ? 'style' : 'extendedStyle'] ?? 0) | 0

export function GetWindowThreadProcessId(handle: bigint, processId: Buffer) {
  const pid = windowOf(handle) ? process.pid : findOtherWindow(handle)?.pid
  if (pid) processId.writeUInt32LE(pid)
  return pid ? 1 : 0
}

export function ShowWindowAsync(handle: number) {
  changeOtherWindow(handle, { state: 'normal' })
  return 1
}
