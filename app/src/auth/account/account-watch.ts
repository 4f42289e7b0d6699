/** Notices when another account takes the place of the last one, whether the user has signed out in between or not. */
import type { Cookie, Cookies } from 'electron'
import { isPrimaryAuthCookie } from '../../core/cookies/cookie-domains'
import { accountOf, readClientQt } from './auth-cookies'

export interface AccountWatchOptions {
  cookies: Pick<Cookies, 'get' | 'on'>
  /** What is no younger than this time belongs to the last account. */
  onReplaced: (endedAt: number) => unknown
}

export function watchAccount({ cookies, onReplaced }: AccountWatchOptions) {
  /** The last account that was signed in. Its time has no end while it is. */
  let last: { id: string; endedAt: number } | undefined

  cookies.on('changed', (_event, cookie, _cause, removed) => {
    if (cookie.name !== 'Q' || !isPrimaryAuthCookie(cookie as Cookie)) return
    if (removed) void noteRemoval(Date.now())
    else if (cookie.value) noteAccount(cookie.value)
  })
  void readAccount().then(Q => Q && !last && noteAccount(Q))

  return {
    /** When the last account's time ended, or now; 0 before the first account. */
    endedAt: () => Math.min(last?.endedAt ?? 0, Date.now()),
  }

  function noteAccount(Q: string) {
    const id = idOf(Q)
    if (!id) return
    const before = last
    last = { id, endedAt: Infinity }
    if (before && before.id !== id) onReplaced(Math.min(before.endedAt, Date.now()))
  }

  /** A renewal removes the cookie too, and a copy of it can go alone. */
  async function noteRemoval(at: number) {
    const leaving = last
    const isSignedIn = !!(await readAccount())
    if (leaving && leaving === last && !isSignedIn) leaving.endedAt = Math.min(leaving.endedAt, at)
  }

  async function readAccount(): Promise<string | undefined> {
    const login = await readClientQt(cookies).catch(() => null) // two logins at once: one is about to go
    return login?.Q
  }
}

/** Outlasts a renewed login. */
function idOf(Q: string): string | null {
  try {
    return accountOf({ Q, T: '' })
  } catch {
    return null // a login of another form
  }
}
