/** Decides every request that a page is about to make: the hooks may change it, and a protocol handler answer it. */

import { readFile } from 'node:fs/promises'
import type { Session, WebContents } from 'electron'
import {
  fromPageUrl,
  isCorsEnabled,
  type ProtocolHandler,
  toPagePolicy,
  toPageUrl,
} from '../session/protocols.ts'
import { type Answer, offer } from '../session/relay.ts'
import { partsOf } from '../session/session.ts'
import { newRequestId } from '../session/web-request.ts'
import type { Frames } from './frames.ts'
import type { createNavigations } from './navigation.ts'
import type { Page } from './page.ts'

/** As the DevTools protocol tells of it. */
interface PausedRequest {
  requestId: string
  request: {
    url: string
    method: string
    headers: Record<string, string>
    hasPostData?: boolean
  }
  resourceType: string
  frameId: string
  /** The id that the "Network" events have; for a document, that of its navigation. */
  networkId: string
  redirectedRequestId?: string
  /** The redirect by a handler that has led here. */
  redirect?: Redirect
  /** What the request is sent with instead of what Chromium has prepared. */
  changes?: { method: string; postData?: string; headers: ReturnType<typeof toEntries> }
}

interface Redirect {
  /** Chromium drops the Referer on the way through the plain-http relay. */
  referrer: string
  /** The answer of the first handler, if several have redirected. */
  first: Response
}

interface RequestsOptions {
  page: Pick<Page, 'handle' | 'send' | 'order'>
  frames: Pick<Frames, 'byId'>
  navigations: Pick<ReturnType<typeof createNavigations>, 'mayRequest' | 'takeUpload'>
  session: Session
  /** Undefined for a service worker, which has an origin of its own. */
  contents?: WebContents
  workerOrigin?: string
}

const RESOURCE_TYPES: Record<string, string> = {
  Stylesheet: 'stylesheet',
  Script: 'script',
  Image: 'image',
  Font: 'font',
  Media: 'media',
  XHR: 'xhr',
  Fetch: 'xhr',
  EventSource: 'xhr',
  Ping: 'ping',
  CSPViolationReport: 'cspReport',
}

export function decidePageRequests(options: RequestsOptions): void {
  const { page, frames, navigations, session, contents, workerOrigin } = options
  const { handlerFor, askHooks, tellOfError } = partsOf(session)
  /** By the request that a handler has redirected. */
  const redirects = new Map<string, Redirect>()
  type Details = Parameters<typeof tellOfError>[0] & { id: number }
  /** What Chromium still waits for, by its id. */
  const underway = new Map<string, Details>()
  /** The latest navigation of each frame. */
  const navigating = new Map<string, string>()

  page.handle({
    'Fetch.requestPaused'(paused: PausedRequest) {
      if (isForTabStrip(paused) || !mayNavigate(paused)) return fail(paused, 'Aborted')
      void route(paused)
    },
    'Network.loadingFailed': ({ requestId, errorText }) => end(requestId, errorText),
    'Network.loadingFinished': ({ requestId }) => void underway.delete(requestId),
    gone() {
      for (const id of underway.keys()) end(id)
    },
  })

  function end(networkId: string, error = 'net::ERR_ABORTED') {
    const details = underway.get(networkId)
    underway.delete(networkId)
    if (details) tellOfError({ ...details, error })
  }

  /** Chromium doesn't always say that a navigation has ended the one before it. */
  function begin({ networkId, frameId, resourceType }: PausedRequest, details: Details) {
    if (resourceType === 'Document') {
      const before = navigating.get(frameId)
      if (before && before !== networkId) end(before)
      navigating.set(frameId, networkId)
    }
    underway.set(networkId, details)
  }

  function decide({ requestId }: PausedRequest, how: string, what = {}) {
    page.order(`Fetch.${how}`, { requestId, ...what })
  }
  const fail = (paused: PausedRequest, errorReason: string) =>
    decide(paused, 'failRequest', { errorReason })

  function mayNavigate({ resourceType, networkId, request, redirectedRequestId }: PausedRequest) {
    if (resourceType !== 'Document') return true
    return navigations.mayRequest(networkId, request.url, redirectedRequestId !== undefined)
  }

  async function route(paused: PausedRequest) {
    takeRedirect(paused)
    if (paused.resourceType === 'Document') addUpload(paused)
    const { method, headers } = paused.request
    const details = describe(paused)
    begin(paused, details)
    if (method === 'GET' && headers.Origin && !isCorsEnabled(details.url))
      return fail(paused, 'AccessDenied')
    const handler = handlerFor(details.url)
    // Electron asks nobody whether another origin may reach a handler.
    if (handler && method === 'OPTIONS' && 'Access-Control-Request-Method' in headers)
      return relay(paused, () => new Response(null, { status: 204 }))

    // When a handler takes a request, only the first hook is certain to be asked.
    const { cancel, redirectURL, requestHeaders } = await askHooks(
      details,
      handler ? undefined : headers,
    )
    if (!underway.has(paused.networkId)) return // the page has given it up meanwhile
    if (cancel) return fail(paused, 'BlockedByClient')
    if (redirectURL) {
      const responseHeaders = toEntries({ Location: toPageUrl(redirectURL) })
      return decide(paused, 'fulfillRequest', { responseCode: 307, responseHeaders })
    }
    if (handler) return answerByHandler(handler, details, paused)
    if (details.resourceType === 'mainFrame' && details.url.startsWith('file:')) {
      const html = await readFile(new URL(details.url), 'utf8').catch(() => '')
      const changed = toPagePolicy(html)
      const headers = { 'content-type': 'text/html' }
      if (changed !== html) return answerAtOnce(paused, new Response(changed, { headers }))
    }
    decide(paused, 'continueRequest', {
      ...paused.changes,
      ...(requestHeaders && { headers: toEntries(requestHeaders) }),
    })
  }

  function addUpload(paused: PausedRequest) {
    const { request } = paused
    const { headers, body } = navigations.takeUpload(request.url) ?? {}
    if (!headers) return
    Object.assign(request.headers, headers)
    if (body) Object.assign(request, { method: 'POST', hasPostData: true })
    const postData = body?.toString('base64')
    paused.changes = { method: request.method, postData, headers: toEntries(request.headers) }
  }

  function takeRedirect(paused: PausedRequest) {
    const { request, redirectedRequestId = '' } = paused
    paused.redirect = redirects.get(redirectedRequestId)
    redirects.delete(redirectedRequestId)
    const referrer = URL.parse(paused.redirect?.referrer ?? '')
    if (!referrer) return
    const isSameOrigin = referrer.origin === new URL(request.url).origin
    request.headers.Referer = isSameOrigin ? referrer.href : `${referrer.origin}/`
  }

  function describe({ request, resourceType, frameId, networkId }: PausedRequest) {
    const { url, method, headers } = request
    const known = frames.byId(frameId)
    const frame = known?.document.webFrame
    const isDocument = resourceType === 'Document'
    const documentType = known?.parent ? 'subFrame' : 'mainFrame'
    // A navigation is taken to come from its Referer, or else from the frame's parent.
    const origin = isDocument
      ? (URL.parse(headers.Referer ?? '')?.origin ?? known?.parent?.document.origin)
      : (workerOrigin ?? known?.document.origin)
    return {
      id: underway.get(networkId)?.id ?? newRequestId(), // the same after a redirect
      url: fromPageUrl(url),
      method,
      resourceType: isDocument ? documentType : (RESOURCE_TYPES[resourceType] ?? 'other'),
      referrer: headers.Referer ?? '',
      initiatorOrigin: origin,
      webContentsId: contents?.id,
      webContents: contents,
      frame,
    }
  }

  async function answerByHandler(
    handler: ProtocolHandler,
    { url, referrer, initiatorOrigin }: ReturnType<typeof describe>,
    paused: PausedRequest,
  ) {
    const { method, hasPostData } = paused.request
    const headers = headersForHandler(paused.request)
    const ask = async (body: ReadableStream | null) => {
      const request = new Request(url, {
        method,
        headers,
        referrer,
        body,
        duplex: 'half',
      } as RequestInit)
      const response = await handler(
        Object.assign(request, initiatorOrigin ? { initiatorOrigin } : {}),
      )
      if (!response?.status) return response
      const first = paused.redirect?.first
      if (!response.headers.has('location')) return first ? withHeadOf(first, response) : response
      redirects.set(paused.requestId, { referrer, first: first ?? response })
      return response
    }
    // A body comes only when the page fetches the answer. Without one the handler is asked first, because its
    // failure can then be told to the page as such.
    if (hasPostData) return relay(paused, ask)
    const response = await ask(null).catch(error => console.error(error))
    if (!response?.status) return fail(paused, 'Failed')
    // An address without a host, such as a file's, cannot be fetched from the relay.
    if (!paused.request.url.startsWith('http')) return answerAtOnce(paused, response)
    return relay(
      paused,
      () => response,
      () => void response.body?.cancel().catch(() => {}),
    )
  }

  async function relay(
    { requestId, request, changes }: PausedRequest,
    answer: Answer,
    onAbandoned?: () => void,
  ) {
    const asked = { url: fromPageUrl(request.url), headers: request.headers }
    const { url, withdraw } = await offer({ ...asked, answer, onAbandoned })
    await page.send('Fetch.continueRequest', { requestId, url, ...changes }).catch(withdraw)
  }

  async function answerAtOnce(paused: PausedRequest, response: Response) {
    decide(paused, 'fulfillRequest', {
      responseCode: response.status,
      responseHeaders: toEntries(Object.fromEntries(response.headers)),
      body: Buffer.from(await response.arrayBuffer()).toString('base64'),
    })
  }
}

/**
 * After a handler's redirect, Electron gives the page the redirect's status and headers with the final body. Only the
 * type of the content is that of the final answer.
 */
function withHeadOf({ status, statusText, headers: given }: Response, final: Response): Response {
  const headers = new Headers(given)
  for (const name of ['location', 'content-length']) headers.delete(name)
  headers.set('content-type', final.headers.get('content-type') ?? 'text/html')
  return new Response(final.body, { status, statusText, headers })
}

/** The headers that a handler gets. Chromium's network service adds the others only afterwards. */
function headersForHandler({ method, headers }: PausedRequest['request']) {
  const added = ['GET', 'HEAD'].includes(method)
    ? /^(cookie|referer|sec-fetch-.*|origin)$/i
    : /^(cookie|referer|sec-fetch-.*)$/i
  return Object.entries(headers).filter(
    ([name, value]) => !added.test(name) && !(name === 'Origin' && value === 'null'),
  )
}

/** Chromium fetches an icon for its tab strip, which Electron does not have. */
function isForTabStrip({ resourceType, request }: PausedRequest): boolean {
  return resourceType === 'Other' && /^image\//.test(request.headers.Accept ?? '')
}

function toEntries(headers: Record<string, string>) {
  return Object.entries(headers).map(([name, value]) => ({ name, value }))
}
