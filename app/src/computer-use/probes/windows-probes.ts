/** Read-only questions to Windows about another program's process and window, and the restore of a minimised one. */
import { nativeFunction } from '../../lib/native-function'
import { isPid, type ProcessState, type WindowState } from './states'
import { normalizeWindowsExecutable } from './windows-paths'

const KERNEL32 = 'kernel32.dll'
const USER32 = 'user32.dll'
const PROCESS_QUERY_LIMITED_INFORMATION = 0x1000
const ERROR_INVALID_PARAMETER = 87
const STILL_ACTIVE = 259
const MAX_PATH_UNITS = 32_768
export const SW_RESTORE = 9

type Handle = number | bigint
const GetLastError = nativeFunction<[], number>('uint32_t __stdcall GetLastError()')
const OpenProcess = nativeFunction<[number, 0, number], Handle>(
  'intptr_t __stdcall OpenProcess(uint32_t, int, uint32_t)',
)
const CloseHandle = nativeFunction<[Handle], number>('int __stdcall CloseHandle(intptr_t)')
const GetExitCodeProcess = nativeFunction<[Handle, Buffer], number>(
  'int __stdcall GetExitCodeProcess(intptr_t, void *)',
)
const GetProcessTimes = nativeFunction<[Handle, Buffer, Buffer, Buffer, Buffer], number>(
  'int __stdcall GetProcessTimes(intptr_t, void *, void *, void *, void *)',
)
const QueryFullProcessImageNameW = nativeFunction<[Handle, 0, Buffer, Buffer], number>(
  'int __stdcall QueryFullProcessImageNameW(intptr_t, uint32_t, void *, void *)',
)
const IsWindow = nativeFunction<[Handle], number>('int __stdcall IsWindow(intptr_t)')
const IsWindowVisible = nativeFunction<[Handle], number>('int __stdcall IsWindowVisible(intptr_t)')
const IsIconic = nativeFunction<[Handle], number>('int __stdcall IsIconic(intptr_t)')
const GetWindowThreadProcessId = nativeFunction<[Handle, Buffer], number>(
  'uint32_t __stdcall GetWindowThreadProcessId(intptr_t, void *)',
)
const ShowWindowAsync = nativeFunction<[Handle, number], number>(
  'int __stdcall ShowWindowAsync(intptr_t, int)',
)

export function getWindowsProcessExecutablePath(pid: number): string | undefined {
  return withProcess(pid, readImageName, undefined)
}

export function getWindowsProcessState(pid: number): ProcessState {
  const exited = { status: 'exited', pid } as const
  const read = (handle: Handle): ProcessState | undefined => {
    const [exitCode, created, unused] = [Buffer.alloc(4), Buffer.alloc(8), Buffer.alloc(8)]
    if (!GetExitCodeProcess(KERNEL32, handle, exitCode)) return
    if (exitCode.readUInt32LE() !== STILL_ACTIVE) return exited
    if (!GetProcessTimes(KERNEL32, handle, created, unused, unused, unused)) return
    const identity = normalizeWindowsExecutable(readImageName(handle))
    const startToken = String(created.readBigUInt64LE())
    return identity
      ? { status: 'running', pid, identity, startToken, startTime: startToken }
      : undefined
  }
  return withProcess(pid, read, exited) ?? { status: 'unknown', pid }
}

/** Everything is read twice around the state: Windows may give a closed window's handle to another one. */
export function getWindowsWindowState(windowId: number): WindowState | undefined {
  return askAboutWindow(windowId, (): WindowState | undefined => {
    if (!IsWindow(USER32, windowId)) return { exists: false }
    const pid = ownerOf(windowId)
    if (!pid) return
    const visible = !!IsWindowVisible(USER32, windowId)
    const iconic = !!IsIconic(USER32, windowId)
    if (!IsWindow(USER32, windowId)) return { exists: false }
    return ownerOf(windowId) === pid ? { exists: true, pid, visible, iconic } : undefined
  })
}

/** Only restores: a plain show would bypass the application's own handling of a window that it has hidden. */
export function showWindowsWindow(windowId: number, command: number): boolean {
  return (
    command === SW_RESTORE &&
    !!askAboutWindow(windowId, () => ShowWindowAsync(USER32, windowId, command))
  )
}

function withProcess<Result>(
  pid: number,
  read: (handle: Handle) => Result,
  whenMissing: Result,
): Result | undefined {
  if (!isPid(pid, 2 ** 32 - 1)) return
  return askWindows(() => {
    GetLastError(KERNEL32) // binding it after the failed call could overwrite that call's error
    const handle = OpenProcess(KERNEL32, PROCESS_QUERY_LIMITED_INFORMATION, 0, pid)
    if (!handle) return GetLastError(KERNEL32) === ERROR_INVALID_PARAMETER ? whenMissing : undefined
    try {
      return read(handle)
    } finally {
      CloseHandle(KERNEL32, handle)
    }
  })
}

function readImageName(handle: Handle): string | undefined {
  const name = Buffer.alloc(2 * MAX_PATH_UNITS)
  const size = Buffer.alloc(4)
  size.writeUInt32LE(MAX_PATH_UNITS)
  const units = QueryFullProcessImageNameW(KERNEL32, handle, 0, name, size) && size.readUInt32LE()
  return units >= 1 && units <= MAX_PATH_UNITS ? name.toString('utf16le', 0, 2 * units) : undefined
}

function ownerOf(windowId: number): number {
  const pid = Buffer.alloc(4)
  return GetWindowThreadProcessId(USER32, windowId, pid) && pid.readUInt32LE()
}

function askAboutWindow<Result>(windowId: number, ask: () => Result) {
  return Number.isSafeInteger(windowId) && windowId > 0 ? askWindows(ask) : undefined
}

function askWindows<Result>(ask: () => Result): Result | undefined {
  try {
    return process.platform === 'win32' ? ask() : undefined
  } catch {
    return // undecided, which no caller takes for "gone"
  }
}
