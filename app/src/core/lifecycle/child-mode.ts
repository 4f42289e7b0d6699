/** Gets the core running as the client's child, after clearing away a service that an earlier installation left. */
import { steadyNow } from '../../lib/clock'
import { errorMessage } from '../../lib/coded-error'
import { PORT_BLOCKED_RECORD, sendRecord } from '../diagnostics'
import { STOPPING } from '../supervisor/start-attempt'
import type { RunnableCore } from '../supervisor/supervision'
import type { LifecycleContext } from './lifecycle-context'
import { CoreLifecycleError, errorRecord } from './lifecycle-error'

const UNKNOWN_PORT_WAIT_ATTEMPTS = 10
/** The port is taken. The supervisor waits for it, and then starts the child by itself. */
const BLOCKED_REASONS = ['port-in-use-unknown', 'port-in-use', 'port-release-timeout']

type StartReason = 'app-start' | 'retry' | 'service-rollback' | 'service-disabled'

export async function bootChild(core: LifecycleContext, reason: 'app-start' | 'retry') {
  const startedAt = steadyNow()
  const outcome = await cleanupLegacyService(core, startedAt)
  logStage(core, 'legacy-service-preflight', startedAt, outcome)
  await core.activatePendingBinaries()
  await startChild(core, reason)
}

/** A port that is taken fails every start but the client's own, which goes on without a core until the port is free. */
export async function startChild(core: LifecycleContext, reason: StartReason) {
  const preparingSince = steadyNow()
  const binaries = await core.prepareRuntimeBinaries()
  logStage(core, 'runtime-prepare', preparingSince, 'success')
  core.emitStartupStage('runtime-prepare', preparingSince, 'success', { reason })

  const result = core.state.isStopped ? STOPPING : await superviseChild(core, reason, binaries)
  if (result.running) return core.enter({ actualMode: 'child', status: 'running', lastError: null })
  if (!BLOCKED_REASONS.includes(result.reason)) {
    const message = `failed to start ovcore child: ${result.reason}`
    throw new CoreLifecycleError('CHILD_START_FAILED', message, result)
  }

  const message = `ovcore port ${core.addr.addr} is occupied; waiting for release (${result.reason})`
  const error = new CoreLifecycleError('PORT_IN_USE', message, result)
  if (reason !== 'app-start') throw error
  core.enter({ actualMode: 'none', status: 'degraded', lastError: errorRecord(error) })
  core.log(`startChild degraded: ${message}`)
}

async function superviseChild(core: LifecycleContext, reason: StartReason, binaries: RunnableCore) {
  const startedAt = steadyNow()
  const result = await (reason === 'app-start'
    ? core.supervisor.start(binaries)
    : core.supervisor.ensureRunning(reason, binaries))
  logStage(core, 'core-spawn-health', startedAt, result.running ? 'success' : result.reason)
  core.emitStartupStage('core-spawn-health', startedAt, result.running ? 'success' : 'fail', {
    reason,
    running: String(result.running),
    spawnReason: result.reason,
  })
  return result
}

/** Returns the outcome for the log. It never ends a process that it cannot identify as the core. */
async function cleanupLegacyService(core: LifecycleContext, startedAt: number): Promise<string> {
  if (!(await core.probeHealth('service')).ok) {
    const child = await core.probeHealth('child')
    if (child.ok) return `verified-child owner_pid=${child.payload.pid || 'unknown'}`
    if (!(await core.isPortOpen())) return 'port-free'
  }

  const manager = core.commandManager()
  if (!(await manager.status()).installed) return waitForUnknownOccupant(core, startedAt)

  const stopped = await manager.stop()
  if (!stopped.ok && (await core.probeHealth('service')).ok) {
    core.enter({ actualMode: 'service' })
    const message = 'legacy ovcore service is still active; disable it before child mode'
    throw new CoreLifecycleError('LEGACY_SERVICE_ACTIVE', message, stopped)
  }
  await core.waitForPortDown()
  const uninstalled = await manager.uninstall()
  if (!uninstalled.ok) core.log(`legacy service uninstall deferred: ${uninstalled.code}`)
  return 'service-removed'
}

async function waitForUnknownOccupant(core: LifecycleContext, startedAt: number) {
  try {
    await core.waitForPortDown(UNKNOWN_PORT_WAIT_ATTEMPTS)
    return 'transient-port-released'
  } catch {
    void emitPortBlockedHandoff(core, steadyNow() - startedAt)
    return 'port-still-occupied-handoff'
  }
}

async function emitPortBlockedHandoff(core: LifecycleContext, waitedMs: number) {
  const occupier = await core.portOccupierProbe(core.addr).catch(error => {
    core.log(`port occupier probe failed: ${errorMessage(error)}`)
  })
  sendRecord(core.sls, {
    ...PORT_BLOCKED_RECORD,
    event: 'core.port_blocked.handoff',
    addr: core.addr.addr,
    waitedMs: String(waitedMs),
    occupierPid: String(occupier?.occupierPid ?? 'unknown'),
  })
}

function logStage(core: LifecycleContext, stage: string, startedAt: number, outcome: string) {
  core.log(`[startup] stage=${stage} duration_ms=${steadyNow() - startedAt} outcome=${outcome}`)
}
