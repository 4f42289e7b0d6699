/** For what the computer may refuse for a while, such as a port that is taken or a file on a full disk. */
import { setTimeout as delay } from 'node:timers/promises'

const RETRY_MS = 1000

/** Repeats the work until it succeeds. After `stop` the result is undefined, unless the last attempt still succeeds. */
export function keepTrying<Result>(
  work: () => Promise<Result>,
  onFirstFailure: (error: unknown) => void,
) {
  const stopping = new AbortController()
  const { signal } = stopping
  return { result: run(), stop: () => stopping.abort() }

  async function run(): Promise<Result | undefined> {
    for (let attempt = 1; !signal.aborted; attempt++) {
      try {
        return await work()
      } catch (error) {
        if (attempt === 1) onFirstFailure(error)
      }
      await delay(RETRY_MS, undefined, { signal, ref: false }).catch(() => {}) // stopped
    }
    return undefined
  }
}
