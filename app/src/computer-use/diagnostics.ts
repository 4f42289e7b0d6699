/** Logs and reports what the live preview and the activation did, in a fixed set of fields. */
import type { Sls } from '../foundation/telemetry/sls'
import { fieldsOf } from '../lib/values'

const FIELDS = [
  'phase',
  'code',
  'windowId',
  'pid',
  'foregroundPid',
  'foregroundWindowId',
  'active',
  'revision',
  'elapsedMs',
  'source',
]

export function reportComputerUseDiagnostic(sls: Pick<Sls, 'log'>, record: object) {
  const { kind = 'activation', ...given } = fieldsOf(record)
  const fields = {
    ...Object.fromEntries(FIELDS.map(name => [name, given[name]])),
    diagnosticVersion: 1,
  }
  console.info(`[computer-use-preview:${kind}]`, JSON.stringify(fields))
  sls.log({ action: 'computer_use_preview', attr: kind, ...fields })
}
