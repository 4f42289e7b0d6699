/** Replaces files of a project together: all of them, or none. */
import fs from 'node:fs'
import path from 'node:path'
import { PROJECT_FOLDER, videoPath } from '../entry'
import type { Texts } from '../source/draft'
import { hashOf } from './files'
import { type FileChange, type History, writeHistory } from './history'
import { beginJournal, endJournal } from './journal'
import { markOf, markOfFile, type ProjectSnapshot } from './snapshot'
import {
  DAMAGED,
  limitSize,
  putInPlace,
  readBlob,
  remove,
  saveBlob,
  storeFolder,
  temporaryFile,
  writeTemporary,
} from './store'
import { settle } from './unfinished-writes'

export interface ProjectWrite {
  files: FileChange[]
  /** The files' new contents by path. The store has those that are missing here. */
  texts: Texts
  /** What files hold only in steps between the old project and the new one. */
  passed: Set<string>
  /** Takes effect with the files; its `writtenBy` is the write's own name. */
  history: History
}

/**
 * The caller must hold the project's lock. Returns false, with nothing written, when something else was written since
 * the snapshot.
 */
export async function writeProject(
  workspace: string,
  snapshot: ProjectSnapshot,
  { files, texts, passed, history }: ProjectWrite,
  /** Called with the new contents by path; rejects when they may not be written. */
  confirm: (contents: Map<string, Buffer>) => Promise<void>,
): Promise<boolean> {
  const fits = limitSize()
  const [, ...replacements] = await Promise.all([
    storeFolder(workspace, 'blobs'),
    ...files.map(prepare),
  ])
  if (replacements.some(({ old, before }) => hashOf(old) !== before)) return false
  await confirm(new Map(replacements.map(({ name, content }) => [name, content])))

  const journal = { kind: 'files', id: history.writtenBy, files } as const
  // The project's files change only once the journal, their old contents and their new ones are written through to the
  // disk. NTFS and APFS keep the order of renames, also in a power failure.
  let isReady = false
  try {
    const [isOnlyWrite] = await allOf([
      beginJournal(workspace, journal),
      // Without the old contents nothing could be undone, neither by the user nor after a crash.
      ...replacements.map(({ old, before }) => saveBlob(workspace, before, old)),
      ...Array.from(passed, text => saveBlob(workspace, hashOf(text), Buffer.from(text))),
      ...replacements.map(one => writeTemporary(one.temporary, one.content, one.mode)),
    ])
    isReady =
      isOnlyWrite &&
      replacements.every(({ file, mark }) => markOfFile(file) === mark) &&
      markOf(workspace) === snapshot.mark
  } finally {
    if (!isReady) {
      await endJournal(workspace)
      // One that another program has open is removed after the client's next start.
      await Promise.allSettled(replacements.map(({ temporary }) => remove(temporary)))
    }
  }
  if (!isReady) return false
  try {
    await allOf(replacements.map(({ temporary, file }) => putInPlace(temporary, file)))
    await writeHistory(workspace, history)
  } catch (error) {
    await settle(workspace, journal)
    throw error
  }
  // The files are written. A journal that can't be removed now is removed when the lock is next taken.
  await endJournal(workspace).catch(() => {})
  return true

  async function prepare({ path: name, before, after }: FileChange) {
    const file = await videoPath(path.join(workspace, PROJECT_FOLDER), name)
    const mark = markOfFile(file)
    const { mode } = fs.lstatSync(file)
    if (!fits(file)) throw new Error(DAMAGED)
    const old = await fs.promises.readFile(file)
    const text = texts[name]
    const content = text === undefined ? await readBlob(workspace, after, fits) : Buffer.from(text)
    return { name, file, mark, mode, before, old, content, temporary: temporaryFile(workspace) }
  }
}

/** Waits for all steps, also when one fails: none may still write while the others are undone. */
async function allOf<Steps extends Promise<unknown>[]>(steps: [...Steps]) {
  await Promise.allSettled(steps)
  return Promise.all(steps)
}
