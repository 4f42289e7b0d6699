/** The calls into Windows that describe other programs' windows. Rectangles are in physical pixels. */
import { lazy } from '../../lib/lazy'
import { nativeFunction } from '../../lib/native-function'
import { windowsNative } from '../../window/system/windows-native'

const GWL_STYLE = -16
const GWL_EXSTYLE = -20
const DWMWA_CLOAKED = 14
const MONITOR_DEFAULTTONEAREST = 2
/**
 * Four bytes of size, two rectangles of 16 bytes each and four bytes of flags.
 */
const MONITORINFO_SIZE = 40
const PROCESS_QUERY_LIMITED_INFORMATION = 0x1000
/**
 * Counted in UTF-16 units of two bytes, hence the doubled buffer.
 */
const PATH_UNITS = 32768

export interface Edges {
  left: number
  top: number
  right: number
  bottom: number
}

/**
 * koffi returns a pointer-sized integer as a number or a bigint, depending on its magnitude.
 * Handles go through BigInt before they leave, because 5 === 5n is false.
 */
type Handle = number | bigint

const EnumWindows = user32<[(hwnd: Handle) => number, 0]>(
  'int EnumWindows(FullscreenWindowVisitor *, intptr_t)',
)
const IsWindowVisible = user32<[bigint]>('int IsWindowVisible(intptr_t)')
const IsIconic = user32<[bigint]>('int IsIconic(intptr_t)')
const IsZoomed = user32<[bigint]>('int IsZoomed(intptr_t)')
const GetWindowLongW = user32<[bigint, number]>('int32_t GetWindowLongW(intptr_t, int)')
const GetWindowThreadProcessId = user32<[bigint, Buffer]>(
  'uint32_t GetWindowThreadProcessId(intptr_t, void *)',
)
const GetShellWindow = user32<[]>('intptr_t GetShellWindow()')
const GetDesktopWindow = user32<[]>('intptr_t GetDesktopWindow()')
const GetForegroundWindow = user32<[]>('intptr_t GetForegroundWindow()')
const OpenProcess = nativeFunction<[number, 0, number], Handle>(
  'intptr_t OpenProcess(uint32_t, int, uint32_t)',
)
const QueryFullProcessImageNameW = nativeFunction<[Handle, 0, Buffer, Buffer], number>(
  'int QueryFullProcessImageNameW(intptr_t, uint32_t, void *, void *)',
)
const CloseHandle = nativeFunction<[Handle], number>('int CloseHandle(intptr_t)')

/**
 * koffi refuses a second type of the same name, so the prototype may be declared only once per
 * process.
 */
const declareVisitor = lazy(() =>
  (require('koffi') as typeof import('koffi')).proto(
    'int __stdcall FullscreenWindowVisitor(intptr_t, intptr_t)',
  ),
)

/** Window handles are numbers; 0 stands for no window. */
export function createWindowsDesktop() {
  // The probe runs for days, so the calls share their buffers.
  const word = Buffer.alloc(4)
  // Holds the answer of both `rect` and `monitorRect`. Each copies its edges out before it
  // returns, so a later call can't change an earlier result.
  const record = Buffer.alloc(MONITORINFO_SIZE)
  const path = Buffer.alloc(PATH_UNITS * 2)

  return {
    shellWindow: () => BigInt(GetShellWindow()),
    desktopWindow: () => BigInt(GetDesktopWindow()),
    foregroundWindow: () => BigInt(GetForegroundWindow()),

    /** Walks the top-level windows up to the first match. koffi releases the callback when the call returns. */
    someWindow(matches: (hwnd: bigint) => boolean): boolean {
      // The declaration of EnumWindows names this type, so it has to exist before that call.
      declareVisitor()
      let isFound = false
      const isComplete = EnumWindows(hwnd => {
        isFound = matches(BigInt(hwnd))
        return isFound ? 0 : 1
      }, 0)
      // Returning 0 from the callback also makes EnumWindows return 0. Only without a match does
      // that mean a failure.
      if (!isFound && !isComplete) throw new Error('EnumWindows failed')
      return isFound
    },

    isVisible: (hwnd: bigint) => IsWindowVisible(hwnd) !== 0,
    isIconic: (hwnd: bigint) => IsIconic(hwnd) !== 0,
    isZoomed: (hwnd: bigint) => IsZoomed(hwnd) !== 0,
    // The call returns a signed number; the shift turns a style with its top bit set, such as
    // -2147483648, into 2147483648.
    style: (hwnd: bigint) => GetWindowLongW(hwnd, GWL_STYLE) >>> 0,
    extendedStyle: (hwnd: bigint) => GetWindowLongW(hwnd, GWL_EXSTYLE) >>> 0,
    // The return value is the thread's id, and the process id arrives in `word`. A window that has
    // gone gives 0.
    processId: (hwnd: bigint) => (GetWindowThreadProcessId(hwnd, word) ? word.readUInt32LE() : 0),
    rect: (hwnd: bigint) => (windowsNative.GetWindowRect(hwnd, record) ? edgesAt(0) : undefined),

    isCloaked(hwnd: bigint): boolean {
      try {
        const status = windowsNative.DwmGetWindowAttribute(hwnd, DWMWA_CLOAKED, word, word.length)
        return status === 0 && word.readUInt32LE() !== 0
      } catch {
        return false // without the desktop window manager nothing is cloaked
      }
    },

    nearestMonitor: (hwnd: bigint) =>
      BigInt(windowsNative.MonitorFromWindow(hwnd, MONITOR_DEFAULTTONEAREST)),

    monitorRect(monitor: bigint): Edges | undefined {
      // Windows checks this size before it fills the record. It must be written each time, since
      // `rect` puts a left edge in the same bytes.
      record.writeUInt32LE(MONITORINFO_SIZE)
      // Offset 4 skips the size and reads the whole monitor, taskbar included, not the work area
      // that follows it.
      return monitor && windowsNative.GetMonitorInfoW(monitor, record) ? edgesAt(4) : undefined
    },

    /** Empty for a process that may not be asked. */
    executablePath(processId: number): string {
      const handle = OpenProcess('kernel32.dll', PROCESS_QUERY_LIMITED_INFORMATION, 0, processId)
      if (!handle) return ''
      try {
        // Carries the capacity in and the length out, both in UTF-16 units without the terminator:
        // 11 units are read as 22 bytes.
        word.writeUInt32LE(PATH_UNITS)
        const isKnown = QueryFullProcessImageNameW('kernel32.dll', handle, 0, path, word)
        return isKnown ? path.toString('utf16le', 0, word.readUInt32LE() * 2) : ''
      } finally {
        // Runs for a failed query too; otherwise a long-lived probe would pile up open handles.
        CloseHandle('kernel32.dll', handle)
      }
    },
  }

  // Offset 4 reads bytes 4, 8, 12 and 16. The values are signed because a monitor left of or above
  // the primary one has negative coordinates.
  function edgesAt(offset: number): Edges {
    const edge = (index: number) => record.readInt32LE(offset + index * 4)
    return { left: edge(0), top: edge(1), right: edge(2), bottom: edge(3) }
  }
}

export type WindowsDesktop = ReturnType<typeof createWindowsDesktop>

function user32<Arguments extends unknown[]>(declaration: string) {
  const call = nativeFunction<Arguments, number>(declaration)
  return (...args: Arguments) => call('user32.dll', ...args)
}
