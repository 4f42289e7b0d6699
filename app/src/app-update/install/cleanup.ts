/** Deletes what an install leaves in its chain's folder, and never what a later update already uses again. */
import fs from 'node:fs'
import path from 'node:path'
import { publicErrorCode } from '../../lib/coded-error'
import { fieldsOf, textOf } from '../../lib/values'
import type { Chain } from '../chains'
import { leftoversUpTo, removeReplacedBundles } from '../leftovers'
import { type AppUpdatePending, readRecord } from '../pending'
import { isSuccess } from './helper-watch'

/** The helper's own executable stays locked until it has ended, shortly after it started this client. */
const CLEANUP_RETRY_MS = 1000
const CLEANUP_MAX_ATTEMPTS = 30
const DEFERRED = Symbol('deferred')

interface Removal {
  files: Set<string>
  attempt?: Promise<unknown>
}

export type Cleanup = ReturnType<typeof createCleanup>

export function createCleanup(chain: Chain) {
  const { updateRoot, pendingPath, resultPath, log } = chain
  const removals = new Set<Removal>()

  return {
    cleanupWithRetry,

    /** Keeps these files from being removed: a retry writes them anew, under the names of the failed attempt's. */
    async withdraw(files: (string | null)[]) {
      for (const removal of removals) for (const file of files) removal.files.delete(file ?? '')
      await Promise.all(Array.from(removals, removal => removal.attempt))
    },

    /**
     * Removes the records and files of an install that has succeeded. While some program holds the pending record, so
     * that it can't be renamed, the result record stays as well: the next start then confirms the install once more.
     */
    cleanupCompletedUpdate(pending: AppUpdatePending) {
      const retiredPending = retireCompletedState(pendingPath, pending.operationId)
      if (retiredPending === DEFERRED) return
      retireCompletedState(resultPath, pending.operationId)
      // Found by their names: after a helper that was killed, no record lists them.
      void cleanupWithRetry(leftoversUpTo(pending.targetVersion, chain))
      void removeReplacedBundles(chain)
    },

    /** Removes a result whose pending record has gone. A pending record that this version can't read is still there. */
    cleanupOrphanedCompletedResult(runningVersion: string) {
      if (fs.existsSync(pendingPath)) return
      const result = readRecord(resultPath)
      if (
        result.schemaVersion === 1 &&
        isSuccess(result) &&
        result.targetVersion === runningVersion
      )
        void cleanupWithRetry([retireCompletedState(resultPath, result.operationId)])
    },
  }

  /** Resolves after the first attempt and never rejects. What is no path is skipped. */
  function cleanupWithRetry(candidates: unknown[]): Promise<void> {
    const removal: Removal = { files: new Set() }
    for (const file of candidates.map(textOf).filter(Boolean)) {
      if (pathIsInside(file, updateRoot)) removal.files.add(file)
      else log(`refusing cleanup outside app update root file=${file}`)
    }
    removals.add(removal)
    return attemptRemoval(removal, 0)
  }

  async function attemptRemoval(removal: Removal, attempt: number) {
    const { files } = removal
    const remove = (file: string) =>
      fs.promises.rm(file, { force: true }).then(() => files.delete(file))
    removal.attempt = Promise.allSettled(Array.from(files, remove))
    await removal.attempt
    if (files.size && attempt < CLEANUP_MAX_ATTEMPTS) {
      setTimeout(attemptRemoval, CLEANUP_RETRY_MS, removal, attempt + 1).unref()
      return
    }
    removals.delete(removal)
    if (files.size) log(`app update cleanup gave up files=${[...files].join(',')}`)
  }

  /** Gives the file a name that no later update uses, so that a delayed removal cannot hit that update's file. */
  function retireCompletedState(file: string, operationId: unknown) {
    const retired = `${file}.completed-${safeOperationId(operationId)}-${process.pid}-${Date.now()}`
    try {
      fs.renameSync(file, retired)
      return retired
    } catch (error) {
      const code = publicErrorCode(error, 'UNKNOWN')
      if (code === 'ENOENT') return
      log(`completed update state cleanup deferred file=${file} code=${code}`)
      return DEFERRED
    }
  }
}

export function helperFiles({ helper }: Pick<AppUpdatePending, 'helper'>): unknown[] {
  const { requestPath, scriptPath, nodePath, heartbeatPath } = fieldsOf(helper)
  return [requestPath, scriptPath, nodePath, heartbeatPath]
}

export function safeOperationId(operationId: unknown): string {
  return String(operationId || 'unknown').replace(/[^\w.-]/g, '_')
}

function pathIsInside(file: string, root: string): boolean {
  const relative = path.relative(root, file)
  return !!relative && !relative.startsWith('..') && !path.isAbsolute(relative)
}
