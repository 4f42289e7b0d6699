/** Takes a project back to what it was before a write that failed or whose process died, or finishes that write. */
import fs from 'node:fs'
import path from 'node:path'
import { isInPlace, journalsIn, PROJECT_FOLDER, videoPath } from '../entry'
import { hashFile, isContent } from './files'
import { emptyHistory, readHistory, sweepBlobs, touchHistory, writeHistory } from './history'
import { endJournal, type Journal, takeOverJournal } from './journal'
import {
  filesIn,
  isOwnStore,
  limitSize,
  readBlob,
  remove,
  storeFolder,
  sweepTemporaries,
  whenFree,
  writeWhole,
} from './store'

const WAIT_MS = 20
const DAY_MS = 86_400_000
/** How long copies and films without a record stay: they may wait for a review, or for an agent to go on with them. */
const KEPT = [
  ['publishing', DAY_MS],
  ['outputs', DAY_MS],
  ['edits', 30 * DAY_MS],
] as const

/** Settles the writes of dead processes and waits for those of living ones. The caller must hold the project's lock. */
export async function settleAll(workspace: string): Promise<void> {
  while (journalsIn(workspace).length) {
    const taken = await takeOverJournal(workspace)
    if (!taken) await new Promise(resolve => setTimeout(resolve, WAIT_MS))
    // A store with links in it may come from a stranger, and so may its journal, which is then only removed.
    else await settle(workspace, isOwnProject(workspace) ? taken.journal : undefined)
  }
  await tidy(workspace)
}

function isOwnProject(workspace: string): boolean {
  const isThere = fs.existsSync(path.join(workspace, PROJECT_FOLDER))
  return isOwnStore(workspace) && (!isThere || isInPlace(workspace, PROJECT_FOLDER))
}

/** Removes what interrupted writes have left in the store. */
export async function tidy(workspace: string) {
  if (!isOwnStore(workspace)) return
  await sweepTemporaries(workspace)
  const history = await readHistory(workspace)
  if (history) await sweepBlobs(workspace, history)
  for (const [area, keptForMs] of KEPT) {
    const files = new Set(filesIn(workspace, area))
    for (const file of files) {
      const stats = await fs.promises.lstat(file).catch(() => undefined) // another process tidies too
      const isRecorded = files.has(`${file.replace(/\.(mp4|json)$/, '')}.json`)
      if (stats && !isRecorded && Date.now() - stats.ctimeMs > keptForMs) await remove(file)
    }
  }
}

/** Brings the project to its old or its new state, wherever a write has stopped. A damaged journal is only removed. */
export async function settle(workspace: string, journal: Journal | undefined) {
  if (journal?.kind === 'files') await settleFiles(workspace, journal)
  if (journal?.kind !== 'publication') return endJournal(workspace)
  const candidate = path.join(await storeFolder(workspace, 'publishing'), journal.id)
  await settlePublication(workspace, journal.id, candidate)
  await endJournal(workspace)
  // Removed last: without the copy, an interrupted run would be taken for a finished publication by the next one.
  await remove(candidate)
}

async function settleFiles(workspace: string, { id, files }: Journal & { kind: 'files' }) {
  const history = await readHistory(workspace)
  if (history?.writtenBy === id) return
  const fits = limitSize()
  for (const { path: name, before, after } of files) {
    // Somebody may have changed or removed the file since, or damaged the store. That must not keep the project shut.
    const file = await videoPath(path.join(workspace, PROJECT_FOLDER), name).catch(() => '')
    const isOurs = fits(file) && (await hashFile(file)) === after
    const content = isOurs && (await readBlob(workspace, before, fits).catch(() => undefined))
    if (!content) continue
    const { mode } = await fs.promises.stat(file)
    await writeWhole(workspace, file, content, mode)
  }
  await touchHistory(workspace)
}

async function settlePublication(workspace: string, id: string, candidate: string) {
  const project = path.join(workspace, PROJECT_FOLDER)
  const previous = path.join(await storeFolder(workspace, 'previous'), id)
  if (fs.existsSync(project) && !fs.existsSync(candidate)) {
    if (fs.existsSync(previous)) await moveExtras(previous, project)
    return writeHistory(workspace, emptyHistory())
  }
  if (!fs.existsSync(project) && fs.existsSync(previous))
    await whenFree(() => fs.promises.rename(previous, project))
  await touchHistory(workspace)
}

/** Finished films and hidden files belong to no revision; they stay with the project. */
async function moveExtras(from: string, to: string, isTopLevel = true): Promise<void> {
  for (const entry of await fs.promises.readdir(from, { withFileTypes: true })) {
    const [source, target] = [path.join(from, entry.name), path.join(to, entry.name)]
    const existing = fs.lstatSync(target, { throwIfNoEntry: false })
    if (!isContent(entry.name, isTopLevel)) {
      if (!existing) await whenFree(() => fs.promises.rename(source, target))
    } else if (entry.isDirectory() && existing?.isDirectory())
      await moveExtras(source, target, false)
  }
}
