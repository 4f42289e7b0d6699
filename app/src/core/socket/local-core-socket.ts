/**
 * The one way in which the main process opens a WebSocket to the core. It sets the Origin that the core expects
 * and, on loopback, signs the caller's `connect` request. Callers never see the capability token, and the only
 * nonce ever signed is the one that the core sent on the same socket.
 */
import { createHmac } from 'node:crypto'
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { WebSocket } from 'ws'
import { authorityOf } from '../../foundation/core/core-address'
import { resolveOrvodeskStateDir } from '../../foundation/core/core-paths'
import { isLoopbackHost } from '../../lib/addresses'
import { fieldsOf, parseJson, textOf } from '../../lib/values'
import { CHALLENGE_EVENT, isChallenge } from './gateway-frames'

const AUTH_SCHEME = 'orvo-desktop-hmac-sha256'
/** The 18 bytes that client and core put in front of the nonce. */
const HANDSHAKE_LABEL = 'orvodesk-core-auth'
const MAX_NONCE_LENGTH = 256

export type CoreSocket = WebSocket

export interface CoreSocketAddress {
  host: string
  port: number
}

/** How subsystems are handed `createLocalCoreWebSocket`. */
export type OpenCoreSocket = (address: CoreSocketAddress) => CoreSocket

export interface CoreSocketOptions {
  /** Taps a loopback socket for the inspector. */
  observeSocket?: (socket: CoreSocket, url: string) => void
  readToken?: () => string
}

/** Returns the socket, already connecting. Its `send` throws when a `connect` request cannot be signed. */
export function createLocalCoreWebSocket(
  address: CoreSocketAddress,
  { observeSocket, readToken = readCapabilityToken }: CoreSocketOptions = {},
): CoreSocket {
  const host = String(address.host ?? '').trim()
  const port = Number(address.port)
  if (!host || !Number.isInteger(port) || port < 1 || port > 65535) {
    throw new TypeError('invalid local core address')
  }
  const authority = authorityOf(host, port)
  const url = `ws://${authority}`

  const socket = new WebSocket(url, { origin: `http://${authority}`, perMessageDeflate: false })
  // Closing a socket that is still connecting emits an error; without a listener that ends the process.
  socket.on('error', () => {})
  if (!isLoopbackHost(host)) return socket

  try {
    observeSocket?.(socket, url) // before the signing wraps `send`, so that it sees frames as they leave
  } catch {
    // Diagnostics never block a connection.
  }
  signConnectRequests(socket, readToken)
  return socket
}

function signConnectRequests(socket: CoreSocket, readToken: () => string) {
  let nonce = ''
  socket.on('message', (data: Buffer) => {
    if (!data.includes(CHALLENGE_EVENT)) return // spares parsing the bulk of the traffic
    const frame = fieldsOf(parseJson(String(data)))
    if (isChallenge(frame)) nonce = textOf(fieldsOf(frame.payload).nonce)
  })

  const send = socket.send.bind(socket) as (...args: unknown[]) => void
  socket.send = (message: unknown, ...rest: unknown[]) => {
    const frame = fieldsOf(parseJson(String(message)))
    if (frame.type !== 'req' || frame.method !== 'connect') return send(message, ...rest)
    if (!nonce || nonce.length > MAX_NONCE_LENGTH) {
      throw new Error('Desktop challenge nonce unavailable')
    }
    const signature = createHmac('sha256', readToken())
      .update(HANDSHAKE_LABEL + nonce)
      .digest('hex')
    const params = { ...fieldsOf(frame.params), auth: { scheme: AUTH_SCHEME, signature } }
    return send(JSON.stringify({ ...frame, params }), ...rest)
  }
}

/** Never cached: the core writes a new token whenever it starts. */
function readCapabilityToken(): string {
  const stateDir = resolveOrvodeskStateDir({ homeDir: os.homedir() })
  const token = fs.readFileSync(path.join(stateDir, 'runtime', 'desktop-capability-token'), 'utf8')
  if (!token.trim()) throw new Error('Desktop capability token unavailable')
  return token.trim()
}
