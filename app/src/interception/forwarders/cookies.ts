/** Reads and stores the cookies of the workspace's session, for requests that are made outside that session. */
import type { Cookie, Cookies, CookiesSetDetails } from 'electron'
import { errorMessage } from '../../lib/coded-error'
import type { InterceptedRequest, RequestHeaders, ResponseHeaders } from '../forwarder'

export interface CookieSession {
  cookies: Pick<Cookies, 'get' | 'set'>
}

const SAME_SITE = new Map<string, CookiesSetDetails['sameSite']>([
  ['lax', 'lax'],
  ['strict', 'strict'],
  ['none', 'no_restriction'],
])

/** Applied in this order, whatever the line's own: `Max-Age` wins over `Expires`, which needs a right clock. */
const ATTRIBUTES = new Map<string, (value: string) => Partial<CookiesSetDetails>>([
  ['domain', domain => ({ domain })],
  ['path', path => ({ path })],
  ['secure', () => ({ secure: true })],
  ['httponly', () => ({ httpOnly: true })],
  ['expires', date => expiringAt(Date.parse(date) / 1000)],
  ['max-age', age => expiringAt(Date.now() / 1000 + Number.parseInt(age, 10))],
  ['samesite', value => ({ sameSite: SAME_SITE.get(value.toLowerCase()) ?? 'unspecified' })],
])

type Asking = Pick<InterceptedRequest, 'url' | 'isForeign'>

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

export const setCookieLines = (headers: ResponseHeaders) => [headers['set-cookie'] ?? []].flat()

/**
 * Stores what the request's answer has set, in order, and returns a note on each. As in a browser, a cookie that is
 * refused stops nothing, and an untrusted page can't have the user logged in as somebody else.
 */
export async function storeCookies(
  { cookies }: CookieSession,
  { url, isForeign }: Asking,
  lines: string[],
) {
  const results: string[] = []
  for (const line of lines) {
    const details = parseSetCookieHeader(url, line)
    try {
      if (isForeign && details && details.sameSite !== 'no_restriction')
        throw new Error('not marked for other sites')
      if (details) await setCookie(cookies, details)
      results.push(
        details
          ? `${details.name}@${details.domain || '(host)'}=ok`
          : `(parse-null:${line.slice(0, 40)})`,
      )
    } catch (error) {
      results.push(`(set-err:${errorMessage(error)})`)
    }
  }
  return results
}

/**
 * Like a Set-Cookie line, this can replace or delete an HttpOnly cookie by one that isn't. `cookies.set` alone can't.
 */
export async function setCookie(cookies: Pick<Cookies, 'set'>, details: CookiesSetDetails) {
  const { expirationDate = Infinity } = details
  if (expirationDate <= Date.now() / 1000) return cookies.set({ ...details, httpOnly: true })
  try {
    await cookies.set(details)
  } catch (error) {
    if (details.httpOnly) throw error
    // Deletes the HttpOnly cookie that is in the way. A faulty line is refused here as well, before any cookie is lost.
    await cookies.set({ ...details, httpOnly: true, expirationDate: 1 })
    await cookies.set(details)
  }
}

export function parseSetCookieHeader(url: string, line: string): CookiesSetDetails | undefined {
  const [pair = '', ...attributes] = line.split(/;\s*/)
  if (!pair.includes('=')) return undefined
  const [name, value] = splitAtEquals(pair)
  const details = { url, name, value }
  const texts = new Map(
    attributes.map(splitAtEquals).map(([attribute, text]) => [attribute.toLowerCase(), text]),
  )
  for (const [attribute, read] of ATTRIBUTES) {
    const text = texts.get(attribute)
    if (text !== undefined) Object.assign(details, read(text))
  }
  return details
}

/** A time that can't be parsed is ignored. */
function expiringAt(expirationDate: number): Partial<CookiesSetDetails> {
  return Number.isNaN(expirationDate) ? {} : { expirationDate }
}

function splitAtEquals(text: string): [string, string] {
  const [name = '', ...value] = text.split('=')
  return [name.trim(), value.join('=').trim()]
}
