/** Logs how the device identity was resolved, and reports it once it is known whose device it is. */
import type { DeviceIdentityObservation } from './device-identity'

interface DeviceIdentityObserverOptions {
  /** The diagnostic log client. */
  sls: { log(fields: Record<string, unknown>): void }
  log?: (line: string) => void
}

export function createDeviceIdentityObserver({
  sls,
  log = console.log,
}: DeviceIdentityObserverOptions) {
  let pending: DeviceIdentityObservation | undefined

  return {
    observe(record: DeviceIdentityObservation) {
      pending = record
      ignoreFailure(() => log(`[device-identity] ${JSON.stringify(record)}`))
    },

    /** Sends the latest observation; nothing when it has been sent already. */
    flush(uid = 'unknown', send = sls.log) {
      const record = pending
      if (!record) return
      pending = undefined
      const outcome = record.result === 'failed' ? 'failed' : 'resolved'
      ignoreFailure(() =>
        send({
          action: 'desktop_device_identity_obs',
          event: `device.identity.${outcome}`,
          uid: uid || 'unknown',
          attr: record.result,
          ext: record,
          ext1: record.result,
          ext2: record.identityHash || record.beforeIdentityHash || '',
        }),
      )
    },
  }
}

/** Diagnostics never stop a start. */
function ignoreFailure(report: () => void) {
  try {
    report()
  } catch {
    // Nothing is lost but the report itself.
  }
}
