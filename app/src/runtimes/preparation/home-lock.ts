/**
 * One preparation at a time in a runtime home. The installer's prewarm and a client that is opened
 * meanwhile are two processes, which would otherwise extract into the same folders.
 */
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { removeLeftover } from '../../lib/atomic-file'
import { errorMessage, publicErrorCode } from '../../lib/coded-error'
import { throwIfAborted } from '../archives/archive-error'

export const LOCK_FILE = '.prepare.lock'
/** As long as the installer waits for its prewarm. */
const MAX_LOCK_WAIT_MS = 200_000
const LOCK_POLL_MS = 100
/** A lock is empty between its creation and the write of the process id. */
const EMPTY_LOCK_GRACE_MS = 2000

export interface HomeLockOptions {
  signal: AbortSignal
  log(message: string): void
  maxWaitMs?: number
}

/** Returns how to release the lock. Rejects only for the signal: without a lock the work goes on too. */
export async function lockRuntimeHome(
  runtimeHome: string,
  { signal, log, maxWaitMs = MAX_LOCK_WAIT_MS }: HomeLockOptions,
): Promise<() => void> {
  const file = path.join(runtimeHome, LOCK_FILE)
  const deadline = performance.now() + maxWaitMs
  try {
    fs.mkdirSync(runtimeHome, { recursive: true })
    for (let polls = 0; !tryCreate(file) && !signal.aborted; ) {
      if (performance.now() >= deadline || !holderLives(file)) fs.rmSync(file, { force: true })
      else {
        if (polls++ === 0) log(`waiting for the preparation of another process: ${file}`)
        await delay(LOCK_POLL_MS)
      }
    }
  } catch (error) {
    log(`preparing without a lock: ${errorMessage(error)}`)
  }
  const release = () => {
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

function holderLives(file: string): boolean {
  const holder = readHolder(file)
  if (!holder) return true // the next look will tell
  // After a restart of the computer the process id is somebody else's.
  if (holder.ageMs > os.uptime() * 1000 || holder.pid === process.pid) return false
  if (!(holder.pid > 0)) return Math.abs(holder.ageMs) < EMPTY_LOCK_GRACE_MS
  try {
    return process.kill(holder.pid, 0)
  } catch (error) {
    return publicErrorCode(error, '') === 'EPERM' // an elevated installer's process
  }
}

function readHolder(file: string): { pid: number; ageMs: number } | null {
  try {
    const ageMs = Date.now() - fs.statSync(file).mtimeMs
    return { pid: Number(fs.readFileSync(file, 'utf8')), ageMs }
  } catch {
    return null // released meanwhile, or held open by a virus scanner
  }
}
