/**
 * Remembers the box serial of every VM that a page has seen. With it a page can tell at once, without asking for the
 * device list, whether it talks to this computer's own core.
 */
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { writeFileAtomic } from '../lib/atomic-file'
import { lazy } from '../lib/lazy'
import { fieldsOf, textOf } from '../lib/values'

/** Always under the user's own home, wherever the state directory is. */
export const STORE_FILE = path.join(os.homedir(), '.orvodesk', 'identity', 'vm-map.json')

export function createVmMapStore(storeFile = STORE_FILE) {
  const serials = lazy(() => readMap(storeFile))

  return {
    getBoxSn(vmId: unknown): string | null {
      return (typeof vmId === 'string' && vmId && textOf(serials().get(vmId))) || null
    },

    /** The latest device list wins. Entries without both texts are skipped. */
    putEntries(entries: unknown) {
      let isChanged = false
      for (const entry of Array.isArray(entries) ? entries : []) {
        const id = textOf(fieldsOf(entry).id)
        const serial = textOf(fieldsOf(entry).box_sn)
        if (!id || !serial || serials().get(id) === serial) continue
        serials().set(id, serial)
        isChanged = true
      }
      if (isChanged) save()
    },
  }

  function save() {
    try {
      writeFileAtomic(storeFile, JSON.stringify(Object.fromEntries(serials()), null, 2))
    } catch {
      // The values stay in memory and go to disk with the next change.
    }
  }
}

export type VmMapStore = ReturnType<typeof createVmMapStore>

function readMap(storeFile: string): Map<string, unknown> {
  try {
    return new Map(Object.entries(fieldsOf(JSON.parse(fs.readFileSync(storeFile, 'utf8')))))
  } catch {
    return new Map() // the pages fetch the device list again
  }
}
