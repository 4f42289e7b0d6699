/** The key under which an account's copies are kept. It must outlast a renewed login, or saved edits would be out of reach. */
import type { Cookie } from 'electron'
import { ACCOUNT_COOKIE } from '../../foundation/login-cookie-names'
import { sha256 } from '../../lib/sha256'
import { hashAuthCookieContext } from '../../local-preview/attestation/account-key'

/** The empty text unless both login cookies are there. */
export function cloudAccountHash(cookies: Pick<Cookie, 'name' | 'value'>[]): string {
  const loginHash = hashAuthCookieContext(cookies)
  const logins = cookies.filter(({ name, value }) => name === ACCOUNT_COOKIE && value)
  const [account, ...others] = new Set(logins.map(({ value }) => accountIdOf(value)))
  return loginHash && account && !others.length ? sha256(account) : loginHash
}

function accountIdOf(cookieValue: string): string | null {
  try {
    return new URLSearchParams(decodeURIComponent(cookieValue)).get('qid')
  } catch {
    return null // not percent-encoded
  }
}
