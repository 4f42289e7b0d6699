/** The key under which an account's copies are kept. It must outlast a renewed login, or saved edits would be out of reach. */
import type { Cookie } from 'electron'
import { ACCOUNT_COOKIE, hasLogin } from '../../foundation/login-cookie-names'
import { sha256 } from '../../lib/sha256'
import { hashAuthCookieContext } from '../../local-preview/attestation/account-key'

/** The empty text unless both login cookies are there. */
export function cloudAccountHash(cookies: Pick<Cookie, 'name' | 'value'>[]): string {
  const present = cookies.filter(({ value }) => value)
  const logins = present.filter(({ name }) => name === ACCOUNT_COOKIE)
  const [account, ...others] = new Set(logins.map(({ value }) => accountIdOf(value)))
  if (account && !others.length && hasLogin(present)) return sha256(account)
  return hashAuthCookieContext(cookies)
}

function accountIdOf(cookieValue: string): string | null {
  try {
    return new URLSearchParams(decodeURIComponent(cookieValue)).get('qid')
  } catch {
    return null // not percent-encoded
  }
}
