/** The browser's cookies of the account domains as one `Cookie` header. */
import type { Cookie } from 'electron'
import {
  ACCOUNT_COOKIE,
  isLoginCookieName,
  type LoginPair,
  PROOF_COOKIE,
} from '../../foundation/login-cookie-names'
import { COOKIE_DOMAINS, type CookieStore, isWithin } from './cookie-domains'

export interface CookieHeader extends LoginPair {
  /** Empty when there is no cookie, which tells the core that the user is logged out. */
  value: string
  count: number
}

const SORT_FIELDS = ['name', 'path', 'domain', 'value'] as const

/** The same cookies give the same header, in whatever order the store lists them. */
export async function readCookieHeader(store: CookieStore): Promise<CookieHeader> {
  const all = (await store.get({})).toSorted(compareCookies)
  const kept = new Map<string, Cookie>()
  for (const domain of COOKIE_DOMAINS) {
    for (const cookie of all.filter(each => isWithin(each, domain))) {
      // The login counts once, so that a stale copy on a later domain is dropped.
      const key = isLoginCookieName(cookie.name) ? cookie.name : `${cookie.name}=${cookie.value}`
      if (!kept.has(key)) kept.set(key, cookie)
    }
  }
  return {
    value: Array.from(kept.values(), ({ name, value }) => `${name}=${value}`).join('; '),
    count: kept.size,
    [ACCOUNT_COOKIE]: kept.get(ACCOUNT_COOKIE)?.value ?? '',
    [PROOF_COOKIE]: kept.get(PROOF_COOKIE)?.value ?? '',
  }
}

/** A sign-out removes the login and may leave other cookies. Starting without a login is no logout. */
export function isLogout(before: CookieHeader | undefined, now: CookieHeader): boolean {
  if (!before?.value) return false
  return !now.value || (!!(before.Q || before.T) && !now.Q && !now.T)
}

function compareCookies(one: Cookie, other: Cookie): number {
  for (const field of SORT_FIELDS) {
    const [left, right] = [one[field] ?? '', other[field] ?? '']
    if (left !== right) return left < right ? -1 : 1
  }
  return 0
}
