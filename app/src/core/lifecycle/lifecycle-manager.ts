/**
 * The one owner of the core's run mode: starts the core as a child or as a service, switches between the two, retries,
 * stops, and says how things stand. It starts no process itself.
 */
import { isLoopbackHost } from '../../lib/addresses'
import { errorMessage } from '../../lib/coded-error'
import type { ServiceStatus } from '../service/service-manager'
import { createBrowserProfileTimer } from './browser-profile'
import { bootChild } from './child-mode'
import { createLifecycleContext, type LifecycleOptions, type Situation } from './lifecycle-context'
import { errorRecord, type LifecycleErrorRecord } from './lifecycle-error'
import { requestBrowserProfilePrepare, requestBuiltinAssetsPrepare } from './prepare-requests'
import { bootService, disableService, enableService } from './service-mode'
import type { CoreMode } from './settings'

const BUSY = {
  code: 'BUSY',
  message: 'ovcore lifecycle transition already in progress',
  retryable: true,
}
const CHILD_NOT_READY = {
  code: 'CHILD_NOT_READY',
  message: 'ovcore child did not become healthy',
  retryable: true,
}

export interface CoreLifecycleSnapshot {
  desiredMode: CoreMode
  actualMode: CoreMode | 'none'
  status: Situation['status']
  operation: CoreMode | 'starting' | 'idle'
  serviceInstalled: boolean
  serviceRunning: boolean
  healthOk: boolean
  /** The supervisor waits for the port, and then starts the child by itself. */
  portBlocked: boolean
  needsElevation: boolean
  error: LifecycleErrorRecord | null
}

export type LifecycleAnswer = CoreLifecycleSnapshot & { succ: boolean }
export type CoreLifecycleManager = ReturnType<typeof createCoreLifecycleManager>

export function createCoreLifecycleManager(options: LifecycleOptions) {
  if (!options?.settings || !options.stager) throw new Error('settings and stager are required')
  const core = createLifecycleContext(options)
  const { addr, log, settings, sls, state, supervisor } = core
  const retryOptions = { delay: core.delay, isCancelled: () => state.isStopped, isCoreVerified }
  const browserProfile = createBrowserProfileTimer({
    request: launchId => requestBrowserProfilePrepare(addr.host, addr.port, launchId, retryOptions),
    sls,
    log,
  })
  /** The start or the switch in flight. */
  let slot: Promise<CoreLifecycleSnapshot> | undefined
  let retrying: Promise<void> | undefined

  return {
    /** Never rejects. */
    start: (): Promise<CoreLifecycleSnapshot> => (slot ? joinSlot(slot) : occupySlot(boot)),
    waitForStartup: async () => slot ?? snapshot(),
    getStatus: async () => snapshot(await core.serviceManager().status(), { settled: false }),
    setPersistentService,
    retry,
    stop,
    isCoreVerified,
    prepareBuiltinAssets: () => requestBuiltinAssetsPrepare(addr.host, addr.port, retryOptions),
  }

  function occupySlot<Result extends CoreLifecycleSnapshot>(operation: () => Promise<Result>) {
    const result = operation().finally(() => {
      slot = undefined
    })
    slot = result
    return result
  }

  function joinSlot(operation: Promise<CoreLifecycleSnapshot>) {
    return operation.catch(() => snapshot()) // which shows a failed rollback too
  }

  /** The service status stays out of the result: reading it would run the core's command line once more. */
  async function boot() {
    state.isStopped = false
    core.enter({ status: 'starting' })
    try {
      await core.prepareRuntimeBinaries().finally(watchOutsideCore)
      const { desiredMode, transition } = settings.read()
      if ((transition?.targetMode ?? desiredMode) === 'service') {
        await bootService(core, !!transition)
      } else {
        await bootChild(core, 'app-start')
        if (transition) settings.completeTransition('child')
      }
      if (!state.isStopped) browserProfile.arm()
    } catch (error) {
      core.enter({ status: 'error', lastError: errorRecord(error) })
      log(`boot failed: ${errorMessage(error)}`)
    }
    return snapshot()
  }

  /** Not before the runtimes are prepared: the work that a found core brings would slow that down. */
  function watchOutsideCore() {
    if (!state.isStopped) core.outsideCore.start()
  }

  async function setPersistentService(enabled: boolean): Promise<LifecycleAnswer> {
    return slot ? busy() : occupySlot(() => switchMode(enabled ? 'service' : 'child'))
  }

  /** The transition is on disk before the first step, so that the next start finishes a switch cut short. */
  async function switchMode(mode: CoreMode): Promise<LifecycleAnswer> {
    if (retrying) await retrying // it would start a child in the middle of the switch
    try {
      settings.beginTransition(mode)
    } catch (error) {
      return { succ: false, ...(await settledStatus()), error: errorRecord(error) }
    }
    core.enter({ status: 'transitioning', lastError: null })
    const succ = await (mode === 'service' ? enableService(core) : disableService(core))
    const error = core.situation().lastError
    return { succ, ...(await settledStatus()), error }
  }

  async function retry(): Promise<LifecycleAnswer> {
    if (slot) return busy()
    if (settings.read().desiredMode === 'service') return setPersistentService(true)
    retrying ??= retryChild().finally(() => {
      retrying = undefined
    })
    await retrying
    const status = await settledStatus()
    if (status.status === 'running' && status.healthOk) return { succ: true, ...status }
    return { succ: false, ...status, error: status.error ?? CHILD_NOT_READY }
  }

  async function retryChild() {
    try {
      await core.prepareRuntimeBinaries()
      await bootChild(core, 'retry')
    } catch (error) {
      const lastError = errorRecord(error)
      const status = lastError.code === 'PORT_IN_USE' ? 'degraded' : 'error'
      core.enter({ actualMode: 'none', status, lastError })
    }
  }

  /** Ends a child. A service keeps running. */
  async function stop() {
    state.isStopped = true
    browserProfile.cancel()
    core.outsideCore.stop()
    try {
      await options.runtimePreparer?.cancel?.()
    } finally {
      await supervisor.stop()
    }
    if (core.situation().actualMode === 'child')
      core.enter({ actualMode: 'none', status: 'stopped' })
  }

  function busy(): LifecycleAnswer {
    return { succ: false, ...snapshot(undefined, { settled: false }), error: BUSY }
  }

  async function settledStatus() {
    return snapshot(await core.serviceManager().status())
  }

  /** An operation takes a settled snapshot at its end. It still holds the slot then, which doesn't count as busy. */
  function snapshot(service?: ServiceStatus, { settled = true } = {}): CoreLifecycleSnapshot {
    const child = supervisor.getStatus()
    const { actualMode, status, lastError } = core.situation()
    const { desiredMode, transition } = settings.read()
    const isBusy = !settled && !!slot
    return {
      desiredMode,
      actualMode,
      status: isBusy ? 'transitioning' : status,
      operation: isBusy ? (transition?.targetMode ?? 'starting') : 'idle',
      serviceInstalled: !!service?.installed,
      serviceRunning: !!service?.running || (actualMode === 'service' && status === 'running'),
      healthOk: actualMode === 'child' ? child.healthOk : status === 'running',
      portBlocked: child.status === 'blocked',
      needsElevation: !!lastError?.needsElevation,
      error: lastError,
    }
  }

  /** Whether the core on the port is one that may have the login. One on another computer was chosen by its address. */
  function isCoreVerified(): boolean {
    const isElsewhere = !isLoopbackHost(addr.host)
    return isElsewhere || supervisor.isVerified() || !!core.outsideCore.runMode()
  }
}
