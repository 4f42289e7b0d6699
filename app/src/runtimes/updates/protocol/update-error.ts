import { fieldsOf, textOf } from '../../../lib/values'
import type { ErrorExtras } from '../../archives/archive-error'

/** Why a check or a download failed, or why a component update was refused. */
export class ResourceUpdateError extends Error {
  override name = 'ResourceUpdateError'
  code: string
  detail: Record<string, unknown> | null

  constructor(code: string, message: string, { detail = null, cause }: ErrorExtras = {}) {
    super(message, cause === undefined ? undefined : { cause })
    this.code = code
    this.detail = detail
  }
}

/** Errors of the system and of the archive reader keep their own codes. */
export function errorCode(error: unknown, fallback = 'UNKNOWN'): string {
  return textOf(fieldsOf(error).code) || fallback
}

/** Empty unless the update service answered with a status that was refused. */
export function httpStatusOf(error: unknown): number | '' {
  const { statusCode } = fieldsOf(fieldsOf(error).detail)
  return typeof statusCode === 'number' ? statusCode : ''
}
