/** What alerts the user must never disturb the client: these keep a failure where it happens. */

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
  const message = error instanceof Error ? error.message : error
  return message ? ` err=${message}` : ''
}
