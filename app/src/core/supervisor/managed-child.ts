/** The one core process that the supervisor holds: how it comes to be held, what it reports, and its end. */
import path from 'node:path'
import { steadyNow } from '../../lib/clock'
import { errorMessage } from '../../lib/coded-error'
import { codeOf } from '../diagnostics'
import { type ChildProxy, PROCESS_HOST_EXITED } from './process-host'
import { hasExited } from './process-stop'
import type { ManagedChild, RunnableCore, Supervision } from './supervision'
import { attachLog } from './supervisor-log'

export type ChildKeeper = ReturnType<typeof createChildKeeper>

export function createChildKeeper(
  { options, state, event, setError, startTimeOf }: Supervision,
  onUnexpectedExit: (reason: string) => void,
) {
  const { addr, log, platform, processHost } = options
  let spawning: Promise<ManagedChild> | undefined

  return {
    spawn(binaries: RunnableCore, env: NodeJS.ProcessEnv): Promise<ManagedChild> {
      const args = [
        ...(binaries.coreArgs ?? []),
        ...['--host', addr.host, '--port', String(addr.port)],
        ...['--parent-pid', String(process.pid), '--run-mode', 'child'],
      ]
      spawning = processHost
        .spawn(binaries.corePath, args, {
          cwd: path.dirname(binaries.corePath),
          env,
          windowsHide: true,
          detached: platform !== 'win32', // a process group of its own, to be ended as a whole
          stdio: ['ignore', 'pipe', 'pipe'],
        })
        .then(hold)
        .finally(() => {
          spawning = undefined
        })
      return spawning
    },

    /** The start that is under way, if any. Whoever began it handles its failure. */
    spawnInFlight: () => spawning?.catch(() => {}),

    /** Takes over a core that is running already. If it was started here, its output and exit event stay connected. */
    adopt(pid: number) {
      if (state.child?.pid !== pid) state.child = { pid, adopted: true, startTime: noteCore(pid) }
    },

    terminate,

    /** Ends the child for a reason that the log names. */
    end(child: ManagedChild, reason: string, fields: Record<string, unknown> = {}) {
      event('child-terminate', { child_pid: child.pid, reason, ...fields })
      return terminate(child, reason)
    },
  }

  function hold(proxy: ChildProxy): ManagedChild {
    const child: ManagedChild = { pid: proxy.pid, proxy, adopted: false }
    const spawnedAt = steadyNow()
    state.child = child
    void noteCore(proxy.pid)
    attachLog(proxy.stdout, 'stdout', log)
    attachLog(proxy.stderr, 'stderr', log)
    proxy.on('error', error => onError(child, error, steadyNow() - spawnedAt))
    proxy.once('exit', (code, signal) => onExit(child, code, signal, steadyNow() - spawnedAt))
    return child
  }

  /** Records which client uses this core, for other clients that find it, also after this one has crashed. */
  async function noteCore(pid: number): Promise<string | null> {
    const [startTime, ownStartTime] = await Promise.all([pid, process.pid].map(startTimeOf))
    if (!startTime || !ownStartTime) return startTime ?? null
    try {
      const client = { pid: process.pid, startTime: ownStartTime }
      options.coreRecord.write({ core: { pid, startTime }, client })
    } catch (error) {
      log(`core record failed: ${errorMessage(error)}`)
    }
    return startTime
  }

  function onError(child: ManagedChild, error: unknown, uptimeMs: number) {
    const [code, message] = [codeOf(error, 'SPAWN_ERROR'), errorMessage(error)]
    event('child-error', {
      child_pid: child.pid,
      error_code: code,
      error_message: message,
      uptime_ms: uptimeMs,
    })
    if (state.child !== child) return
    state.lastError = { code: 'SPAWN_ERROR', message }
    if (code !== PROCESS_HOST_EXITED) return
    // The core survives the end of the thread that started it. From here on only its pid is known.
    child.proxy = undefined
    child.startTime = startTimeOf(child.pid)
  }

  function onExit(child: ManagedChild, code: unknown, signal: unknown, uptimeMs: number) {
    const { terminationReason } = child
    event('child-exit', {
      child_pid: child.pid,
      exit_code: code,
      signal,
      uptime_ms: uptimeMs,
      expected: !!terminationReason || !state.desiredRunning,
      termination_reason: terminationReason,
    })
    if (!release(child)) return
    if (!state.desiredRunning) {
      state.status = 'stopped'
      return
    }
    setError({ code: 'UNEXPECTED_EXIT', message: `ovcore exited code=${code} signal=${signal}` })
    onUnexpectedExit(terminationReason === 'health-timeout' ? terminationReason : 'exit')
  }

  /** Ends the process. It stays the supervisor's child until its exit is confirmed. */
  function terminate(target: ManagedChild, reason: string): Promise<void> {
    if (target.termination) return target.termination
    state.child ??= target
    target.terminationReason = reason
    target.termination = terminateOnce(target, reason).finally(() => {
      target.termination = undefined
    })
    return target.termination
  }

  async function terminateOnce(target: ManagedChild, reason: string) {
    try {
      const startTime = await target.startTime
      await processHost.terminate(target.pid, { platform, graceMs: options.stopGraceMs, startTime })
      release(target)
    } catch (error) {
      if (!target.proxy || !hasExited(target.proxy)) state.pendingTermination = { target, reason }
      const code = codeOf(error, 'PROCESS_STOP_FAILED')
      setError({ code, message: errorMessage(error) })
      event('child-terminate-failed', { child_pid: target.pid, reason, error_code: code })
      throw error
    }
  }

  /** Returns false if the child had already been replaced. */
  function release(child: ManagedChild): boolean {
    if (state.pendingTermination?.target === child) state.pendingTermination = null
    if (state.child !== child) return false
    state.child = null
    options.onGone?.()
    return true
  }
}
