/** Lets the client do other work while a presentation is read or written. */
import { setImmediate as pause } from 'node:timers/promises'
import { unreadable } from '../package/failure'
import type { Steps } from '../package/steps'

const TURN_MS = 10

export type Work = ReturnType<typeof createWork>

/** `maxMs` is for all the work together, without the pauses. */
export function createWork(maxMs = Infinity) {
  let pausedAt = performance.now()
  let workedMs = 0

  return async function work<Result>(steps: Steps<Result>): Promise<Result> {
    for (;;) {
      const began = performance.now()
      const { done, value } = steps.next()
      const now = performance.now()
      workedMs += now - began
      if (done) return value
      if (workedMs > maxMs) throw unreadable('too_large', 'the presentation takes too long')
      if (now - pausedAt < TURN_MS) continue
      await pause()
      pausedAt = performance.now()
    }
  }
}
