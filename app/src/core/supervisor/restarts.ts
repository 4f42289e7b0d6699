/** Restarts with growing pauses, and only a few in a minute: a core that always crashes must not keep the computer busy. */
import { errorMessage } from '../../lib/coded-error'
import { codeOf } from '../diagnostics'
import type { Supervision } from './supervision'

/**
 * `timer` marks the one restart that may be pending. `run` clears it before it calls `restart`, so
 * a core that fails again during that call can get its next restart scheduled.
 */
export function createRestarts(
  { options, state, event, setError }: Supervision,
  {
    isBlocked,
    restart,
  }: { isBlocked: () => boolean; restart: (reason: string) => Promise<unknown> },
) {
  const { maxRestarts, restartBaseDelayMs, restartWindowMs } = options
  let restartTimes: number[] = []
  let timer: NodeJS.Timeout | undefined

  return {
    schedule(reason: string) {
      if (!state.desiredRunning || timer) return
      if (isBlocked()) return event('restart-suppressed', { reason, suppression: 'port-blocked' })

      const now = performance.now() // setting the clock back must not use up the budget
      restartTimes = restartTimes.filter(time => now - time < restartWindowMs)
      const attempts = restartTimes.length
      if (attempts >= maxRestarts) {
        setError({ code: 'RESTART_LIMIT', message: `ovcore restart limit reached (${reason})` })
        return event('restart-limit', { reason, attempts, window_ms: restartWindowMs })
      }

      // With a base of 1000 ms and a limit of 3, the delays are 1000, 2000 and 4000 ms. A fourth
      // call within the window finds three entries and ends in RESTART_LIMIT.
      const delayMs = restartBaseDelayMs * 2 ** attempts
      restartTimes.push(now)
      state.status = 'starting'
      const plan = { attempt: attempts + 1, delay_ms: delayMs, window_ms: restartWindowMs }
      event('restart-scheduled', { reason, ...plan })
      timer = setTimeout(run, delayMs, reason)
    },

    cancel() {
      clearTimeout(timer)
      // `schedule` takes a set `timer` for a pending restart, so a cleared but kept handle would
      // block later restarts.
      timer = undefined
    },
  }

  function run(reason: string) {
    timer = undefined
    // Nobody awaits a timer's callback, so a rejection must end here.
    restart(`restart:${reason}`).catch(error => {
      const message = errorMessage(error)
      state.lastError = { code: 'RESTART_FAILED', message }
      const code = codeOf(error, 'RESTART_FAILED')
      event('restart-failed', { reason, error_code: code, error_message: message })
    })
  }
}
