/** Whether the browser holds login cookies for the workspace. Only the page's context proves that they still work. */
import { createHash } from 'node:crypto'
import type { Cookie, Cookies } from 'electron'
import { normalizeCookieDomain } from '../../core/cookies/cookie-domains'
import { deployment } from '../../foundation/deployment'
import { hasLogin, isLoginCookieName } from '../../foundation/login-cookie-names'

const AUTH_COOKIE_URL = `https://${deployment().workHost}/`
const STABLE_AFTER_MS = 350

export interface AuthProbeResult {
  state: 'candidate' | 'signed_out' | 'unknown'
  /** Empty unless the state is `candidate`. Only for comparing within one run: never store, log or send it. */
  authFingerprint: string
}

export async function probeImageHandoffAuthState(
  store: Pick<Cookies, 'get'>,
): Promise<AuthProbeResult> {
  try {
    const authFingerprint = fingerprintOf(await store.get({ url: AUTH_COOKIE_URL }))
    return { state: authFingerprint ? 'candidate' : 'signed_out', authFingerprint }
  } catch {
    return { state: 'unknown', authFingerprint: '' }
  }
}

function fingerprintOf(cookies: Cookie[]): string {
  const domains = [deployment().webDomain, deployment().workHost]
  const login = cookies.filter(
    ({ name, domain, value }) =>
      isLoginCookieName(name) && value && domains.includes(normalizeCookieDomain(domain)),
  )
  if (!hasLogin(login)) return ''
  const records = login.map(({ name, domain, path, value }) =>
    JSON.stringify({ name, domain: domain?.toLowerCase(), path, value }),
  )
  return createHash('sha256').update(`[${records.sort().join()}]`).digest('hex')
}

/** A login changes several cookies in a row; `refresh` runs once, after the last of them. */
export function createStableAuthRefresh(
  refresh: () => Promise<unknown>,
  delayMs = STABLE_AFTER_MS,
) {
  let timer: NodeJS.Timeout | undefined
  let isDisposed = false

  return {
    schedule() {
      if (isDisposed) return
      clearTimeout(timer)
      // The next cookie change makes up for a refresh that failed.
      timer = setTimeout(() => refresh().catch(() => {}), delayMs).unref()
    },

    dispose() {
      isDisposed = true
      clearTimeout(timer)
    },
  }
}
