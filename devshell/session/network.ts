/** One step of a request that the client makes itself, with the cookies, hooks and handlers of a session. */
import { once } from 'node:events'
import fs from 'node:fs'
import type { IncomingMessage } from 'node:http'
import path from 'node:path'
import { pipeline, Readable } from 'node:stream'
import { fileURLToPath } from 'node:url'
import { gap } from '../shell-object.ts'
import { createAgents, type VerifyProcedure } from './connections.ts'
import { isCrossSite } from './cookie-rules.ts'
import type { createCookies } from './cookies.ts'
import { createHttpCache, type StepAnswer } from './http-cache.ts'
import type { createProtocols, ProtocolHandler } from './protocols.ts'
import { createTurns, type Priority } from './turns.ts'
import type { createWebRequest } from './web-request.ts'

interface NetworkOptions
  extends Omit<ReturnType<typeof createWebRequest>, 'webRequest' | 'tellOfError'> {
  cookies: ReturnType<typeof createCookies>
  handlerFor: ReturnType<typeof createProtocols>['handlerFor']
  getUserAgent: () => string
  hasProxy: () => boolean
  getVerifyProcedure: () => VerifyProcedure
}

export interface Step {
  url: string
  method: string
  /** Names in lower case. */
  headers: Record<string, string>
  /** A stream goes out in chunks, a buffer with its length. */
  body?: Buffer | Readable
  priority: Priority
  /** False when the server must be asked again. */
  mayComeFromCache: boolean
  usesCookies: boolean
  bypassesHandlers: boolean
  signal: AbortSignal
}

export type Network = ReturnType<typeof createNetwork>

const CONTENT_TYPES: Record<string, string> = {
  '.html': 'text/html',
  '.js': 'text/javascript',
  '.mjs': 'text/javascript',
  '.css': 'text/css',
  '.json': 'application/json',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.ico': 'image/x-icon',
  '.woff2': 'font/woff2',
  '.mp4': 'video/mp4',
}

const DECODERS = new Map([
  ['gzip', 'createGunzip'],
  ['deflate', 'createInflate'],
  ['br', 'createBrotliDecompress'],
] as const)

export function createNetwork(options: NetworkOptions) {
  const { cookies, handlerFor, askHooks, tellOfAnswer, getUserAgent } = options
  const takeTurn = createTurns()
  const httpCache = createHttpCache()
  let agents: ReturnType<typeof createAgents> | undefined

  async function take(step: Step): Promise<StepAnswer> {
    const url = new URL(step.url)
    const handler = step.bypassesHandlers ? undefined : handlerFor(step.url)
    const headers: Step['headers'] = {
      'user-agent': getUserAgent(),
      'accept-encoding': 'gzip, deflate, br',
      ...step.headers,
    }
    const { origin } = step.headers // Electron takes this header as the request's initiator
    const isWeb = /^https?:$/.test(url.protocol)
    const cookie = isWeb && !handler && step.usesCookies && (await cookies.headerFor(url, origin))
    if (cookie) headers.cookie = cookie

    const details = { url: url.href, method: step.method, resourceType: 'other' }
    const decision = await askHooks(details, handler ? undefined : inUsualSpelling(headers))
    if (decision.cancel) throw new Error('net::ERR_BLOCKED_BY_CLIENT')
    if (decision.redirectURL) return fromResponse(Response.redirect(decision.redirectURL, 307))
    if (handler) return { ...(await askHandler(handler, step)), isFromHandler: true }
    if (url.protocol === 'file:') return readFile(url)
    if (!isWeb) throw new Error('net::ERR_UNKNOWN_URL_SCHEME')
    if (options.hasProxy()) throw gap("the client's own requests through a proxy")

    const { ip, ...answer } = await getAnswer({
      ...step,
      headers: decision.requestHeaders ?? headers,
    })
    if (step.usesCookies) await cookies.keep(url, answer.headers['set-cookie'] ?? [], origin)
    const seen = { ...details, ip, statusCode: answer.status, responseHeaders: answer.headers }
    answer.headers = await tellOfAnswer(seen, isRedirect(answer))
    if (isWithheld(step, answer)) throw new Error('net::ERR_BLOCKED_BY_RESPONSE')
    return answer
  }

  async function getAnswer(step: Step): Promise<StepAnswer & { ip?: string }> {
    const { url, method, mayComeFromCache } = step
    const isCacheable = method === 'GET' && !step.headers.range
    const known = isCacheable && mayComeFromCache && httpCache.find(url)
    if (known) return known
    const message = await send(step)
    const answer = fromMessage(message, method)
    const ip = message.socket?.remoteAddress
    return { ip, ...(isCacheable ? await httpCache.keep(url, answer) : answer) }
  }

  async function send(step: Step): Promise<IncomingMessage> {
    const { url, method, headers, body, signal } = step
    const endTurn = await takeTurn(new URL(url).origin, step.priority, signal)
    const scheme = url.startsWith('https:') ? 'https' : 'http'
    agents ??= createAgents(options.getVerifyProcedure)
    const client = process.getBuiltinModule(scheme)
    const request = client.request(url, { method, headers, signal, agent: agents[scheme] })
    request.on('error', () => {}) // after the headers, the answer's body tells of it
    request.on('close', endTurn)
    let isConnected = false
    request.once('socket', () => {
      isConnected = true
      if (body instanceof Readable) body.pipe(request)
    })
    if (body instanceof Readable) request.setHeader('transfer-encoding', 'chunked')
    else if (body) request.setHeader('content-length', body.length).end(body)
    else request.end()
    try {
      return (await once(request, 'response'))[0]
    } catch (error) {
      // Node.js refuses a new connection on which bytes wait, such as the server's TLS session tickets.
      const wasRefused = !isConnected && (error as Error).message === 'socket hang up'
      // Chromium too asks again when a connection that it had kept open turns out to be closed.
      const wasStale = request.reusedSocket && !(body instanceof Readable)
      if (!signal.aborted && (wasRefused || wasStale)) return send(step)
      throw error
    }
  }

  return {
    take,
    closeAllConnections() {
      for (const agent of Object.values(agents ?? {})) agent.destroy()
      agents = undefined
    },
  }
}

/** Chromium's rule for requests that ask without CORS, as the client's own do unless they say otherwise. */
function isWithheld({ url, headers }: Step, answer: StepAnswer): boolean {
  const { origin, 'sec-fetch-mode': mode = 'no-cors' } = headers
  const policy = answer.headers['cross-origin-resource-policy']?.join()
  if (!origin || mode !== 'no-cors') return false
  if (policy === 'same-site') return isCrossSite(new URL(url), origin)
  return policy === 'same-origin' && origin !== new URL(url).origin
}

export function isRedirect({ status, headers }: StepAnswer): boolean {
  return [301, 302, 303, 307, 308].includes(status) && 'location' in headers
}

async function askHandler(handler: ProtocolHandler, { url, method, headers, body }: Step) {
  const stream = body instanceof Readable ? Readable.toWeb(body) : body
  const request = new Request(url, { method, headers, body: stream, duplex: 'half' } as RequestInit)
  const response = await Promise.resolve(request).then(handler).catch(console.error)
  if (!response) throw new Error('net::ERR_UNEXPECTED')
  if (response.type === 'error') throw new Error('net::ERR_FAILED')
  return fromResponse(response)
}

async function readFile(url: URL): Promise<StepAnswer> {
  const file = fileURLToPath(url)
  const type = CONTENT_TYPES[path.extname(file).toLowerCase()]
  const body = (await fs.promises.open(file)).createReadStream()
  return { status: 200, statusText: 'OK', headers: type ? { 'content-type': [type] } : {}, body }
}

function fromResponse({ status, statusText, headers, body }: Response): StepAnswer {
  const lists = Object.fromEntries([...headers].map(([name, value]) => [name, [value]]))
  const stream = body ? Readable.fromWeb(body as never) : Readable.from([])
  return { status, statusText, headers: lists, body: stream }
}

/** Electron reads header values as UTF-8, and Chromium decodes the body but leaves Content-Encoding in place. */
function fromMessage(message: IncomingMessage, method: string): StepAnswer {
  const { statusCode: status = 0, statusMessage: statusText = '', headersDistinct } = message
  const asUtf8 = (value: string) => Buffer.from(value, 'latin1').toString()
  const headers = Object.fromEntries(
    Object.entries(headersDistinct).map(([name, values = []]) => [name, values.map(asUtf8)]),
  )
  const decoder = DECODERS.get(message.headers['content-encoding']?.toLowerCase() as 'br')
  const hasBody = method !== 'HEAD' && status !== 204 && status !== 304
  const body =
    decoder && hasBody
      ? pipeline(message, process.getBuiltinModule('zlib')[decoder](), () => {})
      : message
  return { status, statusText, headers, body: body.on('error', () => {}) } // its reader gets the error
}

/** For the hooks, such as "User-Agent". */
function inUsualSpelling(headers: Step['headers']): Record<string, string> {
  const capitalised = (name: string) => name.replace(/\b[a-z]/g, letter => letter.toUpperCase())
  return Object.fromEntries(
    Object.entries(headers).map(([name, value]) => [capitalised(name), value]),
  )
}
