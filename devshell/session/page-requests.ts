/** Decides every request that a page is about to make: a protocol handler answers it, or the hooks may change it. */
import type { Session } from 'electron'
import type { PausedRequest } from '../page/web-contents.ts'
import { fromPageUrl, type ProtocolHandler, toPageUrl } from './protocols.ts'
import { offer } from './relay.ts'
import { partsOf } from './session.ts'
import { createDetails, type HeaderRecord, toLists } from './web-request.ts'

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

/** To be called for every `Fetch.requestPaused` of a page. */
export async function answerRequest(session: Session, paused: PausedRequest): Promise<void> {
  if (letGoOnce.has(keyOf(paused.sessionId, paused.requestId))) return // taken below
  const url = fromPageUrl(paused.request.url)
  const handler = partsOf(session).protocols.handlerFor(url)
  // As in the shell, the hooks see what a handler fetches and not what it is asked for.
  await (handler ? answerByHandler(handler, url, paused) : askHooks(session, url, paused))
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
    if (!response?.status) return decide(paused, 'failRequest', { errorReason: 'Failed' })
    // What belongs to no host, such as a file, cannot be fetched from one either.
    if (!paused.request.url.startsWith('http')) return giveWhole(paused, response)
    answer = async () => response
  }
  await decide(paused, 'continueRequest', { url: await offer({ url, headers, answer }) })
}

async function askHooks(session: Session, url: string, paused: PausedRequest) {
  const { webRequest } = partsOf(session)
  const details = detailsOf(url, paused)
  const before = await webRequest.beforeSending(details, paused.request.headers)
  if (before.cancel) return decide(paused, 'failRequest', { errorReason: 'BlockedByClient' })
  if (before.redirectURL)
    return decide(paused, 'fulfillRequest', {
      responseCode: 307,
      responseHeaders: toEntries({ Location: toPageUrl(before.redirectURL) }),
    })
  const headers = before.requestHeaders && toEntries(before.requestHeaders)
  if (!webRequest.waitsForHeaders(details)) return decide(paused, 'continueRequest', { headers })

  const arriving = secondPause(paused)
  await decide(paused, 'continueRequest', { headers, interceptResponse: true })
  const { responseStatusCode, responseStatusText, responseHeaders } = await arriving
  if (!responseStatusCode) return decide(paused, 'continueRequest') // no answer came
  const after = await webRequest.onceReceived(details, {
    statusCode: responseStatusCode,
    statusLine: `HTTP/1.1 ${responseStatusCode} ${responseStatusText}`,
    responseHeaders: toLists(responseHeaders.map(({ name, value }) => [name, value])),
  })
  if (after.cancel) return decide(paused, 'failRequest', { errorReason: 'BlockedByClient' })
  if (!after.responseHeaders) return decide(paused, 'continueRequest')
  await changeHeaders(paused, {
    responseCode: Number(after.statusLine?.split(' ')[1] ?? responseStatusCode),
    responseHeaders: toEntries(after.responseHeaders),
  })
}

async function giveWhole(paused: PausedRequest, response: Response) {
  await decide(paused, 'fulfillRequest', {
    responseCode: response.status,
    responseHeaders: toEntries(Object.fromEntries(response.headers)),
    body: Buffer.from(await response.arrayBuffer()).toString('base64'),
  })
}

/** Chromium heeds a changed security policy only in an answer that is given anew as a whole. */
async function changeHeaders(paused: PausedRequest, changed: ChangedAnswer) {
  const isRedirect = changed.responseHeaders.some(({ name }) => /^location$/i.test(name))
  if (paused.resourceType !== 'Document' || isRedirect)
    return decide(paused, 'continueResponse', changed)
  const { body = '', base64Encoded } = (await decide(paused, 'getResponseBody')) ?? {}
  await decide(paused, 'fulfillRequest', {
    responseCode: changed.responseCode,
    responseHeaders: changed.responseHeaders.filter(
      ({ name }) => !/^content-encoding$/i.test(name),
    ),
    body: base64Encoded ? body : Buffer.from(body).toString('base64'),
  })
}

function detailsOf(url: string, { request, resourceType, webContents, frame }: PausedRequest) {
  const documentType = frame?.parent ? 'subFrame' : 'mainFrame'
  return createDetails({
    url,
    method: request.method,
    resourceType:
      resourceType === 'Document' ? documentType : (RESOURCE_TYPES[resourceType] ?? 'other'),
    referrer: request.headers.Referer ?? '',
    webContentsId: webContents.id,
    webContents,
    frame,
  })
}

/** Without an effect when the page has gone meanwhile: nobody waits for the answer then. */
function decide({ browser, sessionId, requestId }: PausedRequest, how: string, what = {}) {
  return browser.send(`Fetch.${how}`, { requestId, ...what }, sessionId).catch(() => undefined)
}

type Headers = { name: string; value: string }[]
interface ChangedAnswer {
  responseCode: number
  responseHeaders: Headers
}
interface SecondPause {
  responseStatusCode?: number
  responseStatusText: string
  responseHeaders: Headers
}

const letGoOnce = new Set<string>()
const keyOf = (sessionId: string | undefined, requestId: string) => `${sessionId} ${requestId}`

/** A request that was let go with `interceptResponse` pauses again when the headers of its answer are there. */
function secondPause({ browser, sessionId, requestId }: PausedRequest): Promise<SecondPause> {
  const key = keyOf(sessionId, requestId)
  letGoOnce.add(key)
  return new Promise(resolve => {
    const stop = browser.listen(({ method, params, sessionId }) => {
      if (method !== 'Fetch.requestPaused' || keyOf(sessionId, params.requestId) !== key) return
      stop()
      resolve(params)
    })
  })
}

function toEntries(record: HeaderRecord): Headers {
  return Object.entries(record).flatMap(([name, values]) =>
    [values].flat().map(value => ({ name, value })),
  )
}
