/** Notices when the main thread is blocked during a start, and in which stage. */
import type { Sls } from '../foundation/telemetry/sls'

export interface LoopLag {
  stage: string
  lagMs: number
  severity: 'warning' | 'critical'
}

export interface StartupEventLoopMonitorOptions {
  intervalMs?: number
  warningMs?: number
  criticalMs?: number
  now?: () => number
  onLag?: (lag: LoopLag) => void
}

export function createStartupEventLoopMonitor({
  intervalMs = 250,
  warningMs = 500,
  criticalMs = 2000,
  now = steadyNow,
  onLag = () => {},
}: StartupEventLoopMonitorOptions = {}) {
  let stage = 'bootstrap'
  let maxLagMs = 0
  let expectedAt = 0
  let timer: NodeJS.Timeout | undefined

  return {
    start() {
      if (timer) return
      expectedAt = now() + intervalMs
      timer = setInterval(sample, intervalMs).unref()
    },

    setStage(next: string) {
      stage = next || 'unknown'
    },

    snapshot,

    stop() {
      clearInterval(timer)
      timer = undefined
      return snapshot()
    },
  }

  function snapshot() {
    return { stage, maxLagMs }
  }

  function sample() {
    const sampledAt = now()
    const lagMs = Math.max(0, sampledAt - expectedAt)
    expectedAt = sampledAt + intervalMs // from this tick, so that delays do not add up
    maxLagMs = Math.max(maxLagMs, lagMs)
    if (lagMs >= warningMs)
      onLag({ stage, lagMs, severity: lagMs >= criticalMs ? 'critical' : 'warning' })
  }
}

/** What the monitor's `onLag` does in the client: one console line and one diagnostic record. */
export function reportLoopLag(sls: Pick<Sls, 'log'>, { stage, lagMs, severity }: LoopLag) {
  console.log(`[startup] stage=${stage} event_loop_lag_ms=${lagMs} severity=${severity}`)
  try {
    sls.log({
      action: 'desktop_startup_obs',
      event: 'desktop.startup.event_loop_lag',
      attr: severity,
      feature: 'desktop-startup',
      ext: stage,
      durationMs: String(lagMs),
    })
  } catch {
    // Early in the start the log client may not be ready; the console line is there.
  }
}

/** The computer's clock is often set right after it has booted, which is no lag. */
function steadyNow() {
  return Math.round(performance.now())
}
