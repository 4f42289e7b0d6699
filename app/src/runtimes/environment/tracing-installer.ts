/**
 * Installs the tracing SDK into a shared Python environment, in the background. The core's hooks do
 * without it, so nothing here can fail or delay a start. Failures back off, also across starts.
 */
import { createHash } from 'node:crypto'
import os from 'node:os'
import { steadyNow } from '../../lib/clock'
import { errorMessage } from '../../lib/coded-error'
import { isDirectory } from '../../lib/file-kind'
import { type Fields, textOf } from '../../lib/values'
import { hasContent } from '../deployment/deployed-tree'
import type { SharedRuntimeDescriptor } from './descriptor'
import type { RunCommand } from './environment-command'
import {
  failureCount,
  LANGFUSE_MARKER_TAG,
  LANGFUSE_REQUIREMENT,
  readMarker,
  type SharedEnvMarker,
  writeMarker,
} from './environment-marker'
import {
  countSymptoms,
  describeFailure,
  LANGFUSE_INSTALL_TIMEOUT_MS,
  type LangfuseSource,
  type LangfuseSourceFailure,
  PIP_INDEX_URL,
  planSources,
} from './tracing-sources'

const LANGFUSE_RETRY_BASE_MS = 30 * 60_000
const LANGFUSE_RETRY_MAX_MS = 24 * 60 * 60_000

export type LangfuseInstallEvent = Fields & { attr: 'success' | 'fail' | 'skip' }

export interface TracingInstallerOptions {
  platform: string
  arch: string
  /**
   * Wall-clock time, since it is compared with a date that an earlier start wrote. Durations use
   * steadyNow instead, which is not tied to that date.
   */
  now: () => number
  runCommand: RunCommand
  log: (message: string) => void
  observeLangfuseInstall?: (event: LangfuseInstallEvent) => void
}

/** One scheduled install. */
interface Job {
  descriptor: SharedRuntimeDescriptor
  reason: string
  /** As it was before the environment was prepared. */
  marker: SharedEnvMarker
  /**
   * The cleaned count from the marker: a whole number, zero if the field is missing or makes no
   * sense.
   */
  priorFailures: number
  plan: LangfuseSource[]
}

/**
 * The tasks and the disposed flag are shared by the three functions returned; use one installer
 * for all jobs, or the guard against two pips in a folder is lost.
 */
export function createTracingInstaller(options: TracingInstallerOptions) {
  const { now, log } = options
  /** By environment folder: pip has no lock, so two must never work in one. */
  const tasks = new Map<string, Promise<boolean>>()
  let isDisposed = false

  /** The task resolves to whether the SDK was installed, and never rejects. */
  function scheduleLangfuseInstall(
    descriptor: SharedRuntimeDescriptor,
    reason: string,
    marker: SharedEnvMarker,
  ): Promise<boolean> | undefined {
    // Undefined means that no task was started, here and after a back-off.
    if (isDisposed) return
    const folder = descriptor.sharedPythonDir
    // Comes before the back-off check, so joining a running install reports no skip.
    if (tasks.has(folder)) return tasks.get(folder)
    const priorFailures = failureCount(marker)
    // The plan is made even if the back-off then skips the job, because the skip event reports the
    // number of sources.
    const job = { descriptor, reason, marker, priorFailures, plan: planSources(descriptor) }
    if (skipsForBackoff(job)) return
    // Runs up to its first await before the task is entered below. That is early enough, as
    // nothing else can be scheduled in between.
    const task = install(job)
      .catch(error => {
        log(`WARN background langfuse task crashed: ${errorMessage(error)}`)
        return false
      })
      .finally(() => tasks.delete(folder))
    tasks.set(folder, task)
    return task
  }

  async function whenLangfuseSettled(): Promise<void> {
    // A loop, because another task may be added during the wait. Each task leaves the map before
    // it settles, so the loop comes to an end.
    while (tasks.size > 0) await Promise.allSettled(tasks.values())
  }

  /** A running pip is left to finish; no further one starts. */
  function disposeLangfuse(): Promise<void> {
    // Set before the wait: the install loop looks at it before each source, and new jobs are
    // turned away.
    isDisposed = true
    return whenLangfuseSettled()
  }

  function skipsForBackoff(job: Job): boolean {
    const failedAt = Date.parse(textOf(job.marker.langfuseLastFailedAt))
    // With no readable date there is nothing to count from, so the install goes ahead whatever the
    // number of failures.
    if (Number.isNaN(failedAt)) return false
    // If the clock was put back, the failure lies in the future. Counting that as no time waited
    // keeps the remainder within one full window.
    const backoffWaitedMs = Math.max(0, now() - failedAt)
    // Three failures an hour ago: a window of 2 h less 1 h leaves 1 h, and the job is skipped.
    const backoffRemainingMs = backoffWindow(job.priorFailures) - backoffWaitedMs
    if (backoffRemainingMs <= 0) return false
    emit(job, { attr: 'skip', durationMs: 0, backoffWaitedMs, backoffRemainingMs })
    const backoff = `backoff ${backoffRemainingMs}ms remaining, ${job.priorFailures} prior failures`
    log(`skip langfuse install (${backoff})`)
    return true
  }

  // Tries the sources in order and stops at the first that works. Failures before it are still
  // reported with the success.
  async function install(job: Job): Promise<boolean> {
    const startedAt = steadyNow()
    const sourceFailures: LangfuseSourceFailure[] = []
    for (const [position, source] of job.plan.entries()) {
      // Checked between sources only, so a pip that succeeds during the quit is still recorded in
      // the marker.
      if (isDisposed) break
      const outcome = await trySource(job.descriptor, source, position)
      if (outcome.failure) {
        sourceFailures.push(outcome.failure)
        continue
      }
      emit(job, {
        attr: 'success',
        durationMs: steadyNow() - startedAt,
        ...outcome,
        sourceFailures,
      })
      const place = `abi=${job.descriptor.pythonAbi} index=${source.label}`
      log(`installed ${LANGFUSE_REQUIREMENT} into shared venv ${place}`)
      // The date of the last failure stays in the marker but has no effect, as zero failures give
      // a window of zero.
      mergeIntoMarker(job, { langfuse: LANGFUSE_MARKER_TAG, langfuseAttempts: 0 })
      return true
    }
    // Reached when all sources failed, and also when the quit broke off the loop; giveUp tells the
    // two apart.
    giveUp(job, sourceFailures, steadyNow() - startedAt)
    return false
  }

  async function trySource(
    { sharedPipBinary, runtimeHome }: SharedRuntimeDescriptor,
    source: LangfuseSource,
    position: number,
  ) {
    const startedAt = steadyNow()
    const limits = { cwd: runtimeHome, timeoutMs: LANGFUSE_INSTALL_TIMEOUT_MS }
    try {
      const output = await options.runCommand(sharedPipBinary, source.args, limits)
      return {
        indexUrl: source.label,
        sourceKind: source.kind,
        indexUrlIndex: position,
        indexUrlFallbackUsed: position > 0,
        sourceDurationMs: steadyNow() - startedAt,
        networkSymptoms: countSymptoms(output),
      }
    } catch (error) {
      const durationMs = steadyNow() - startedAt
      const attempt = `${source.label} (${durationMs}ms)`
      log(`WARN langfuse install failed via ${attempt}: ${errorMessage(error)}`)
      // A failed command becomes a value instead of an exception, so the loop can go on to the
      // next source.
      return { failure: describeFailure(error, { source, position, durationMs }) }
    }
  }

  function giveUp(job: Job, sourceFailures: LangfuseSourceFailure[], durationMs: number) {
    // The quit leaves fewer failures than sources, say 1 of 4. If it comes during the last source,
    // the count is full and the back-off does begin.
    const triedAllSources = sourceFailures.length === job.plan.length
    const langfuseAttempts = job.priorFailures + 1
    // The last failure is spread first, so that durationMs, which there covers one source, is
    // replaced by the time of the whole install.
    emit(job, {
      ...sourceFailures.at(-1),
      attr: 'fail',
      durationMs,
      errorName: 'SharedRuntimeError',
      indexUrlFallbackUsed: sourceFailures.length > 1,
      triedAllSources,
      sourceFailures,
      nextBackoffMs: triedAllSources ? backoffWindow(langfuseAttempts) : 0,
    })
    // An install that the quit cut short starts no back-off: the next start tries again.
    if (!triedAllSources) return
    const sources = `from all ${job.plan.length} sources`
    log(`WARN failed to install ${LANGFUSE_REQUIREMENT} ${sources} (langfuse tracing disabled)`)
    const langfuseLastFailedAt = new Date(now()).toISOString()
    // Null also replaces a tag that an upgrade had kept, so the next start sees the SDK as not
    // installed.
    mergeIntoMarker(job, { langfuse: null, langfuseAttempts, langfuseLastFailedAt })
  }

  /** Reads the marker again: the install may have taken minutes. */
  function mergeIntoMarker({ descriptor }: Job, result: SharedEnvMarker) {
    try {
      // The fields not in the result, such as preparedAt, are kept. The versions come from the
      // descriptor again.
      writeMarker(descriptor, { ...readMarker(descriptor), ...result })
    } catch (error) {
      // The outcome is then lost to later starts, which go by what the marker said before.
      log(`WARN failed to persist langfuse marker: ${errorMessage(error)}`)
    }
  }

  function emit(job: Job, outcome: LangfuseInstallEvent) {
    // Covers the gathering of the details as well as the observer, so neither can turn an install
    // into a failure.
    try {
      const { platform, arch, observeLangfuseInstall } = options
      // The outcome comes last, so its indexUrl, the source really used, replaces the default one
      // from describeJob.
      observeLangfuseInstall?.({ platform, arch, ...describeJob(job), ...outcome })
    } catch (error) {
      log(`langfuse install observer failed: ${errorMessage(error)}`)
    }
  }

  return { scheduleLangfuseInstall, whenLangfuseSettled, disposeLangfuse }
}

/**
 * Doubles from 30 minutes: 1 failure gives 30 minutes, 2 give 1 hour, 6 give 16 hours. A seventh
 * would give 32 hours and is held at 24.
 */
function backoffWindow(failures: number): number {
  if (failures === 0) return 0
  return Math.min(LANGFUSE_RETRY_BASE_MS * 2 ** (failures - 1), LANGFUSE_RETRY_MAX_MS)
}

/**
 * Files are looked at when the event is sent, not when the job was scheduled. The runtime home
 * goes in as a shortened hash, not as a path. For a skipped job, attempt is the number the install
 * would have had.
 */
function describeJob({ descriptor, reason, marker, priorFailures, plan }: Job) {
  const { pythonVersion, pythonAbi, nodeVersion, runtimeHome } = descriptor
  return {
    requirement: LANGFUSE_REQUIREMENT,
    indexUrl: PIP_INDEX_URL,
    osType: os.type(),
    osRelease: os.release(),
    osVersion: os.version(),
    pythonVersion,
    pythonAbi,
    nodeVersion,
    runtimeHomeHash: createHash('sha256').update(runtimeHome).digest('hex').slice(0, 16),
    sharedPythonReady: hasContent(descriptor.sharedPythonBinary),
    sharedPipReady: hasContent(descriptor.sharedPipBinary),
    pipCacheExists: isDirectory(descriptor.pipCacheDir),
    timeoutMs: LANGFUSE_INSTALL_TIMEOUT_MS,
    reason,
    markerLangfuse: markerState(marker),
    mode: 'background',
    attempt: priorFailures + 1,
    priorFailures,
    backoffMs: backoffWindow(priorFailures),
    indexUrlCandidates: plan.length,
    wheelhouseAvailable: plan[0]?.kind === 'wheelhouse',
  }
}

/**
 * Undefined and null differ: the first means no marker or no such field, the second an environment
 * recorded without the SDK.
 */
function markerState({ langfuse }: SharedEnvMarker): string {
  if (langfuse === undefined) return 'missing'
  if (langfuse === null) return 'null'
  return langfuse === LANGFUSE_MARKER_TAG ? 'current' : 'stale'
}
