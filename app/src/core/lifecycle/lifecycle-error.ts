/** The lifecycle's failures, and the record in which a page sees one. */
import { errorMessage } from '../../lib/coded-error'
import { fieldsOf } from '../../lib/values'
import { codeOf, type FailureCode } from '../diagnostics'
import type { CommandResult } from '../service/service-manager'

export interface LifecycleErrorRecord {
  code: FailureCode
  message: string
  retryable: boolean
  needsElevation?: boolean
}

export class CoreLifecycleError extends Error {
  override name = 'CoreLifecycleError'
  code: FailureCode
  /** The result of the step that failed. */
  detail: unknown
  needsElevation: boolean

  constructor(code: FailureCode, message: string, detail: unknown = null) {
    super(message)
    this.code = code
    this.detail = detail
    this.needsElevation = fieldsOf(detail).needsElevation === true
  }
}

export function errorRecord(failure: unknown): LifecycleErrorRecord {
  const code = codeOf(failure, 'LIFECYCLE_FAILED')
  return {
    code,
    message: errorMessage(failure),
    retryable: code !== 'USER_CANCELLED',
    needsElevation: fieldsOf(failure).needsElevation === true,
  }
}

/** Throws for a failed command, with its own code or else the given one. */
export function insistOnSuccess(result: CommandResult, code: string, message: string) {
  if (!result.ok) throw new CoreLifecycleError(codeOf(result, code), message, result)
}
