/** The user's login as the browser's cookie store holds it: reading it, waiting for it and removing it. */
import { setTimeout as delay } from 'node:timers/promises'
import type { Cookie, Cookies } from 'electron'
import { failure } from '../../bridge/app-commands'
import { normalizeCookieDomain, primaryScopes } from '../../core/cookies/cookie-domains'
import { deployment } from '../../foundation/deployment'
import { hasLogin, LOGIN_COOKIES, type LoginPair } from '../../foundation/login-cookie-names'
import { errorMessage } from '../../lib/coded-error'

const ORVO_AUTH_COOKIE_NAMES: string[] = [
  ...LOGIN_COOKIES,
  ...['Auth-Token', '__NS_Q', '__NS_T', 'sdt'],
]
const WORK_SITE = { url: `https://${deployment().workHost}/` }
const COOKIE_PAIR_WAIT_MS = 5000
const COOKIE_POLL_MS = 100

/** Null if the user is signed out, or a cookie is missing. Rejects if the store contains two logins. */
export async function readClientLogin(store: Pick<Cookies, 'get'>): Promise<LoginPair | null> {
  const cookies = await store.get(WORK_SITE)
  if (!Array.isArray(cookies)) throw new Error('client cookie response invalid')
  const [Q, T] = LOGIN_COOKIES.map(name => {
    const values = primaryScopes(cookies, name).flatMap(({ value }) => value || [])
    if (new Set(values).size > 1) throw new Error('ambiguous client auth cookies')
    return values[0]
  })
  return Q && T ? { Q, T } : null
}

/** The account's id, which is part of the account cookie. */
export function accountOf({ Q }: LoginPair): string | null {
  return new URLSearchParams(decodeURIComponent(Q)).get('qid')
}

/** The web login may report success before both cookies are stored. Resolves to false if they don't come in time. */
export async function waitForOrvoAuthCookiePair(
  store: Pick<Cookies, 'get'>,
  timeoutMs = COOKIE_PAIR_WAIT_MS,
): Promise<boolean> {
  const deadline = performance.now() + timeoutMs
  for (;;) {
    const filled = (await store.get(WORK_SITE)).filter(each => isOrvoAuthCookie(each) && each.value)
    if (hasLogin(filled)) return true
    if (performance.now() >= deadline) return false
    await delay(COOKIE_POLL_MS)
  }
}

/** Signs the user out for a page, which can't remove the HttpOnly cookies itself. Never rejects. */
export async function clearOrvoAuthCookies(
  store: Pick<Cookies, 'get' | 'remove'>,
  noteSignOut: () => void,
) {
  const readLoginSet = async () => (await store.get({})).filter(isOrvoAuthCookie)
  try {
    const targets = await readLoginSet()
    const removals = targets.map(cookie => store.remove(removalUrl(cookie), cookie.name))
    noteSignOut()
    await Promise.all(removals)
    const remainingCount = (await readLoginSet()).length
    if (remainingCount) return { ...failure('COOKIE_CLEAR_INCOMPLETE'), remainingCount }
    return { succ: true, removedCount: targets.length }
  } catch (error) {
    return failure('COOKIE_CLEAR_FAILED', errorMessage(error ?? '') || 'unknown error')
  }
}

function isOrvoAuthCookie({ name, domain }: Cookie): boolean {
  const isOurs = `.${normalizeCookieDomain(domain)}`.endsWith(`.${deployment().webDomain}`)
  return isOurs && ORVO_AUTH_COOKIE_NAMES.includes(name)
}

function removalUrl({ domain, path = '/' }: Cookie): string {
  return `https://${normalizeCookieDomain(domain)}/${path.replace(/^\//, '')}`
}
