/** The error of everything that reads or deploys an archive, and how a cancellation becomes one. */
import { errorMessage } from '../../lib/coded-error'
import { DetailedError } from '../../lib/detailed-error'

export class ArchiveDeployError extends DetailedError {
  override name = 'ArchiveDeployError'
}

/** Returns an `ArchiveDeployError` as it is, and wraps any other error in one with this code and prefix. */
export function asArchiveError(error: unknown, code: string, prefix: string): ArchiveDeployError {
  if (error instanceof ArchiveDeployError) return error
  return new ArchiveDeployError(code, `${prefix}: ${errorMessage(error)}`, { cause: error })
}

/** The signal's own reason, unless that says no more than "aborted". */
export function abortReason({ reason }: AbortSignal): Error {
  if (reason instanceof Error && !isBareCancellation(reason)) return reason
  return new ArchiveDeployError('ARCHIVE_EXTRACT_ABORTED', 'archive operation was aborted')
}

export function throwIfAborted(signal: AbortSignal | undefined): void {
  if (signal?.aborted) throw abortReason(signal)
}

export function isBareCancellation(error: unknown): boolean {
  return error instanceof Error && error.name === 'AbortError'
}
