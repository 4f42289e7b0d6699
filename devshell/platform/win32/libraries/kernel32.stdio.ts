/** The standard handles of the played Windows: the process's own descriptors, each plus one. */
import fs from 'node:fs'

const ERROR_BROKEN_PIPE = 109
let lastError = 0
/**
 * Undefined until the first PeekNamedPipe. From then on it holds the bytes that came in and that
 * ReadFile has not yet taken.
 */
let arrived: Buffer | undefined
const inheritable = new Set([1, 2, 3])

export const GetLastError = () => lastError
export function SetLastError(error: number) {
  lastError = error
}
/**
 * The ids -10, -11 and -12 give the handles 1, 2 and 3, so that descriptor 0 does not become a
 * null handle.
 */
export const GetStdHandle = (which: number) => -9 - which

export function GetFileType(handle: number) {
  const stats = fs.fstatSync(handle - 1)
  if (stats.isFile()) return 1
  return stats.isCharacterDevice() ? 2 : 3
}

export function PeekNamedPipe(
  _handle: number,
  _to: null,
  _size: 0,
  _read: null,
  available: Buffer,
) {
  if (!arrived) {
    arrived = Buffer.alloc(0)
    process.stdin.on('data', (chunk: Buffer) => {
      arrived = Buffer.concat([arrived!, chunk])
    })
  }
  available.writeUInt32LE(arrived.length)
  // The end is reported only once the buffer is empty, so the last bytes can still be read.
  if (arrived.length || !process.stdin.readableEnded) return 1
  lastError = ERROR_BROKEN_PIPE
  return 0
}

export function ReadFile(handle: number, to: Buffer, size: number, read: Buffer) {
  // After a peek the stream owns the input, so a direct read of the descriptor would miss what is
  // buffered.
  const count = arrived ? arrived.copy(to, 0, 0, size) : fs.readSync(handle - 1, to, 0, size, null)
  arrived = arrived?.subarray(count)
  read.writeUInt32LE(count)
  return 1
}

export function GetHandleInformation(handle: number, flags: Buffer) {
  flags.writeUInt32LE(inheritable.has(handle) ? 1 : 0)
  return 1
}

export function SetHandleInformation(handle: number) {
  inheritable.delete(handle)
  return 1
}
