/**
 * The strict import command's standard input and output on Windows. Electron's `process.stdin` ends at once there, and
 * a blocking read would keep the process alive. So kernel32 reads the input, each time only what has already arrived.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import { codedError } from '../../lib/coded-error'
import { nativeFunction } from '../../lib/native-function'
import { MAX_MESSAGE_BYTES } from './protocol'

const KERNEL32 = 'kernel32.dll'
const [STD_INPUT_HANDLE, STD_OUTPUT_HANDLE, STD_ERROR_HANDLE] = [-10, -11, -12]
const [FILE_TYPE_DISK, FILE_TYPE_PIPE] = [1, 3]
const HANDLE_FLAG_INHERIT = 1
const ERROR_INVALID_HANDLE = 6
const ERROR_HANDLE_EOF = 38
/** ERROR_BROKEN_PIPE and ERROR_PIPE_NOT_CONNECTED. */
const PIPE_ENDED = [109, 233]
const POLL_MS = 10

type Handle = number | bigint
const GetLastError = nativeFunction<[], number>('uint32_t __stdcall GetLastError()')
const GetStdHandle = nativeFunction<[number], Handle>('intptr_t __stdcall GetStdHandle(int32_t)')
const GetFileType = nativeFunction<[Handle], number>('uint32_t __stdcall GetFileType(intptr_t)')
const PeekNamedPipe = nativeFunction<[Handle, null, 0, null, Buffer, null], number>(
  'int __stdcall PeekNamedPipe(intptr_t, void *, uint32_t, void *, void *, void *)',
)
const ReadFile = nativeFunction<[Handle, Buffer, number, Buffer, null], number>(
  'int __stdcall ReadFile(intptr_t, void *, uint32_t, void *, void *)',
)
const GetHandleInformation = nativeFunction<[Handle, Buffer], number>(
  'int __stdcall GetHandleInformation(intptr_t, void *)',
)
const SetHandleInformation = nativeFunction<[Handle, number, number], number>(
  'int __stdcall SetHandleInformation(intptr_t, uint32_t, uint32_t)',
)

/** Fills the buffer until the input ends or exceeds a request's size, and returns the number of bytes. */
export async function readWindowsStdin(buffer: Buffer, timeoutMs: number): Promise<number> {
  const deadline = performance.now() + timeoutMs
  const handle = standardHandle(STD_INPUT_HANDLE)
  const type = GetFileType(KERNEL32, handle)
  if (type !== FILE_TYPE_DISK && type !== FILE_TYPE_PIPE) throw codedError('STDIN_FAILED')
  let length = 0
  while (length <= MAX_MESSAGE_BYTES) {
    const timeLeft = deadline - performance.now()
    if (timeLeft <= 0) throw codedError('STDIN_TIMEOUT')
    const count = readAvailable(handle, type, buffer.subarray(length))
    if (count === 0) break
    if (count === 'nothing yet') await sleep(Math.max(1, Math.min(POLL_MS, timeLeft)))
    else length += count
  }
  return length
}

/**
 * Electron lets a child inherit these handles even when its own streams are redirected. The caller would then wait
 * for the end of the command's output as long as the desktop client runs.
 */
export function preventWindowsStdioInheritance() {
  const flags = Buffer.alloc(4)
  const isInherited = () => (flags.readUInt32LE() & HANDLE_FLAG_INHERIT) !== 0
  for (const handle of [STD_INPUT_HANDLE, STD_OUTPUT_HANDLE, STD_ERROR_HANDLE].map(
    standardHandle,
  )) {
    if (!handle) continue
    if (!GetHandleInformation(KERNEL32, handle, flags)) {
      if (GetLastError(KERNEL32) === ERROR_INVALID_HANDLE) continue
      throw codedError('STDIO_INHERITANCE_FAILED')
    }
    if (!isInherited()) continue
    const isSet =
      SetHandleInformation(KERNEL32, handle, HANDLE_FLAG_INHERIT, 0) &&
      GetHandleInformation(KERNEL32, handle, flags)
    if (!isSet || isInherited()) throw codedError('STDIO_INHERITANCE_FAILED')
  }
}

function standardHandle(which: number): Handle {
  GetLastError(KERNEL32) // binding it later, after a failed call, could overwrite that call's error
  return GetStdHandle(KERNEL32, which)
}

/** 0 at the end of the input. */
function readAvailable(handle: Handle, type: number, room: Buffer): number | 'nothing yet' {
  const count = Buffer.alloc(4)
  let wanted = room.length
  if (type === FILE_TYPE_PIPE) {
    if (!PeekNamedPipe(KERNEL32, handle, null, 0, null, count, null)) return endOfInput(type)
    wanted = Math.min(wanted, count.readUInt32LE())
    if (wanted === 0) return 'nothing yet'
  }
  return ReadFile(KERNEL32, handle, room, wanted, count, null)
    ? count.readUInt32LE()
    : endOfInput(type)
}

function endOfInput(type: number): 0 {
  const error = GetLastError(KERNEL32)
  if (PIPE_ENDED.includes(error) || (type === FILE_TYPE_DISK && error === ERROR_HANDLE_EOF))
    return 0
  throw codedError('STDIN_FAILED')
}
