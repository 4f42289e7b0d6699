/**
 * Fits the router to Electron's `protocol.handle`, which gives a handler less than a server would get (no destination,
 * Referer or Origin) and lets every page read what the handler answers, whatever its origin.
 */
import type { OnBeforeRequestListenerDetails } from 'electron'
import { isAllowedUrl } from '../bridge/trusted-hosts'
import { errorMessage } from '../lib/coded-error'
import { readFrameSnapshot } from '../lib/frames'
import { isLocalPreviewRequestUrl } from '../local-preview/preview-urls'
import { isNoCacheHost } from './classification'
import {
  discard,
  type Forwarder,
  type InterceptedResponse,
  isBodyless,
  isReadOnly,
  type Log,
  type RequestHeaders,
  safeUrl,
} from './forwarder'
import { sanitizeHeaderValue } from './forwarders/response-headers'
import { allowsOrigin, type Preflight } from './preflight'
import { type RequestHooks, WEB_URLS } from './request-hooks'
import { isSameSite } from './same-site'

type ResourceType = OnBeforeRequestListenerDetails['resourceType']

/** What a page may have loaded from any origin without being able to read it, with its Sec-Fetch-Dest. */
const UNREADABLE: Partial<Record<ResourceType, string>> = {
  mainFrame: 'document',
  subFrame: 'iframe',
  stylesheet: 'style',
  script: 'script',
  image: 'image',
  font: 'font',
  object: 'object',
  media: 'video',
  cspReport: 'report',
  ping: 'empty',
}
const DOCUMENTS: ResourceType[] = ['mainFrame', 'subFrame']
/** What a sandboxed frame may load from its own host with the user's login. */
const ASSETS: ResourceType[] = ['stylesheet', 'script', 'image', 'font', 'media']
/** The destination of requests by fetch and XMLHttpRequest, whose answers the page can read. */
const READ = 'empty'
/** How long a request noted by the hook may take to reach the handler. */
const UNCLAIMED_AFTER_MS = 10_000
/**
 * The limit for the client's own requests. Nothing tells when their callers have stopped waiting, and requests that
 * hang could use all six connections that Chromium makes to a host.
 */
export const OWN_REQUEST_LIMIT_MS = 30_000
/**
 * Sent in place of an answer that the page may not read. A network error would also fail requests whose sender doesn't
 * read the answer.
 */
const UNREADABLE_STATUS = 403

type SchemeRequest = Request & { initiatorOrigin?: string }

export function createSchemeHandler(
  route: Forwarder,
  hooks: RequestHooks,
  log: Log,
  passesPreflight: Preflight,
) {
  const claim = watchRequests(hooks)

  return async (request: SchemeRequest): Promise<Response> => {
    const askedAt = performance.now()
    const { url, method, body, referrer, initiatorOrigin } = request
    const headers = Object.fromEntries(request.headers)
    const claimed = claim(request)
    const purpose = claimed?.purpose ?? [{ type: 'xhr', frameHost: undefined }]
    const { signal, release } = claimed ?? (initiatorOrigin ? FREE : limitOwnRequest())
    const isRead = readsAnswer(purpose, headers)
    const isUntrusted = !!initiatorOrigin && !isTrustedOrigin(initiatorOrigin)
    const isForeign = isUntrusted && asksAnotherSite(request, purpose)
    // The hook can't know a service worker's requests, some of which are for its page's pictures and scripts.
    const isOfTrustedWorker = !claimed && !isUntrusted
    const isWithheld = isRead && !isOfTrustedWorker && isCrossOrigin(request)
    const reader = isWithheld ? initiatorOrigin : undefined
    headers['sec-fetch-dest'] ??= destinationOf(purpose)
    if (referrer.startsWith('http')) headers.referer ??= referrer
    if (initiatorOrigin && (reader || !isReadOnly(method))) headers.origin ??= initiatorOrigin

    let answer: InterceptedResponse
    try {
      const asked = { url, method, headers, body, signal, askedAt, isUntrusted, isForeign }
      if (isForeign && isSentByScript(purpose) && !(await passesPreflight(asked))) {
        log(`request refused resource=${safeUrl(url)}: not allowed to ${initiatorOrigin}`)
        return Response.error()
      }
      answer = await route(asked)
    } catch {
      return Response.error() // the router and the forwarders log their failures
    } finally {
      release()
    }
    if (reader && !allowsOrigin(answer.headers, reader)) {
      log(`answer withheld resource=${safeUrl(url)}: not readable by ${reader}`)
      discard(answer.body)
      return new Response(null, { status: UNREADABLE_STATUS })
    }
    try {
      return toResponse(answer)
    } catch (error) {
      log(`answer refused resource=${safeUrl(url)}: ${errorMessage(error)}`)
      discard(answer.body)
      return Response.error()
    }
  }
}

/** Ends a request until it is answered. From then on the body is cancelled when nobody reads it any more. */
interface Limit {
  signal?: AbortSignal
  release(): void
}
/** For a service worker's requests, of which nothing is known. */
const FREE: Limit = { release() {} }

/** What the requests for one address, method and initiator are for. They can't be told apart, so the strictest rule holds. */
type Purpose = { type: ResourceType; frameHost: string | undefined }[]

/**
 * Only the hooks, the first of which runs just before the handler, learn what a request is for, which frame sends it, and
 * that its page has left or given it up.
 */
function watchRequests(hooks: RequestHooks) {
  const expected = new Map<string, { purpose: Purpose; ids: number[]; since: number }>()
  const unanswered = new Map<number, AbortController>()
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
    const { purpose = [], ids = [] } = expected.get(key) ?? {}
    // The origin of a sandboxed frame is "null", so its address is used.
    const frameHost = details.initiatorOrigin === 'null' ? hostOf(details.frame) : undefined
    const type = details.resourceType
    if (!purpose.some(known => known.type === type && known.frameHost === frameHost))
      purpose.push({ type, frameHost })
    expected.delete(key)
    expected.set(key, { purpose, ids: [...ids, details.id], since: now })
  })
  hooks.onErrorOccurred(WEB_URLS, details => {
    unanswered.get(details.id)?.abort()
    const key = keyOf(details)
    const unclaimed = expected.get(key)
    if (!unclaimed) return
    unclaimed.ids = unclaimed.ids.filter(id => id !== details.id)
    if (unclaimed.ids.length === 0) expected.delete(key)
  })

  return (request: SchemeRequest) => {
    const key = keyOf(request)
    const found = expected.get(key)
    if (!found) return
    const id = found.ids.shift()!
    if (found.ids.length === 0) expected.delete(key)
    const controller = new AbortController()
    unanswered.set(id, controller)
    const release = () => void unanswered.delete(id)
    return { purpose: found.purpose, signal: controller.signal, release }
  }
}

function limitOwnRequest(): Limit {
  const controller = new AbortController()
  const timer = setTimeout(() => controller.abort(), OWN_REQUEST_LIMIT_MS).unref()
  return { signal: controller.signal, release: () => clearTimeout(timer) }
}

function hostOf(frame: OnBeforeRequestListenerDetails['frame']): string | undefined {
  return URL.parse(readFrameSnapshot(frame)?.url ?? '')?.host
}

function destinationOf(purpose: Purpose): string {
  const destinations = purpose.map(({ type }) => UNREADABLE[type] ?? READ)
  return destinations.includes(READ) ? READ : destinations.at(-1)!
}

function readsAnswer(purpose: Purpose, headers: RequestHeaders): boolean {
  // A JSON module is requested as a script, but the page can read its content.
  if (headers.accept?.startsWith('application/json')) return true
  // No page can set this header itself.
  if (headers['sec-purpose']?.startsWith('prefetch')) return false
  return purpose.some(({ type }) => !(type in UNREADABLE))
}

/** Chromium loads documents and their resources without a preflight, whoever asks. */
function isSentByScript(purpose: Purpose): boolean {
  return purpose.some(({ type }) => type === 'ping' || !(type in UNREADABLE))
}

/**
 * Whether an untrusted page asks another site. For redirects, the page that has begun them counts. Links and frames
 * don't count: an outside identity provider returns the user by one, and he must then be logged in.
 */
function asksAnotherSite(
  { url, method, initiatorOrigin }: Pick<SchemeRequest, 'url' | 'method' | 'initiatorOrigin'>,
  purpose: Purpose,
): boolean {
  if (isSameSite(initiatorOrigin!, url) || isLocalPreviewRequestUrl(url)) return false
  if (method === 'GET' && purpose.every(({ type }) => DOCUMENTS.includes(type))) return false
  const { host } = new URL(url)
  return !purpose.every(({ type, frameHost }) => frameHost === host && ASSETS.includes(type))
}

/** Whether the origin is the workspace, its login or one of the client's own pages, which don't come from the web. */
function isTrustedOrigin(origin: string): boolean {
  if (isAllowedUrl(origin) || isNoCacheHost(origin)) return true
  return origin !== 'null' && !/^https?:/.test(origin)
}

/** The browser's own requests have no initiator. The client's own pages may read everything, as in Electron. */
function isCrossOrigin({
  url,
  initiatorOrigin,
}: Pick<SchemeRequest, 'url' | 'initiatorOrigin'>): boolean {
  if (!initiatorOrigin || initiatorOrigin === 'file://') return false
  return initiatorOrigin !== new URL(url).origin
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
