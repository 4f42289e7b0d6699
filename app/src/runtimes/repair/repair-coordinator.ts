/**
 * Restores a runtime that has no local archive any more: downloads it, then retries the core, whose
 * preparation deploys the download. Runs once by itself after a failed start, and whenever the user asks.
 */

import type {
  CoreLifecycleManager,
  CoreLifecycleSnapshot,
  LifecycleAnswer,
} from '../../core/lifecycle/lifecycle-manager'
import type { CoreBinaries } from '../../foundation/core/core-paths'
import { steadyNow } from '../../lib/clock'
import { fieldsOf, textOf } from '../../lib/values'
import { onlineRepairableArtifacts } from '../registry'
import { hasFailed, type ResourceUpdateResult } from '../updates/update-result'
import type { ResourceUpdateService } from '../updates/update-service'

export const REPAIRABLE_RUNTIME_ERRORS: readonly unknown[] = [
  'RESOURCE_ARCHIVE_MISSING',
  'RESOURCE_LOCAL_INVALID',
]
const UNKNOWN_FAILURE = { code: 'RUNTIME_REPAIR_FAILED', message: 'runtime repair failed' }
const STILL_UNHEALTHY = {
  code: 'RUNTIME_REPAIR_RETRY_FAILED',
  message: 'runtime repair did not restore ovcore',
}
const PROGRESS = {
  'repair-checking': 10,
  'repair-downloading': 24,
  'repair-activating': 82,
  complete: 100,
  'repair-failed': 100,
}

interface RepairProgress {
  phase: keyof typeof PROGRESS
  artifact: null
  progress: number
  errorCode?: string
  retryable: boolean
}

export interface RepairRequest {
  automatic?: boolean
  reason?: string
}

export interface RepairObservation extends Required<RepairRequest> {
  durationMs?: number
  errorCode?: string
}

export type RepairState = 'start' | 'complete' | 'failed'
type Failure = typeof UNKNOWN_FAILURE

export interface RepairResult {
  attempted: boolean
  state: 'repaired' | 'repair-failed' | 'skipped' | 'not-needed'
  reason?: string
  results?: ResourceUpdateResult[]
  /** Null when the repair failed before it came to the retry. */
  lifecycle?: CoreLifecycleSnapshot | null
  durationMs?: number
  error?: Failure
}

export interface RepairOptions {
  updateService: Pick<ResourceUpdateService, 'checkAndDownload'>
  lifecycleManager: Pick<CoreLifecycleManager, 'retry' | 'getStatus'>
  sourceBinaries: CoreBinaries | null
  platform?: string
  arch?: string
  onProgress?: (progress: RepairProgress) => void
  log?: (line: string) => void
  observe?: (state: RepairState, fields: RepairObservation) => void
}

export function createRuntimeRepairCoordinator(options: RepairOptions) {
  const { updateService, lifecycleManager, sourceBinaries, log, observe } = options
  const { platform = process.platform, arch = process.arch } = options
  let automaticAttempted = false
  let inFlight: Promise<RepairResult> | undefined

  return { canAutomaticallyRepair, repair, repairAfterStartup, retryRuntimeOrLifecycle }

  function canAutomaticallyRepair(result: CoreLifecycleSnapshot): boolean {
    const isWindowsX64 = platform === 'win32' && arch === 'x64'
    return isWindowsX64 && result.status === 'error' && isRepairable(result)
  }

  /** A development tree is mended by its developer, not by a download. */
  function isRepairable({ error }: CoreLifecycleSnapshot): boolean {
    const isInstalled = sourceBinaries?.runtimeArchivesDisposable === true
    return isInstalled && REPAIRABLE_RUNTIME_ERRORS.includes(error?.code)
  }

  async function repairAfterStartup(result: CoreLifecycleSnapshot): Promise<RepairResult> {
    if (!canAutomaticallyRepair(result))
      return { attempted: false, state: 'not-needed', lifecycle: result }
    return repair({ automatic: true, reason: String(result.error?.code) })
  }

  async function retryRuntimeOrLifecycle(): Promise<LifecycleAnswer & { repaired?: true }> {
    const status = await lifecycleManager.getStatus()
    if (!isRepairable(status)) return lifecycleManager.retry()
    const outcome = await repair({ reason: `manual:${status.error?.code}` })
    if (outcome.state === 'repaired') return { ...outcome.lifecycle!, succ: true, repaired: true }
    const error = { ...failureOf([outcome.error], UNKNOWN_FAILURE), retryable: true }
    return { ...status, succ: false, error }
  }

  /** Never rejects. Callers that come while a repair runs share it. */
  function repair({ automatic = false, reason = 'manual' }: RepairRequest = {}) {
    inFlight ??= runPass({ automatic, reason }).finally(() => {
      inFlight = undefined
    })
    return inFlight
  }

  async function runPass(request: Required<RepairRequest>): Promise<RepairResult> {
    const { automatic, reason } = request
    if (automatic && automaticAttempted)
      return { attempted: false, state: 'skipped', reason: 'automatic-attempt-used' }
    automaticAttempted ||= automatic

    const startedAt = steadyNow()
    show('repair-checking')
    log?.(`runtime repair start reason=${reason} automatic=${automatic}`)
    observe?.('start', request)
    const { error, ...outcome } = await downloadAndRetry(reason)
    const durationMs = steadyNow() - startedAt

    if (error) {
      log?.(`runtime repair failed reason=${reason} duration_ms=${durationMs} code=${error.code}`)
      observe?.('failed', { ...request, durationMs, errorCode: error.code })
      show('repair-failed', error.code)
      return { attempted: true, state: 'repair-failed', error, ...outcome, durationMs }
    }
    log?.(`runtime repair complete reason=${reason} duration_ms=${durationMs}`)
    observe?.('complete', { ...request, durationMs })
    show('complete')
    return { attempted: true, state: 'repaired', ...outcome, durationMs }
  }

  /** Only the core's health decides: a download that failed may not have been needed. */
  async function downloadAndRetry(reason: string) {
    let results: ResourceUpdateResult[] = []
    try {
      show('repair-downloading')
      const artifacts = onlineRepairableArtifacts(platform, arch)
      if (sourceBinaries)
        results = await updateService.checkAndDownload(sourceBinaries, { artifacts, reason })
      show('repair-activating')
      const lifecycle = await lifecycleManager.retry()
      const isHealthy = lifecycle.succ && lifecycle.status === 'running' && lifecycle.healthOk
      const causes = [results.find(hasFailed)?.error, lifecycle.error]
      return { results, lifecycle, error: isHealthy ? null : failureOf(causes, STILL_UNHEALTHY) }
    } catch (error) {
      return { results, lifecycle: null, error: failureOf([error], UNKNOWN_FAILURE) }
    }
  }

  function show(phase: RepairProgress['phase'], errorCode?: string) {
    const report = { phase, artifact: null, progress: PROGRESS[phase], retryable: !!errorCode }
    options.onProgress?.({ ...report, ...(errorCode && { errorCode }) })
  }
}

/** The first code and the first message among the causes. */
function failureOf(causes: unknown[], fallback: Failure): Failure {
  const first = (field: keyof Failure) =>
    causes.map(cause => fieldsOf(cause)[field]).find(Boolean) ?? fallback[field]
  return { code: String(first('code')), message: textOf(first('message')) }
}
