/** Counts down how long a notification stays. Paused while the pointer rests on it, and afresh once the pointer leaves. */

export interface ToastTimerOptions {
  durationMs?: number
  onTimeout: () => void
}

export const TOAST_DEFAULT_DURATION_MS = 8000

export function createToastTimer({
  durationMs = TOAST_DEFAULT_DURATION_MS,
  onTimeout,
}: ToastTimerOptions) {
  let state: 'idle' | 'running' | 'paused' = 'idle'
  let timer: NodeJS.Timeout | undefined
  let deadline = 0
  let remaining = 0

  return {
    start,

    pause() {
      if (state !== 'running') return
      // Taken now because the deadline keeps drawing nearer during the pause. It is only for
      // reporting: resuming starts the whole duration again.
      remaining = untilDeadline()
      state = 'paused'
      clearTimeout(timer)
    },

    resume() {
      if (state === 'paused') start()
    },

    stop() {
      state = 'idle'
      clearTimeout(timer)
    },

    isActive: () => state !== 'idle',
    isPaused: () => state === 'paused',

    getRemaining(): number {
      if (state === 'idle') return 0
      return state === 'paused' ? remaining : untilDeadline()
    },
  }

  function start() {
    // Starting again replaces the countdown that runs, so an earlier timeout cannot fire as well.
    clearTimeout(timer)
    state = 'running'
    deadline = performance.now() + durationMs
    timer = setTimeout(() => {
      // Idle comes first, so that a start from within onTimeout is not overwritten.
      state = 'idle'
      onTimeout()
    }, durationMs)
  }

  function untilDeadline(): number {
    // A timeout may fire late, and the time left must not turn negative meanwhile.
    return Math.max(0, deadline - performance.now())
  }
}
