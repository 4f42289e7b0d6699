/** Reads when a process started. The system reuses pids, but a pid with its start time names exactly one process. */
import { execFile } from 'node:child_process'
import { promisify } from 'node:util'
import { nativeFunction } from '../../lib/native-function'
import { macTool } from '../../lib/system-tools'

const KERNEL = 'kernel32.dll'
const PROCESS_QUERY_LIMITED_INFORMATION = 0x1000
const PS_LIMIT_MS = 10_000

const openProcess = nativeFunction<[number, number, number], unknown>(
  'void* __stdcall OpenProcess(uint32_t, int, uint32_t)',
)
const getProcessTimes = nativeFunction<[unknown, Buffer, Buffer, Buffer, Buffer], number>(
  'int __stdcall GetProcessTimes(void*, void*, void*, void*, void*)',
)
const closeHandle = nativeFunction<[unknown], number>('int __stdcall CloseHandle(void*)')

/** Returns a text that can only be compared: a later process has a greater one. Null if the time can't be read. */
export async function readProcessStartTime(
  pid: number,
  platform: NodeJS.Platform,
): Promise<string | null> {
  try {
    return platform === 'win32' ? askWindows(pid) : await askPs(pid)
  } catch {
    return null // the process has gone, or the system won't tell
  }
}

function askWindows(pid: number): string | null {
  const handle = openProcess(KERNEL, PROCESS_QUERY_LIMITED_INFORMATION, 0, pid)
  if (!handle) return null
  try {
    const [created, unused] = [Buffer.alloc(8), Buffer.alloc(8)]
    const isRead = getProcessTimes(KERNEL, handle, created, unused, unused, unused)
    return isRead ? created.reverse().toString('hex') : null
  } finally {
    closeHandle(KERNEL, handle)
  }
}

/** With a fixed zone and language, the text stays the same when the user travels. */
async function askPs(pid: number): Promise<string | null> {
  const options = { env: { TZ: 'UTC', LC_ALL: 'C' }, timeout: PS_LIMIT_MS }
  const args = ['-o', 'lstart=', '-p', String(pid)]
  const { stdout } = await promisify(execFile)(macTool('ps'), args, options)
  return new Date(`${stdout.trim()} UTC`).toISOString()
}
