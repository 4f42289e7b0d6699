import type { ErrorExtras } from '../../archives/archive-error'

/** Why an executable was refused, or could not take the installed one's place. */
export class BinaryUpdateError extends Error {
  override name = 'BinaryUpdateError'
  code: string
  detail: Record<string, unknown> | null

  constructor(code: string, message: string, { detail = null, cause }: ErrorExtras = {}) {
    super(message, cause === undefined ? undefined : { cause })
    this.code = code
    this.detail = detail
  }
}
