/** Errors that callers, logs and peers tell apart by a stable code, never by their message. */

export interface CodedError extends Error {
  code: string
  detail?: unknown
}

export function codedError(code: string, message: string = code, detail?: unknown): CodedError {
  const error = new Error(message) as CodedError
  error.code = code
  if (detail !== undefined) error.detail = detail
  return error
}

/** The error's own code when it is safe to let out of the process; else the fallback, never its message. */
export function publicErrorCode(error: unknown, fallback: string): string {
  const code = (error as { code?: unknown } | null | undefined)?.code
  return typeof code === 'string' && /^[A-Z][A-Z0-9_]{0,63}$/.test(code) ? code : fallback
}

export function errorMessage(error: unknown): string {
  return error instanceof Error ? error.message : String(error)
}

/** Of an error from foreign code, which can make its message fill the memory. */
export const briefMessage = (error: unknown) => errorMessage(error).slice(0, 10_000)
