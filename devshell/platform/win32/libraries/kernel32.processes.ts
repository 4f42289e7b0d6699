/** The processes of other programs that have a window. A process's handle is its id. */
import { findOtherProcess } from '../../other-windows.ts'
import { SetLastError } from './kernel32.stdio.ts'

const ERROR_INVALID_PARAMETER = 87
const STILL_ACTIVE = 259

export function OpenProcess(_access: number, _inherit: number, pid: number) {
  if (findOtherProcess(pid)) return pid
  SetLastError(ERROR_INVALID_PARAMETER)
  return 0
}

export function GetExitCodeProcess(handle: number, code: Buffer) {
  code.writeUInt32LE(findOtherProcess(handle) ? STILL_ACTIVE : 0)
  return 1
}

export function GetProcessTimes(handle: number, created: Buffer) {
  const owner = findOtherProcess(handle)
  if (owner) created.writeBigUInt64LE(BigInt(owner.startedAt))
  return owner ? 1 : 0
}

export function QueryFullProcessImageNameW(
  handle: number,
  _flags: number,
  path: Buffer,
  units: Buffer,
) {
  const executable = findOtherProcess(handle)?.executable
  if (!executable || executable.length >= units.readUInt32LE()) return 0
  units.writeUInt32LE(path.write(executable, 'utf16le') / 2)
  return 1
}

export const CloseHandle = () => 1
