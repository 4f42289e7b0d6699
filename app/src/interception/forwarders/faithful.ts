/**
 * Replays a page's request outside its session, with that session's cookies carried by hand in both directions. The
 * cookies of an answer are stored before the page sees it, so the next step of a login finds them.
 */
import type { Cookie } from 'electron'
import type { Sls } from '../../foundation/telemetry/sls'
import { errorMessage } from '../../lib/coded-error'
import { WORK_SITE_HEADERS } from '../classification'
import {
  type Forwarder,
  HOLD_MS,
  headerOf,
  type InterceptedRequest,
  isBodyless,
  isReadOnly,
  type Log,
  type RequestHeaders,
  readWhole,
  readWithin,
  safeUrl,
  withoutHeaders,
} from '../forwarder'
import { type CookieSession, cookieHeader, readCookies, storeCookies } from './cookies'
import { describeError, type RequestClient, sendFollowing } from './request-client'
import { filterResponseHeaders } from './response-headers'

/** What a forwarder never copies from the page's request. */
export const NOT_COPIED = ['content-length', 'host', 'connection', 'cookie']

/** A body that is longer, or takes long, is passed to the page while it arrives. */
const MAX_HELD_BYTES = 20 * 1024 * 1024

export interface FaithfulOptions {
  log: Log
  slsLogger: Pick<Sls, 'log'>
  /** With "manual", the page gets redirects back, after their cookies are stored. */
  redirect?: 'manual' | 'follow'
  /** Added where the page's request lacks them. */
  injectHeaders?: RequestHeaders
  /** Lets an attachment be shown inline. */
  stripContentDisposition?: boolean
}

export function createFaithfulForwarder(
  send: RequestClient,
  session: CookieSession,
  options: FaithfulOptions,
): Forwarder {
  const { log, slsLogger, stripContentDisposition } = options
  const { redirect = 'manual', injectHeaders = WORK_SITE_HEADERS } = options

  return async request => {
    const answer = await ask(request)
    const { status, statusText, headers, redirectedTo, next } = answer
    const body = await readWithin(MAX_HELD_BYTES, answer.body, { maxMs: HOLD_MS })
    const size = body instanceof ReadableStream ? '(streamed)' : body.length
    // Against the address that answered: the target of a redirect must not set cookies for the workspace.
    const results = await storeCookies(session, { ...request, url: answer.url }, headers)

    const [method, url] = [request.method, safeUrl(request.url)]
    const encoding = headerOf(headers, 'content-encoding') || '(none)'
    log(
      `faithful forward ${method} ${url} → ${status} enc=${encoding} body=${size} set-cookie=${results.length} [${results.join(', ')}]`,
    )
    if (shouldLogFaithfulForward(status, results.length)) {
      const outcome = { ext1: status, ext2: results.length, ext3: results.join('|') || '(none)' }
      slsLogger.log({ action: 'faithful_forward', attr: method, ext: url, ...outcome })
    }
    return {
      status,
      statusText,
      headers: filterResponseHeaders(headers, { stripContentDisposition }),
      body: isBodyless(status) || next ? null : body,
      redirectedTo,
      next,
    }
  }

  async function ask(request: InterceptedRequest) {
    const { url, method, headers, body, signal, isUntrusted, isForeign } = request
    const outgoing = {
      url,
      method,
      signal,
      isUntrusted,
      body: isReadOnly(method) ? null : await readWhole(body),
      headers: { ...(!isUntrusted && injectHeaders), ...withoutHeaders(headers, NOT_COPIED) },
      onSkippedHeaders: (entries: string[]) =>
        log(`faithful setHeader skipped: ${entries.join(', ')} <- ${safeUrl(url)}`),
    }
    const own = await cookiesAt(request)
    // After a redirect, only those of the request's cookies are sent that the new address may also have.
    const cookiesFor = async (target: string) =>
      cookieHeader(
        target === url ? own : (await cookiesAt({ url: target, isForeign })).filter(isAmong(own)),
      )
    try {
      if (redirect === 'follow') return await sendFollowing(send, outgoing, cookiesFor)
      return await send({ ...outgoing, headers: { ...outgoing.headers, ...cookieHeader(own) } })
    } catch (error) {
      if (signal?.aborted) throw error // the page has left
      const cause = describeError(error)
      log(`faithful forward error ${safeUrl(url)}: ${cause}`)
      slsLogger.log({ action: 'faithful_forward_error', attr: safeUrl(url), ext: cause })
      throw error
    }
  }

  function cookiesAt(asking: Parameters<typeof readCookies>[1]): Promise<Cookie[]> {
    return readCookies(session, asking).catch(error => {
      log(`faithful cookie read failed: ${errorMessage(error)}`)
      return []
    })
  }
}

/** Most answers are plain successes without cookies, which need no log line. */
function shouldLogFaithfulForward(status: number, setCookieCount: number): boolean {
  return setCookieCount > 0 || !(status >= 200 && status < 400)
}

function isAmong(cookies: Cookie[]) {
  return ({ name, domain, path }: Cookie) =>
    cookies.some(other => other.name === name && other.domain === domain && other.path === path)
}
