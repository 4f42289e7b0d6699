/** Writes down which VM the user works with, so that other local programs can read it. */
import os from 'node:os'
import path from 'node:path'
import { writeJsonAtomic } from '../lib/atomic-file'

/** Always under the user's own home: the programs that read it know no other state directory. */
export const STORE_FILE = path.join(os.homedir(), '.orvodesk', 'identity', 'current-vm.json')

interface CurrentVmStoreOptions {
  storeFile?: string
  now?: () => number
}

export function createCurrentVmStore({
  storeFile = STORE_FILE,
  now = Date.now,
}: CurrentVmStoreOptions = {}) {
  return {
    /** False when the values are refused or could not be written; never throws. */
    record(vmId: unknown, isProd: unknown): boolean {
      if (typeof vmId !== 'string' || !/^[0-9a-f]{32}$/.test(vmId)) return false
      if (typeof isProd !== 'boolean') return false
      const connectedAt = new Date(now()).toISOString()
      try {
        return writeJsonAtomic(storeFile, { version: 2, vmId, isProd, connectedAt })
      } catch {
        return false // The old record stays, and the next connection writes a new one.
      }
    },
  }
}
