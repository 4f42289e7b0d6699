/**
 * Reads and stores the cookies of the workspace's session for all requests of its pages. Chromium itself would store a
 * login that comes with a late answer, after the user has signed out.
 */
import type { Cookie, Cookies, CookiesSetDetails } from 'electron'
import type { AccountWatch } from '../../auth/account/account-watch'
import { isPrimaryAuthCookie } from '../../core/cookies/cookie-domains'
import { ACCOUNT_COOKIE, PROOF_COOKIE } from '../../foundation/login-cookie-names'
import { errorMessage } from '../../lib/coded-error'
import {
  headerOf,
  type InterceptedRequest,
  type RequestHeaders,
  type ResponseHeaders,
} from '../forwarder'
import type { RequestClient } from './request-client'

export interface CookieSession {
  cookies: Pick<Cookies, 'get' | 'set'>
  login: Pick<AccountWatch, 'rightsOfAnswer' | 'hasLeftSince' | 'noteChange'>
}

const SAME_SITE = new Map<string, CookiesSetDetails['sameSite']>([
  ['lax', 'lax'],
  ['strict', 'strict'],
  ['none', 'no_restriction'],
])

/** Applied in this order, whatever the line's own: `Max-Age` wins over `Expires`. */
const ATTRIBUTES = new Map<
  string,
  (value: string, clockAheadMs: number) => Partial<CookiesSetDetails>
>([
  ['domain', domain => ({ domain })],
  ['path', path => ({ path })],
  ['secure', () => ({ secure: true })],
  ['httponly', () => ({ httpOnly: true })],
  ['expires', (date, clockAheadMs) => expiringAt((parseDate(date) + clockAheadMs) / 1000)],
  ['max-age', age => expiringAt(Date.now() / 1000 + Number.parseInt(age, 10))],
  ['samesite', value => ({ sameSite: SAME_SITE.get(value.toLowerCase()) ?? 'unspecified' })],
])

type Asking = Pick<InterceptedRequest, 'url' | 'askedAt' | 'isForeign'>

/** Sends the session's cookies with each request, and stores those of its answer before it returns that. */
export function withCookies(send: RequestClient, session: CookieSession): RequestClient {
  return async request => {
    const cookies = await readCookies(session, request).catch(() => []) // the request goes without cookies
    const headers = { ...request.headers, ...cookieHeader(cookies) }
    const answer = await send({ ...request, headers })
    await storeCookies(session, request, answer.headers)
    return answer
  }
}

/** The cookies that the request may send to its address. */
export async function readCookies(
  { cookies }: CookieSession,
  { url, isForeign }: Asking,
): Promise<Cookie[]> {
  const found = await cookies.get({ url })
  return isForeign ? found.filter(({ sameSite }) => sameSite === 'no_restriction') : found
}

/** Returns no header if there are no cookies. */
export function cookieHeader(cookies: Cookie[]): RequestHeaders {
  const cookie = cookies.map(({ name, value }) => `${name}=${value}`).join('; ')
  return cookie ? { cookie } : {}
}

/** Chromium sends cookies as UTF-8. Node.js sends a byte for each character, and throws on one outside Latin-1. */
export function nodeCookieHeader(cookies: Cookie[]): RequestHeaders {
  const { cookie } = cookieHeader(cookies)
  return cookie ? { cookie: Buffer.from(cookie).toString('latin1') } : {}
}

/**
 * Stores what the request's answer has set, in order, and returns a note on each. As in a browser, a cookie that is
 * refused stops nothing, and an untrusted page can't have the user logged in as somebody else.
 *
 * All cookies go to the store at once, which keeps their order: no change of login can come between the decision and
 * them.
 */
export async function storeCookies(
  { cookies, login }: CookieSession,
  { url, isForeign, askedAt = performance.now() }: Asking,
  headers: ResponseHeaders,
) {
  const lines = [headers['set-cookie'] ?? []].flat()
  if (!lines.length) return []
  const clockAheadMs = Date.now() - Date.parse(headerOf(headers, 'date')) || 0
  const parsed = lines.map(line => parseSetCookieHeader(url, line, clockAheadMs))
  const Q = accountIn(parsed.filter(isOfLogin))
  // Once for the whole answer, since its first cookie may itself begin another login.
  const rights = login.rightsOfAnswer(askedAt, Q)

  const stored = Promise.all(
    parsed.map(async (details, index) => {
      if (!details) return `(parse-null:${lines[index]!.slice(0, 40)})`
      try {
        if (isForeign && details.sameSite !== 'no_restriction')
          throw new Error('not marked for other sites')
        if (isOfLogin(details) && !rights[isRemoval(details) ? 'maySignOut' : 'maySignIn'])
          throw new Error('its login has ended')
        await setCookie(cookies, details)
        return `${details.name}@${details.domain || '(host)'}=ok`
      } catch (error) {
        return `(set-err:${errorMessage(error)})`
      }
    }),
  )
  // A sign-in may come in two answers. Its proof would be refused if the account alone ended the old login.
  const isWhole = parsed.some(
    details => isOfLogin(details) && details.name === PROOF_COOKIE && !isRemoval(details),
  )
  const isTaken = Q ? rights.maySignIn && isWhole : rights.maySignOut
  if (Q !== undefined && !isForeign && isTaken) login.noteChange(Q)
  return stored
}

/** Empty if the answer removes the account cookie. It may also remove an outdated copy and set the right one. */
function accountIn(ofLogin: CookiesSetDetails[]): string | undefined {
  const values = ofLogin
    .filter(({ name }) => name === ACCOUNT_COOKIE)
    .map(details => (isRemoval(details) ? '' : details.value))
  return values.find(value => value) ?? values[0]
}

function isOfLogin(details?: CookiesSetDetails): details is CookiesSetDetails {
  if (!details) return false
  const { name = '', domain = new URL(details.url).hostname } = details
  return isPrimaryAuthCookie({ name, domain })
}

const isRemoval = (details: CookiesSetDetails) => !details.value || hasExpired(details)

function hasExpired({ expirationDate = Infinity }: CookiesSetDetails): boolean {
  return expirationDate <= Date.now() / 1000
}

/**
 * Like a Set-Cookie line, this can replace or delete an HttpOnly cookie by one that isn't. `cookies.set` alone can't.
 */
async function setCookie(cookies: Pick<Cookies, 'set'>, details: CookiesSetDetails) {
  if (hasExpired(details)) return cookies.set({ ...details, httpOnly: true })
  try {
    await cookies.set(details)
  } catch (error) {
    if (details.httpOnly) throw error
    // Deletes the HttpOnly cookie that is in the way. A faulty line is refused here as well, before any cookie is lost.
    await cookies.set({ ...details, httpOnly: true, expirationDate: 1 })
    await cookies.set(details)
  }
}

/** The server means its dates by its own clock, which this computer's may be ahead of. */
export function parseSetCookieHeader(
  url: string,
  line: string,
  clockAheadMs = 0,
): CookiesSetDetails | undefined {
  const [pair = '', ...attributes] = line.split(/;\s*/)
  if (!pair.includes('=')) return undefined
  const [name, value] = splitAtEquals(pair)
  const details = { url, name, value }
  const texts = new Map(
    attributes.map(splitAtEquals).map(([attribute, text]) => [attribute.toLowerCase(), text]),
  )
  for (const [attribute, read] of ATTRIBUTES) {
    const text = texts.get(attribute)
    if (text !== undefined) Object.assign(details, read(text, clockAheadMs))
  }
  return details
}

/** Chromium ignores a date without a time of day, such as "0", which JavaScript takes for the year 2000. */
function parseDate(date: string): number {
  return /\d:\d/.test(date) ? Date.parse(date) : Number.NaN
}

/** A time that can't be parsed is ignored. */
function expiringAt(expirationDate: number): Partial<CookiesSetDetails> {
  return Number.isNaN(expirationDate) ? {} : { expirationDate }
}

function splitAtEquals(text: string): [string, string] {
  const [name = '', ...value] = text.split('=')
  return [name.trim(), value.join('=').trim()]
}
