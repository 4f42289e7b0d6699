/** Renews the device's credentials with the user's login. If its refresh token has expired, binds the device again. */
import { deployment } from '../../foundation/deployment'
import { buildSignHeaders } from '../../foundation/identity/sign-headers'
import type { LoginPair } from '../../foundation/login-cookie-names'
import { codedError } from '../../lib/coded-error'
import { type Fields, fieldsOf, textOf } from '../../lib/values'
import {
  BOX_TYPE,
  loginHeaders,
  readCode,
  TOKEN_VERSION_HEADER,
  WORK_ORIGIN,
} from '../account/account-client'
import { accountOf } from '../account/auth-cookies'
import type { IsolatedRequest } from '../account/isolated-request'

const REFRESH_URL = `https://${deployment().mainWebHost}/api/pylon/refresh_token?appsource=kx`
const BIND_URL = `${WORK_ORIGIN}/api/pylon/bind?appsource=kx`
const USER_AGENT = 'Orvodesk Desktop'
const UPSTREAM_TIMEOUT_MS = 15_000
const REFRESH_TOKEN_EXPIRED = 332004

export interface RenewalOptions {
  getLogin: () => Promise<LoginPair | null>
  getSn: () => string
  request: IsolatedRequest
}

/** Returns the service's answer, which holds the new credentials. */
export async function renew(asked: Fields, options: RenewalOptions): Promise<Fields> {
  const sn = options.getSn()
  const isOurs = asked.sn === sn && asked.box_type === BOX_TYPE
  if (!isOurs || !textOf(asked.refresh_token) || !textOf(asked.qid))
    throw codedError('QT_RECOVERY_INVALID_REQUEST')
  const login = await requireLogin()

  const headers = {
    ...buildSignHeaders({ mid: sn, userAgent: USER_AGENT }),
    ...loginHeaders(login, USER_AGENT),
    ...TOKEN_VERSION_HEADER,
  }
  let answer = await call(REFRESH_URL, { refresh_token: asked.refresh_token })
  if (answer.code === REFRESH_TOKEN_EXPIRED) {
    await requireLogin()
    answer = await bindAgain()
  }
  if (answer.code !== 0) throw codedError('QT_RECOVERY_AUTH_FAILED')
  await requireLogin() // new credentials would undo a sign-out
  return answer.body

  /** A device that is bound for one account is never refreshed with the login of another. */
  async function requireLogin(): Promise<LoginPair> {
    const login = await options.getLogin()
    if (!login || accountOf(login) !== asked.qid) throw codedError('QT_RECOVERY_LOGIN_REQUIRED')
    return login
  }

  /** A binding may return a cached login, so its token is renewed at once. If that fails, the core still needs the token. */
  async function bindAgain() {
    const bound = await call(BIND_URL, { secret: '' })
    const token = textOf(fieldsOf(bound.body.data).refresh_token)
    if (bound.code !== 0 || !token) return bound
    const renewed = await call(REFRESH_URL, { refresh_token: token }).catch(() => undefined)
    return renewed?.code === 0 ? renewed : bound
  }

  /** An answer with an HTTP error has no code. */
  async function call(url: string, fields: Fields) {
    const { ok, text } = await options.request(url, {
      method: 'POST',
      headers,
      body: JSON.stringify({ sn, box_type: BOX_TYPE, ...fields }),
      signal: AbortSignal.timeout(UPSTREAM_TIMEOUT_MS),
    })
    const body = fieldsOf(JSON.parse(text))
    return { body, code: ok ? readCode(body.code) : undefined }
  }
}
