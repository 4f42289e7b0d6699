/** How one request or one offer of an update run ended. */
import type { ResourceUpdatePending } from './pending-store'

export interface ResourceUpdateResult {
  state:
    | 'newer-local'
    | 'up-to-date'
    | 'pending'
    | 'downloaded'
    | 'check-failed'
    | 'download-failed'
    | 'version-conflict'
  artifact?: string
  /** In place of the artifact, when the request failed before any offer was known. */
  appName?: string
  pending?: ResourceUpdatePending
  /** A builtin package that is in place already. */
  activated?: true
  error?: unknown
}

export function hasFailed({ state }: ResourceUpdateResult): boolean {
  return state === 'check-failed' || state === 'download-failed' || state === 'version-conflict'
}
