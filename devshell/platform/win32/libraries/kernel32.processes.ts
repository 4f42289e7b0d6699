/** The real processes, and the played ones of other programs that have a window. A process's handle is its id. */
import fs from 'node:fs'
import { findOtherProcess } from '../../other-windows.ts'
import { SetLastError } from './kernel32.stdio.ts'

const ERROR_INVALID_PARAMETER = 87
const STILL_ACTIVE = 259

export function OpenProcess(_access: number, _inherit: number, pid: number) {
  if (findOtherProcess(pid) || startOf(pid)) return pid
  SetLastError(ERROR_INVALID_PARAMETER)
  return 0
}

export function GetExitCodeProcess(handle: number, code: Buffer) {
  code.writeUInt32LE(findOtherProcess(handle) || startOf(handle) ? STILL_ACTIVE : 0)
  return 1
}

export function GetProcessTimes(handle: number, created: Buffer) {
  const startedAt = findOtherProcess(handle)?.startedAt ?? startOf(handle)
  if (startedAt) created.writeBigUInt64LE(BigInt(startedAt))
  return startedAt ? 1 : 0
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

/** Counted from the start of the computer; 0 without such a process. */
function startOf(pid: number): number {
  const file = `/proc/${pid}/stat`
  if (!fs.existsSync(file)) return 0
  // The program's name, in parentheses, may itself hold blanks.
  return Number(fs.readFileSync(file, 'utf8').replace(/^.*\)/s, '').trim().split(' ')[19])
}

export const CloseHandle = () => 1
