/** Asks a system's fullscreen probe twice a second, and reports only changes. */
import type { Result } from '../records'

export const POLL_INTERVAL_MS = 500

export interface FullscreenProbe {
  /** A refusal means no news, not "nothing is fullscreen". */
  isAnyFullscreenWindow(): Result<boolean>
}

export interface FullscreenPollerOptions {
  probe: FullscreenProbe
  onChange(isFullscreen: boolean): void
}

export function createFullscreenPoller({ probe, onChange }: FullscreenPollerOptions) {
  let timer: NodeJS.Timeout | undefined
  let last: boolean | undefined

  return {
    poll,

    /** Samples at once, also when the poller runs already. */
    start() {
      poll()
      timer ??= setInterval(poll, POLL_INTERVAL_MS).unref()
    },

    stop() {
      clearInterval(timer)
      timer = undefined
      last = undefined
    },
  }

  function poll() {
    const answer = probe.isAnyFullscreenWindow()
    if (answer.ok && answer.value !== last) {
      last = answer.value
      onChange(last)
    }
    return answer
  }
}
