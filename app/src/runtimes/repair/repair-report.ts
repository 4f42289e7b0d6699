/** The diagnostic record of each start and end of a repair. */
import type { Sls } from '../../foundation/telemetry/sls'
import type { RepairObservation, RepairState } from './repair-coordinator'

export function reportRepair(sls: Pick<Sls, 'log'>, state: RepairState, fields: RepairObservation) {
  try {
    sls.log({
      action: 'runtime_repair_obs',
      event: `runtime.repair.${state}`,
      feature: 'managed-portable-runtime',
      attr: state,
      ext: fields.reason,
      ext1: fields.errorCode ?? '',
      durationMs: String(fields.durationMs ?? 0),
    })
  } catch {
    // The repair goes on without its record.
  }
}
