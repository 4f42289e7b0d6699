/**
 * Knows when the user has signed in and out, and notices when another account takes the place of the last one, whether
 * the user has signed out in between or not. All times are by `performance.now()`.
 */
import type { Cookie, Cookies } from 'electron'
import { isPrimaryAuthCookie } from '../../core/cookies/cookie-domains'
import { ACCOUNT_COOKIE } from '../../foundation/login-cookie-names'
import { accountOf, readClientLogin } from './auth-cookies'

export interface AccountWatchOptions {
  cookies: Pick<Cookies, 'get' | 'on'>
  /** What has arrived until `endedAt` belongs to the last account. */
  onReplaced: (endedAt: number) => unknown
}

/** What has happened since some time. The renewed login of an account is the same login. */
export interface LoginHistory {
  /** The user has signed out, or another account has taken over. */
  hasEnded: boolean
  /** Also true when a login cookie was removed. Whether that is a sign-out is known only a moment later. */
  mayHaveEnded: boolean
  hasBegun: boolean
}

export type AccountWatch = ReturnType<typeof watchAccount>

export function watchAccount({ cookies, onReplaced }: AccountWatchOptions) {
  /** The account that signed in last. `endedAt` is when it signed out, and infinite until then. */
  let last: { id: string | null; beganAt: number; endedAt: number } | undefined
  /** When the login before that one ended. */
  let earlierEnd = -Infinity
  let removedAt = -Infinity

  cookies.on('changed', (_event, cookie, cause, removed) => {
    if (!isPrimaryAuthCookie(cookie as Cookie)) return
    if (removed && cause !== 'overwrite') noteRemovalBegun()
    if (cookie.name !== ACCOUNT_COOKIE) return
    if (removed) void noteRemoval(performance.now())
    else if (cookie.value) noteAccount(cookie.value)
  })
  // It has been there since before the client's start.
  void readAccount().then(Q => Q && !last && noteAccount(Q, -Infinity))

  return {
    /** When the last account signed out; now while it is signed in, and 0 before the first one. */
    endedAt: () => Math.min(last?.endedAt ?? 0, performance.now()),

    since(time: number): LoginHistory {
      const { beganAt = -Infinity, endedAt = Infinity } = last ?? {}
      const hasEnded = (endedAt === Infinity ? earlierEnd : endedAt) > time
      return { hasEnded, mayHaveEnded: hasEnded || removedAt > time, hasBegun: beganAt > time }
    },

    /** For whoever signs the user out, just before: the event comes too late for an answer that is stored meanwhile. */
    noteRemovalBegun,
  }

  /** While nobody is signed in, answers may go on to delete cookies, and another one may bring a login. */
  function noteRemovalBegun() {
    if (last?.endedAt === Infinity) removedAt = performance.now()
  }

  function noteAccount(Q: string, now = performance.now()) {
    const before = last
    const id = idOf(Q) ?? before?.id ?? null // a login that doesn't name its account takes nobody's place
    const isRenewal = before?.id === id && before.endedAt === Infinity
    last = { id, beganAt: isRenewal ? before.beganAt : now, endedAt: Infinity }
    if (!before || isRenewal) return
    earlierEnd = Math.min(before.endedAt, now)
    if (before.id && before.id !== id) onReplaced(earlierEnd)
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
