/** Waits for the core's port while somebody else holds it. It never gives up, and never touches the other process. */
import { steadyNow } from '../../lib/clock'
import { PORT_BLOCKED_RECORD, sendRecord } from '../diagnostics'
import type { Supervision, SupervisorError } from './supervision'

export type BlockedPort = ReturnType<typeof createBlockedPort>

export function createBlockedPort({ options, state, event }: Supervision, poll: () => void) {
  let blocked: { since: number; alerted: boolean; timer: NodeJS.Timeout } | undefined
  /** The pid of another client, if its core holds the port. */
  let client: number | undefined

  return {
    isBlocked: () => !!blocked,

    enter(error: SupervisorError, owningClient?: number) {
      client = owningClient
      state.status = 'blocked'
      state.lastError = error
      blocked ??= {
        since: steadyNow(),
        alerted: false,
        timer: setInterval(poll, options.blockedPollIntervalMs).unref(),
      }
    },

    leave,

    /** Whether that client has ended, so that its core can be taken over. */
    hasLostClient: () => client !== undefined && !options.isAlive(client),

    noteStillHeld() {
      if (!blocked || blocked.alerted || blockedMs() < options.blockedAlertAfterMs) return
      blocked.alerted = true
      report('port-blocked-persistent', 'core.port_blocked.persistent')
    },

    noteReleased() {
      report('port-released', 'core.port_blocked.recovered')
      leave()
      state.lastError = null
      state.status = 'starting'
    },
  }

  function leave() {
    clearInterval(blocked?.timer)
    blocked = undefined
  }

  function blockedMs(): number {
    return blocked ? steadyNow() - blocked.since : 0
  }

  function report(line: string, record: string) {
    const [{ addr }, ms] = [options.addr, blockedMs()]
    event(line, { addr, blocked_ms: ms })
    sendRecord(options.sls, { ...PORT_BLOCKED_RECORD, event: record, addr, blockedMs: String(ms) })
  }
}
