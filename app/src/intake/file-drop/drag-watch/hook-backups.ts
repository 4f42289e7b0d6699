/** An installer renames a hook library that is in use; the copies go once the new one is in place. */
import fs from 'node:fs/promises'
import path from 'node:path'
import { publicErrorCode } from '../../../lib/coded-error'
import { HOOK_FILENAME } from './contract'

const BACKUP = /^OrvoFileDropHook\.dll\.old\.\{[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}\}$/i

export async function cleanupFileDropHookBackups(folder: string, log: (line: string) => void) {
  // Without the library, the copies are all that an interrupted installation has left.
  if (!(await fs.lstat(path.join(folder, HOOK_FILENAME))).isFile()) return
  for (const entry of await fs.readdir(folder, { withFileTypes: true })) {
    const { name } = entry
    if (!entry.isFile() || !BACKUP.test(name)) continue
    await fs.unlink(path.join(folder, name)).then(
      () => log(`hook backup removed file=${name}`),
      error => log(`hook backup retained file=${name} code=${publicErrorCode(error, 'unknown')}`),
    )
  }
}
