/** What the client does about errors that nobody caught. */
import type { Sls } from '../src/foundation/telemetry/sls'
import { errorMessage } from '../src/lib/coded-error'

const LAST_WORDS_MS = 1000

export interface ExceptionPolicyOptions {
  sls: Pick<Sls, 'logPending' | 'flushPendingWhenReady'>
  exit: (code: number) => void
  /** At once, whatever the process does next. */
  writeLog?: () => void
  /** Requests under way, each as its method and its address without query. */
  getRequestsInFlight?: () => string[]
}

export function installExceptionPolicy({
  sls,
  exit,
  writeLog = () => {},
  getRequestsInFlight = () => [],
}: ExceptionPolicyOptions) {
  process.on('uncaughtException', error => {
    const message = errorMessage(error)
    const isByteString = message.includes('ByteString')
    const requests = getRequestsInFlight().join('\n') || '(none)'
    const stack = (error as Error | null)?.stack ?? message
    console.error('[uncaughtException]', `${stack}\n--- in-flight URLs ---\n${requests}`)
    writeLog()
    try {
      sls.logPending({
        action: 'uncaught_exception',
        attr: isByteString ? 'bytestring' : 'other',
        ext: message.slice(0, 500),
        ext1: requests.slice(0, 2000),
      })
    } catch {
      // The error is in the log file already.
    }
    // The network stack throws this past every handler when an answer's header holds characters outside Latin-1.
    if (!isByteString) endAfterReport({ sls, exit })
  })
  process.on('unhandledRejection', reason => console.error('[unhandledRejection]', reason))
}

/** The error's record is in the outbox already; the log service gets a moment to receive it before the exit. */
export function endAfterReport({
  sls,
  exit,
}: {
  sls: Pick<Sls, 'flushPendingWhenReady'>
  exit: (code: number) => void
}) {
  const end = () => exit(1)
  setTimeout(end, LAST_WORDS_MS)
  sls.flushPendingWhenReady().then(end, end)
}
