/** Prepares the runtimes before the core starts, and returns the record that the core is started with. */
import { steadyNow } from '../../lib/clock'
import { errorMessage } from '../../lib/coded-error'
import { withTimeLimit } from '../../lib/time-limit'
import { fieldsOf } from '../../lib/values'
import { ArchiveDeployError } from '../archives/archive-error'
import { BundledResourceError } from '../deployment/resource-error'
import {
  assertCommonAssetArchives,
  type CoreFolders,
  resolveBundleRoot,
  resolveRuntimeHome,
} from '../deployment/resource-paths'
import { lockRuntimeHome } from './home-lock'
import { countRuntimeArchives, hasRuntimes, needsPreparation } from './needs-preparation'
import {
  createPreparationServices,
  type PreparedBinaries,
  type ResourceManagerOptions,
} from './preparation-context'
import { DEFAULT_ERROR_CODE, type StartupSummary, serializeError } from './telemetry'

export { RESOURCE_VERSION_PATTERN } from '../registry'

/** The install may take minutes, and the quit stops the core only afterwards. */
const TRACING_INSTALL_GRACE_MS = 1000
/**
 * Becomes the message of the abort reason in `cancel`.
 */
const CANCELLED = 'resource preparation was cancelled because the application is exiting'

/** The prepared fields are missing on a platform that has no runtimes. */
type RunResult = CoreFolders & Partial<PreparedBinaries>

interface Run {
  binaries: CoreFolders
  archiveCount: number
  signal: AbortSignal
}

/**
 * What either path hands back: `ready` goes to the caller of `ensureReady`, while the rest feeds
 * the startup summary and the `prepare_done` event.
 */
interface Outcome extends StartupSummary {
  ready: PreparedBinaries
  /** What happened to each runtime. */
  account: string
}

export function createBundledResourceManager(options: ResourceManagerOptions) {
  const services = createPreparationServices(options)
  const { log, emitProgress, target, telemetry } = services
  // Set for as long as a run is unsettled. The controller sits beside the promise so that `cancel`
  // aborts the same run that the callers are waiting on.
  let running: { result: Promise<RunResult>; controller: AbortController } | null = null

  /** Rejects with a `BundledResourceError`. Callers during a run share it; nothing is kept after it. */
  function ensureReady(binaries: CoreFolders | null): Promise<RunResult> {
    if (running) return running.result
    const controller = new AbortController()
    // `prepareResources` is async, so even a missing binary comes back as a rejection, and the
    // `finally` callback runs in a later microtask. It therefore cannot clear `running` before the
    // assignment below has set it. A failed run is cleared as well, so the next call starts
    // afresh.
    const result = prepareResources(binaries, controller.signal).finally(() => {
      running = null
    })
    running = { result, controller }
    return result
  }

  /** For the quit. True when a run was in flight, which has then closed all its files. */
  async function cancel(): Promise<boolean> {
    // This wait comes before `running` is read, so a run that starts or ends in the meantime is
    // judged by its state afterwards.
    await withTimeLimit(
      services.sharedRuntime.disposeLangfuse(),
      TRACING_INSTALL_GRACE_MS,
      () => {},
    )
    if (!running) return false
    // The reason carries a code: where the work rejects with it, `asResourceError` keeps
    // ARCHIVE_EXTRACT_ABORTED instead of the default code.
    running.controller.abort(new ArchiveDeployError('ARCHIVE_EXTRACT_ABORTED', CANCELLED))
    // Aborting only signals. Waiting for the promise to settle lets the run reach its `finally`
    // and give up the home lock before the quit goes on.
    await running.result.catch(() => {}) // the caller of ensureReady gets the failure
    return true
  }

  // The checks come first and reject without a failure event. Progress and telemetry begin once
  // there are runtimes to prepare; from then on an error inside the `try` is reported first and
  // converted second.
  async function prepareResources(binaries: CoreFolders | null, signal: AbortSignal) {
    if (!binaries?.corePath) {
      throw new BundledResourceError('BINARY_MISSING', 'ovcore binary not found')
    }
    assertCommonAssetArchives(resolveBundleRoot(binaries))
    const archiveCount = countRuntimeArchives(binaries, target)
    // Without runtimes the caller gets a copy of the folders alone: no lock is taken and no
    // progress is sent.
    if (!hasRuntimes(archiveCount, target)) return { ...binaries }
    return services.archiveCounter.measure(async counts => {
      const startedAt = steadyNow()
      try {
        emitProgress({ phase: 'starting', artifact: null, progress: 4 })
        const outcome = await prepareUnderLock({ binaries, archiveCount, signal })
        telemetry.emitStartupSummary(outcome, counts, steadyNow() - startedAt)
        reportSuccess(outcome, steadyNow() - startedAt)
        return outcome.ready
      } catch (error) {
        reportFailure(error, steadyNow() - startedAt)
        throw asResourceError(error)
      }
    })
  }

  async function prepareUnderLock(run: Run): Promise<Outcome> {
    const { binaries, signal } = run
    // Taken outside the `try`, because a failed or aborted wait for the lock leaves nothing to
    // release.
    const release = await lockRuntimeHome(resolveRuntimeHome(binaries, target), { signal, log })
    try {
      const fast = await services.startupIndex.tryFastStartup(binaries)
      // A hit is marked `index` in both fields, so `prepare_done` carries that word where a full
      // run carries its account of the runtimes.
      if ('ready' in fast) return { ...fast, mode: 'index', account: 'index' }
      const { artifact, fallbackReason, catalogReason } = fast
      telemetry.emitFallback(artifact, fallbackReason, 'index-miss', 'none', false, catalogReason)
      // The `await` matters: returning the bare promise would run `finally` and release the lock
      // while the slow path was still at work.
      return await takeSlowPath(run)
    } finally {
      release()
    }
  }

  async function takeSlowPath({ binaries, archiveCount, signal }: Run): Promise<Outcome> {
    const { platform, arch } = target
    const fields = { ext: platform, ext1: arch, ext2: String(archiveCount) }
    telemetry.emitSls('prepare_start', fields)
    // Loaded only now: most starts need none of the code that opens archives.
    const { prepareFully } = await import('./full-preparation.js')
    return { ...(await prepareFully(binaries, signal, services)), mode: 'full' }
  }

  function reportSuccess({ ready, mode, account }: Outcome, durationMs: number) {
    log(`[startup] stage=resources duration_ms=${durationMs} outcome=success mode=${mode}`)
    const fields = { ext: ready.runtimeId, ext1: account, durationMs: String(durationMs) }
    telemetry.emitSls('prepare_done', fields)
    emitProgress({ phase: 'complete', artifact: null, progress: 100 })
  }

  function reportFailure(error: unknown, durationMs: number) {
    // Read from the raw error, before `asResourceError`: a plain error with code ENOENT is logged
    // as ENOENT, yet the caller receives RESOURCE_PREPARE_FAILED with that error as its cause.
    // `||` also replaces an empty code.
    const errorCode = String(fieldsOf(error).code || DEFAULT_ERROR_CODE)
    log(`[startup] stage=resources duration_ms=${durationMs} outcome=error code=${errorCode}`)
    log(`prepare failed: ${serializeError(error)}`)
    const fields = { ext: errorCode, ext1: errorMessage(error), durationMs: String(durationMs) }
    telemetry.emitSls('prepare_failed', fields)
    // A failure ends at 100 too; `phase` and `errorCode` tell the two endings apart.
    emitProgress({ phase: 'error', artifact: null, progress: 100, errorCode })
  }

  return {
    ensureReady,
    cancel,
    needsPreparation: (binaries: CoreFolders | null) => needsPreparation(binaries, target),
  }
}

/**
 * An error of the right type passes through unchanged, an archive error keeps its code and detail,
 * and anything else, even a thrown non-error, gets the default code. A converted error keeps the
 * original as `cause`.
 */
function asResourceError(cause: unknown): BundledResourceError {
  if (cause instanceof BundledResourceError) return cause
  if (cause instanceof ArchiveDeployError) {
    return new BundledResourceError(cause.code, cause.message, { detail: cause.detail, cause })
  }
  return new BundledResourceError(DEFAULT_ERROR_CODE, errorMessage(cause), { cause })
}
