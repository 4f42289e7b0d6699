/**
 * The core as a service of the operating system: its start with the client, and the switches into and out of that
 * mode. A failed switch leaves the core running the way it ran before. Only the user's own switch asks for elevation.
 */
import { steadyNow } from '../../lib/clock'
import { errorMessage } from '../../lib/coded-error'
import type { Fields } from '../../lib/values'
import { codeOf, type FailureCode, sendRecord } from '../diagnostics'
import type { ServiceStatus } from '../service/service-manager'
import { startChild } from './child-mode'
import type { LifecycleContext, ServiceCommands } from './lifecycle-context'
import { CoreLifecycleError, errorRecord, insistOnSuccess } from './lifecycle-error'

const ELEVATED = { allowElevation: true }
const STOP_EXISTING_FAILED = 'failed to stop existing ovcore service'

/** Why an installed and healthy service is provisioned again. */
interface RefreshNote {
  reason: 'stale' | 'check_failed' | 'stable_runtime_stale'
  errorCode?: FailureCode
  errorMessage?: string
}

/** A failure falls back to the child and leaves the user's choice alone: the next start tries again. */
export async function bootService(core: LifecycleContext, isInterruptedSwitch: boolean) {
  const startedAt = steadyNow()
  const status = await core.commandManager().status()
  const health = await core.probeHealth('service')
  const isUsable = !(await core.hasPendingUpdates()) && status.installed && health.ok
  const note = isUsable ? await whyRefresh(core, status) : undefined
  if (isUsable && !note) {
    await core.enterService()
    if (isInterruptedSwitch) core.settings.completeTransition('service')
    return
  }

  try {
    await provision(core, status)
    await core.enterService()
    if (note) emitServiceEnvSummary(core, note, startedAt, { terminalOutcome: 'success' })
    if (isInterruptedSwitch) core.settings.completeTransition('service')
  } catch (error) {
    if (note) emitServiceEnvSummary(core, note, startedAt, describeFailedRefresh(error, note))
    core.log(`service boot failed, falling back to child: ${errorMessage(error)}`)
    if (isInterruptedSwitch) abandonTransition(core)
    await rollbackToChild(core, core.serviceManager(), error)
    core.enter({ status: 'degraded', lastError: errorRecord(error) })
  }
}

async function whyRefresh(
  core: LifecycleContext,
  status: ServiceStatus,
): Promise<RefreshNote | undefined> {
  const isCurrent = await core.stager.isCurrent(await core.prepareRuntimeBinaries())
  if (!isCurrent) return { reason: 'stable_runtime_stale' }
  const check = core.commandManager().serviceEnvironmentCurrent(status)
  if (check.ok) return check.current ? undefined : { reason: 'stale' }
  return {
    reason: 'check_failed',
    errorCode: codeOf(check, 'SERVICE_ENV_CHECK_FAILED'),
    errorMessage: check.stderr || 'service environment check failed',
  }
}

async function provision(core: LifecycleContext, status: ServiceStatus) {
  if (status.installed) {
    await stopService(core, core.commandManager(), STOP_EXISTING_FAILED)
    await core.waitForPortDown()
  }
  await core.activatePendingBinaries()
  await installAndStart(core, await core.prepareStableManager())
}

/** True when the core runs as a service afterwards. Rejects only when the child cannot be brought back. */
export async function enableService(core: LifecycleContext): Promise<boolean> {
  let staged: ServiceCommands | undefined
  try {
    await core.prepareRuntimeBinaries()
    await core.supervisor.stop()
    if (!(await clearPort(core))) return false
    await core.activatePendingBinaries()
    staged = await core.prepareStableManager()
    await installAndStart(core, staged, ELEVATED)
    core.settings.completeTransition('service')
    await core.enterService()
    return true
  } catch (error) {
    abandonTransition(core)
    await rollbackToChild(core, staged, error)
    core.enter({ lastError: errorRecord(error) })
    return false
  }
}

/**
 * Waits for the port, and first stops an installed service that holds it. Returns false when that service could not
 * be stopped but is healthy: it stays, and there is nothing to roll back.
 */
async function clearPort(core: LifecycleContext): Promise<boolean> {
  if (!(await core.isPortOpen())) return true
  const manager = core.serviceManager()
  const hasService = core.situation().actualMode === 'service' || (await manager.status()).installed
  try {
    if (hasService) await stopService(core, manager, STOP_EXISTING_FAILED, ELEVATED)
    await core.waitForPortDown()
    return true
  } catch (error) {
    if (!hasService || !(await core.probeHealth('service')).ok) throw error
    abandonTransition(core)
    await core.enterService(errorRecord(error))
    return false
  }
}

/** True when the core runs as a child afterwards, and no service is installed. */
export async function disableService(core: LifecycleContext): Promise<boolean> {
  const manager = core.serviceManager()
  let mustRestore = false
  try {
    // After a fall-back the client's own child holds the port, and is left alone.
    if (core.situation().actualMode === 'child') {
      if ((await manager.status()).installed) await uninstall(manager)
    } else {
      mustRestore = await stopService(core, manager, 'failed to stop ovcore service', ELEVATED)
      core.enter({ actualMode: 'none' })
      await core.waitForPortDown()
      await core.activatePendingBinaries()
      await startChild(core, 'service-disabled')
      await uninstall(manager)
      mustRestore = false
    }
    core.settings.completeTransition('child')
    core.enter({ actualMode: 'child', status: 'running', lastError: null })
    return true
  } catch (error) {
    abandonTransition(core)
    if (mustRestore) await restoreService(core, manager)
    const status = core.situation().actualMode === 'none' ? 'error' : 'running'
    core.enter({ status, lastError: errorRecord(error) })
    return false
  }
}

async function restoreService(core: LifecycleContext, manager: ServiceCommands) {
  try {
    await core.supervisor.stop()
    const started = await manager.start()
    // The outcome of an elevated stop can't be seen, so the service may never have stopped.
    if (!started.ok && !(await core.probeHealth('service')).ok)
      insistOnSuccess(started, 'SERVICE_RESTART_FAILED', 'failed to restore ovcore service')
    await core.waitForHealth('service')
    await core.enterService()
  } catch (error) {
    core.enter({ actualMode: 'none' })
    core.log(
      `failed to restore ovcore service after child transition failure: ${errorMessage(error)}`,
    )
  }
}

async function rollbackToChild(
  core: LifecycleContext,
  manager: ServiceCommands | undefined,
  cause: unknown,
) {
  await manager?.stop()
  await core.waitForPortDown().catch(() => {}) // the child's start reports the conflict
  await manager?.uninstall()
  try {
    await core.activatePendingBinaries()
    await startChild(core, 'service-rollback')
  } catch (error) {
    core.enter({ actualMode: 'none', status: 'error', lastError: errorRecord(error) })
    const message = `${errorMessage(cause)}; child rollback failed: ${errorMessage(error)}`
    throw new CoreLifecycleError('ROLLBACK_FAILED', message)
  }
}

/** Returns whether the service was stopped. Throws only if it still answers: a crashed one can't be stopped either. */
async function stopService(
  core: LifecycleContext,
  manager: ServiceCommands,
  complaint: string,
  options?: typeof ELEVATED,
): Promise<boolean> {
  const result = await manager.stop(options)
  if (!result.ok && (await core.probeHealth('service')).ok)
    insistOnSuccess(result, 'SERVICE_STOP_FAILED', complaint)
  return result.ok
}

async function installAndStart(
  core: LifecycleContext,
  manager: ServiceCommands,
  options?: typeof ELEVATED,
) {
  const installed = await manager.install(options)
  insistOnSuccess(installed, 'SERVICE_INSTALL_FAILED', 'failed to install ovcore service')
  const started = await manager.start(options)
  insistOnSuccess(started, 'SERVICE_START_FAILED', 'failed to start ovcore service')
  await core.waitForHealth('service')
}

async function uninstall(manager: ServiceCommands) {
  const result = await manager.uninstall(ELEVATED)
  insistOnSuccess(result, 'SERVICE_UNINSTALL_FAILED', 'failed to uninstall ovcore service')
}

/** Forgets a switch that has failed. On a full disk that fails too, and the next start tries the switch again. */
function abandonTransition(core: LifecycleContext) {
  try {
    core.settings.clearTransition()
  } catch (error) {
    core.log(`failed to clear the transition: ${errorMessage(error)}`)
  }
}

function describeFailedRefresh(error: unknown, note: RefreshNote): Fields {
  return {
    terminalOutcome: 'error',
    errorCode: codeOf(error, note.errorCode ?? 'SERVICE_ENV_REFRESH_FAILED'),
    errorStage: 'service_env_refresh',
    errorMessage: errorMessage(error) || note.errorMessage,
  }
}

function emitServiceEnvSummary(
  core: LifecycleContext,
  note: RefreshNote,
  startedAt: number,
  outcome: Fields,
) {
  const record = {
    action: 'core_service_obs',
    event: 'core.service_env.summary',
    feature: 'browser-use-service-env',
    provisioningMode: 'refresh',
    refreshReason: note.reason,
  }
  sendRecord(core.sls, { ...record, ...outcome }, startedAt)
}
