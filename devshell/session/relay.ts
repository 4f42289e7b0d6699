/**
 * A server on the loopback, from which pages fetch what the client answers. Given through the DevTools protocol, an
 * answer must be whole; from here it arrives piece by piece, as the client writes it.
 */
import { randomUUID } from 'node:crypto'
import type { IncomingMessage, ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { RELAY_DOMAIN } from '../chromium/browser.ts'
import { isOwnScheme, toPageUrl } from './protocols.ts'

/** Gets the body of the page's request. */
export type Answer = (body: ReadableStream) => Response | Promise<Response>

interface Offer {
  /** What the page believes to have asked for, and with which headers. */
  url: string
  headers: Record<string, string>
  answer: Answer
  /** The page has left before it fetched the answer. */
  onAbandoned?: () => void
}

const ABANDONED_AFTER_MS = 30_000

const offers = new Map<string, Offer & { timer: NodeJS.Timeout }>()
let port: Promise<number> | undefined

/**
 * The address at which Chromium gets the answer, once. Each has a host of its own, as only six requests at a time go
 * to the same one; all names under "localhost" are this machine.
 */
export async function offer(offer: Offer) {
  port ??= listen()
  const host = `${randomUUID()}.${RELAY_DOMAIN}:${await port}`
  const withdraw = () => take(host)?.onAbandoned?.()
  offers.set(host, { ...offer, timer: setTimeout(withdraw, ABANDONED_AFTER_MS).unref() })
  return { url: `http://${host}/`, withdraw }
}

function take(host: string): Offer | undefined {
  const found = offers.get(host)
  offers.delete(host)
  clearTimeout(found?.timer)
  return found
}

async function listen(): Promise<number> {
  const { createServer } = await import('node:http') // slow to load, and not every client gets here
  const server = createServer({ requestTimeout: 0 }, serve).unref()
  return new Promise(resolve =>
    server.listen(0, '127.0.0.1', () => resolve((server.address() as AddressInfo).port)),
  )
}

async function serve(request: IncomingMessage, response: ServerResponse) {
  const found = take(request.headers.host ?? '')
  if (!found) return response.destroy()
  try {
    const { status, statusText, headers, body } = await found.answer(
      Readable.toWeb(request) as ReadableStream,
    )
    response.writeHead(status, statusText, passedOn(headers, found)).flushHeaders()
    if (body) await pipeline(Readable.fromWeb(body as never), response)
    else response.end()
  } catch {
    response.destroy() // the page sees a broken answer, which it is
  }
}

// The body arrives here decoded; cookies were kept when the client's own request was answered.
const NOT_PASSED_ON = ['content-encoding', 'transfer-encoding', 'connection', 'set-cookie']

function passedOn(headers: Headers, { url, headers: asked }: Offer): Record<string, string> {
  const passed = Object.fromEntries(headers)
  if (passed['content-encoding']) delete passed['content-length']
  for (const name of NOT_PASSED_ON) delete passed[name]
  if (passed.location) passed.location = toPageUrl(new URL(passed.location, url).href)
  // Chromium would take 'self' for this server, and not for the address that the page asked for.
  const policy = passed['content-security-policy']
  if (policy)
    passed['content-security-policy'] = policy
      .replaceAll("'self'", new URL(toPageUrl(url)).origin)
      .replace(/[^ ;]+:\/\/[^ ;]+/g, toPageUrl)
  const isPreflight = 'Access-Control-Request-Method' in asked
  if (!asked.Origin || (isOwnScheme(url) && !isPreflight)) return passed
  // Electron does not ask whether another origin may read what the client itself answers to a web address.
  return {
    ...passed,
    'access-control-allow-origin': asked.Origin,
    'access-control-allow-credentials': 'true',
    'access-control-allow-methods': asked['Access-Control-Request-Method'] ?? '',
    'access-control-allow-headers': asked['Access-Control-Request-Headers'] ?? '',
    'access-control-expose-headers': Object.keys(passed).join(),
  }
}
