/** The diagnostic records about the core, and how a failure is named in them. */
import type { Sls } from '../foundation/telemetry/sls'
import { steadyNow } from '../lib/clock'
import { type Fields, fieldsOf } from '../lib/values'

export type Diagnostics = Pick<Sls, 'log' | 'baseData'>

export const PORT_BLOCKED_RECORD = { action: 'core_lifecycle_obs', feature: 'core-port-blocked' }

/** With a start time the record has a duration too. */
export function sendRecord(sls: Diagnostics | undefined, fields: Fields, startedAt?: number) {
  const now = steadyNow()
  const duration = startedAt === undefined ? {} : { durationMs: String(now - startedAt) }
  try {
    const uid = sls?.baseData().uid || 'unknown'
    sls?.log({ key: 'orvodeskpc', uid, ts: String(startedAt ?? now), ...duration, ...fields })
  } catch {
    // A lost record must not disturb the core.
  }
}

/** A text, or the exit status of one of the core's commands. */
export type FailureCode = string | number

export function codeOf(failure: unknown, fallback: FailureCode): FailureCode {
  return (fieldsOf(failure).code as FailureCode | undefined) || fallback
}
