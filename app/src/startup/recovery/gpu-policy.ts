/**
 * Hardware acceleration cannot be turned off in a running process. After repeated crashes of the
 * graphics process a small file makes the next launch start without it.
 */
import fs from 'node:fs'
import { writeFileAtomic } from '../../lib/atomic-file'

/**
 * With this code the graphics process ends on purpose, to begin anew: a driver was updated, or a remote desktop has taken the
 * screen over.
 */
const DEVICE_LOST = 34

/** Counts over the whole run, however far apart the crashes are. */
export function createGpuCrashPolicy({ threshold = 3 }: { threshold?: number } = {}) {
  let crashes = 0

  return {
    record(exitCode: number): 'disable-next-launch' | 'continue' {
      if (exitCode === DEVICE_LOST) return 'continue'
      crashes++
      return crashes >= threshold ? 'disable-next-launch' : 'continue'
    },
  }
}

export function readGpuDisabled(filePath: string): boolean {
  try {
    return JSON.parse(fs.readFileSync(filePath, 'utf8')).disabled === true
  } catch {
    return false // missing or damaged
  }
}

export function writeGpuDisabled(filePath: string, disabled: boolean) {
  try {
    writeFileAtomic(filePath, JSON.stringify({ disabled }))
  } catch {
    // The run goes on, and the next launch tries the graphics process again.
  }
}
