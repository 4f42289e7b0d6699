/**
 * The sample core's WebSocket gateway. It checks the handshake's Origin, sends a challenge and admits a client
 * whose `connect` request is signed with the capability token, which it writes anew at every start.
 */
import { createHmac, randomBytes } from 'node:crypto'
import fs from 'node:fs'
import type { IncomingMessage, Server } from 'node:http'
import os from 'node:os'
import path from 'node:path'
import { type WebSocket, WebSocketServer } from 'ws'
import { createMethods, type Params } from './gateway-methods.ts'

const HANDSHAKE_LABEL = 'orvodesk-core-auth'
const AUTH_SCHEME = 'orvo-desktop-hmac-sha256'
const PROTOCOL = 3

export interface GatewayRequest {
  id: unknown
  method: string
  params: Params
}

export interface GatewayOptions {
  /** Plays another computer's core, to which the client signs nothing. */
  isElsewhere?: boolean
  /** By default `ORVODESK_STATE_DIR`, else `.orvodesk` in the home folder. */
  stateDir?: string
  /** Sees every request first. It may delay it, have it refused, or leave it unanswered. */
  intercept?: (request: GatewayRequest) => Verdict | Promise<Verdict>
}

type Verdict = 'refuse' | 'ignore' | undefined

/** Call it once the server listens: a core that lost the port must not replace the running core's token. */
export function serveGateway(server: Server, options: GatewayOptions = {}) {
  const { stateDir = defaultStateDir(), intercept, isElsewhere } = options
  const token = randomBytes(32).toString('hex')
  fs.mkdirSync(path.dirname(tokenFile(stateDir)), { recursive: true })
  fs.writeFileSync(tokenFile(stateDir), `${token}\n`, { mode: 0o600 })

  const methods = createMethods(stateDir)
  const sockets = new WebSocketServer({ noServer: true })
  server.on('upgrade', (request, connection, head) => {
    connection.on('error', () => {}) // the peer has gone, and with it the need to answer
    if (hasOwnOrigin(request)) sockets.handleUpgrade(request, connection, head, converse)
    else connection.end('HTTP/1.1 403 Forbidden\r\nConnection: close\r\n\r\n')
  })

  return {
    /** The open connections, for sending events or cutting them. */
    clients: sockets.clients,
    close() {
      for (const client of sockets.clients) client.terminate()
    },
  }

  function converse(socket: WebSocket) {
    const nonce = randomBytes(16).toString('hex')
    const send = (frame: object) => socket.send(JSON.stringify(frame))
    let isAdmitted = false

    socket.on('error', () => {}) // the socket closes itself
    socket.on('message', async data => {
      const request = readRequest(String(data))
      if (!request) return socket.close(1008, 'invalid frame')
      const verdict = await intercept?.(request)
      if (verdict === 'ignore') return
      const answer = verdict === 'refuse' ? refusal('REFUSED') : await serve(request)
      send({ type: 'res', id: request.id, ...answer })
    })
    send({ type: 'event', event: 'connect.challenge', payload: { nonce } })

    async function serve({ method, params }: GatewayRequest) {
      if (method === 'connect') return connect(params)
      if (!isAdmitted) return refusal('NOT_CONNECTED')
      const handler = methods.get(method)
      return handler ? { ok: true, payload: await handler(params) } : refusal('UNKNOWN_METHOD')
    }

    function connect({ minProtocol, maxProtocol, auth }: Params) {
      if (!(Number(minProtocol) <= PROTOCOL && PROTOCOL <= Number(maxProtocol))) {
        return refusal('PROTOCOL_MISMATCH')
      }
      const { scheme, signature } = (auth ?? {}) as Params
      const expected = signedAuth(token, nonce)
      const isSigned = scheme === expected.scheme && signature === expected.signature
      isAdmitted = isSigned || isElsewhere === true
      return isAdmitted ? { ok: true, payload: { protocol: PROTOCOL } } : refusal('UNAUTHORIZED')
    }
  }
}

export function tokenFile(stateDir: string): string {
  return path.join(stateDir, 'runtime', 'desktop-capability-token')
}

export function signedAuth(token: string, nonce: string) {
  const hmac = createHmac('sha256', token).update(HANDSHAKE_LABEL).update(nonce)
  return { scheme: AUTH_SCHEME, signature: hmac.digest('hex') }
}

function defaultStateDir(): string {
  const configured = process.env.ORVODESK_STATE_DIR?.trim() || '~/.orvodesk'
  return path.resolve(configured.replace(/^~(?=$|\/)/, () => os.homedir()))
}

/** Judged by the address that was reached, never by the Host header, which a web page's own domain can fill. */
function hasOwnOrigin({ headers, socket }: IncomingMessage): boolean {
  const hosts = ['127.0.0.1', 'localhost', '[::1]', socket.localAddress]
  return hosts.some(host => headers.origin === `http://${host}:${socket.localPort}`)
}

function readRequest(text: string): GatewayRequest | undefined {
  try {
    const { type, id, method, params } = JSON.parse(text)
    if (type === 'req' && typeof method === 'string') return { id, method, params: params ?? {} }
  } catch {
    // Neither JSON nor an object: no request either.
  }
}

function refusal(code: string) {
  return { ok: false, error: { code } }
}
