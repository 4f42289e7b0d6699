/** Asks the account service for the device list, a binding and the user's details. The caller gives the login. */
import { deployment } from '../../foundation/deployment'
import { buildSignHeaders } from '../../foundation/identity/sign-headers'
import { type LoginPair, loginCookieHeader } from '../../foundation/login-cookie-names'
import { CLIENT_VERSION } from '../../foundation/version'
import { publicErrorCode } from '../../lib/coded-error'
import { type Fields, fieldsOf, isRecord, parseJson, textOf } from '../../lib/values'
import { pickUid } from '../../startup/first-page/account-api'
import type { DeviceRecord } from '../../startup/first-page/device-selection'
import { isAbortError } from '../abort'
import { clientFailure, type Failure } from '../bind-result'
import type { IsolatedInit, IsolatedRequest } from './isolated-request'

export const WORK_ORIGIN = `https://${deployment().workHost}`
const APP_QUERY = 'appsource=kx&app_name=orvoclaw&app_platform=duzidavu'
const MY_DEVICES_URL = `${WORK_ORIGIN}/api/vude/my?${APP_QUERY}`
const BIND_DEVICE_URL = `${WORK_ORIGIN}/api/pylon/bind?${APP_QUERY}`
const USER_INFO_URL = `${WORK_ORIGIN}/api/user/info?appsource=kx`

const DEFAULT_TIMEOUT_MS = 30_000
const USER_INFO_TIMEOUT_MS = 3000
/** Asks the service for a login of the device's own in place of the user's. */
export const TOKEN_VERSION_HEADER = { 'X-Orvodesk-Qt-Token-Version': 'server-cookie-v1' }
/** The service's type for a computer with the desktop client. */
export const BOX_TYPE = 2

export interface DeviceIdentity {
  /** The sealed device credential. */
  orvoSn: string
  /** What the device list shows as this computer's `box_sn`. */
  orvoSnSource: string
  mid: string
}

export interface Account {
  uid: string
  nickname: string
}

export type Answer<Success> = ({ ok: true } & Success) | { ok: false; result: Failure }

export interface AccountClientOptions {
  request: IsolatedRequest
  getUserAgent: () => string
  timeoutMs?: number
}

export type AccountClient = ReturnType<typeof createAccountClient>

export function createAccountClient({
  request,
  getUserAgent,
  timeoutMs = DEFAULT_TIMEOUT_MS,
}: AccountClientOptions) {
  return {
    async requestMy(
      login: LoginPair,
      identity: DeviceIdentity,
    ): Promise<Answer<{ list: DeviceRecord[] }>> {
      const answer = await fetchJson(MY_DEVICES_URL, { headers: requestHeaders(login, identity) })
      if (!answer.ok) return answer
      const { list } = answer.data
      return Array.isArray(list) ? { ok: true, list } : failed('SERVICE_RESPONSE_INVALID')
    },

    requestBind: (login: LoginPair, identity: DeviceIdentity) =>
      fetchJson(BIND_DEVICE_URL, {
        method: 'POST',
        headers: { ...requestHeaders(login, identity), ...TOKEN_VERSION_HEADER },
        body: JSON.stringify({ sn: identity.orvoSn, secret: '', box_type: BOX_TYPE }),
      }),

    async requestUserInfo(login: LoginPair, identity: DeviceIdentity): Promise<Answer<Account>> {
      const limitMs = Math.min(timeoutMs, USER_INFO_TIMEOUT_MS)
      const headers = requestHeaders(login, identity)
      const answer = await fetchJson(USER_INFO_URL, { headers }, limitMs)
      return answer.ok ? readAccount(answer.data) : answer
    },
  }

  function requestHeaders(login: LoginPair, { mid }: DeviceIdentity) {
    const userAgent = getUserAgent()
    return {
      ...buildSignHeaders({ mid, vmId: mid, userAgent }),
      ...loginHeaders(login, userAgent),
      vude_device_type: '1',
      vude_device_os: process.platform === 'win32' ? 'windows' : process.platform,
      vude_device_version: CLIENT_VERSION,
    }
  }

  /** A refusal in the answer's text counts before the HTTP status. Never rejects. */
  async function fetchJson(
    url: string,
    init: Omit<IsolatedInit, 'signal'>,
    limitMs = timeoutMs,
  ): Promise<Answer<{ data: Fields }>> {
    try {
      const response = await request(url, { ...init, signal: AbortSignal.timeout(limitMs) })
      const { code: given, msg, data } = fieldsOf(parseJson(response.text))
      const code = readCode(given)
      if (code && typeof msg === 'string') return { ok: false, result: { code, msg } }
      const isSuccess = response.ok && code === 0 && isRecord(data)
      return isSuccess ? { ok: true, data } : failed('SERVICE_RESPONSE_INVALID')
    } catch (error) {
      if (isAbortError(error)) return failed('SERVICE_TIMEOUT')
      const isInvalid = publicErrorCode(error, '') === 'SERVICE_RESPONSE_INVALID'
      return failed(isInvalid ? 'SERVICE_RESPONSE_INVALID' : 'SERVICE_UNAVAILABLE')
    }
  }
}

/** The headers that the work site's own page would send. */
export function loginHeaders(login: LoginPair, userAgent: string) {
  return {
    Cookie: loginCookieHeader(login),
    'User-Agent': userAgent,
    Origin: WORK_ORIGIN,
    Referer: `${WORK_ORIGIN}/`,
  }
}

/** The service sends its codes as numbers or as digits. Null and the empty text are no code, and so never a success. */
export function readCode(value: unknown): number | undefined {
  if (typeof value === 'number') return value
  return /^\s*-?\d+\s*$/.test(textOf(value)) ? Number(value) : undefined
}

function readAccount(data: Fields): Answer<Account> {
  const uid = pickUid(data)
  if (!uid)
    return { ok: false, result: { code: 'SERVICE_RESPONSE_INVALID', msg: 'user/info 未返回 uid' } }
  return { ok: true, uid, nickname: textOf(data.nickname ?? data.displayname ?? data.username) }
}

function failed(code: Parameters<typeof clientFailure>[0]) {
  return { ok: false as const, result: clientFailure(code) }
}
