/** What the parts of one supervisor share: its settings, its state, and the smallest changes of that state. */
import { randomUUID } from 'node:crypto'
import path from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import type { CoreRuntimeRecord } from '../../foundation/core/core-environment'
import {
  type CoreAddress,
  parseCoreAddr,
  resolveCoreBinaries,
  resolveOrvodeskStateDir,
} from '../../foundation/core/core-paths'
import { isProcessAlive } from '../../lib/process-alive'
import type { Diagnostics, FailureCode } from '../diagnostics'
import { describePortOccupier } from '../lifecycle/port-occupier'
import { createCoreRecordFile } from './core-record'
import { type HealthProbeOptions, probeCoreHealth, probePort } from './probes'
import { type ChildProxy, type CoreProcessHost, createCoreProcessHost } from './process-host'
import { STOP_GRACE_MS } from './process-stop'
import { formatEvent } from './supervisor-log'

const HEALTH_INTERVAL_MS = 10_000
/** A core with several long tasks answers late, and must not be ended for it. */
const RUNTIME_HEALTH_TIMEOUT_MS = 5000
const STARTUP_LIMIT_MS = 90_000
/** The pause before the first restart. It doubles with each further one. */
const RESTART_BASE_DELAY_MS = 1000
/** A restart counts towards `maxRestarts` for this long. */
const RESTART_WINDOW_MS = 60_000

const LIMITS = {
  healthIntervalMs: HEALTH_INTERVAL_MS,
  /** While another program holds the core's port: how often that is looked at, and when it is reported. */
  blockedPollIntervalMs: 2000,
  blockedAlertAfterMs: 600_000,
  /** How long a core may take from its start to its first good answer. */
  startupLimitMs: STARTUP_LIMIT_MS,
  /** How often a start looks whether the core has opened its port. */
  bindWaitIntervalMs: 500,
  /** On a first start the main thread can stall for seconds, which would fail a core that is ready. */
  startupHealthTimeoutMs: 30_000,
  runtimeHealthTimeoutMs: RUNTIME_HEALTH_TIMEOUT_MS,
  restartWindowMs: RESTART_WINDOW_MS,
  maxRestarts: 3,
  restartBaseDelayMs: RESTART_BASE_DELAY_MS,
  stopGraceMs: STOP_GRACE_MS,
  healthFailureThreshold: 3,
}

/** The core's executable with its runtimes: as found, as prepared, or as staged for the service. */
export type RunnableCore = CoreRuntimeRecord & { corePath: string }

export type SupervisorOptions = Partial<ReturnType<typeof defaultOptions>> & {
  sls?: Diagnostics
  onReady?: (reason: string) => void
  /** Each time the core's process is gone, for whatever reason. */
  onGone?: () => void
  onStageTiming?: (key: string, startedAtMs: number, durationMs: number) => void
}

export interface SupervisorError {
  code: FailureCode
  message: string
  stage?: string
  healthErrorCode?: string
}

export interface ManagedChild {
  pid: number
  /** Absent for a core that the process host's present thread has not started. Such a core sends no exit event. */
  proxy?: ChildProxy
  adopted: boolean
  /** Known for a core without a proxy: its pid may be reused without this client noticing. */
  startTime?: Promise<string | null>
  terminationReason?: string
  termination?: Promise<void>
}

export type Supervision = ReturnType<typeof createSupervision>

export function createSupervision(given: SupervisorOptions) {
  const options = { ...defaultOptions(), ...given }
  const { addr, log, probe, portProbe, sessionId } = options
  const state = {
    child: null as ManagedChild | null,
    status: 'stopped' as 'stopped' | 'starting' | 'running' | 'blocked' | 'error',
    lastError: null as SupervisorError | null,
    /** Stands for the owner's wish for a running core. `stop` drops it, which voids all work begun under it. */
    desiredRunning: null as symbol | null,
    stopping: false,
    /** How often a core has become ready. */
    readyCount: 0,
    activeBinaries: null as RunnableCore | null,
    consecutiveHealthFailures: 0,
    /** A core that survived its termination: nothing is started or adopted while it lives. */
    pendingTermination: null as { target: ManagedChild; reason: string } | null,
  }

  return {
    options,
    state,

    event(name: string, fields: Record<string, unknown> = {}) {
      log(formatEvent({ event: name, session_id: sessionId, ...fields }))
    },

    setError(error: SupervisorError) {
      state.status = 'error'
      state.lastError = error
    },

    /** Resolves to null if the process has ended, or if the system doesn't say. */
    startTimeOf: (pid: number): Promise<string | null> =>
      options.processHost.readStartTime(pid, options.platform).catch(() => null),

    probeHealth: (expectations: HealthProbeOptions) => probe(addr.host, addr.port, expectations),
    isPortOpen: (timeoutMs: number) => portProbe(addr.host, addr.port, timeoutMs),
  }
}

function defaultOptions() {
  return {
    ...LIMITS,
    log: (line: string) => console.log(`[core-supervisor] ${line}`),
    addr: parseCoreAddr(),
    resolveBinaries: (): RunnableCore | null => resolveCoreBinaries(),
    processHost: createCoreProcessHost() as Omit<CoreProcessHost, 'close'>,
    probe: probeCoreHealth,
    portProbe: probePort,
    portOccupierProbe: (core: CoreAddress) => describePortOccupier(core),
    isAlive: isProcessAlive,
    coreRecord: createCoreRecordFile(
      path.join(resolveOrvodeskStateDir(), 'desktop', 'core-process.json'),
    ),
    delay: (ms: number): Promise<unknown> => delay(ms),
    platform: process.platform,
    sessionId: randomUUID() as string,
  }
}
