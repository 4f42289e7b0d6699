/** Sends a page's request as it is, with the cookies of the session. */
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
  /** Knows no cookies. */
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
 * Whether Electron adds the right cookies by itself. It takes an Origin header as the request's initiator and picks the
 * cookies by it: too few for a trusted page that asks another site. Without the header it sends all, which is too many
 * for an untrusted one.
 */
function knowsItsCookies({ url, headers: { origin }, isForeign }: InterceptedRequest): boolean {
  return !isForeign && (!origin || isSameSite(origin, url))
}
