/**
 * `net.fetch`, built on `net.request` as Electron's is and with its faults: a manual redirect rejects, Set-Cookie lines
 * are joined, an upload is collected whole, and a header outside Latin-1 throws past the caller.
 */
import type { Readable } from 'node:stream'
import type { IncomingMessage, Session } from 'electron'
import { ClientRequest } from './client-request.ts'
import type { Network } from './network.ts'

const WITHOUT_BODY = [101, 204, 205, 304]

export async function fetchThrough(
  network: Network,
  ...[input, init]: Parameters<Session['fetch']>
): Promise<Response> {
  const wanted = new Request(input, init)
  // The caller's own: that of a copied request stops following it once the copy is collected.
  const signal = init?.signal ?? (input instanceof Request ? input.signal : wanted.signal)
  const body = wanted.body && Buffer.from(await wanted.arrayBuffer())
  signal.throwIfAborted()

  const { url, method, redirect, credentials, cache } = wanted
  const origin = wanted.headers.get('origin') ?? undefined
  const request = new ClientRequest(network, {
    url,
    method,
    redirect,
    cache,
    origin,
    headers: Object.fromEntries(wanted.headers),
    // "same-origin" needs an origin to compare with, which only a page's request has.
    credentials: credentials === 'same-origin' && !origin ? 'include' : credentials,
    bypassCustomProtocolHandlers: init?.bypassCustomProtocolHandlers,
  })

  return new Promise((resolve, reject) => {
    signal.addEventListener('abort', () => {
      reject(signal.reason)
      request.abort()
    })
    request.on('error', reject)
    request.on('response', (message: IncomingMessage & Readable) => {
      const { statusCode: status, statusMessage: statusText } = message
      const headers = Object.entries(message.headers).map(([name, value]): [string, string] => [
        name,
        [value].flat().join(', '),
      ])
      const hasBody = !WITHOUT_BODY.includes(status) && method !== 'HEAD'
      const stream = hasBody ? toStream(message, request, signal) : null
      resolve(new Response(stream, { status, statusText, headers }))
    })
    request.end(body)
  })
}

function toStream(message: Readable, request: ClientRequest, signal: AbortSignal) {
  const chunks = message.on('error', () => {})[Symbol.asyncIterator]() // the next read gets the error
  return new ReadableStream({
    start: controller => signal.addEventListener('abort', () => controller.error(signal.reason)),
    async pull(controller) {
      const { done, value } = await chunks.next()
      if (done) controller.close()
      else controller.enqueue(value)
    },
    cancel: () => request.abort(),
  })
}
