/** Replaces files of a project together: all of them, or none. */
import fs from 'node:fs'
import path from 'node:path'
import { PROJECT_FOLDER, videoPath } from '../entry'
import { hashOf } from './files'
import { type FileChange, type History, writeHistory } from './history'
import { beginJournal, endJournal } from './journal'
import { settle } from './recovery'
import { markOf, markOfFile, type ProjectSnapshot } from './snapshot'
import { DAMAGED, limitSize, readBlob, saveBlob, storeFolder, writeWhole } from './store'

export interface ProjectWrite {
  files: FileChange[]
  /** The contents that the store may lack. */
  contents: Buffer[]
  /** Takes effect with the files; its `writtenBy` is the write's own name. */
  history: History
}

/**
 * The caller must hold the project's lock. Returns the new contents by path; undefined, with nothing written, when
 * something else was written since the snapshot.
 */
export async function writeProject(
  workspace: string,
  snapshot: ProjectSnapshot,
  { files, contents, history }: ProjectWrite,
  /** Asked once everything is prepared; rejects when nothing may be written any more. */
  confirm: () => Promise<void>,
): Promise<Map<string, Buffer> | undefined> {
  const fits = limitSize()
  const byHash = new Map(contents.map(content => [hashOf(content), content]))
  const [, ...replacements] = await Promise.all([
    storeFolder(workspace, 'blobs'),
    ...files.map(prepare),
  ])
  if (replacements.some(({ old, before }) => hashOf(old) !== before)) return
  // Without the old contents nothing could be undone after a crash.
  await Promise.all(replacements.map(({ old, before }) => saveBlob(workspace, before, old)))
  await confirm()

  const journal = { kind: 'files', id: history.writtenBy, files } as const
  if (!(await beginJournal(workspace, journal))) return
  const isUntouched = replacements.every(({ file, mark }) => markOfFile(file) === mark)
  if (!isUntouched || markOf(workspace) !== snapshot.mark) {
    await endJournal(workspace)
    return
  }
  try {
    await allOf([
      ...[...byHash].map(([hash, content]) => saveBlob(workspace, hash, content)),
      ...replacements.map(({ file, content, mode }) => writeWhole(workspace, file, content, mode)),
    ])
    await writeHistory(workspace, history)
  } catch (error) {
    await settle(workspace, journal)
    throw error
  }
  // The files are written. A journal that can't be removed now is removed when the lock is next taken.
  await endJournal(workspace).catch(() => {})
  return new Map(replacements.map(({ name, content }) => [name, content]))

  async function prepare({ path: name, before, after }: FileChange) {
    const file = await videoPath(path.join(workspace, PROJECT_FOLDER), name)
    const mark = markOfFile(file)
    const { mode } = fs.lstatSync(file)
    if (!fits(file)) throw new Error(DAMAGED)
    const old = await fs.promises.readFile(file)
    const content = byHash.get(after) ?? (await readBlob(workspace, after, fits))
    return { name, file, mark, mode, before, old, content }
  }
}

/** Waits for all steps, also when one fails: none may still write while the others are undone. */
async function allOf(steps: Promise<unknown>[]) {
  for (const result of await Promise.allSettled(steps))
    if (result.status === 'rejected') throw result.reason
}
