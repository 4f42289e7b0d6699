/** A cancelled binding or request ends in an error that is known by its name. */

export function abortError(message = 'operation aborted'): Error {
  return Object.assign(new Error(message), { name: 'AbortError' })
}

export function isAbortError(error: unknown): boolean {
  return (error as Error | null | undefined)?.name === 'AbortError'
}

export function checkAbort(signal: AbortSignal | undefined) {
  if (signal?.aborted) throw abortError()
}
