/** Writes small files whole: a reader, or a start after a power failure, sees the old content or the new one. */
import fs from 'node:fs'
import path from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { publicErrorCode } from './coded-error'

const HELD = ['EACCES', 'EBUSY', 'EPERM']
/** Up to 150 ms in all. */
const MAX_RETRIES = 5
const HELD_POLL_MS = 100
/** Well after the start, and longer than any living process keeps a temporary file. */
const ABANDONED_AFTER_MS = 60_000
const sweptTargets = new Set<string>()

interface AtomicWriteOptions {
  /** Permissions of the file; private by default, since most of these files hold settings or identities. */
  mode?: number
  /** The last part of the temporary file's name, beside the target's name and the process id. */
  tag?: string | number
  /** Keep an existing file: the first writer wins, and the result is false for everybody else. */
  exclusive?: boolean
}

/** Replaces the file's content, creating its folder when missing. False only when `exclusive` lost. */
export function writeFileAtomic(
  filePath: string,
  content: string | Uint8Array,
  { mode = 0o600, tag = Date.now(), exclusive = false }: AtomicWriteOptions = {},
): boolean {
  fs.mkdirSync(path.dirname(filePath), { recursive: true })
  const temporary = `${filePath}.${process.pid}.${tag}.tmp`
  try {
    writeAndFlush(temporary, content, mode)
    if (exclusive) return linkUnlessExists(temporary, filePath)
    retryWhileHeld(() => fs.renameSync(temporary, filePath))
    return true
  } finally {
    removeLeftover(temporary)
    scheduleSweep(filePath)
  }
}

/**
 * Windows refuses to rename, replace or remove a file while a virus scanner or another reader has it
 * open. Mostly that is over in a few milliseconds.
 */
export function retryWhileHeld<T>(operation: () => T): T {
  for (let attempt = 1; ; attempt++) {
    try {
      return operation()
    } catch (error) {
      if (attempt > MAX_RETRIES || !isHeld(error)) throw error
      pause(attempt * 10)
    }
  }
}

/** Like `retryWhileHeld`, but for as long as a slow virus scan takes, and without blocking the thread. */
export async function outwaitHolder<T>(
  operation: () => T | Promise<T>,
  patienceMs: number,
): Promise<T> {
  const deadline = performance.now() + patienceMs
  for (let attempt = 1; ; attempt++) {
    try {
      return await operation()
    } catch (error) {
      if (!isHeld(error) || performance.now() >= deadline) throw error
      await delay(Math.min(attempt * 10, HELD_POLL_MS))
    }
  }
}

export const isHeld = (error: unknown) => HELD.includes(publicErrorCode(error, ''))

/** Sleeps without letting anything else run: callers may end the process right after this. */
export function pause(ms: number) {
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ms)
}

/** What is left behind harms nobody, and must not turn a finished write into a failure. */
export function removeLeftover(filePath: string) {
  try {
    retryWhileHeld(() => fs.rmSync(filePath, { force: true }))
  } catch {
    // Still held after all the attempts.
  }
}

/** Two-space indentation and a final line feed, the form of every settings file. */
export function writeJsonAtomic(filePath: string, value: unknown, options?: AtomicWriteOptions) {
  return writeFileAtomic(filePath, `${JSON.stringify(value, null, 2)}\n`, options)
}

/** Writes a new file through to the disk, without holding up the thread. */
export async function writeFlushed(file: string, bytes: Uint8Array, mode: number) {
  const handle = await fs.promises.open(file, 'wx', mode)
  try {
    await handle.chmod(mode) // creation is subject to the umask
    await handle.writeFile(bytes)
    await handle.sync()
  } finally {
    await handle.close()
  }
}

/** A process that is killed in the middle of a write leaves its temporary file behind. */
function scheduleSweep(filePath: string) {
  if (sweptTargets.has(filePath)) return
  sweptTargets.add(filePath)
  const writtenAt = Date.now()
  const sweep = () => removeAbandoned(filePath, writtenAt).catch(() => {}) // the next run tries again
  setTimeout(sweep, ABANDONED_AFTER_MS).unref()
}

async function removeAbandoned(filePath: string, olderThan: number) {
  const folder = path.dirname(filePath)
  const prefix = `${path.basename(filePath)}.`
  for (const name of await fs.promises.readdir(folder)) {
    if (!name.startsWith(prefix) || !/^\d+\.[^.]+\.tmp$/.test(name.slice(prefix.length))) continue
    const leftover = path.join(folder, name)
    if ((await fs.promises.stat(leftover)).mtimeMs < olderThan) await fs.promises.rm(leftover)
  }
}

function writeAndFlush(filePath: string, content: string | Uint8Array, mode: number) {
  const file = fs.openSync(filePath, 'wx', mode)
  try {
    fs.writeFileSync(file, content)
    fs.fsyncSync(file)
  } finally {
    fs.closeSync(file)
  }
}

function linkUnlessExists(from: string, to: string): boolean {
  try {
    fs.linkSync(from, to)
    return true
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'EEXIST') return false
    throw error
  }
}
