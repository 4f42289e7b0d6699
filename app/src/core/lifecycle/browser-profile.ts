/** Has the core prepare its browser profile a while after the start, when the first page no longer needs the computer. */
import { randomUUID } from 'node:crypto'
import { steadyNow } from '../../lib/clock'
import { errorMessage } from '../../lib/coded-error'
import { type Diagnostics, sendRecord } from '../diagnostics'
import type { PrepareRequestResult } from './prepare-requests'

const DELAY_MS = 60_000
const THREW: PrepareRequestResult = {
  terminalOutcome: 'error',
  requestStatus: 'threw',
  errorCode: 'BROWSER_PROFILE_PREPARE_REQUEST_THROWN',
}

export interface BrowserProfileOptions {
  request: (launchId: string) => Promise<PrepareRequestResult>
  sls?: Diagnostics
  log: (message: string) => void
}

export function createBrowserProfileTimer({ request, sls, log }: BrowserProfileOptions) {
  const launchId = randomUUID()
  let timer: NodeJS.Timeout | undefined

  return {
    arm() {
      clearTimeout(timer)
      timer = setTimeout(prepare, DELAY_MS).unref()
    },
    cancel: () => clearTimeout(timer),
  }

  async function prepare() {
    const startedAt = steadyNow()
    const result = await request(launchId).catch(error => {
      log(`browser profile preparation request failed: ${errorMessage(error)}`)
      return THREW
    })
    const { terminalOutcome, requestStatus, httpStatus, errorCode } = result
    const summary = {
      action: 'browser_use_obs',
      event: 'browser_use.profile_prepare.request.summary',
      feature: 'orvo-browser-use',
      terminalOutcome,
      launchId,
      requestStatus,
      ...(httpStatus && { httpStatus: String(httpStatus) }),
      ...(errorCode && { errorCode, errorStage: 'desktop_request' }),
    }
    sendRecord(sls, summary, startedAt)
  }
}
