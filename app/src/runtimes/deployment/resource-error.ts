import type { ErrorExtras } from '../archives/archive-error'

/** Why the runtimes could not be prepared; the repair goes by its code. */
export class BundledResourceError extends Error {
  override name = 'BundledResourceError'
  code: string
  detail: Record<string, unknown> | null

  constructor(code: string, message: string, { detail = null, cause }: ErrorExtras = {}) {
    super(message, cause === undefined ? undefined : { cause })
    this.code = code
    this.detail = detail
  }
}
