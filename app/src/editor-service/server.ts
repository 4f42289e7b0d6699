/**
 * The loopback MCP server through which agents on this computer read and change the documents that the user has open.
 * Callers carry no credential, so nothing that a web page can send is let in. Every request stands alone.
 */
import type { IncomingMessage, ServerResponse } from 'node:http'
import { errorMessage, publicErrorCode } from '../lib/coded-error'
import {
  createLoopbackServer,
  LOOPBACK_HOST,
  passesChecks,
  readBody,
  sendJsonText,
} from '../lib/loopback-server'
import { parseJson } from '../lib/values'
import { createMcpResponder, type McpOptions } from './mcp'

/**
 * 17790 to 17799, tried in this order.
 */
const EDITOR_SERVICE_PORTS = Array.from({ length: 10 }, (_, offset) => 17790 + offset)
const EDITOR_SERVICE_PATH = '/mcp'
const MAX_BODY_BYTES = 1024 * 1024

export interface EditorServiceOptions extends McpOptions {
  /** The first free one is taken. */
  ports?: number[]
}

type LoopbackServer = ReturnType<typeof createLoopbackServer>

export function createEditorService({ ports = configuredPorts(), ...mcp }: EditorServiceOptions) {
  const { log } = mcp
  const respond = createMcpResponder(mcp)
  // The one run of the service, from `start` to `close`. Calls of `start` that overlap share its
  // `binding`, and `port` is set only once that has succeeded, so `address` gives null until then.
  let current: { server: LoopbackServer; binding: Promise<number>; port?: number } | undefined

  async function start() {
    if (!current) {
      const server = createLoopbackServer({ onRequest, onError: error => log(error.message) })
      current = { server, binding: bind(server) }
    }
    // Kept apart from `current`, which `close` or a later `start` may replace during the wait.
    const run = current
    try {
      run.port = await run.binding
      return { host: LOOPBACK_HOST, port: run.port }
    } catch (error) {
      // Lets a later `start` try again after a failure, without dropping a newer run that has
      // taken the place of this one.
      if (current === run) current = undefined
      throw error
    }
  }

  /** Calls in progress lose their connection, and their signal fires. */
  async function close() {
    const run = current
    // Cleared before the first wait, so `address` gives null at once and a `start` during the
    // closing gets a server of its own.
    current = undefined
    // A server that is still trying ports could begin to listen after it was closed, so the
    // binding has to settle first.
    await run?.binding.catch(() => {}) // `start` reports it
    await run?.server.close()
  }

  function address() {
    const port = current?.port
    return port === undefined ? null : { host: LOOPBACK_HOST, port, path: EDITOR_SERVICE_PATH }
  }

  async function bind(server: LoopbackServer): Promise<number> {
    // Checked here and not at creation, so that bad ports reject `start`. With an empty list the
    // loop below would end with nothing to throw.
    if (ports.length === 0 || !ports.every(isPort)) {
      throw new RangeError(`invalid editor service ports: ${ports.join(',')}`)
    }
    let inUse: unknown
    for (const wanted of ports) {
      try {
        const port = await server.listen(wanted)
        log(`listening on http://${LOOPBACK_HOST}:${port}${EDITOR_SERVICE_PATH}`)
        return port
      } catch (error) {
        // Only a taken port leads on to the next one; any other failure would be hidden by going
        // on.
        if (publicErrorCode(error, '') !== 'EADDRINUSE') throw error
        inUse = error
      }
    }
    throw inUse
  }

  function onRequest(request: IncomingMessage, response: ServerResponse) {
    // Nothing awaits the exchange, so a failure that is not caught here would be an unhandled
    // rejection.
    exchange(request, response).catch(error => {
      log(`request failed: ${errorMessage(error)}`)
      if (!response.headersSent) sendStatus(response, 500)
    })
  }

  async function exchange(request: IncomingMessage, response: ServerResponse) {
    // Judged by the request line and headers alone, before any of the body is read.
    const refusal = refusalOf(request)
    if (refusal) return sendStatus(response, refusal)
    const cancellation = new AbortController()
    const cancel = () => cancellation.abort()
    response.once('close', cancel)

    const body = await readBody(request, MAX_BODY_BYTES).catch(() => '') // answered as broken JSON
    if (body === null) return sendStatus(response, 413)
    const answer = await respond(parseJson(body.toString()), { signal: cancellation.signal })
    // A response also emits `close` after it was sent normally, which must not count as the caller
    // going away.
    response.off('close', cancel)
    if (cancellation.signal.aborted) return
    // A notification has no answer and gets an empty 202.
    if (answer) sendJsonText(response, 200, answer)
    else sendStatus(response, 202)
  }

  return { start, close, address }
}

/**
 * An empty variable counts as unset. "0" does not, and lets the system choose; "many" becomes NaN,
 * which `bind` refuses.
 */
function configuredPorts(): number[] {
  const port = process.env.ORVO_EDITOR_SERVICE_PORT
  return port ? [Number(port)] : EDITOR_SERVICE_PORTS
}

const isPort = (port: number) => Number.isInteger(port) && port >= 0 && port <= 65535

function refusalOf(request: IncomingMessage): number | undefined {
  if (!passesChecks(request, { host: true, origin: () => false })) return 403
  // Compares the whole URL, so "/mcp?a" is not found either.
  if (request.url !== EDITOR_SERVICE_PATH) return 404
  if (request.method !== 'POST') return 405
  // The word boundary admits parameters, as in "application/json; charset=utf-8", but not
  // "application/jsonp".
  if (!/^application\/json\b/i.test(request.headers['content-type'] ?? '')) return 415
}

function sendStatus(response: ServerResponse, status: number) {
  if (status === 405) response.setHeader('allow', 'POST')
  // Else Node.js cuts off a caller that has asked for `Connection: close` and is still sending.
  if (status === 413) response.setHeader('connection', 'keep-alive')
  response.writeHead(status, { 'cache-control': 'no-store', 'content-length': 0 }).end()
}
