/** Ends what nobody has used for a while. The timer keeps no process alive. */
const MOST_TICK_MS = 30_000

export interface IdleTimerOptions {
  idleMs: number
  /** Work that goes on without any request, such as a render. */
  isBusy(): boolean
  onIdle(): void
}

export function startIdleTimer({ idleMs, isBusy, onIdle }: IdleTimerOptions) {
  const tick = Math.min(idleMs, MOST_TICK_MS)
  let lastActivity = performance.now()
  let lastTick = lastActivity
  const timer = setInterval(() => {
    const now = performance.now()
    // The computer has slept, and nobody could use anything.
    if (now - lastTick > 2 * tick) lastActivity = now
    lastTick = now
    if (now - lastActivity > idleMs && !isBusy()) onIdle()
  }, tick).unref()

  return {
    touch() {
      lastActivity = performance.now()
    },
    stop: () => clearInterval(timer),
  }
}
