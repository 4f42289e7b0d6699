/** What the install helper of the previous run has left: its result, or signs that it is still at work. */
import { isProcessAlive } from '../../lib/process-alive'
import { type Fields, fieldsOf, textOf } from '../../lib/values'
import type { Chain } from '../chains'
import { type AppUpdatePending, getPending, readRecord, restoreReady } from '../pending'
import { fieldsOfUpdate, reportStatistic, type Statistics } from '../statistics'

const HEARTBEAT_FRESH_MS = 15_000

/** True while the client's files are being replaced. An install that was interrupted is made ready again. */
export function shouldBlockStartup(chain: Chain, reports: Statistics): boolean {
  const pending = chain.enabled ? getPending(chain) : null
  if (pending?.state !== 'installing' || matchingResult(chain, pending)) return false
  const isBlocked = helperHeartbeatIsFresh(pending)
  if (isBlocked) {
    chain.log(`startup blocked while installer helper pid=${pending.helper?.pid} is active`)
  } else {
    restoreReady(chain, pending.operationId)
    chain.log(`restored interrupted install operationId=${pending.operationId} to ready`)
  }
  const result = isBlocked ? 'blocked' : 'restored'
  reportStatistic(reports, chain, 'app_update_startup', result, fieldsOfUpdate(pending))
  return isBlocked
}

export function matchingResult(chain: Chain, pending: AppUpdatePending): Fields | null {
  const result = readRecord(chain.resultPath)
  const matches =
    result.schemaVersion === 1 &&
    result.operationId === pending.operationId &&
    result.targetVersion === pending.targetVersion
  return matches ? result : null
}

export function isSuccess(result: Fields): boolean {
  return result.state === 'success' && result.exitCode === 0
}

/** After a restart of the computer another process may have the helper's id, so a living one is not enough. */
function helperHeartbeatIsFresh({ helper, operationId }: AppUpdatePending): boolean {
  const { pid, heartbeatPath, startedAt } = fieldsOf(helper)
  if (typeof pid !== 'number' || !(pid > 0) || !isProcessAlive(pid)) return false
  const heartbeat = readRecord(textOf(heartbeatPath))
  const isHelpers =
    heartbeat.schemaVersion === 1 &&
    heartbeat.operationId === operationId &&
    heartbeat.helperPid === pid
  if (isHelpers && Math.abs(ageOf(heartbeat.updatedAt)) <= HEARTBEAT_FRESH_MS) return true
  // A helper that has only just started has written no heartbeat yet.
  const age = ageOf(startedAt)
  return age >= 0 && age <= HEARTBEAT_FRESH_MS
}

const ageOf = (time: unknown) => Date.now() - Date.parse(textOf(time))
