/** Notices when another account takes the place of the last one, whether the user has signed out in between or not. */
import type { Cookie, Cookies } from 'electron'
import { isPrimaryAuthCookie } from '../../core/cookies/cookie-domains'
import { ACCOUNT_COOKIE } from '../../foundation/login-cookie-names'
import { accountOf, readClientLogin } from './auth-cookies'

export interface AccountWatchOptions {
  cookies: Pick<Cookies, 'get' | 'on'>
  /** What has arrived until `endedAt`, a time of `performance.now()`, belongs to the last account. */
  onReplaced: (endedAt: number) => unknown
}

export function watchAccount({ cookies, onReplaced }: AccountWatchOptions) {
  /** The account that signed in last. `endedAt` is when it signed out, and infinite until then. */
  let last: { id: string; endedAt: number } | undefined

  cookies.on('changed', (_event, cookie, _cause, removed) => {
    if (cookie.name !== ACCOUNT_COOKIE || !isPrimaryAuthCookie(cookie as Cookie)) return
    if (removed) void noteRemoval(performance.now())
    else if (cookie.value) noteAccount(cookie.value)
  })
  void readAccount().then(Q => Q && !last && noteAccount(Q))

  return {
    /** When the last account signed out; now while it is signed in, and 0 before the first one. */
    endedAt: () => Math.min(last?.endedAt ?? 0, performance.now()),
  }

  function noteAccount(Q: string) {
    const id = idOf(Q)
    if (!id) return
    const before = last
    last = { id, endedAt: Infinity }
    if (before && before.id !== id) onReplaced(Math.min(before.endedAt, performance.now()))
  }

  /** A removed cookie may not mean a sign-out: renewing a login also removes it, and it can exist in several copies. */
  async function noteRemoval(at: number) {
    const leaving = last
    const isSignedIn = !!(await readAccount())
    if (leaving && leaving === last && !isSignedIn) leaving.endedAt = Math.min(leaving.endedAt, at)
  }

  async function readAccount(): Promise<string | undefined> {
    // Rejects while the store contains two logins' cookies, since one is just replacing the other.
    const login = await readClientLogin(cookies).catch(() => null)
    return login?.Q
  }
}

/** The account's id, which a renewed login keeps. */
function idOf(Q: string): string | null {
  try {
    return accountOf({ Q, T: '' })
  } catch {
    return null // not percent-encoded as it should be, so that the id can't be read
  }
}
