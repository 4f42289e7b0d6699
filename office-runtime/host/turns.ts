/** Lets the client do other work while a file is read. */
import { setImmediate as pause } from 'node:timers/promises'
import type { Steps } from '../package/steps'

const TURN_MS = 10

export async function inTurns<Result>(steps: Steps<Result>): Promise<Result> {
  let pausedAt = performance.now()
  for (;;) {
    const { done, value } = steps.next()
    if (done) return value
    if (performance.now() - pausedAt < TURN_MS) continue
    await pause()
    pausedAt = performance.now()
  }
}
