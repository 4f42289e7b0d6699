/**
 * Keeps one core running as a child of the client for as long as its owner wants it: starts or adopts it, probes it,
 * restarts it, and ends it. Whoever else holds the core's port is waited for, never fought.
 */
import { errorMessage } from '../../lib/coded-error'
import { withTimeLimit } from '../../lib/time-limit'
import { createBlockedPort } from './blocked-port'
import { createChildKeeper } from './managed-child'
import { HEALTH_INVALID_RESPONSE, isProbeResourceExhaustion } from './probes'
import { createRestarts } from './restarts'
import { STOPPING, type StartResult, spawnAndWait } from './start-attempt'
import {
  createSupervision,
  type ManagedChild,
  type RunnableCore,
  type SupervisorOptions,
} from './supervision'

const BLOCKED_PROBE_MS = 500

export type CoreSupervisor = ReturnType<typeof createCoreSupervisor>

export function createCoreSupervisor(given: SupervisorOptions = {}) {
  const supervision = createSupervision(given)
  const { options, state, event } = supervision
  const blockedPort = createBlockedPort(supervision, () => triggerHealthCheck('blocked-port check'))
  const restarts = createRestarts(supervision, {
    isBlocked: blockedPort.isBlocked,
    restart: ensureRunning,
  })
  const children = createChildKeeper(supervision, restarts.schedule)
  // The start under way and the wish it serves. Calls with the same wish share its result, and
  // `beginAttempt` clears the field once that result has settled.
  let attempt: { wish: symbol; result: Promise<StartResult> } | undefined
  let healthTimer: NodeJS.Timeout | undefined
  let isChecking = false
  // Set by the first `start`, so the session is logged once however often `start` is called.
  // `stop` reports a session's end only if it is set.
  let sessionStarted = false

  return { start, ensureRunning, stop, getStatus, isVerified }

  function start(binaries: RunnableCore | null = null): Promise<StartResult> {
    if (!sessionStarted) logSessionStart()
    sessionStarted = true
    return ensureRunning('app-start', binaries)
  }

  // Every way to a running core ends here: the app's start, scheduled restarts and direct calls. A
  // core that still answers is kept. Otherwise the caller joins the attempt already made for this
  // wish, or begins one.
  async function ensureRunning(
    reason = 'ensure',
    binaries: RunnableCore | null = null,
  ): Promise<StartResult> {
    // Restarts pass no binaries, so the ones given last stay in force.
    state.activeBinaries = binaries ?? state.activeBinaries
    // The wish is a fresh symbol after each `stop`, and repeated calls keep the current one. Code
    // that has awaited something compares symbols, and so notices a stop even if a new start has
    // followed it; a boolean would look unchanged.
    state.desiredRunning ??= Symbol()
    state.stopping = false
    healthTimer ??= setInterval(triggerHealthCheck, options.healthIntervalMs, 'health check')
    const { child, desiredRunning: wish } = state

    if (child && state.status === 'running' && !child.termination) {
      const result = await probeChild(child)
      // `stop` may have run during the probe. Going on would start a core for a wish that is over.
      if (state.desiredRunning !== wish) return STOPPING
      if (result?.ok) return { running: true, reason: 'already-managed', health: result.payload }
      // A probe that failed for want of resources says nothing against the core, so it's left
      // running and reported without health data. Any other failed or outdated probe falls through
      // to an attempt.
      if (result && isProbeResourceExhaustion(result))
        return { running: true, reason: 'health-probe-degraded', health: null }
    }
    return attempt?.wish === wish ? attempt.result : beginAttempt(reason, wish)
  }

  /** An attempt that `stop` has voided cleans up after itself before the next one looks at the port. */
  function beginAttempt(reason: string, wish: symbol): Promise<StartResult> {
    // Only the end of the earlier attempt matters here. Its failure belongs to its own callers and
    // must not reject this one.
    const voided = attempt?.result.catch(() => {})
    const isVoid = () => state.desiredRunning !== wish
    const run = async () => {
      // The order matters: the earlier attempt ends first, as it may still change the child; then
      // the child's own termination; then a termination still pending is tried again. Only then is
      // the wish checked, since `stop` can come during any of these waits.
      await voided
      await state.child?.termination
      const pending = state.pendingTermination
      if (pending) await children.terminate(pending.target, pending.reason)
      if (isVoid()) return STOPPING
      return spawnAndWait({ ...supervision, children, blockedPort, markRunning, reason, isVoid })
    }
    const result = run().finally(() => {
      // A newer attempt may have taken the field meanwhile, and clearing that one would let a
      // second start run beside it.
      if (attempt?.result === result) attempt = undefined
    })
    attempt = { wish, result }
    return result
  }

  // Shared by a finished start and by a core that answers again after failures. It drops the
  // blocked-port state and any scheduled restart, which would otherwise act against a core that is
  // already up.
  function markRunning(reason: string) {
    blockedPort.leave()
    restarts.cancel()
    Object.assign(state, { status: 'running', lastError: null, consecutiveHealthFailures: 0 })
    state.readyCount++
    try {
      // The owner's callback runs last and its exception is only logged, so it can't turn a
      // successful start into a failed one.
      options.onReady?.(reason)
    } catch (error) {
      options.log(`onReady failed: ${errorMessage(error)}`)
    }
  }

  async function stop() {
    // Clearing the wish comes before any waiting: it voids a running attempt and makes probes
    // still under way return nothing.
    Object.assign(state, { desiredRunning: null, stopping: true, consecutiveHealthFailures: 0 })
    clearInterval(healthTimer)
    healthTimer = undefined
    restarts.cancel()
    blockedPort.leave()
    try {
      // The client may end right after this, so a child that is just being started is waited for.
      const spawning = children.spawnInFlight()
      if (spawning) await withTimeLimit<unknown, void>(spawning, options.stopGraceMs, () => {})
      // The child is read only after the wait, as the spawn may just have produced it. A
      // termination already under way is joined instead of begun again.
      if (state.child) await (state.child.termination ?? children.end(state.child, 'app-stop'))
      // A new `ensureRunning` during the waits sets a wish again, and its status must not be
      // overwritten with "stopped".
      if (!state.desiredRunning) Object.assign(state, { status: 'stopped', lastError: null })
      if (sessionStarted) event('session-stop')
    } finally {
      state.stopping = false
    }
  }

  /** Whether the core on the port is the one that was started or adopted here. Its death shows at once. */
  function isVerified(): boolean {
    const { child, status } = state
    return status === 'running' && !!child && !child.termination && options.isAlive(child.pid)
  }

  // Reports the recorded state without probing, so `healthOk` can stay true for a while after the
  // core has died. `isVerified` also asks whether the process is alive.
  function getStatus() {
    const { addr, host, port } = options.addr
    return {
      addr,
      sessionId: options.sessionId,
      host,
      port,
      status: state.status,
      pid: state.child?.pid ?? null,
      managed: !!state.child,
      adoptedExternal: state.child?.adopted ?? false,
      healthOk: state.status === 'running' && !state.stopping,
      readyCount: state.readyCount,
      healthFailures: state.consecutiveHealthFailures,
      error: state.lastError,
    }
  }

  // The timer and the blocked-port check share this entry, and a call during a running check is
  // dropped. The error is caught before the flag is reset, so a failed check doesn't block later
  // ones.
  async function triggerHealthCheck(name: string) {
    if (isChecking) return
    isChecking = true
    await healthCheck().catch(error => options.log(`${name} failed: ${errorMessage(error)}`))
    isChecking = false
  }

  async function healthCheck() {
    const { desiredRunning: wish } = state
    // An attempt does its own probing and ending, so the check keeps out of its way.
    if (!wish || state.status === 'starting' || attempt) return
    // A child that is still to be ended comes before anything new. If ending it fails again, the
    // error skips the scheduling and reaches the log.
    if (state.pendingTermination) {
      await children.terminate(state.pendingTermination.target, state.pendingTermination.reason)
      return restarts.schedule('stop-retry')
    }
    if (state.child) return checkChild(state.child)
    if (blockedPort.isBlocked()) {
      const isOpen = await supervision.isPortOpen(BLOCKED_PROBE_MS)
      // The port probe took time: the block may have been lifted or an attempt begun, and either
      // makes its answer outdated.
      if (!blockedPort.isBlocked() || attempt) return
      // An open port whose holder has lost its client is worth an attempt at once. Any other
      // holder is waited for, and a closed port leads on to the restart below.
      if (isOpen && blockedPort.hasLostClient()) return void (await beginAttempt('left-over', wish))
      if (isOpen) return blockedPort.noteStillHeld()
      blockedPort.noteReleased()
    }
    restarts.schedule('missing-child')
  }

  async function checkChild(child: ManagedChild) {
    const result = await probeChild(child)
    if (!result || isProbeResourceExhaustion(result)) return
    if (result.ok) {
      // While this core didn't answer, a retry has taken it for somebody else's, or has failed to start a second one.
      if (state.status !== 'running') markRunning('health-recovered')
      return
    }

    // With a threshold of 3, the first and second failure only count and the third ends the child.
    // A successful probe in between sets the count back to 0 in `probeChild`.
    const consecutive = ++state.consecutiveHealthFailures
    const threshold = options.healthFailureThreshold
    const code = result.error?.code ?? HEALTH_INVALID_RESPONSE
    event('health-failed', { child_pid: child.pid, consecutive, threshold, error_code: code })
    if (consecutive < threshold) return

    await children.end(child, 'health-lost', { consecutive_failures: consecutive })
    // `stop` may have come while the child was ending, and then neither an error nor a restart is
    // due.
    if (!state.desiredRunning) return
    state.consecutiveHealthFailures = 0
    supervision.setError({ code: 'HEALTH_LOST', message: 'managed ovcore failed health check' })
    restarts.schedule('health')
  }

  /** Returns nothing when the child has gone meanwhile, or is being ended. */
  async function probeChild(child: ManagedChild) {
    const result = await supervision.probeHealth({
      timeoutMs: options.runtimeHealthTimeoutMs,
      expectedMode: 'child',
      expectedPid: child.pid,
    })
    // The answer belongs to the child that was asked. If that one has been replaced or is ending,
    // counting the answer would blame or credit the wrong core.
    if (state.child !== child || child.termination || !state.desiredRunning) return
    // Another program can take the port of a core that has died, and answer in its name.
    if (result.ok && !options.isAlive(child.pid)) return { ok: false as const, payload: null }
    const failures = state.consecutiveHealthFailures
    if (result.ok && failures > 0) {
      event('health-recovered', { child_pid: child.pid, previous_failures: failures })
      state.consecutiveHealthFailures = 0
    } else if (isProbeResourceExhaustion(result)) {
      // The failure count is held, neither raised nor reset, because this probe has shown nothing
      // about the core.
      const fields = { error_code: result.error?.code, consecutive_failures_held: failures }
      event('health-probe-degraded', { child_pid: child.pid, ...fields })
    }
    return result
  }

  function logSessionStart() {
    event('session-start', {
      supervisor_pid: process.pid,
      desktop_pid: process.pid,
      addr: options.addr.addr,
      health_interval_ms: options.healthIntervalMs,
      runtime_health_timeout_ms: options.runtimeHealthTimeoutMs,
      health_failure_threshold: options.healthFailureThreshold,
      restart_window_ms: options.restartWindowMs,
      max_restarts: options.maxRestarts,
    })
  }
}
