/** Times and timers that hold whatever becomes of the system's clock, which may be set back or forward at any moment. */

/** Node.js and Chromium run a timer with a longer delay at once, and a repeating one without end. */
const MAX_TIMER_MS = 2 ** 31 - 1

/**
 * Milliseconds since 1970 by the clock as it stood when the process began. Durations, deadlines and ages go by it, or by
 * `performance.now()` where nobody sees the number; a time that is shown, stored or sent is `Date.now()`.
 */
export const steadyNow = () => Math.round(performance.timeOrigin + performance.now())

/** For a timer whose delay is no constant: one from a file, a service or a date may be of any length. */
export const timerDelay = (ms: number) => Math.min(ms, MAX_TIMER_MS)
