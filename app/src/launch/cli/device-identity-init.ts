/** Lets the installer create the device identity before the client first runs. It shows nothing and always ends with an exit code. */
import { publicErrorCode } from '../../lib/coded-error'
import { quietly } from '../../lib/quietly'

const EXIT_UNSUPPORTED_PLATFORM = 20
export const EXIT_FAILED = 21

export interface DeviceIdentityInitOptions {
  configureLogging: () => void
  /** Loads the identity's code, which alone takes a good part of the time. */
  loadEnsureDeviceId: () => (options: { onObservation: (record: object) => void }) => unknown
  platform?: NodeJS.Platform
  log?: (line: string) => void
}

/** The process's exit code: 0 when the identity exists now. */
export function runDeviceIdentityInit({
  configureLogging,
  loadEnsureDeviceId,
  platform = process.platform,
  log = line => console.log(line),
}: DeviceIdentityInitOptions): number {
  if (platform !== 'win32') {
    record({ result: 'failed', errorCode: 'UNSUPPORTED_PLATFORM' })
    return EXIT_UNSUPPORTED_PLATFORM
  }
  const startedAt = now()
  try {
    timed('logging', () => quietly(configureLogging))
    const ensureDeviceId = timed('module-load', loadEnsureDeviceId)
    timed('identity', () => ensureDeviceId({ onObservation: record }))
    return 0
  } catch (error) {
    // Only the code: a message may hold credentials or paths of the user.
    const errorCode = publicErrorCode(error, 'IDENTITY_OPERATION_FAILED')
    record({ result: 'failed', errorCode })
    return EXIT_FAILED
  } finally {
    logPhase('total', startedAt)
  }

  function timed<Result>(phase: string, step: () => Result): Result {
    const from = now()
    const result = step()
    logPhase(phase, from)
    return result
  }

  function logPhase(phase: string, from: number) {
    const elapsed = Math.round(now() - from)
    quietly(() => log(`[device-identity-timing] phase=${phase} elapsed_ms=${elapsed}`))
  }

  function record(observation: object) {
    quietly(() => log(`[device-identity-install] ${JSON.stringify(observation)}`))
  }
}

/** In milliseconds. Node.js would load ten modules for the first use of `performance`. */
const now = () => process.uptime() * 1000
