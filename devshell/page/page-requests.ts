/** Decides every request that a page is about to make: a protocol handler answers it, or the hooks may change it. */
import type { Session, WebContents } from 'electron'
import { fromPageUrl, type ProtocolHandler, toPageUrl } from '../session/protocols.ts'
import { offer } from '../session/relay.ts'
import { partsOf } from '../session/session.ts'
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
  /** Of a document, the same as its navigation's. */
  networkId: string
  redirectedRequestId?: string
}

interface RequestsOptions {
  page: Page
  frames: Frames
  navigations: ReturnType<typeof createNavigations>
  session: Session
  contents: WebContents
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
  const { page, frames, navigations, session, contents } = options
  const { handlerFor, askHooks } = partsOf(session)

  page.handle({
    'Fetch.requestPaused'(paused: PausedRequest) {
      if (isForTabStrip(paused) || !mayNavigate(paused)) return fail(paused, 'Aborted')
      const url = fromPageUrl(paused.request.url)
      const handler = handlerFor(url)
      // As in the shell, the hooks see what a handler fetches and not what it is asked for.
      void (handler ? answerByHandler(handler, url, paused) : passHooks(url, paused))
    },
  })

  function decide({ requestId }: PausedRequest, how: string, what = {}) {
    page.order(`Fetch.${how}`, { requestId, ...what })
  }
  const fail = (paused: PausedRequest, errorReason: string) =>
    decide(paused, 'failRequest', { errorReason })

  function mayNavigate({ resourceType, networkId, request, redirectedRequestId }: PausedRequest) {
    if (resourceType !== 'Document') return true
    return navigations.mayRequest(networkId, request.url, redirectedRequestId !== undefined)
  }

  async function answerByHandler(handler: ProtocolHandler, url: string, paused: PausedRequest) {
    const { method, headers, hasPostData } = paused.request
    const isPreflight = method === 'OPTIONS' && 'Access-Control-Request-Method' in headers
    const ask = async (body: ReadableStream | null) =>
      isPreflight // the shell asks nobody whether another origin may reach a handler
        ? new Response(null, { status: 204 })
        : handler(new Request(url, { method, headers, body, duplex: 'half' } as RequestInit))

    // A body comes only when the page fetches the answer. Without one the handler is asked first, because its
    // failure can then be told to the page as such.
    let answer = ask
    if (!hasPostData) {
      const response = await ask(null).catch(error => console.error(error))
      if (!response?.status) return fail(paused, 'Failed')
      // What belongs to no host, such as a file, cannot be fetched from one either.
      if (!paused.request.url.startsWith('http')) return answerAtOnce(paused, response)
      answer = async () => response
    }
    decide(paused, 'continueRequest', { url: await offer({ url, headers, answer }) })
  }

  async function answerAtOnce(paused: PausedRequest, response: Response) {
    decide(paused, 'fulfillRequest', {
      responseCode: response.status,
      responseHeaders: toEntries(Object.fromEntries(response.headers)),
      body: Buffer.from(await response.arrayBuffer()).toString('base64'),
    })
  }

  async function passHooks(url: string, paused: PausedRequest) {
    const { method, headers } = paused.request
    const frame = frames.byId(paused.frameId)?.document.webFrame
    const documentType = frame?.parent ? 'subFrame' : 'mainFrame'
    const details = {
      url,
      method,
      resourceType:
        paused.resourceType === 'Document'
          ? documentType
          : (RESOURCE_TYPES[paused.resourceType] ?? 'other'),
      referrer: headers.Referer ?? '',
      webContentsId: contents.id,
      webContents: contents,
      frame,
    }
    const { cancel, redirectURL, requestHeaders } = await askHooks(details, headers)
    if (cancel) return fail(paused, 'BlockedByClient')
    if (!redirectURL)
      return decide(paused, 'continueRequest', {
        headers: requestHeaders && toEntries(requestHeaders),
      })
    decide(paused, 'fulfillRequest', {
      responseCode: 307,
      responseHeaders: toEntries({ Location: toPageUrl(redirectURL) }),
    })
  }
}

/** Chromium fetches an icon for a tab that the shell does not have. */
function isForTabStrip({ resourceType, request }: PausedRequest): boolean {
  return resourceType === 'Other' && /^image\//.test(request.headers.Accept ?? '')
}

function toEntries(headers: Record<string, string>) {
  return Object.entries(headers).map(([name, value]) => ({ name, value }))
}
