/**
 * Knows when the user has signed in and out, and notices when another account takes the place of the last one, whether
 * the user has signed out in between or not. All times are by `performance.now()`.
 */
import type { Cookies } from 'electron'
import { isPrimaryAuthCookie } from '../../core/cookies/cookie-domains'
import { PROOF_COOKIE } from '../../foundation/login-cookie-names'
import { accountOf, readClientLogin } from './auth-cookies'

export interface AccountWatchOptions {
  cookies: Pick<Cookies, 'get' | 'on'>
  /** What has arrived until `endedAt` belongs to the last account. */
  onReplaced: (endedAt: number) => unknown
}

/** Whether a server's answer may still change the stored login: it may be older than the user's last sign-in or sign-out. */
export interface AnswerRights {
  maySignIn: boolean
  maySignOut: boolean
}

export type AccountWatch = ReturnType<typeof watchAccount>

export function watchAccount({ cookies, onReplaced }: AccountWatchOptions) {
  /** The account that signed in last. `endedAt` is when its login ended, and infinite until then. */
  let last: { id: string | null; beganAt: number; endedAt: number } | undefined
  /** When each account signed out or was replaced. One whose login has merely expired may still renew it. */
  const leftAt = new Map<string | null, number>()
  /** `cameAt` is when the proof last came or was renewed, `beganAt` when it came where there was none. */
  const proof = { cameAt: -Infinity, beganAt: -Infinity }

  cookies.on('changed', (_event, cookie, cause, removed) => {
    if (!isPrimaryAuthCookie(cookie) || cause === 'overwrite') return // the new value is told next
    const isGone = removed || !cookie.value
    if (cookie.name === PROOF_COOKIE) noteProof(isGone)
    else if (isGone) void noteDeparture({ hasExpired: cause === 'expired' })
    else noteAccount(cookie.value)
  })
  // It has been there since before the client's start.
  void readAccount().then(Q => Q && !last && noteAccount(Q, -Infinity))

  return {
    /** When the last account signed out; now while it is signed in, and 0 before the first one. */
    endedAt: () => Math.min(last?.endedAt ?? 0, performance.now()),

    hasLeftSince,

    /**
     * Which account does the answer belong to, and has that one left since the request was sent? `Q` is the account
     * cookie that the answer sets: empty if it removes it, and undefined if it has none.
     */
    rightsOfAnswer(askedAt: number, Q?: string): AnswerRights {
      const hasBegun = !!last && last.beganAt > askedAt
      const isProven = proof.cameAt > askedAt
      const hasProofOnly = Q === undefined
      return {
        // The account may have signed out since the request, and a late answer must not bring it back. But a sign-in can
        // come in two answers, the account (Q) first: the proof (T) that follows is taken while the account has none.
        maySignIn: !hasLeftSince(askedAt, Q) || (hasProofOnly && hasBegun && !isProven),
        // A sign-out arrives in several answers. All of them count, until somebody signs in. The end of a session may
        // remove only the proof, and so the same account's next sign-in brings only that one anew.
        maySignOut: !hasBegun && !(hasProofOnly && isProven && proof.beganAt > askedAt),
      }
    },

    /**
     * For whoever signs the user out or in, as soon as the store has been told to change the cookies: its event comes too
     * late for an answer that is stored meanwhile. `Q` is the new account cookie, and empty after a sign-out.
     */
    noteChange(Q = ''): void {
      if (last && !isOf(last, Q)) void noteDeparture({ hasExpired: false })
    },
  }

  /** Whether the account that `Q` names has left; if it names none, whether any has. */
  function hasLeftSince(time: number, Q = ''): boolean {
    const id = idOf(Q)
    const departures = id ? [leftAt.get(id) ?? -Infinity] : [...leftAt.values()]
    return departures.some(at => at > time)
  }

  function noteProof(isGone: boolean) {
    const now = performance.now()
    if (!isGone) proof.cameAt = now
    proof.beganAt = isGone ? Infinity : Math.min(proof.beganAt, now) // infinite until one comes
  }

  function noteAccount(Q: string, now = performance.now()) {
    const before = last
    const id = idOf(Q) ?? before?.id ?? null // a login that doesn't name its account takes nobody's place
    const isRenewal = before?.id === id && before.endedAt === Infinity
    last = { id, beganAt: isRenewal ? before.beganAt : now, endedAt: Infinity }
    if (!before || before.id === id) return
    const endedAt = Math.min(before.endedAt, now)
    leftAt.set(before.id, endedAt)
    if (before.id) onReplaced(endedAt)
  }

  /** The account counts as gone until the store has been read, since the cookie can exist in several copies. */
  async function noteDeparture({ hasExpired }: { hasExpired: boolean }) {
    const leaving = last
    if (!leaving) return
    const at = performance.now()
    if (!hasExpired) leftAt.set(leaving.id, Math.min(leaving.endedAt, at))
    // The store may already contain the next account, of which no event has told yet.
    const hasStayed = isOf(leaving, await readAccount())
    if (leaving !== last) return // a newer login has come
    if (!hasStayed) leaving.endedAt = Math.min(leaving.endedAt, at)
    if (!hasExpired) leftAt.set(leaving.id, hasStayed ? -Infinity : leaving.endedAt)
  }

  async function readAccount(): Promise<string | undefined> {
    // Rejects while the store contains two logins' cookies, since one is just replacing the other.
    const login = await readClientLogin(cookies).catch(() => null)
    return login?.Q
  }
}

/** A login that doesn't name its account is taken for one of this account. */
function isOf({ id }: { id: string | null }, Q = ''): boolean {
  return !!Q && (idOf(Q) ?? id) === id
}

/** The account's id, which a renewed login keeps. */
function idOf(Q: string): string | null {
  try {
    return accountOf({ Q, T: '' })
  } catch {
    return null // not percent-encoded as it should be, so that the id can't be read
  }
}
