/** One attempt to get a running core: looks at the port, and then adopts a core, waits, or starts one. */
import path from 'node:path'
import { buildCoreProcessEnv } from '../../foundation/core/core-environment'
import { steadyNow } from '../../lib/clock'
import { errorMessage } from '../../lib/coded-error'
import { withTimeLimit } from '../../lib/time-limit'
import { fieldsOf } from '../../lib/values'
import { codeOf } from '../diagnostics'
import * as gitBash from '../git-bash'
import type { BlockedPort } from './blocked-port'
import type { ChildKeeper } from './managed-child'
import { identifyOwner, identifySilentOwner } from './port-owner'
import type { CoreHealthResponse, HealthProbeResult } from './probes'
import type { ManagedChild, RunnableCore, Supervision, SupervisorError } from './supervision'

const PREFLIGHT_TIMEOUT_MS = 500
/**
 * A look takes up to 300 ms and is followed by 100 ms of rest, so even slow looks fit in about a
 * dozen times. One that begins just before the end may overrun it.
 */
const RELEASE_WAIT = { totalMs: 5000, probeMs: 300, pauseMs: 100 }

export const STOPPING: StartResult = { running: false, reason: 'stopping' }

export interface StartResult {
  running: boolean
  reason: string
  health?: CoreHealthResponse | null
  error?: SupervisorError
}

export interface AttemptContext extends Supervision {
  children: ChildKeeper
  blockedPort: BlockedPort
  markRunning: (reason: string) => void
  reason: string
  /** Whether `stop` has been called since the attempt began. */
  isVoid: () => boolean
}

/** Rejects only when the spawn throws or a termination fails. */
export async function spawnAndWait(attempt: AttemptContext): Promise<StartResult> {
  const { options, event, reason, isVoid } = attempt
  event('spawn-attempt', { reason, addr: options.addr.addr })
  const startedAt = steadyNow()

  const preflight = await attempt.probeHealth({ timeoutMs: PREFLIGHT_TIMEOUT_MS })
  // A stop can come during each await. The check stands before the next step that changes state,
  // so an attempt that has been given up doesn't block the port or spawn a core.
  if (isVoid()) return STOPPING
  // A failed probe gives false, and an ended stale core gives undefined. Both lead on to the port
  // check below, and a result ends the attempt.
  const outcome = preflight.ok && (await meetOwner(attempt, preflight.payload))
  if (outcome) return outcome
  // A program that gives no valid health answer can still hold the port, so a failed probe alone
  // doesn't mean that a core can bind it.
  const isTaken = await attempt.isPortOpen(PREFLIGHT_TIMEOUT_MS)
  if (isVoid()) return STOPPING
  const blockage = isTaken && (await meetSilentOwner(attempt))
  if (blockage) return blockage

  const binaries = binariesOf(attempt)
  if (!binaries) {
    attempt.setError({ code: 'BINARY_MISSING', message: 'ovcore binary not found' })
    event('spawn-failed', { reason, error_code: 'BINARY_MISSING' })
    return { running: false, reason: 'binary-missing' }
  }
  reportStage(attempt, '端口预检', startedAt)
  const { env, failure } = resolveProcessEnvironment(attempt, binaries)
  // `??` looks at `failure` first, so nothing is spawned with the empty environment that comes
  // with it.
  return failure ?? waitForHealth(attempt, await spawnChild(attempt, binaries, env))
}

/** Decides about the core that holds the port. Returns nothing when that was of another version and has been ended. */
async function meetOwner(attempt: AttemptContext, owner: CoreHealthResponse) {
  const { options, event, state } = attempt
  const binaries = binariesOf(attempt)
  const environment = binaries && resolveProcessEnvironment(attempt, binaries)
  if (environment?.failure) return environment.failure
  const expected = binaries && (await probeBinaryVersion(attempt, binaries, environment?.env))
  // Without the version of its own binary the supervisor can't tell a matching core from a stale
  // one. `expected` is then null, and the owner is neither adopted nor ended but reported as
  // holding the port.
  const isChild = owner.runMode === 'child' && !!expected
  const { isLeftOver, client } = isChild
    ? await identifyOwner(attempt, owner)
    : { isLeftOver: false }
  if (attempt.isVoid()) return STOPPING
  if (isLeftOver && expected) {
    if (owner.version === expected) return adopt(attempt, owner)
    // A core that is already managed keeps its own record, with its proxy and any termination
    // under way. For another one the pid is all there is.
    const target = state.child?.pid === owner.pid ? state.child : { pid: owner.pid, adopted: true }
    return endStale(attempt, target, owner, expected)
  }

  const message = `ovcore port is already owned by pid=${owner.pid || 'unknown'}`
  attempt.blockedPort.enter({ code: 'PORT_IN_USE', message }, client)
  event('port-blocked', {
    addr: options.addr.addr,
    identity: 'desktop-health',
    owner_pid: owner.pid,
    run_mode: owner.runMode,
    owner_version: owner.version,
    expected_version: expected,
  })
  return { running: false, reason: 'port-in-use', health: owner }
}

function probeBinaryVersion(attempt: AttemptContext, core: RunnableCore, env?: NodeJS.ProcessEnv) {
  // A failed probe becomes null instead of a rejection, so the start goes on and `meetOwner`
  // leaves the owner alone.
  return attempt.options.processHost.probeVersion(core.corePath, { env }).catch(error => {
    attempt.event('version-probe-failed', {
      error_code: codeOf(error, 'VERSION_PROBE_FAILED'),
      error_message: errorMessage(error),
    })
    return null
  })
}

/**
 * Starts no process. It is reached only for a left-over child core whose version equals that of
 * the binary.
 */
function adopt(attempt: AttemptContext, owner: CoreHealthResponse): StartResult {
  attempt.children.adopt(owner.pid)
  attempt.event('child-adopted', {
    reason: attempt.reason,
    owner_pid: owner.pid,
    version: owner.version,
    parent_pid: owner.parentPid,
  })
  attempt.markRunning('adopted-external')
  return { running: true, reason: 'adopted-external', health: owner }
}

/** Returns nothing once the port is free. */
async function endStale(
  attempt: AttemptContext,
  target: ManagedChild,
  health: CoreHealthResponse | null = null,
  expected?: string,
) {
  const { options } = attempt
  attempt.event('stale-child-terminate', {
    owner_pid: target.pid,
    owner_version: health?.version,
    expected_version: expected,
    parent_pid: health?.parentPid,
  })
  // If this rejects, the error leaves `spawnAndWait` too, and no second core is started beside the
  // one that may still live.
  await attempt.children.terminate(target, 'stale-child')

  const deadline = steadyNow() + RELEASE_WAIT.totalMs
  // The end of the process and the release of its port are watched separately: only a closed port
  // lets the caller go on to spawn.
  while (steadyNow() < deadline && !attempt.isVoid()) {
    if (!(await attempt.isPortOpen(RELEASE_WAIT.probeMs))) return
    await options.delay(RELEASE_WAIT.pauseMs)
  }
  // The loop also ends on a stop, which must not be reported as a port that stayed taken.
  if (attempt.isVoid()) return STOPPING
  const message = `stale ovcore pid=${target.pid} did not release ${options.addr.addr}`
  attempt.blockedPort.enter({ code: 'PORT_RELEASE_TIMEOUT', message })
  return { running: false, reason: 'port-release-timeout', health }
}

/** Ends a core that hangs since its client has crashed. Nobody else would, and the port would stay taken. */
async function meetSilentOwner(attempt: AttemptContext) {
  const { isLeftOver, client, core } = await identifySilentOwner(attempt)
  if (attempt.isVoid()) return STOPPING
  // Without proof that this is a left-over core, and a `core` entry to name it, nobody is ended.
  if (!isLeftOver || !core) return waitForStranger(attempt, client)

  const { pid, startTime } = core
  const expected = { expectedMode: 'child', expectedPid: pid } as const
  const timeoutMs = attempt.options.runtimeHealthTimeoutMs
  // The preflight gave only 500 ms. This second probe has the longer runtime limit, 5000 ms by
  // default, and insists on the pid found: a core that answers after 900 ms fails the first and
  // passes here.
  const late = await attempt.probeHealth({ timeoutMs, ...expected })
  if (attempt.isVoid()) return STOPPING
  // A late answer gets the same treatment as a quick one, so the core may be adopted, ended for
  // its version, or left to its client.
  if (late.ok) return meetOwner(attempt, late.payload)
  // The start time goes along because the pid alone could by now belong to another process.
  return endStale(attempt, { pid, adopted: true, startTime: Promise.resolve(startTime) })
}

function waitForStranger(
  { options, event, blockedPort }: AttemptContext,
  client?: number,
): StartResult {
  const { addr } = options.addr
  const message = `ovcore port ${addr} is occupied but does not expose a valid desktop health identity`
  blockedPort.enter({ code: 'PORT_IN_USE_UNKNOWN', message }, client)
  event('port-blocked', { addr, identity: 'unknown', owner_pid: null, run_mode: null })
  return { running: false, reason: 'port-in-use-unknown', health: null }
}

function binariesOf({ state, options }: AttemptContext): RunnableCore | null {
  // Binaries already in use win over a new search, so the version check and the spawn speak of the
  // same core.
  return state.activeBinaries ?? options.resolveBinaries()
}

/**
 * Turns a throw into a `failure` that callers can return as it is: the error is already set and
 * logged here. They must look at it before they use `env`, which is empty in that case.
 */
function resolveProcessEnvironment(attempt: AttemptContext, binaries: RunnableCore) {
  try {
    return { env: buildCoreProcessEnv(process.env, binaries, attempt.options.platform, gitBash) }
  } catch (cause) {
    const error = { code: codeOf(cause, 'CORE_ENVIRONMENT_INVALID'), message: errorMessage(cause) }
    attempt.setError(error)
    attempt.event('spawn-failed', {
      reason: attempt.reason,
      error_code: error.code,
      error_stage: 'runtime_environment',
    })
    const reason = 'runtime-environment-invalid'
    // The copy keeps the caller's result apart from the object that `setError` has stored in the
    // state.
    return { env: {}, failure: { running: false, reason, error: { ...error } } }
  }
}

async function spawnChild(attempt: AttemptContext, core: RunnableCore, env: NodeJS.ProcessEnv) {
  const { state, event, reason } = attempt
  attempt.blockedPort.leave()
  // Failures counted against an earlier core must not bring the new one closer to its end.
  Object.assign(state, { status: 'starting', lastError: null, consecutiveHealthFailures: 0 })
  const startedAt = steadyNow()
  try {
    const child = await attempt.children.spawn(core, env)
    reportStage(attempt, '进程启动', startedAt)
    event('child-spawned', { reason, child_pid: child.pid })
    return child
  } catch (error) {
    // After a stop the failure is still logged and thrown, but it must not turn the supervisor's
    // status into 'error'.
    if (!attempt.isVoid()) attempt.setError({ code: 'SPAWN_ERROR', message: errorMessage(error) })
    event('spawn-failed', {
      reason,
      ...describeSpawnFailure(error, core, attempt.options.platform),
    })
    throw error
  }
}

function describeSpawnFailure(error: unknown, { corePath }: RunnableCore, platform: string) {
  const memory = process.memoryUsage()
  return {
    error_code: codeOf(error, 'SPAWN_ERROR'),
    error_message: errorMessage(error),
    platform,
    arch: process.arch,
    desktop_pid: process.pid,
    supervisor_pid: process.pid,
    core_path: corePath,
    core_cwd: path.dirname(corePath),
    resources_path: fieldsOf(process).resourcesPath,
    memory_rss: memory.rss,
    memory_heap_used: memory.heapUsed,
    memory_external: memory.external,
    electron_version: process.versions.electron,
    node_version: process.versions.node,
  }
}

async function waitForHealth(attempt: AttemptContext, child: ManagedChild): Promise<StartResult> {
  const { options, state, reason, isVoid } = attempt
  const spawnedAt = steadyNow()
  // False after a stop, and also when `state.child` no longer holds this child, as after its exit.
  // Either way a further probe could only meet someone else.
  const isAwaited = () => !isVoid() && state.child === child
  const deadline = performance.now() + options.startupLimitMs
  // A retry joins this attempt while it lasts, so it ends at once with its child.
  const gone = new Promise(resolve => child.proxy?.once('exit', resolve))
  let last: HealthProbeResult | undefined

  for (let leftMs = options.startupLimitMs; leftMs > 0 && isAwaited(); ) {
    // The last probe is cut to what is left: with 90000 ms in all and 61000 ms gone, it gets 29000
    // ms instead of 30000.
    last = await attempt.probeHealth({
      timeoutMs: Math.min(options.startupHealthTimeoutMs, leftMs),
      expectedMode: 'child',
      expectedPid: child.pid,
    })
    // The payload stays while `ok` turns false, so a later timeout is reported as an identity
    // mismatch and not as a failed request.
    if (last.ok && (await isAnsweredByOther(attempt, child))) last = { ...last, ok: false }
    // A stop or an exit may have come during the two awaits above, and then even a good answer
    // must not mark the core as running.
    if (!isAwaited()) break
    if (last.ok) {
      reportStage(attempt, '健康等待', spawnedAt)
      const ready = { ready_ms: steadyNow() - spawnedAt, version: last.payload.version }
      attempt.event('child-ready', { reason, child_pid: child.pid, ...ready })
      attempt.markRunning(reason)
      return { running: true, reason: 'spawned', health: last.payload }
    }
    // Pauses between probes, but an exit of the child cuts the pause short.
    await withTimeLimit<unknown, void>(gone, options.bindWaitIntervalMs, () => {})
    leftMs = deadline - performance.now()
  }

  // A child that has gone by itself is no longer in the state, and needs no end.
  if (state.child === child) await giveUp(attempt, child, steadyNow() - spawnedAt)
  // Looked at after `giveUp`, since a stop can also come while the child is being ended. It then
  // counts as a stop, not as a health timeout.
  if (isVoid()) {
    Object.assign(state, { status: 'stopped', lastError: null })
    return STOPPING
  }
  return reportHealthTimeout(attempt, child, last, steadyNow() - spawnedAt)
}

/** Another program can take the port while the core starts, and answer in its name. */
async function isAnsweredByOther({ options }: AttemptContext, child: ManagedChild) {
  const occupier = await options.portOccupierProbe(options.addr)
  // An occupier that can't be determined doesn't count against the child: only a different pid
  // does.
  return !!occupier && occupier.occupierPid !== child.pid
}

function giveUp({ children, isVoid }: AttemptContext, child: ManagedChild, uptimeMs: number) {
  // A stop may already have begun to end this child. Its promise is awaited then, instead of a
  // second end with another reason.
  if (isVoid()) return child.termination ?? children.end(child, 'app-stop')
  return children.end(child, 'health-timeout', { uptime_ms: uptimeMs })
}

function reportHealthTimeout(
  { event, reason, setError }: AttemptContext,
  child: ManagedChild,
  last: HealthProbeResult | undefined,
  elapsedMs: number,
): StartResult {
  // The probe's own error code comes first. An answer without one came from the wrong process or
  // mode, and neither of the two means that no usable answer arrived.
  const healthErrorCode =
    last?.error?.code ?? (last?.payload ? 'HEALTH_IDENTITY_MISMATCH' : 'HEALTH_REQUEST_FAILED')
  const [code, stage] = ['HEALTH_TIMEOUT', 'health_probe']
  const actual = fieldsOf(last?.payload)
  setError({ code, message: 'ovcore health check timed out', stage, healthErrorCode })
  event('spawn-failed', {
    reason,
    child_pid: child.pid,
    error_code: code,
    error_stage: stage,
    last_health_error_code: healthErrorCode,
    expected_pid: child.pid,
    expected_run_mode: 'child',
    actual_pid: actual.pid,
    actual_run_mode: actual.runMode,
    actual_version: actual.version,
    elapsed_ms: elapsedMs,
  })
  return { running: false, reason: 'health-timeout' }
}

function reportStage({ options }: AttemptContext, key: string, startedAt: number) {
  // The callback comes from outside, and its throw must not fail a start that otherwise works.
  try {
    options.onStageTiming?.(key, startedAt, steadyNow() - startedAt)
  } catch (error) {
    options.log(`stage timing report failed: ${errorMessage(error)}`)
  }
}
