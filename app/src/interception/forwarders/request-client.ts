/**
 * Sends one request with Electron's `net.request` and returns a promise. `net.fetch` can't be used: it rejects on a
 * manual redirect, buffers whole uploads, and throws an uncaught error for a header outside Latin-1.
 */
import type { Readable, Writable } from 'node:stream'
import type { ClientRequest, ClientRequestConstructorOptions, IncomingMessage, Net } from 'electron'
import { isLoopbackHost } from '../../lib/addresses'
import { codedError, errorMessage } from '../../lib/coded-error'
import {
  type InterceptedRequest,
  type InterceptedResponse,
  isReadOnly,
  type NextRequest,
  type RequestHeaders,
  withoutHeaders,
} from '../forwarder'
import { type RequestHooks, WEB_URLS } from '../request-hooks'

/** A body up to this size goes out with its length, as the page sent it; gateways limit chunked bodies tightly. */
const MAX_BUFFERED_BODY_BYTES = 32 * 1024 * 1024
export const MAX_REDIRECTS = 20
/**
 * How long a server may be silent. Long polls take a minute or two; a server that has lost a request would keep one of
 * Chromium's six connections to it for good. An upload may take any time.
 */
export const HEADERS_LIMIT_MS = 5 * 60_000
const REDIRECT_STATUSES = [301, 302, 303, 307, 308]
/** If a request sets one of these headers, Chromium fails it. */
const CHROMIUMS_OWN =
  'content-length host trailer te upgrade cookie2 keep-alive transfer-encoding connection'.split(
    ' ',
  )
const BODY_HEADERS = ['content-type', 'content-encoding', 'content-language', 'content-location']

/** The destinations of what a window or a frame shows. */
export const DOCUMENTS = ['document', 'iframe']
/** As Chromium sets them. Electron gives every request the lowest, so that scripts would compete with pictures. */
const PRIORITIES: Record<string, ClientRequestConstructorOptions['priority']> = {
  document: 'highest',
  iframe: 'highest',
  style: 'highest',
  font: 'highest',
  image: 'lowest',
  video: 'lowest',
}

interface OutgoingRequest extends Omit<InterceptedRequest, 'body'> {
  body?: InterceptedResponse['body']
  /** Called with each refused header and the reason in parentheses. The request is sent without them. */
  onSkippedHeaders?: (entries: string[]) => void
  /** Called when the request has failed or its answer is complete, so its connection is free. May come twice. */
  onEnd?: () => void
}

/** The body arrives decoded, whatever Content-Encoding says. Cancelling it ends the request. */
export interface UpstreamAnswer extends InterceptedResponse {
  body: ReadableStream<Uint8Array> | null
  /** The address that answered. */
  url: string
}

/** Throws at once when the request cannot be made. It never follows a redirect. */
export type RequestClient = (request: OutgoingRequest) => Promise<UpstreamAnswer>

/** The code of the error when Electron ends a request or its answer without naming a cause. */
export const TRANSPORT_ABORTED = 'ERR_ABORTED'

/** With the session's `hooks`, redirects keep their Set-Cookie lines, which are missing in Electron's event. */
export function createRequestClient(
  net: Pick<Net, 'request'>,
  options: Pick<ClientRequestConstructorOptions, 'session' | 'credentials'>,
  hooks?: RequestHooks,
): RequestClient {
  const expectRedirect = hooks && watchRedirectCookies(hooks)

  return ({ url, method, headers, body, signal, onSkippedHeaders, onEnd }) => {
    signal?.throwIfAborted()
    const destination = headers['sec-fetch-dest'] ?? ''
    const request = net.request({
      ...options,
      url,
      method,
      redirect: 'manual',
      priority: PRIORITIES[destination] ?? 'medium',
      // A protocol handler can't tell a reload from a first visit, and Electron's HTTP cache would answer the reload.
      ...(DOCUMENTS.includes(destination) && { cache: 'no-cache' }),
      bypassCustomProtocolHandlers: true,
      referrerPolicy: 'unsafe-url', // the page's own policy has been applied to the Referer
    })
    const skipped = setHeaders(request, headers)
    if (skipped.length) onSkippedHeaders?.(skipped)

    const redirect = expectRedirect?.(method, url)
    let sent: NextRequest['body']
    return new Promise((resolve, reject) => {
      let response: Readable | undefined
      const silence = isReadOnly(method)
        ? setTimeout(onSilence, HEADERS_LIMIT_MS).unref()
        : undefined
      const release = () => {
        signal?.removeEventListener('abort', onAbort)
        onEnd?.()
      }
      const onAbort = () => fail(signal?.reason)
      function endWait() {
        clearTimeout(silence)
        redirect?.forget()
      }
      function onSilence() {
        fail(codedError('ERR_TIMED_OUT', 'no answer in time'))
      }
      function fail(error: Error) {
        endWait()
        release()
        reject(error)
        response?.destroy(error)
        request.abort()
      }
      signal?.addEventListener('abort', onAbort)
      request.on('error', fail)
      request.on('abort', () => fail(codedError(TRANSPORT_ABORTED, 'request was aborted')))

      request.on('redirect', (status, nextMethod, location, given) => {
        endWait()
        const cookies = redirect?.cookies ?? []
        const headers = { ...withoutHeaders(given, ['location']), location, 'set-cookie': cookies }
        const next = {
          method: nextMethod,
          url: location,
          body: nextMethod === method ? sent : null,
        }
        resolve({ url, status, headers, body: null, next })
        request.abort() // without it Electron raises an error for the redirect that was not followed
      })
      request.on('response', (message: IncomingMessage) => {
        endWait()
        const { statusCode: status, statusMessage: statusText, headers } = message
        response = message as unknown as Readable // it is a `Readable`, though Electron's types don't say so
        message.on('aborted', () => fail(codedError(TRANSPORT_ABORTED, 'response was aborted')))
        response.on('close', () => {
          release()
          if (!response?.readableEnded) request.abort()
        })
        resolve({ url, status, statusText, headers, body: toWebStream(response) })
      })
      sendBody(request, body).then(whole => {
        sent = whole
      }, fail)
    })
  }
}

/**
 * Follows the redirects of the workspace's requests as a browser does. `headersFor` adds what depends on each address,
 * such as its cookies.
 */
export async function sendFollowing(
  send: RequestClient,
  first: OutgoingRequest & { body?: Uint8Array | null },
  headersFor?: (url: string) => Promise<RequestHeaders>,
): Promise<UpstreamAnswer> {
  let request = first
  for (let redirects = 0; redirects <= MAX_REDIRECTS; redirects++) {
    const headers = { ...request.headers, ...(await headersFor?.(request.url)) }
    const answer = await send({ ...request, headers })
    if (!answer.next || first.isUntrusted || leadsHere(request.url, answer.next.url))
      return redirects ? { ...answer, redirectedTo: answer.url } : answer
    request = { ...request, ...answer.next, headers: headersAfterRedirect(request, answer.next) }
  }
  throw new Error('net::ERR_TOO_MANY_REDIRECTS')
}

/** What a browser still sends to the address of a redirect. */
export function headersAfterRedirect(
  { url, method, headers }: Pick<OutgoingRequest, 'url' | 'method' | 'headers'>,
  next: NextRequest,
): RequestHeaders {
  const kept = withoutHeaders(headers, next.method === method ? [] : BODY_HEADERS)
  if (new URL(next.url).origin === new URL(url).origin) return kept
  const { authorization: _ofTheOther, referer, ...others } = kept
  return { ...others, ...(referer && { referer: `${new URL(referer).origin}/` }) }
}

/** From another computer to a program on this one. Only Chromium can say whether the page may go there. */
export function leadsHere(from: string, to: string): boolean {
  return isLoopbackHost(new URL(to).hostname) && !isLoopbackHost(new URL(from).hostname)
}

/** An error's code, which may be empty, and its message. */
export function describeError(error: unknown): string {
  return `${(error as { code?: unknown } | null)?.code ?? ''} ${errorMessage(error)}`
}

function setHeaders(request: ClientRequest, headers: RequestHeaders): string[] {
  // Electron throws on the destination of a document unless the request is a navigation, which none of these is.
  const isDocument = DOCUMENTS.includes(headers['sec-fetch-dest'] ?? '')
  const dropped = isDocument
    ? [...CHROMIUMS_OWN, 'sec-fetch-dest', 'sec-fetch-mode']
    : CHROMIUMS_OWN
  const skipped: string[] = []
  for (const [name, value] of Object.entries(withoutHeaders(headers, dropped))) {
    try {
      request.setHeader(name, value)
    } catch (error) {
      // Electron's message quotes the value, which may be a cookie or a token.
      skipped.push(`${name}(${errorMessage(error).replaceAll(value, '…')})`)
    }
  }
  return skipped
}

/** Returns the body, unless it was too long to be held. */
async function sendBody(
  request: ClientRequest,
  body: OutgoingRequest['body'],
): Promise<NextRequest['body']> {
  const held: Buffer[] = []
  let size = 0
  for await (const chunk of body instanceof Uint8Array ? [body] : (body ?? [])) {
    held.push(Buffer.from(chunk.buffer, chunk.byteOffset, chunk.length))
    size += chunk.length
    if (size <= MAX_BUFFERED_BODY_BYTES || body instanceof Uint8Array) continue
    if (!request.chunkedEncoding) request.chunkedEncoding = true
    for (const piece of held.splice(0)) await write(request as unknown as Writable, piece)
  }
  // In one piece, since Electron copies all that it holds at each write.
  const whole = held.length ? Buffer.concat(held) : null
  if (whole) request.write(whole)
  request.end()
  return request.chunkedEncoding ? undefined : whole
}

function write(request: Writable, piece: Uint8Array): Promise<void> {
  return new Promise((resolve, reject) =>
    request.write(piece, error => (error ? reject(error) : resolve())),
  )
}

/** Reads only as fast as the page does. When cancelled, `Readable.toWeb` could throw an error that nobody catches. */
function toWebStream(response: Readable): ReadableStream<Uint8Array> {
  const chunks = response.on('error', () => {})[Symbol.asyncIterator]() // the next read gets the error
  return new ReadableStream({
    async pull(controller) {
      const { done, value } = await chunks.next()
      if (done) controller.close()
      else controller.enqueue(value)
    },
    cancel: () => void response.destroy(),
  })
}

/** Only for the requests that wait for an answer, since the session's pages and other clients have redirects too. */
function watchRedirectCookies(hooks: RequestHooks) {
  const waiting = new Set<{ key: string; cookies: string[] }>()
  const keyOf = (method: string, url: string) => `${method} ${url.split('#')[0]}`

  hooks.onHeadersReceived(WEB_URLS, ({ method, url, statusCode, responseHeaders = {} }) => {
    const valuesOf = (wanted: string) =>
      Object.entries(responseHeaders).flatMap(([name, values]) =>
        name.toLowerCase() === wanted ? values : [],
      )
    if (!REDIRECT_STATUSES.includes(statusCode) || !valuesOf('location').length) return
    const key = keyOf(method, url)
    const asked = [...waiting].filter(request => request.key === key)
    const request = asked.find(({ cookies }) => !cookies.length) ?? asked[0]
    request?.cookies.push(...valuesOf('set-cookie'))
  })

  return (method: string, url: string) => {
    const request = { key: keyOf(method, url), cookies: [] as string[] }
    waiting.add(request)
    return { cookies: request.cookies, forget: () => void waiting.delete(request) }
  }
}
