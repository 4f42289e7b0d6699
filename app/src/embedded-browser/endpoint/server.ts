/**
 * The loopback endpoint at which agents drive their tabs with the DevTools protocol. It asks for no token: a
 * connection names an agent session, and lives exactly as long as that session does.
 */
import type { IncomingMessage, ServerResponse } from 'node:http'
import type { Duplex } from 'node:stream'
import { codedError, errorMessage, publicErrorCode } from '../../lib/coded-error'
import { lazy } from '../../lib/lazy'
import {
  createLoopbackServer,
  LOOPBACK_HOST,
  passesChecks,
  sendJson,
} from '../../lib/loopback-server'
import { withTimeLimit } from '../../lib/time-limit'
import { SESSION_CAPABILITIES } from '../channels'
import type { EmbeddedBrowserManager } from '../tabs/manager'
import { createConnections } from './connections'
import { EMBEDDED_CDP_PROTOCOL_VERSION as apiVersion } from './methods'

const EMBEDDED_CDP_PORT = 17780
const EMBEDDED_CDP_PATH = '/devtools/browser/orvo-embedded'
const RETRY_MS = 1000
/** An agent that doesn't answer the closing handshake must not hold up the quit. */
const GOODBYE_MS = 1000

interface CdpServerOptions {
  manager: EmbeddedBrowserManager
  log: (line: string) => void
  port?: number
  retryMs?: number
}

export function createEmbeddedBrowserCdpServer({
  manager,
  log,
  port = Number(process.env.ORVO_EMBEDDED_BROWSER_CDP_PORT) || EMBEDDED_CDP_PORT,
  retryMs = RETRY_MS,
}: CdpServerOptions) {
  const connections = createConnections(manager)
  const server = createLoopbackServer({ onRequest, onUpgrade, onError: logFailure })
  const sockets = lazy(() => {
    const { WebSocketServer }: typeof import('ws') = require('ws')
    // Bytes that are no text are a malformed message like any other, and must not end the connection.
    return new WebSocketServer({ noServer: true, skipUTF8Validation: true })
  })
  let started: Promise<{ host: string; port: number }> | undefined
  let stopServing: (() => void) | undefined
  let retry: NodeJS.Timeout | undefined
  let isStopped = false

  return { start, close }

  /** A start that fails is repeated until the port is free. */
  function start() {
    isStopped = false
    clearTimeout(retry)
    started ??= listen().catch(error => {
      started = undefined
      if (!isStopped) retry = setTimeout(() => start().catch(logFailure), retryMs).unref()
      throw error
    })
    return started
  }

  async function listen() {
    const bound = await server.listen(port)
    if (isStopped) throw codedError('ORVO_EMBEDDED_CDP_STOPPED')
    stopServing = connections.followManager()
    log(`CDP endpoint listening on ${addressAt(bound)}`)
    return { host: LOOPBACK_HOST, port: bound }
  }

  async function close() {
    isStopped = true
    clearTimeout(retry)
    stopServing?.()
    stopServing = undefined
    await withTimeLimit(server.close(), GOODBYE_MS, () => {
      for (const socket of sockets.ifMade()?.clients ?? []) socket.terminate()
    })
    await started?.catch(() => {}) // its caller has the error
    started = undefined
  }

  function onRequest(request: IncomingMessage, response: ServerResponse) {
    const isKnown = request.method === 'GET' && request.url?.startsWith('/json/version')
    if (!isKnown || !isFromProgram(request))
      return sendJson(response, 404, { error: { code: 'NOT_FOUND' } })
    const sessionId = sessionOf(request)
    if (!manager.isSessionReady(sessionId))
      return sendJson(response, 503, {
        ready: false,
        apiVersion,
        error: { code: 'SESSION_NOT_READY' },
      })
    const recorder = manager.recorderCapability()
    sendJson(response, 200, {
      ready: true,
      apiVersion,
      capabilities: [...SESSION_CAPABILITIES, ...(recorder.ready ? ['embeddedRecorderV1'] : [])],
      recorderExtensionId: recorder.extensionId,
      webSocketDebuggerUrl: `${addressAt(request.socket.localPort)}?sessionId=${encodeURIComponent(sessionId)}`,
    })
  }

  function onUpgrade(request: IncomingMessage, socket: Duplex, head: Buffer) {
    const sessionId = sessionOf(request)
    const isAdmitted =
      request.url?.startsWith(EMBEDDED_CDP_PATH) &&
      isFromProgram(request) &&
      manager.isSessionReady(sessionId)
    if (isAdmitted)
      return sockets().handleUpgrade(request, socket, head, accepted =>
        connections.accept(accepted, sessionId),
      )
    socket.on('error', () => {}) // the caller is being sent away anyway
    socket.end('HTTP/1.1 404 Not Found\r\nConnection: close\r\n\r\n', () => socket.destroy())
  }

  /**
   * A page of any browser could otherwise drive logged-in tabs with a guessed id. Some WebSocket libraries send the
   * address that they connect to as their Origin; the recorder extension sends its own.
   */
  function isFromProgram(request: IncomingMessage): boolean {
    const { host } = request.headers
    const { extensionId } = manager.recorderCapability()
    const admitted = [`http://${host}`, `ws://${host}`, `chrome-extension://${extensionId}`]
    return passesChecks(request, { host: true, origin: origin => admitted.includes(origin) })
  }

  function logFailure(error: unknown) {
    log(`CDP endpoint unavailable: ${publicErrorCode(error, errorMessage(error))}`)
  }
}

const addressAt = (port?: number) => `ws://${LOOPBACK_HOST}:${port}${EMBEDDED_CDP_PATH}`

function sessionOf({ url = '' }: IncomingMessage): string {
  return URL.parse(url, `http://${LOOPBACK_HOST}`)?.searchParams.get('sessionId') ?? ''
}
