/** Helpers that catch a notification's failure, so that it never disturbs the rest of the client. */
import { errorMessage } from '../lib/coded-error'

/** The action's result, or the fallback when it fails. */
export function attempt<Result, Fallback = undefined>(
  action: () => Result,
  fallback?: Fallback,
): Result | Fallback {
  try {
    return action()
  } catch {
    return fallback as Fallback
  }
}

/** The end of a log line about a failure. */
export function errorSuffix(error: unknown): string {
  const message = error ? errorMessage(error) : ''
  return message ? ` err=${message}` : ''
}
