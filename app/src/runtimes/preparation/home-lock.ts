/**
 * One preparation at a time in a runtime home. The installer's prewarm and a client that is opened
 * meanwhile are two processes, which would otherwise extract into the same folders.
 */
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { removeLeftover, retryWhileHeld } from '../../lib/atomic-file'
import { errorMessage, publicErrorCode } from '../../lib/coded-error'
import { isProcessAlive } from '../../lib/process-alive'
import { throwIfAborted } from '../archives/archive-error'

export const LOCK_FILE = '.prepare.lock'
/** For each holder: as long as the installer waits for its prewarm. */
const MAX_LOCK_WAIT_MS = 200_000
const LOCK_POLL_MS = 100
/** A lock is empty between its creation and the write of the process id. */
const EMPTY_LOCK_GRACE_MS = 2000
/** A living holder keeps its lock young, also when the clock is set forward. */
const TOUCH_MS = 1000
const MAX_SILENCE_MS = 10_000

export interface HomeLockOptions {
  signal: AbortSignal
  log(message: string): void
  maxWaitMs?: number
  maxSilenceMs?: number
}

/** Returns how to release the lock. Rejects only for the signal: without a lock the work goes on too. */
export async function lockRuntimeHome(
  runtimeHome: string,
  { signal, log, maxWaitMs = MAX_LOCK_WAIT_MS, maxSilenceMs = MAX_SILENCE_MS }: HomeLockOptions,
): Promise<() => void> {
  const file = path.join(runtimeHome, LOCK_FILE)
  const isHeld = watchHolder(maxWaitMs, maxSilenceMs)
  try {
    fs.mkdirSync(runtimeHome, { recursive: true })
    for (let polls = 0; !tryCreate(file) && !signal.aborted; ) {
      if (!isHeld(file)) removeStale(file, isHeld)
      else {
        if (polls++ === 0) log(`waiting for the preparation of another process: ${file}`)
        await delay(LOCK_POLL_MS)
      }
    }
  } catch (error) {
    log(`preparing without a lock: ${errorMessage(error)}`)
  }
  const touching = setInterval(() => touch(file), TOUCH_MS).unref()
  const release = () => {
    clearInterval(touching)
    if (readHolder(file)?.pid === process.pid) removeLeftover(file)
  }
  if (signal.aborted) release()
  throwIfAborted(signal)
  return release
}

function tryCreate(file: string): boolean {
  try {
    fs.writeFileSync(file, String(process.pid), { flag: 'wx' })
    return true
  } catch (error) {
    if (publicErrorCode(error, '') === 'EEXIST') return false
    throw error
  }
}

/**
 * Another waiting process may have put its own lock there since the last look. So the lock is first moved to a name
 * that nobody else uses, and goes back if it turns out to be a new one.
 */
function removeStale(file: string, isHeld: (file: string) => boolean) {
  const moved = `${file}.${process.pid}`
  try {
    retryWhileHeld(() => fs.renameSync(file, moved))
  } catch (error) {
    if (publicErrorCode(error, '') === 'ENOENT') return // the other process was faster
    throw error
  }
  if (isHeld(moved)) retryWhileHeld(() => fs.renameSync(moved, file))
  else removeLeftover(moved)
}

/** Returns whether the lock's holder lives and has not used up its time, to be asked again and again. */
function watchHolder(maxWaitMs: number, maxSilenceMs: number) {
  let known = { pid: Number.NaN, since: performance.now() }
  let touched = { mtimeMs: Number.NaN, seenAt: 0 }
  return (file: string) => {
    const holder = readHolder(file)
    const now = performance.now()
    if (holder && holder.pid !== known.pid) known = { pid: holder.pid, since: now }
    if (now - known.since >= maxWaitMs) return false
    if (!holder) return true // the next look will tell
    if (holder.mtimeMs !== touched.mtimeMs) touched = { mtimeMs: holder.mtimeMs, seenAt: now }
    const ageMs = Date.now() - holder.mtimeMs
    // After a restart of the computer the process id is somebody else's.
    const seemsOlderThanSystem = ageMs > os.uptime() * 1000
    if (seemsOlderThanSystem && now - touched.seenAt >= maxSilenceMs) return false
    if (holder.pid === process.pid) return false
    if (!(holder.pid > 0)) return Math.abs(ageMs) < EMPTY_LOCK_GRACE_MS
    return isProcessAlive(holder.pid)
  }
}

function touch(file: string) {
  const now = new Date()
  fs.utimes(file, now, now, () => {}) // the next touch will do
}

function readHolder(file: string): { pid: number; mtimeMs: number } | null {
  try {
    const { mtimeMs } = fs.statSync(file)
    return { pid: Number(fs.readFileSync(file, 'utf8')), mtimeMs }
  } catch {
    return null // released meanwhile, or held open by a virus scanner
  }
}
