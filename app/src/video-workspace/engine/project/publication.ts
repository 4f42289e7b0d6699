/** Puts a checked copy in the place of a project, and keeps the old one. */
import fs from 'node:fs'
import path from 'node:path'
import { PROJECT_FOLDER } from '../entry'
import { beginJournal } from './journal'
import { isUuid, storeFolder, whenFree } from './store'
import { settle } from './unfinished-writes'

const MAX_PREVIOUS = 10

/**
 * Puts the copy in `publishing/<id>` in the project's place. The caller must hold the project's lock. Returns false,
 * with nothing changed, when `isCurrent` says that the project isn't what the copy was made from; when that rejects, so
 * does this.
 */
export async function publishCopy(
  workspace: string,
  id: string,
  isCurrent: () => Promise<boolean>,
  mayRollBack: () => Promise<boolean>,
): Promise<boolean> {
  const project = path.join(workspace, PROJECT_FOLDER)
  const previous = await storeFolder(workspace, 'previous')
  const candidate = path.join(await storeFolder(workspace, 'publishing'), id)
  const journal = { kind: 'publication', id } as const
  if (!(await beginJournal(workspace, journal))) return false
  let isBase = false
  try {
    isBase = await isCurrent()
  } finally {
    // With the project still in its place, this only removes the journal and the copy.
    if (!isBase) await settle(workspace, journal)
  }
  if (!isBase) return false
  try {
    if (fs.existsSync(project))
      await whenFree(() => fs.promises.rename(project, path.join(previous, id)))
    await whenFree(() => fs.promises.rename(candidate, project))
  } catch (error) {
    // Puts the old project back. Without the right to do so the journal stays, and the project's next user does it.
    if (await mayRollBack()) await settle(workspace, journal)
    throw error
  }
  // The copy is published, whatever fails now: what is left to do is done when the project is next used.
  await settle(workspace, journal).catch(() => {})
  await removeOldest(previous).catch(() => {}) // the next publication tries again
  return true
}

async function removeOldest(folder: string) {
  const names = (await fs.promises.readdir(folder)).filter(isUuid)
  const copies = names.map(name => {
    const file = path.join(folder, name)
    return { file, ctimeMs: fs.lstatSync(file).ctimeMs }
  })
  copies.sort((a, b) => b.ctimeMs - a.ctimeMs)
  for (const { file } of copies.slice(MAX_PREVIOUS))
    await fs.promises.rm(file, { recursive: true, force: true })
}
