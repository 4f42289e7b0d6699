/**
 * The installer starts the client once to have the runtimes deployed during the installation. That
 * process shows nothing, and always ends with an exit code: 0 when everything is ready, else 1.
 */
import { steadyNow } from '../../lib/clock'
import { errorMessage } from '../../lib/coded-error'
import { withTimeLimit } from '../../lib/time-limit'
import type { Fields } from '../../lib/values'
import type { CoreFolders } from '../deployment/resource-paths'
import type { ResourceManagerOptions } from './preparation-context'
import { RESOURCE_ACTION, RUNTIME_FEATURE } from './telemetry'

/** From Electron's ready event, the identity step included. */
export const PREWARM_TIMEOUT_MS = 180_000
/** The installer must wait this much longer, for a start that security software slows down. */
export const PREWARM_STARTUP_BUDGET_MS = 20_000
const PREWARM_CANCEL_TIMEOUT_MS = 5000
/** Records in flight would be lost with the process. */
const PREWARM_EXIT_FLUSH_MS = 800
const MAX_REPORTED_MESSAGE = 300

type Log = (line: string) => void

interface Preparer {
  ensureReady(binaries: CoreFolders | null): Promise<unknown>
  /** May stay pending for good, when a child process ignores the abort. */
  cancel(): Promise<unknown>
}

export interface PrewarmRoleOptions {
  whenReady: () => Promise<unknown>
  prepareInstallIdentity: (log: Log) => void
  createResourceManager: (options: ResourceManagerOptions) => Preparer
  resolveBinaries: () => CoreFolders | null
  slsLog: (record: Fields) => void
  output?: Pick<Console, 'log' | 'error'>
}

export interface PrewarmOutcome {
  code: 0 | 1
  outcome: 'success' | 'timeout' | 'failed'
  durationMs: number
  error: unknown
}

/** Resolves to the exit code once the process may end. Never rejects. */
export async function runPrewarmRole(options: PrewarmRoleOptions): Promise<number> {
  const { output = console } = options
  const log = guarded(line => output.log(line))
  const logError = guarded(line => output.error(line))
  log(`[startup] stage=prewarm outcome=entered pid=${process.pid}`)
  try {
    await options.whenReady()
  } catch (error) {
    logError(`[prewarm] fatal: app not ready: ${errorMessage(error)}`)
    return 1
  }
  const startedAt = steadyNow()
  const code = await prepare(options, log, startedAt).catch(error => {
    logError(`[prewarm] fatal: ${errorMessage(error)}`)
    return 1
  })
  log(`[startup] stage=prewarm outcome=exit code=${code} duration_ms=${steadyNow() - startedAt}`)
  await new Promise(resolve => setTimeout(resolve, PREWARM_EXIT_FLUSH_MS))
  return code
}

async function prepare(options: PrewarmRoleOptions, log: Log, startedAt: number) {
  try {
    options.prepareInstallIdentity(log)
  } catch {
    log('[install-identity-prewarm] receipt=failed reason=module-load')
  }
  const slsLog = (record: Fields) => options.slsLog({ ...record, startupLane: 'prewarm' })
  const resourceManager = options.createResourceManager({
    installPrewarm: true,
    skipLangfuseInstall: true, // it needs the network, and its pip would outlive this process
    slsLog,
    log: message => log(`[bundled-resource] ${message}`),
    onProgress({ phase, artifact, progress }) {
      const state = `phase=${phase} artifact=${artifact ?? '-'} progress=${progress}`
      log(`[prewarm] resource preparation ${state}`)
    },
  })
  const { code, outcome, durationMs, error } = await runPrewarm({
    resourceManager,
    sourceBinaries: options.resolveBinaries(),
    timeoutMs: Math.max(1, PREWARM_TIMEOUT_MS - (steadyNow() - startedAt)),
    log: line => log(`[prewarm] ${line}`),
  })
  slsLog({
    action: RESOURCE_ACTION,
    event: 'bundled_resource.prewarm_done',
    feature: RUNTIME_FEATURE,
    attr: outcome,
    durationMs: String(durationMs),
    ext: error ? errorMessage(error).slice(0, MAX_REPORTED_MESSAGE) : '',
  })
  return code
}

async function runPrewarm({
  resourceManager,
  sourceBinaries,
  timeoutMs,
  log,
}: {
  resourceManager: Preparer
  sourceBinaries: CoreFolders | null
  timeoutMs: number
  log: Log
}): Promise<PrewarmOutcome> {
  const startedAt = steadyNow()
  let outcome: PrewarmOutcome['outcome'] = 'failed'
  try {
    await withTimeLimit(resourceManager.ensureReady(sourceBinaries), timeoutMs, () => {
      outcome = 'timeout'
      throw new Error(`prewarm timed out after ${timeoutMs}ms`)
    })
    const durationMs = steadyNow() - startedAt
    log(`prewarm outcome=success duration_ms=${durationMs}`)
    return { code: 0, outcome: 'success', durationMs, error: null }
  } catch (error) {
    const durationMs = steadyNow() - startedAt
    if (outcome !== 'failed') await cancelBriefly(resourceManager, log)
    log(`prewarm outcome=${outcome} duration_ms=${durationMs} error=${errorMessage(error)}`)
    return { code: 1, outcome, durationMs, error }
  }
}

async function cancelBriefly(resourceManager: Preparer, log: Log) {
  try {
    await withTimeLimit(resourceManager.cancel(), PREWARM_CANCEL_TIMEOUT_MS, () =>
      log(`prewarm cancel timed out after ${PREWARM_CANCEL_TIMEOUT_MS}ms`),
    )
  } catch (error) {
    log(`prewarm cancel failed: ${errorMessage(error)}`)
  }
}

function guarded(write: Log): Log {
  return line => {
    try {
      write(line)
    } catch {
      // A full disk or a broken pipe must change neither the outcome nor the exit.
    }
  }
}
