/**
 * The base of every HTTP endpoint for other programs on this computer. Any web page can reach a loopback port too,
 * so each endpoint picks the checks that its callers can pass.
 */
import { randomBytes, timingSafeEqual } from 'node:crypto'
import { once } from 'node:events'
import fs from 'node:fs'
import http, { type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { Duplex } from 'node:stream'
import { publicErrorCode } from './coded-error'
import { fieldsOf } from './values'

export const LOOPBACK_HOST = '127.0.0.1'

interface LoopbackServerOptions {
  onRequest(request: IncomingMessage, response: ServerResponse): void
  /** Takes over the socket, also to close it. */
  onUpgrade?(request: IncomingMessage, socket: Duplex, head: Buffer): void
  /** For errors after the server has begun to listen; earlier ones reject `listen`. */
  onError(error: Error): void
  /** How long a caller may take to send its headers, and its whole request. */
  timeLimits?: { headersMs: number; requestMs: number }
  /** Further connections are dropped at once. */
  maxConnections?: number
}

export function createLoopbackServer(options: LoopbackServerOptions) {
  const { timeLimits } = options
  const limits = timeLimits && {
    headersTimeout: timeLimits.headersMs,
    requestTimeout: timeLimits.requestMs,
    // Node.js would look for late callers only every 30 seconds.
    connectionsCheckingInterval: Math.ceil(timeLimits.headersMs / 4),
  }
  const server = http.createServer(limits ?? {}, options.onRequest)
  if (options.maxConnections) server.maxConnections = options.maxConnections
  if (options.onUpgrade) server.on('upgrade', options.onUpgrade)
  server.on('error', error => server.listening && options.onError(error))
  let listening: Promise<unknown> | undefined

  return {
    /** Returns the bound port; 0 asks for a free one. May be called again after it has failed. */
    async listen(port = 0): Promise<number> {
      listening = once(server.listen(port, LOOPBACK_HOST), 'listening')
      await listening
      return (server.address() as AddressInfo).port
    },

    /** Drops the open connections and frees the port, also one that is being bound just now. */
    async close() {
      await listening?.catch(() => {}) // `listen` reports it
      const closed = new Promise(resolve => server.close(resolve))
      server.closeAllConnections()
      await closed
    },
  }
}

interface RequestChecks {
  /** The Host header names this server, which a page on a DNS name rebound to 127.0.0.1 can't make it do. */
  host?: true
  /** Judges the Origin header, which browsers send; a request without one passes. */
  origin?: (origin: string) => boolean
  /** The Authorization header carries this bearer token. */
  token?: string
}

export function passesChecks({ headers, socket }: IncomingMessage, checks: RequestChecks): boolean {
  const ownHosts = [`${LOOPBACK_HOST}:${socket.localPort}`, `localhost:${socket.localPort}`]
  if (checks.host && !ownHosts.includes(headers.host ?? '')) return false
  if (checks.origin && headers.origin !== undefined && !checks.origin(headers.origin)) return false
  if (checks.token === undefined) return true
  const given = Buffer.from(headers.authorization ?? '')
  const expected = Buffer.from(`Bearer ${checks.token}`)
  return given.length === expected.length && timingSafeEqual(given, expected)
}

export const newBearerToken = () => randomBytes(32).toString('hex')

/** Null as soon as the body passes the limit. The rest is read and dropped, so that the caller gets the refusal and no reset. */
export function readBody(request: IncomingMessage, maxBytes: number): Promise<Buffer | null> {
  return new Promise((resolve, reject) => {
    const chunks: Buffer[] = []
    let size = 0
    request.on('error', reject).on('end', () => resolve(Buffer.concat(chunks)))
    request.on('data', chunk => {
      size += chunk.length
      if (size > maxBytes) resolve(null)
      else chunks.push(chunk)
    })
  })
}

export function sendJson(response: ServerResponse, status: number, value: unknown) {
  sendJsonText(response, status, [JSON.stringify(value)])
}

/** In pieces, since joining megabytes takes its time too. Node.js sends them together. */
export type JsonText = (string | Buffer)[]

export function sendJsonText(response: ServerResponse, status: number, pieces: JsonText) {
  response.writeHead(status, {
    'content-type': 'application/json; charset=utf-8',
    'content-length': pieces.reduce((total, piece) => total + Buffer.byteLength(piece), 0),
    'cache-control': 'no-store',
  })
  for (const piece of pieces) response.write(piece)
  response.end()
}

/** Removes the JSON file that publishes an endpoint's `token`, unless another run has written its own since. */
export function removeOwnDescriptor(file: string, token: string) {
  try {
    if (fieldsOf(JSON.parse(fs.readFileSync(file, 'utf8'))).token === token) fs.rmSync(file)
  } catch (error) {
    if (publicErrorCode(error, '') !== 'ENOENT') throw error
  }
}
