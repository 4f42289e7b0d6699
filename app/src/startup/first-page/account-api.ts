/** What the start asks the workspace's service about the account: is somebody logged in, who, and with which devices. */
import type { net, Session } from 'electron'
import type { IsolatedRequest } from '../../auth/account/isolated-request'
import { isWithin } from '../../core/cookies/cookie-domains'
import { deployment } from '../../foundation/deployment'
import { buildSignHeaders } from '../../foundation/identity/sign-headers'
import { hasLogin } from '../../foundation/login-cookie-names'
import { codedError, errorMessage, publicErrorCode } from '../../lib/coded-error'
import { withTimeLimit } from '../../lib/time-limit'
import type { DeviceRecord } from './device-selection'

const MY_RAW_CAP = 2000

const UNCACHED = { 'Cache-Control': 'no-cache', Pragma: 'no-cache' }

type Log = (line: string) => void

export interface MyDevicesOutcome {
  list?: DeviceRecord[]
  /** "ok", "timeout", "http_" and the status, "bad_body" or "neterr". */
  outcome: string
  status?: number
  /** What came instead of devices, cut to a sensible length. */
  raw: string
  attempts: number
}

export interface AccountApiOptions {
  fetch: typeof net.fetch
  /**
   * Sends the login's cookies, and bypasses the client's own interception, which could answer with a list kept for offline
   * use. It stores no cookies: those of a late answer would sign the user in again.
   */
  requestDirect: IsolatedRequest
  getDeviceId: () => string
  getUserAgent: () => string
}

const API = `https://${deployment().workHost}/api`
/** The cookies that the browser sends to this address are the account's login: others read them by it too. */
export const MY_DEVICES_URL = `${API}/vude/my?appsource=kx&app_name=orvoclaw`
const USER_INFO_URL = `${API}/user/info?appsource=kx`

export function createAccountApi({
  fetch,
  requestDirect,
  getDeviceId,
  getUserAgent,
}: AccountApiOptions) {
  return {
    /** A timeout is final, since a second attempt would double the wait for the first page. */
    async fetchMyDevices(timeoutMs: number, log: Log): Promise<MyDevicesOutcome> {
      const ask = () => askForDevices(get(MY_DEVICES_URL, timeoutMs))
      const first = await ask()
      if (['ok', 'timeout'].includes(first.outcome)) return first
      return { ...(await retry('my devices', first, ask, log)), attempts: 2 }
    },

    /** No cache answers this request, so that an answer also proves that the client is online. */
    async fetchMyDevicesDirect(timeoutMs: number, log: Log): Promise<MyDevicesOutcome> {
      const ask = () => askForDevices(getDirectly(MY_DEVICES_URL, timeoutMs))
      const first = await ask()
      if (['ok', 'timeout', 'http_401', 'http_403'].includes(first.outcome)) return first
      const second = await retry('direct my devices', first, ask, log)
      // When only the first request was answered, by whatever error, its outcome says more than the lost connection.
      const isNowOffline = second.outcome === 'timeout' || second.outcome === 'neterr'
      return { ...(isNowOffline && first.outcome !== 'neterr' ? first : second), attempts: 2 }
    },

    /** The account's user id; '' when it is unknown. */
    async fetchUid(timeoutMs: number): Promise<string> {
      try {
        const { 'func-ver': version, ...signed } = buildSignHeaders({
          mid: getDeviceId(),
          userAgent: getUserAgent(),
        })
        const headers = { ...signed, 'func-ver': String(version) }
        const { ok, body } = await get(USER_INFO_URL, timeoutMs, { headers })
        return ok ? pickUid(dataOf(body)) : ''
      } catch {
        return ''
      }
    },
  }

  async function askForDevices(
    answer: Promise<{ ok: boolean; status: number; body: string }>,
  ): Promise<MyDevicesOutcome> {
    try {
      const { ok, status, body } = await answer
      const raw = capped(body)
      if (!ok) return { outcome: `http_${status}`, status, raw, attempts: 1 }
      const list = dataOf(body)?.list
      if (!Array.isArray(list)) return { outcome: 'bad_body', status, raw, attempts: 1 }
      return { list, outcome: 'ok', status, raw: list.length ? '' : raw, attempts: 1 }
    } catch (error) {
      return publicErrorCode(error, '') === 'TIMEOUT'
        ? { outcome: 'timeout', raw: '', attempts: 1 }
        : { outcome: 'neterr', raw: errorMessage(error), attempts: 1 }
    }
  }

  /** A late answer still serves the offline cache. */
  async function get(url: string, timeoutMs: number, options: object = {}) {
    const response = fetch(url, { credentials: 'include', ...options }).then(async answer => ({
      ok: answer.ok,
      status: answer.status,
      body: await answer.text().catch(() => ''),
    }))
    return withTimeLimit(response, timeoutMs, () => {
      throw codedError('TIMEOUT')
    })
  }

  async function getDirectly(url: string, timeoutMs: number) {
    const wait = new AbortController()
    const response = requestDirect(url, { headers: UNCACHED, signal: wait.signal })
    const { ok, status, text } = await withTimeLimit(response, timeoutMs, () => {
      wait.abort()
      throw codedError('TIMEOUT')
    })
    return { ok, status, body: text }
  }
}

export type AccountApi = ReturnType<typeof createAccountApi>

/** A quick look at the login cookies; whether they still count only the service knows. */
export async function isLoggedIn(session: Pick<Session, 'cookies'>): Promise<boolean> {
  try {
    const found = await session.cookies.get({})
    return hasLogin(
      found.filter(cookie => cookie.value && isWithin(cookie, deployment().webDomain)),
    )
  } catch {
    return false
  }
}

export function pickUid(data: Record<string, unknown> | undefined): string {
  const ids = [data?.uid, data?.id].map(id => String(id ?? '').trim())
  return ids.find(id => id !== '' && id !== '0') ?? ''
}

async function retry(
  name: string,
  { outcome }: MyDevicesOutcome,
  ask: () => Promise<MyDevicesOutcome>,
  log: Log,
): Promise<MyDevicesOutcome> {
  log(`${name} ${outcome} → retry once`)
  const second = await ask()
  log(`${name} retry outcome=${second.outcome}`)
  return second
}

function dataOf(body: string): Record<string, unknown> | undefined {
  try {
    return JSON.parse(body)?.data ?? undefined
  } catch {
    return undefined
  }
}

function capped(text: string): string {
  return text.length <= MY_RAW_CAP
    ? text
    : `${text.slice(0, MY_RAW_CAP)}…(truncated ${text.length})`
}
