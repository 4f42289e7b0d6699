/** Waiting for something that sends no event. */
import { setTimeout } from 'node:timers/promises'

const PATIENCE_MS = 90_000

/**
 * Repeats `look` until its result is truthy. An error counts as "not yet". If time runs out or `end` resolves, the last
 * error is reported.
 */
export async function until<Value>(description: string, look: () => Value, end?: Promise<unknown>) {
  let deadline = Date.now() + PATIENCE_MS
  void end?.then(() => {
    deadline = 0
  })
  let cause: unknown
  for (let isLast = false; !isLast; await setTimeout(50))
    try {
      isLast = Date.now() > deadline
      const value = await look()
      if (value) return value
    } catch (error) {
      cause = error
    }
  throw new Error(`Waited in vain for ${description}`, { cause })
}
