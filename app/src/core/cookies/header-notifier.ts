/** One attempt to hand the login headers to the core. Neither they nor the core's error texts reach a log. */
import { type CoreAddress, parseCoreAddr } from '../../foundation/core/core-paths'
import type { Sls } from '../../foundation/telemetry/sls'
import { errorMessage } from '../../lib/coded-error'
import { textOf } from '../../lib/values'
import { type ExchangeOutcome, exchangeWithCore } from '../socket/exchange'
import { connectRequest, type GatewayRequest } from '../socket/gateway-frames'
import type { CoreSocket, OpenCoreSocket } from '../socket/local-core-socket'

const NOTIFY_TIMEOUT_MS = 8000
/** While the core is down, the first failure is recorded, and after it only one in this many. */
const NOTIFY_FAIL_HEARTBEAT = 20

export interface CredentialContext {
  refreshToken?: string
  vmId?: string
}

/** True when the core acknowledged. Never rejects. */
export type NotifyHeaders = (cookie: string, context?: CredentialContext) => Promise<boolean>

export interface HeaderNotifierOptions {
  openCoreSocket: OpenCoreSocket
  sls: Pick<Sls, 'log'>
  getCoreAddress?: () => CoreAddress
}

export const log = (line: string) => console.log(`[cookie-bridge] ${line}`)

export function createHeaderNotifier({
  openCoreSocket,
  sls,
  getCoreAddress = parseCoreAddr,
}: HeaderNotifierOptions): NotifyHeaders {
  let notifyFailStreak = 0

  return async function notifyLocalMcporterHeaders(cookie, context = {}) {
    const address = getCoreAddress()
    const url = `ws://${address.addr}`
    let socket: CoreSocket
    try {
      socket = openCoreSocket(address)
    } catch (error) {
      log(`notify connect failed: ${errorMessage(error)}`)
      return recordNotifyOutcome(false, `connect failed ${errorMessage(error)}`)
    }

    const requests = [connectRequest('cookie-bridge-1'), headersRequest(cookie, context)]
    const limits = { timeoutMs: NOTIFY_TIMEOUT_MS, ignoreClose: true }
    const outcome = await exchangeWithCore(socket, requests, limits)
    const ok = outcome.kind === 'answered' && outcome.ok
    const detail = describe(outcome, url)
    if (outcome.kind === 'timeout') log(`notify timeout after ${NOTIFY_TIMEOUT_MS}ms (${url})`)
    else log(ok ? `notify headers.set ok (${detail})` : `notify headers.set failed: ${detail}`)
    return recordNotifyOutcome(ok, detail)
  }

  function recordNotifyOutcome(ok: boolean, detail: string): boolean {
    const record = (attr: string) =>
      sls.log({ action: 'cookie_notify', attr, ext: detail, ext1: String(notifyFailStreak) })
    if (ok) {
      record('ok')
      notifyFailStreak = 0
    } else if (++notifyFailStreak === 1) record('fail')
    else if (notifyFailStreak % NOTIFY_FAIL_HEARTBEAT === 0) record('fail_streak')
    return ok
  }
}

export function isFilled(value: unknown): value is string {
  return textOf(value).trim() !== ''
}

function headersRequest(cookie: string, { refreshToken, vmId }: CredentialContext): GatewayRequest {
  const params = {
    headers: { Cookie: cookie },
    ...(isFilled(refreshToken) && { refresh_token: refreshToken }),
    ...(isFilled(vmId) && { vm_id: vmId }),
  }
  return { type: 'req', id: 'cookie-bridge-2', method: 'system.mcporter.headers.set', params }
}

function describe(outcome: ExchangeOutcome, url: string): string {
  if (outcome.kind === 'timeout') return 'timeout'
  if (outcome.kind === 'send-failed') return outcome.message
  if (outcome.kind !== 'answered') return `ws error ${url}`
  if (outcome.ok) return 'ok'
  return outcome.requestIndex === 0 ? 'connect rejected' : 'headers.set rejected'
}
