/**
 * What both run modes share: the lifecycle's collaborators, how things stand, the prepared runtime, and the waits for
 * the port.
 */
import { setTimeout as wait } from 'node:timers/promises'
import {
  type CoreAddress,
  type CoreBinaries,
  parseCoreAddr,
  resolveCoreBinaries,
} from '../../foundation/core/core-paths'
import { steadyNow } from '../../lib/clock'
import { errorMessage } from '../../lib/coded-error'
import { isProcessAlive } from '../../lib/process-alive'
import { type Fields, fieldsOf } from '../../lib/values'
import { codeOf, type Diagnostics, sendRecord } from '../diagnostics'
import type { CoreRuntimeStager } from '../service/runtime-stager'
import { type CoreServiceManager, createCoreServiceManager } from '../service/service-manager'
import { type CoreHealthResponse, probeCoreHealth, probePort } from '../supervisor/probes'
import { mayControl } from '../supervisor/process-stop'
import type { RunnableCore, SupervisorOptions } from '../supervisor/supervision'
import { type CoreSupervisor, createCoreSupervisor } from '../supervisor/supervisor'
import { CoreLifecycleError, type LifecycleErrorRecord } from './lifecycle-error'
import { createOutsideCore } from './outside-core'
import { describePortOccupier, type PortOccupier } from './port-occupier'
import type { CoreLifecycleSettings, CoreMode } from './settings'

const WAIT_ATTEMPTS = 60
const WAIT_INTERVAL_MS = 500

const SERVICE_SILENT: LifecycleErrorRecord = {
  code: 'HEALTH_LOST',
  message: 'ovcore service does not answer',
  retryable: true,
}

/** Where the core runs, and how the last operation on it has ended. */
export interface Situation {
  actualMode: CoreMode | 'none'
  status: 'stopped' | 'starting' | 'running' | 'degraded' | 'error' | 'transitioning'
  lastError: LifecycleErrorRecord | null
}

export type ServiceCommands = Omit<CoreServiceManager, 'corePath' | 'ensureRuntimeEnvironment'>

export interface RuntimePreparer {
  ensureReady(source: CoreBinaries): Promise<RunnableCore>
  cancel?(): unknown
}

export interface UpdateCoordinator {
  activatePendingBinaries?(
    source: CoreBinaries,
  ): Promise<{ artifact?: string; state: string; error?: unknown }[]>
  hasPendingUpdates?(): boolean | Promise<boolean>
}

export interface LifecycleOptions
  extends Pick<SupervisorOptions, 'onGone' | 'onReady' | 'onStageTiming'> {
  settings: CoreLifecycleSettings
  stager: Pick<CoreRuntimeStager, 'isCurrent' | 'stage'>
  runtimePreparer?: RuntimePreparer
  updateCoordinator?: UpdateCoordinator
  sls?: Diagnostics
  log?: (message: string) => void
  addr?: CoreAddress
  resolveBinaries?: () => CoreBinaries | null
  serviceManagerFactory?: (binaries: RunnableCore | null) => ServiceCommands
  supervisorFactory?: (options: SupervisorOptions) => CoreSupervisor
  healthProbe?: typeof probeCoreHealth
  portProbe?: typeof probePort
  /** Each time a core that the client does not start itself has been found, or has started again. */
  onOutsideCore?: () => void
  portOccupierProbe?: (core: CoreAddress) => Promise<PortOccupier | null>
  isAlive?: typeof isProcessAlive
  delay?: (ms: number) => Promise<unknown>
}

export type LifecycleContext = ReturnType<typeof createLifecycleContext>

export function createLifecycleContext({
  settings,
  stager,
  runtimePreparer,
  updateCoordinator,
  sls,
  onGone,
  onReady,
  onOutsideCore = () => {},
  onStageTiming,
  log = message => console.log(`[core-lifecycle] ${message}`),
  addr = parseCoreAddr(),
  resolveBinaries = resolveCoreBinaries,
  serviceManagerFactory = binaries => createCoreServiceManager({ resolveBinaries: () => binaries }),
  supervisorFactory = createCoreSupervisor,
  healthProbe = probeCoreHealth,
  portProbe = probePort,
  portOccupierProbe = core => describePortOccupier(core),
  isAlive = isProcessAlive,
  delay = wait,
}: LifecycleOptions) {
  /** From `stop` to the next start: no child is started, and no preparation request is repeated. */
  const state = { isStopped: false }
  let settled: Situation = { actualMode: 'none', status: 'stopped', lastError: null }
  /** The supervisor's `readyCount` when `settled` was noted. */
  let settledAt = 0
  const supervisor = supervisorFactory({
    addr,
    log,
    sls,
    onStageTiming,
    onGone,
    onReady,
    probe: healthProbe,
    portOccupierProbe,
    isAlive,
  })
  const outsideCore = createOutsideCore({
    probe: options => healthProbe(addr.host, addr.port, options),
    isPortOpen,
    isConfirmed,
    isAlive,
    hasOwnCore: supervisor.isVerified,
    onFound: onOutsideCore,
    onGone,
  })
  let prepared: RunnableCore | undefined
  let commandManager = serviceManagerFactory(resolveBinaries())
  let stableManager: ServiceCommands | undefined

  return {
    addr,
    delay,
    enter,
    log,
    outsideCore,
    portOccupierProbe,
    settings,
    situation,
    sls,
    stager,
    state,
    supervisor,
    activatePendingBinaries,
    emitStartupStage,
    enterService,
    isPortOpen,
    prepareRuntimeBinaries,
    probeHealth,
    waitForHealth,
    waitForPortDown,
    hasPendingUpdates: async () => (await updateCoordinator?.hasPendingUpdates?.()) ?? false,
    commandManager: () => commandManager,
    serviceManager,

    async prepareStableManager() {
      stableManager = serviceManagerFactory(await stager.stage(await prepareRuntimeBinaries()))
      return stableManager
    },
  }

  /** Notes how an operation has ended. `situation` adds what has happened to the core since then. */
  function enter(change: Partial<Situation>) {
    settled = { ...situation(), ...change }
    settledAt = supervisor.getStatus().readyCount
  }

  function situation(): Situation {
    const isService = settled.actualMode === 'service'
    if (!isService && supervisor.getStatus().readyCount > settledAt)
      return { actualMode: 'child', status: 'running', lastError: null }
    if (isService && settled.status === 'running' && outsideCore.runMode() !== 'service')
      return { ...settled, status: 'degraded', lastError: settled.lastError ?? SERVICE_SILENT }
    return settled
  }

  /** Call it once the service has answered. */
  async function enterService(lastError: LifecycleErrorRecord | null = null) {
    await outsideCore.look()
    enter({ actualMode: 'service', status: 'running', lastError })
  }

  async function isConfirmed({ pid, runMode }: CoreHealthResponse): Promise<boolean> {
    const occupier = await portOccupierProbe(addr)
    if (occupier && occupier.occupierPid !== pid) return false
    if (occupier && mayControl(pid)) return true
    // A service can run under another account, and some systems name no listeners. The system's word must do then.
    return runMode === 'service' && (await serviceManager().status()).running
  }

  /** The staged core's commands once there is one, else the installed core's. */
  function serviceManager(): ServiceCommands {
    return stableManager ?? commandManager
  }

  async function prepareRuntimeBinaries(): Promise<RunnableCore> {
    if (prepared) return prepared
    const source = resolveBinaries()
    if (!source) throw new CoreLifecycleError('BINARY_MISSING', 'ovcore binary not found')
    const startedAt = steadyNow()
    try {
      prepared = runtimePreparer ? await runtimePreparer.ensureReady(source) : source
    } catch (error) {
      const { name = '', detail } = fieldsOf(error)
      const [code, message] = [codeOf(error, 'PORTABLE_PREPARE_FAILED'), errorMessage(error)]
      const fields = { errorCode: code, errorName: name, errorMessage: message }
      emitStartupStage('runtime-prepare', startedAt, 'fail', fields)
      throw new CoreLifecycleError(code, message, detail)
    }
    commandManager = serviceManagerFactory(prepared)
    return prepared
  }

  async function activatePendingBinaries() {
    const source = resolveBinaries()
    const results = (source && (await updateCoordinator?.activatePendingBinaries?.(source))) ?? []
    for (const { artifact, state, error } of results) {
      const reason = error ? ` — ${fieldsOf(error).message ?? error}` : ''
      log(`binary update ${artifact}: ${state}${reason}`)
    }
    if (!results.some(result => result.state === 'activated')) return
    prepared = undefined
    stableManager = undefined
    commandManager = serviceManagerFactory(resolveBinaries())
  }

  function probeHealth(expectedMode: CoreMode) {
    return healthProbe(addr.host, addr.port, { expectedMode })
  }

  function isPortOpen() {
    return portProbe(addr.host, addr.port, WAIT_INTERVAL_MS)
  }

  async function waitForHealth(mode: CoreMode) {
    for (let attempt = 0; attempt < WAIT_ATTEMPTS; attempt++) {
      if ((await probeHealth(mode)).ok) return
      await delay(WAIT_INTERVAL_MS)
    }
    throw new CoreLifecycleError('HEALTH_TIMEOUT', `ovcore ${mode} health timed out`)
  }

  async function waitForPortDown(attempts = WAIT_ATTEMPTS) {
    for (let attempt = 0; attempt < attempts; attempt++) {
      if (!(await isPortOpen())) return
      await delay(WAIT_INTERVAL_MS)
    }
    throw new CoreLifecycleError(
      'PORT_RELEASE_TIMEOUT',
      `ovcore port ${addr.addr} was not released`,
    )
  }

  function emitStartupStage(stage: string, startedAt: number, outcome: string, fields: Fields) {
    const record = {
      action: 'core_lifecycle_obs',
      event: 'core.startup_stage',
      feature: 'core-startup-chain',
      stage,
      terminalOutcome: outcome,
      addr: addr.addr,
    }
    sendRecord(sls, { ...record, ...fields }, startedAt)
  }
}
