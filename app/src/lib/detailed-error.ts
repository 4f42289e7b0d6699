interface ErrorExtras {
  detail?: Record<string, unknown> | null
  cause?: unknown
}

/** The base of the named errors that carry a code, a detail for the log, and their cause. */
export class DetailedError extends Error {
  code: string
  detail: Record<string, unknown> | null

  constructor(code: string, message: string, { detail = null, cause }: ErrorExtras = {}) {
    super(message, cause === undefined ? undefined : { cause })
    this.code = code
    this.detail = detail
  }
}
