/** After a full package is installed, the component updates downloaded for the old installation must not be applied. */
import fs from 'node:fs'
import path from 'node:path'
import { outwaitHolder } from '../../lib/atomic-file'
import { errorMessage } from '../../lib/coded-error'
import { type Fields, textOf } from '../../lib/values'
import { type AppUpdatePending, readRecord } from '../pending'
import { AppUpdateError } from '../update-error'
import { safeOperationId } from './cleanup'

/** A virus scanner holds a fresh download for a moment, which must not end the start. */
const PATIENCE_MS = 5000

/** Only renames, as the start waits for it. Returns the folder that is deleted afterwards, or null. */
export async function retireResourceUpdates(
  resourceUpdateRoot: string,
  pending: Pick<AppUpdatePending, 'operationId' | 'downloadedAt'>,
  result: Fields,
  log: (line: string) => void,
): Promise<string | null> {
  if (!fs.existsSync(resourceUpdateRoot)) return null
  let target = `${resourceUpdateRoot}.discarded-${safeOperationId(pending.operationId)}`
  if (fs.existsSync(target)) target += `-${process.pid}-${Date.now()}`
  try {
    const cutoff = [result.finishedAt, pending.downloadedAt].map(timeOf).find(Number.isFinite)
    const preserved = cutoff === undefined ? [] : downloadedAfter(resourceUpdateRoot, cutoff)
    await outwaitHolder(() => moveAllBut(preserved, resourceUpdateRoot, target), PATIENCE_MS)
    if (preserved.length)
      log(`preserved ${preserved.length} component updates downloaded after completed install`)
    return target
  } catch (cause) {
    throw new AppUpdateError(
      'APP_UPDATE_RESOURCE_PENDING_RETIRE_FAILED',
      'failed to retire component update pending before core startup',
      { detail: { resourceUpdateRoot }, cause },
    )
  } finally {
    setTimeout(() => {
      fs.promises
        .rm(target, { recursive: true, force: true })
        .catch(error => log(`retired resource pending cleanup failed: ${errorMessage(error)}`))
    })
  }
}

/** Such updates exist when the install could be confirmed only at a later start. */
function downloadedAfter(root: string, cutoff: number): string[] {
  return foldersIn(root)
    .flatMap(foldersIn)
    .filter(folder => {
      const update = readRecord(path.join(folder, 'pending.json'))
      return (
        update.schemaVersion === 1 &&
        update.state === 'ready' &&
        update.artifact === path.basename(path.dirname(folder)) &&
        timeOf(update.downloadedAt) > cutoff
      )
    })
}

/** Can be repeated after a failure: it goes on with what is still there. */
function moveAllBut(preserved: string[], source: string, target: string) {
  if (preserved.includes(source)) return
  if (!preserved.some(folder => folder.startsWith(source + path.sep)))
    return fs.renameSync(source, target)
  fs.mkdirSync(target, { recursive: true })
  for (const name of fs.readdirSync(source))
    moveAllBut(preserved, path.join(source, name), path.join(target, name))
}

function foldersIn(parent: string): string[] {
  return fs
    .readdirSync(parent, { withFileTypes: true })
    .filter(entry => entry.isDirectory())
    .map(entry => path.join(parent, entry.name))
}

const timeOf = (time: unknown) => Date.parse(textOf(time))
