/** Sends a page's request unchanged, with the session's cookies. */
import { type Forwarder, type InterceptedRequest, withoutHeaders } from '../forwarder'
import { isSameSite } from '../same-site'
import {
  type CookieSession,
  cookieHeader,
  readCookies,
  setCookieLines,
  storeCookies,
} from './cookies'
import { keepWayForDocuments } from './document-way'
import type { RequestClient } from './request-client'

interface PlainFetchOptions {
  /** Sends and stores the session's cookies itself. */
  inSession: RequestClient
  /** A client without cookies of its own. */
  outside: RequestClient
  session: CookieSession
}

export function createPlainFetch({ inSession, outside, session }: PlainFetchOptions): Forwarder {
  const withOwnCookies = keepWayForDocuments(inSession, carryCookies)

  return async request => {
    const send = knowsItsCookies(request) ? withOwnCookies : carryCookies
    const answer = await send(request)
    const { status, statusText, headers, body } = answer
    return { status, statusText, headers: withoutHeaders(headers, ['set-cookie']), body }
  }

  async function carryCookies(request: Parameters<RequestClient>[0]) {
    const cookies = await readCookies(session, request).catch(() => []) // the request goes without cookies
    const headers = { ...request.headers, ...cookieHeader(cookies) }
    const answer = await outside({ ...request, headers })
    await storeCookies(session, request, setCookieLines(answer.headers))
    return answer
  }
}

/**
 * Whether Electron adds the right cookies by itself. It chooses them by the Origin header. If a trusted page asks
 * another site, these are too few. Without the header Electron sends all cookies, which is too many for an untrusted
 * page.
 */
function knowsItsCookies({ url, headers: { origin }, isForeign }: InterceptedRequest): boolean {
  return !isForeign && (!origin || isSameSite(origin, url))
}
