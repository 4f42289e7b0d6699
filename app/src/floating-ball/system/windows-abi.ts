/** The calls into Windows for the clipboard listener and the session notifications, and nothing else. */
import { nativeFunction } from '../../lib/native-function'
import { OK, type Refusal, type Result, refusal } from '../records'

export const WM_CLIPBOARDUPDATE = 0x031d
export const WM_WTSSESSION_CHANGE = 0x02b1
const NOTIFY_FOR_THIS_SESSION = 0

/** The `wParam` of `WM_WTSSESSION_CHANGE`. */
export const WTS_SESSION_EVENTS = {
  CONSOLE_CONNECT: 1,
  CONSOLE_DISCONNECT: 2,
  REMOTE_CONNECT: 3,
  REMOTE_DISCONNECT: 4,
  SESSION_LOGON: 5,
  SESSION_LOGOFF: 6,
  SESSION_LOCK: 7,
  SESSION_UNLOCK: 8,
} as const

type CallResult = { ok: true } | (Refusal & { osCode: number })

export function createWindowsNativeAbi() {
  const getLastError = nativeFunction<[], number>('uint32_t GetLastError()')
  const getSequenceNumber = nativeFunction<[], number>('uint32_t GetClipboardSequenceNumber()')
  // Bound now: loading a library after a call has failed would overwrite that call's error.
  getLastError('kernel32.dll')

  return {
    addClipboardFormatListener: windowCall(
      'user32.dll',
      'int AddClipboardFormatListener(intptr_t)',
    ),
    removeClipboardFormatListener: windowCall(
      'user32.dll',
      'int RemoveClipboardFormatListener(intptr_t)',
    ),
    getClipboardSequenceNumber: () => getSequenceNumber('user32.dll'),
    registerSessionNotification: windowCall(
      'wtsapi32.dll',
      'int WTSRegisterSessionNotification(intptr_t, uint32_t)',
      NOTIFY_FOR_THIS_SESSION,
    ),
    unregisterSessionNotification: windowCall(
      'wtsapi32.dll',
      'int WTSUnRegisterSessionNotification(intptr_t)',
    ),
  }

  function windowCall(library: string, declaration: string, ...flags: number[]) {
    const call = nativeFunction<[bigint, ...number[]], number>(declaration)
    return (hwnd: bigint): CallResult =>
      call(library, hwnd, ...flags)
        ? OK
        : { ...refusal('UNAVAILABLE'), osCode: getLastError('kernel32.dll') }
  }
}

export type WindowsNativeAbi = ReturnType<typeof createWindowsNativeAbi>

/** Pointers are 8 bytes wide on every Windows that the client runs on. */
export function decodeHwnd(handle: Buffer): Result<bigint> {
  const hwnd = handle.length === 8 ? handle.readBigInt64LE() : 0n
  return hwnd ? { ok: true, value: hwnd } : refusal('UNAVAILABLE')
}

/** A parameter of a window message, as Electron hands it to a hook. */
export function decodeNativeWord(word: Buffer): number {
  if (word.length === 4) return word.readUInt32LE()
  if (word.length !== 8) throw new TypeError('Native word must be a 4-byte or 8-byte Buffer')
  const value = word.readBigUInt64LE()
  if (value > Number.MAX_SAFE_INTEGER) throw new RangeError('Native word is out of range')
  return Number(value)
}
