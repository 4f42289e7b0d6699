/**
 * Fits the router to Electron's `protocol.handle`, which gives a handler less than a server would get (no destination,
 * Referer or Origin) and lets every page read what the handler answers, whatever its origin.
 */
import type { OnBeforeRequestListenerDetails } from 'electron'
import { isAllowedUrl } from '../bridge/trusted-hosts'
import { errorMessage } from '../lib/coded-error'
import {
  discard,
  type Forwarder,
  headerOf,
  type InterceptedResponse,
  isBodyless,
  isReadOnly,
  type Log,
  safeUrl,
} from './forwarder'
import { sanitizeHeaderValue } from './forwarders/response-headers'
import { type RequestHooks, WEB_URLS } from './request-hooks'

/** What a page may embed from any origin without being able to read it, with its Sec-Fetch-Dest. */
const EMBEDDED: Partial<Record<OnBeforeRequestListenerDetails['resourceType'], string>> = {
  mainFrame: 'document',
  subFrame: 'iframe',
  stylesheet: 'style',
  script: 'script',
  image: 'image',
  font: 'font',
  object: 'object',
  media: 'video',
  cspReport: 'report',
}
/** The destination of fetch and XMLHttpRequest, which read their answer. */
const READ = 'empty'
/** A request that the page cancels between the hook and the handler is never claimed. */
const UNCLAIMED_AFTER_MS = 10_000

export type SchemeRequest = Request & { initiatorOrigin?: string }

export function createSchemeHandler(route: Forwarder, hooks: RequestHooks, log: Log) {
  const claimDestination = watchDestinations(hooks)

  return async (request: SchemeRequest): Promise<Response> => {
    const { url, method, body, signal, referrer, initiatorOrigin } = request
    const headers = Object.fromEntries(request.headers)
    const destination = claimDestination(request)
    // A JSON module counts as a script, but hands its content to the page.
    const isRead = destination === READ || headers.accept?.startsWith('application/json')
    const reader = isRead && isForeign(request) ? initiatorOrigin : undefined
    headers['sec-fetch-dest'] ??= destination
    if (referrer.startsWith('http')) headers.referer ??= referrer
    if (initiatorOrigin && (reader || !isReadOnly(method))) headers.origin ??= initiatorOrigin

    let answer: InterceptedResponse
    try {
      answer = await route({ url, method, headers, body, signal })
    } catch {
      return Response.error() // the router and the forwarders log their failures
    }
    try {
      const needsCors = reader || (isRead && wasLedAway(answer, initiatorOrigin))
      if (needsCors && !allowsOrigin(answer, initiatorOrigin!))
        throw new Error(`not readable by ${initiatorOrigin}`)
      return toResponse(answer)
    } catch (error) {
      log(`answer refused resource=${safeUrl(url)}: ${errorMessage(error)}`)
      discard(answer.body)
      return Response.error()
    }
  }
}

/** Only the hook, which runs just before the handler, learns what a request is for. */
function watchDestinations(hooks: RequestHooks) {
  const expected = new Map<string, { destination: string; count: number; since: number }>()
  const keyOf = ({
    method,
    url,
    initiatorOrigin,
  }: Pick<SchemeRequest, 'method' | 'url' | 'initiatorOrigin'>) =>
    `${initiatorOrigin} ${method} ${url.split('#')[0]}`

  hooks.onBeforeRequest(WEB_URLS, details => {
    if (details.webContentsId === undefined) return // the forwarders' own requests never reach the handler
    const now = performance.now()
    for (const [key, { since }] of expected) {
      if (now - since < UNCLAIMED_AFTER_MS) break
      expected.delete(key)
    }
    const key = keyOf(details)
    const twin = expected.get(key)
    // Requests for one address cannot be told apart: when one of them reads, all are treated as reading.
    const destination = twin?.destination === READ ? READ : (EMBEDDED[details.resourceType] ?? READ)
    expected.delete(key)
    expected.set(key, { destination, count: (twin?.count ?? 0) + 1, since: now })
  })

  return (request: SchemeRequest): string => {
    const key = keyOf(request)
    const found = expected.get(key)
    if (found && --found.count === 0) expected.delete(key)
    return found?.destination ?? READ
  }
}

/** The browser's own requests have no initiator, and Electron lets the client's own pages read everything. */
function isForeign({
  url,
  initiatorOrigin,
}: Pick<SchemeRequest, 'url' | 'initiatorOrigin'>): boolean {
  if (!initiatorOrigin || initiatorOrigin === 'file://') return false
  return initiatorOrigin !== new URL(url).origin
}

/** A site could read any server by redirecting its own request there. Only the workspace may, for its downloads. */
function wasLedAway({ redirectedTo: url }: InterceptedResponse, initiatorOrigin?: string): boolean {
  return !!url && !isAllowedUrl(initiatorOrigin) && isForeign({ url, initiatorOrigin })
}

function allowsOrigin({ headers }: InterceptedResponse, origin: string): boolean {
  return ['*', origin].includes(headerOf(headers, 'access-control-allow-origin').trim())
}

function toResponse({ status, statusText = '', headers: given, body }: InterceptedResponse) {
  const headers = new Headers()
  for (const [name, values] of Object.entries(given)) {
    try {
      for (const value of [values].flat()) headers.append(name, sanitizeHeaderValue(value))
    } catch {
      // No page could have received such a header; the answer is good without it.
    }
  }
  const hasBody = !isBodyless(status) && status !== 205
  if (!hasBody) discard(body)
  const init = { status, statusText: sanitizeHeaderValue(statusText), headers }
  return new Response(hasBody ? (body as ReadableStream | null) : null, init)
}
