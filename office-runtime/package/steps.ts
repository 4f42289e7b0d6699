/** Long work on the main thread, written as a generator: it yields wherever the client may have a turn. */

export type Steps<Result> = Generator<undefined, Result, undefined>

/** Runs all steps at once. */
export function finish<Result>(steps: Steps<Result>): Result {
  for (;;) {
    const { done, value } = steps.next()
    if (done) return value
  }
}
