/**
 * Names a write before it begins, so that whoever comes after a crash can undo or finish it. While a journal lies there,
 * the project may be half old and half new, and nobody else may write. Its file carries the number of the process that
 * works on it: another one takes it over by renaming it, which only one can do.
 */
import fs from 'node:fs'
import path from 'node:path'
import { publicErrorCode } from '../../../lib/coded-error'
import { isProcessAlive } from '../../../lib/process-alive'
import { isRecord } from '../../../lib/values'
import { journalsIn, STORE_FOLDER } from '../entry'
import { type FileChange, isFileChange } from './history'
import { isUuid, readJson, whenFree, writeWhole } from './store'

export type Journal =
  | { kind: 'files'; id: string; files: FileChange[] }
  /** The project moves to `previous/<id>`, and `publishing/<id>` takes its place. */
  | { kind: 'publication'; id: string }

/** No write takes this long. The process of an older journal is dead, even if another one has its number by now. */
const ABANDONED_AFTER_MS = 60_000
const MAX_BYTES = 2 ** 18
const OWN = `journal.${process.pid}.json`

const pathOf = (workspace: string, name: string) => path.join(workspace, STORE_FOLDER, name)

/** The project must have a store. Returns false when another process is writing. */
export async function beginJournal(workspace: string, journal: Journal): Promise<boolean> {
  await writeWhole(workspace, pathOf(workspace, OWN), JSON.stringify(journal))
  if (journalsIn(workspace).length === 1) return true
  await endJournal(workspace)
  return false
}

export async function endJournal(workspace: string) {
  await whenFree(() => fs.promises.unlink(pathOf(workspace, OWN))).catch(error => {
    if (publicErrorCode(error, '') !== 'ENOENT') throw error
  })
}

/** Takes over a dead process's journal. Undefined if there is none, or if another process was faster. */
export async function takeOverJournal(
  workspace: string,
): Promise<{ journal?: Journal } | undefined> {
  for (const name of journalsIn(workspace)) {
    const file = pathOf(workspace, name)
    if (isAtWork(name, file)) continue
    try {
      const now = new Date()
      await fs.promises.utimes(file, now, now)
      await whenFree(() => fs.promises.rename(file, pathOf(workspace, OWN)))
    } catch (error) {
      if (publicErrorCode(error, '') === 'ENOENT') continue
      throw error
    }
    const value = await readJson(pathOf(workspace, OWN), MAX_BYTES)
    return { journal: isJournal(value) ? value : undefined }
  }
}

function isAtWork(name: string, file: string): boolean {
  const pid = Number(name.split('.')[1])
  // The caller holds this process's lock on the project, so no other write of the process can be at work.
  if (pid === process.pid || !isProcessAlive(pid)) return false
  const status = fs.lstatSync(file, { throwIfNoEntry: false })
  return status !== undefined && Math.abs(Date.now() - status.mtimeMs) < ABANDONED_AFTER_MS
}

function isJournal(value: unknown): value is Journal {
  if (!isRecord(value) || !isUuid(value.id)) return false
  const { kind, files } = value
  if (kind !== 'files') return kind === 'publication'
  if (!Array.isArray(files) || !files.every(isFileChange)) return false
  return new Set(files.map(file => file.path)).size === files.length
}
