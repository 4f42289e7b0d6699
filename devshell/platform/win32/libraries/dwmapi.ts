/** The desktop window manager. Windows have no invisible borders here, and attributes that are set show nowhere. */
import { windowOf } from '../../window-handles.ts'
import { GetWindowRect } from './user32.windows.ts'

const DWMWA_EXTENDED_FRAME_BOUNDS = 9
const E_HANDLE = 0x80070006 | 0
const E_INVALIDARG = 0x80070057 | 0

export function DwmGetWindowAttribute(handle: bigint, attribute: number, value: Buffer) {
  if (attribute !== DWMWA_EXTENDED_FRAME_BOUNDS) return E_INVALIDARG
  return GetWindowRect(handle, value) ? 0 : E_HANDLE
}

export const DwmSetWindowAttribute = (handle: bigint) => (windowOf(handle) ? 0 : E_HANDLE)
