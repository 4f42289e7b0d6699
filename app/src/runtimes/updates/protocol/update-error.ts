import { DetailedError } from '../../../lib/detailed-error'
import { fieldsOf, textOf } from '../../../lib/values'

/** Why a check or a download failed, or why a component update was refused. */
export class ResourceUpdateError extends DetailedError {
  override name = 'ResourceUpdateError'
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
