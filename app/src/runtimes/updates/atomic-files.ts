/** How updates write and replace files: always by one rename over the target, which is thus never missing. */
import fs from 'node:fs'
import path from 'node:path'
import { removeLeftover, retryWhileHeld, writeFileAtomic } from '../../lib/atomic-file'

/** Two-space indentation and no final line feed, the form of every update record. */
export function writeJsonAtomically(file: string, value: unknown) {
  writeFileAtomic(file, JSON.stringify(value, null, 2))
}

export async function replaceFileAtomically(source: string, target: string) {
  const staging = siblingPath(target, 'staging')
  try {
    await copyDurably(source, staging)
    renameOver(staging, target)
  } finally {
    removeLeftover(staging)
  }
  await removeAbandonedSiblings(target)
}

/** Beside the target, because only a rename within one volume is atomic. */
export function siblingPath(target: string, role: 'staging' | 'backup'): string {
  return `${target}.${role}-${process.pid}-${Date.now()}`
}

/** Flushed, or a power failure after the rename could leave an empty file under the target's name. */
export async function copyDurably(source: string, copy: string) {
  await fs.promises.mkdir(path.dirname(copy), { recursive: true })
  await fs.promises.copyFile(source, copy)
  await fs.promises.chmod(copy, (await fs.promises.stat(copy)).mode | 0o200)
  const file = await fs.promises.open(copy, 'r+')
  await file.sync().finally(() => file.close())
}

export function renameOver(source: string, target: string) {
  retryWhileHeld(() => fs.renameSync(source, target))
}

/** The large copies that a killed process left behind. What stays is tried again at the next update. */
export async function removeAbandonedSiblings(target: string) {
  const [folder, prefix] = [path.dirname(target), `${path.basename(target)}.`]
  const names = await fs.promises.readdir(folder).catch(() => [])
  const abandoned = names.filter(
    name => name.startsWith(prefix) && /^(staging|backup)-\d+-\d+$/.test(name.slice(prefix.length)),
  )
  await Promise.allSettled(abandoned.map(name => fs.promises.rm(path.join(folder, name))))
}
