/**
 * Fits the router to Electron's `protocol.handle`, which gives a handler less than a server would get (no destination,
 * Referer or Origin) and lets every page read what the handler answers, whatever its origin.
 */
import type { OnBeforeRequestListenerDetails } from 'electron'
import { isAllowedUrl } from '../bridge/trusted-hosts'
import { codedError, errorMessage } from '../lib/coded-error'
import { readFrameSnapshot } from '../lib/frames'
import { isLocalPreviewRequestUrl } from '../local-preview/preview-urls'
import { isShellUrl } from './cache/cache-rules'
import { isNoCacheHost, namesFile } from './classification'
import {
  discard,
  type Forwarder,
  headerOf,
  type InterceptedRequest,
  type InterceptedResponse,
  isBodyless,
  isReadOnly,
  type Log,
  type NextRequest,
  type RequestHeaders,
  safeUrl,
} from './forwarder'
import { headersAfterRedirect, leadsHere, MAX_REDIRECTS } from './forwarders/request-client'
import { sanitizeHeaderValue } from './forwarders/response-headers'
import { noteDocument } from './notices'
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
/** What must know its final address, by its destination: its parts are found from there, and a document has its rights. */
const PLACED = ['document', 'iframe', 'object', 'style']
/** What a service worker accepts when it asks for such a thing. */
const PLACED_TYPES = /^text\/(html|css)/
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

/** What a redirect needs. Its other headers would count for the answer that it leads to. */
const OF_REDIRECTS = /^(location|referrer-policy|access-control-.*)$/i

type SchemeRequest = Request & { initiatorOrigin?: string }

export function createSchemeHandler(
  route: Forwarder,
  hooks: RequestHooks,
  log: Log,
  passesPreflight: Preflight,
) {
  const claim = watchRequests(hooks)

  return async (request: SchemeRequest): Promise<Response> => {
    const { url, method, body, referrer, initiatorOrigin } = request
    const claimed = claim(request)
    const purpose = claimed?.purpose ?? [{ type: 'xhr', frameHost: undefined }]
    const { signal, release } = claimed ?? (initiatorOrigin ? FREE : limitOwnRequest())
    const headers = Object.fromEntries(request.headers)
    const isUntrusted = !!initiatorOrigin && !isTrustedOrigin(initiatorOrigin)
    // The hook can't know a service worker's requests, some of which are for its page's pictures and scripts.
    const isOfTrustedWorker = !claimed && !isUntrusted
    const isRead = readsAnswer(purpose, headers) && !isOfTrustedWorker
    headers['sec-fetch-dest'] ??= destinationOf(purpose)
    if (referrer.startsWith('http')) headers.referer ??= referrer
    const isPlaced = claimed
      ? PLACED.includes(headers['sec-fetch-dest'])
      : PLACED_TYPES.test(headers.accept ?? '')

    let answer: InterceptedResponse
    try {
      answer = await follow({ url, method, headers, body }, { isPlaced })
      if (purpose.every(({ type }) => DOCUMENTS.includes(type)))
        noteDocument(claimed?.frameTreeNodeId, answer.isNotice)
    } catch {
      // A window has a page of the client's own for this. In a frame, Chromium's error page stays.
      const isInFrame = purpose.every(({ type }) => type === 'subFrame')
      if (isInFrame && isShellUrl(url) && !signal?.aborted)
        noteDocument(claimed?.frameTreeNodeId, true)
      return Response.error() // the router and the forwarders log their failures
    } finally {
      release()
    }
    try {
      return toResponse(answer)
    } catch (error) {
      log(`answer refused resource=${safeUrl(url)}: ${errorMessage(error)}`)
      discard(answer.body)
      return Response.error()
    }

    /**
     * Electron would give the page a redirect's status and headers with the final answer, so most redirects are
     * followed here.
     */
    async function follow(
      step: InterceptedRequest,
      { isPlaced, redirects = 0 }: { isPlaced: boolean; redirects?: number },
    ): Promise<InterceptedResponse> {
      const answer = await ask(step)
      const { next, redirectedTo = step.url } = answer
      if (!next || !mayFollow(redirectedTo, next)) return answer
      if (redirects === MAX_REDIRECTS) throw codedError('ERR_TOO_MANY_REDIRECTS')
      const nextStep = {
        ...step,
        ...next,
        headers: headersAfterRedirect(step, next),
        body: next.body && new Blob([next.body.slice()]).stream(),
      }
      const followToEnd = () => follow(nextStep, { isPlaced: false, redirects: redirects + 1 })
      if (!isPlaced) return followToEnd()
      // Chromium saves no file that comes with a redirect's status. It shows none, so it may have the first address.
      // It asks for any other answer again, which a form must not do.
      if (!isReadOnly(next.method) || !namesFile(next.url)) return answer
      const file = await followToEnd().catch(() => undefined)
      if (file && isAttachment(file)) return file
      discard(file?.body ?? null)
      return answer
    }

    /** Judges each step by its own address. */
    async function ask(step: InterceptedRequest): Promise<InterceptedResponse> {
      const askedAt = performance.now()
      const reader =
        isRead && isCrossOrigin(step.url, initiatorOrigin) ? initiatorOrigin : undefined
      const isForeign = isUntrusted && asksAnotherSite(step, initiatorOrigin, purpose)
      const origin = reader || !isReadOnly(step.method) ? initiatorOrigin : undefined
      const headers = { ...(origin && { origin }), ...step.headers }
      const asked = { ...step, headers, signal, askedAt, isUntrusted, isForeign }
      if (isForeign && isSentByScript(purpose) && !(await passesPreflight(asked))) {
        log(`request refused resource=${safeUrl(step.url)}: not allowed to ${initiatorOrigin}`)
        throw codedError('PREFLIGHT_FAILED')
      }
      const answer = await route(asked)
      if (!reader || allowsOrigin(answer.headers, reader)) return answer
      log(`answer withheld resource=${safeUrl(step.url)}: not readable by ${reader}`)
      discard(answer.body)
      return { status: UNREADABLE_STATUS, headers: {}, body: null }
    }
  }
}

/**
 * Not if Chromium has to judge the new address itself, or the page has to send a long body again. The login's pages may
 * read the address to which its gateways lead them.
 */
function mayFollow(from: string, next: NextRequest): boolean {
  const { protocol } = new URL(next.url)
  return (
    next.body !== undefined &&
    (protocol === 'https:' || protocol === new URL(from).protocol) &&
    !leadsHere(from, next.url) &&
    !isNoCacheHost(from) &&
    !isLocalPreviewRequestUrl(next.url)
  )
}

const isAttachment = ({ status, headers }: InterceptedResponse) =>
  status === 200 && /^\s*attachment/i.test(headerOf(headers, 'content-disposition'))

/** Ends a request until it is answered. From then on the body is cancelled when nobody reads it any more. */
interface Limit {
  signal?: AbortSignal
  release(): void
}
/** For a service worker's requests, of which nothing is known. */
const FREE: Limit = { release() {} }

/** What the requests for one address, method and initiator are for. They can't be told apart, so the strictest rule holds. */
type Purpose = { type: ResourceType; frameHost: string | undefined }[]

interface Asking {
  id: number
  frameTreeNodeId: number | undefined
}

/**
 * Only the hooks, the first of which runs just before the handler, learn what a request is for, which frame sends it, and
 * that its page has left or given it up.
 */
function watchRequests(hooks: RequestHooks) {
  const expected = new Map<string, { purpose: Purpose; asking: Asking[]; since: number }>()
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
    const { purpose = [], asking = [] } = expected.get(key) ?? {}
    const type = details.resourceType
    const isOpaque = details.initiatorOrigin === 'null'
    const frame =
      isOpaque || DOCUMENTS.includes(type) ? readFrameSnapshot(details.frame) : undefined
    // The origin of a sandboxed frame is "null", so its address is used.
    const frameHost = isOpaque ? URL.parse(frame?.url ?? '')?.host : undefined
    if (!purpose.some(known => known.type === type && known.frameHost === frameHost))
      purpose.push({ type, frameHost })
    expected.delete(key)
    const entry = { id: details.id, frameTreeNodeId: frame?.frameTreeNodeId }
    expected.set(key, { purpose, asking: [...asking, entry], since: now })
  })
  hooks.onErrorOccurred(WEB_URLS, details => {
    unanswered.get(details.id)?.abort()
    const key = keyOf(details)
    const unclaimed = expected.get(key)
    if (!unclaimed) return
    unclaimed.asking = unclaimed.asking.filter(({ id }) => id !== details.id)
    if (unclaimed.asking.length === 0) expected.delete(key)
  })

  return (request: SchemeRequest) => {
    const key = keyOf(request)
    const found = expected.get(key)
    if (!found) return
    const { id, frameTreeNodeId } = found.asking.shift()!
    if (found.asking.length === 0) expected.delete(key)
    const controller = new AbortController()
    unanswered.set(id, controller)
    const release = () => void unanswered.delete(id)
    return { purpose: found.purpose, signal: controller.signal, release, frameTreeNodeId }
  }
}

function limitOwnRequest(): Limit {
  const controller = new AbortController()
  const timer = setTimeout(() => controller.abort(), OWN_REQUEST_LIMIT_MS).unref()
  return { signal: controller.signal, release: () => clearTimeout(timer) }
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
  { url, method }: Pick<InterceptedRequest, 'url' | 'method'>,
  initiatorOrigin: string,
  purpose: Purpose,
): boolean {
  if (isSameSite(initiatorOrigin, url) || isLocalPreviewRequestUrl(url)) return false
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
function isCrossOrigin(url: string, initiatorOrigin: string | undefined): boolean {
  if (!initiatorOrigin || initiatorOrigin === 'file://') return false
  return initiatorOrigin !== new URL(url).origin
}

function toResponse({ status, statusText = '', headers: given, body }: InterceptedResponse) {
  const headers = new Headers()
  const isRedirect = status >= 300 && status < 400 && !!headerOf(given, 'location')
  for (const [name, values] of Object.entries(given)) {
    if (isRedirect && !OF_REDIRECTS.test(name)) continue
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
