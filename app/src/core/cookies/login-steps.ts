/** Runs the list of what belongs to a login when that changes or ends. */
import { errorMessage } from '../../lib/coded-error'
import { withTimeLimit } from '../../lib/time-limit'

/** Stands between two steps of a list: what follows begins when everything before has ended, or takes too long. */
export const WAIT = Symbol('wait')

/** A write may hang for ever, and the last user's things must not stay before the next one's eyes because of it. */
const STEP_LIMIT_MS = 30_000

/**
 * Something that belongs to a login, and what becomes of it. On an occasion without a step it stays as it is. `endedAt` is
 * by `performance.now()`, as is the arrival that each thing keeps: the system's clock may be set back.
 */
export interface LoginStep {
  name: string
  /** At once, for every change of the login cookies: also when the login of the same account is renewed. */
  changed?: () => unknown
  /** Nobody is signed in any more. Whatever has arrived up to `endedAt` belonged to the account that has left. */
  signedOut?: (endedAt: number) => unknown
  /** Another account has signed in than the last one, which left at `endedAt`. */
  replaced?: (endedAt: number) => unknown
}

export type LoginList = readonly (LoginStep | typeof WAIT)[]

/** Resolves when every step has ended or had its time, and never rejects. */
export async function runLoginSteps(
  list: LoginList,
  occasion: 'changed' | 'signedOut' | 'replaced',
  endedAt = performance.now(),
) {
  let running: Promise<void>[] = []
  for (const entry of [...list, WAIT] as const) {
    if (entry !== WAIT) running.push(attempt(entry))
    else {
      await withTimeLimit(Promise.all(running), STEP_LIMIT_MS, () =>
        console.error(`[main] login ${occasion}: a step takes too long`),
      )
      running = []
    }
  }

  /** A step that fails must not leave the last user's data with the later ones. */
  async function attempt(step: LoginStep) {
    try {
      await step[occasion]?.(endedAt)
    } catch (error) {
      console.error(`[main] login ${occasion}: ${step.name} failed: ${errorMessage(error)}`)
    }
  }
}
