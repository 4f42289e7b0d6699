/** How both of the standalone host's servers read requests and answer them. */
import { once } from 'node:events'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo, Socket } from 'node:net'
import { LOOPBACK_HOST } from '../../lib/loopback-server'
import { isRecord, parseJson } from '../../lib/values'

const MAX_BODY_BYTES = 524_288
const REQUEST_MS = 120_000
const HEADERS_MS = 10_000
const MAX_HEADERS = 32
const STALE_PROJECT = /版本|修订|已变化/

export type Answer = (request: IncomingMessage, response: ServerResponse, url: URL) => Promise<void>

/** An error with the HTTP status that it is answered with. */
export const refuse = (status: number, message: string) =>
  Object.assign(new Error(message), { status })

/** Refuses pages on other addresses, also when they reach this one under another name. */
export function createHttpServer(answer: Answer, options: { maxHeaderSize?: number } = {}) {
  const connections = new Set<Socket>()
  /** The connections on which an answer is still due. */
  const busy = new Set<Socket>()
  const server = createServer(options, async (request, response) => {
    const { socket } = request
    busy.add(socket)
    response.once('close', () => {
      busy.delete(socket)
      if (!server.listening) socket.destroySoon()
    })
    try {
      const host = `${LOOPBACK_HOST}:${socket.localPort}`
      if (request.headers.host !== host) throw refuse(403, '请求地址不匹配')
      await answer(request, response, new URL(request.url ?? '/', `http://${host}`))
    } catch (error) {
      sendFailure(response, error)
    }
  })
  server.requestTimeout = REQUEST_MS
  server.headersTimeout = HEADERS_MS
  server.maxHeadersCount = MAX_HEADERS
  server.on('connection', socket => {
    connections.add(socket)
    socket.once('close', () => connections.delete(socket))
  })

  return {
    /** Returns the server's origin. */
    async listen(): Promise<string> {
      await once(server.listen(0, LOOPBACK_HOST), 'listening')
      return `http://${LOOPBACK_HOST}:${(server.address() as AddressInfo).port}`
    },

    /** Lets open exchanges end. With a grace time, their connections are cut after it. */
    async stop(graceMs?: number) {
      if (!server.listening) return
      const closed = new Promise(resolve => server.close(resolve))
      // Browsers also hold connections ready that they have never used, which Node.js doesn't count as idle.
      for (const socket of connections) if (!busy.has(socket)) socket.destroy()
      const cut = graceMs && setTimeout(() => server.closeAllConnections(), graceMs)
      await closed
      if (cut) clearTimeout(cut)
    },
  }
}

export function sendValue(response: ServerResponse, value: unknown, status = 200) {
  response.writeHead(status, {
    'Content-Type': 'application/json; charset=utf-8',
    'Cache-Control': 'no-store',
    'X-Content-Type-Options': 'nosniff',
  })
  response.end(JSON.stringify(value ?? null))
}

function sendFailure(response: ServerResponse, error: unknown) {
  if (response.headersSent) return void response.destroy()
  const message = error instanceof Error ? error.message : String(error)
  const { status } = (error ?? {}) as { status?: unknown }
  const isStatus = Number.isInteger(status) && Number(status) >= 400 && Number(status) < 600
  const fallback = STALE_PROJECT.test(message) ? 409 : 400
  sendValue(response, { error: message }, isStatus ? Number(status) : fallback)
}

export async function readJsonBody(
  request: IncomingMessage,
  mostBytes = MAX_BODY_BYTES,
): Promise<Record<string, unknown>> {
  if (request.headers['content-type'] !== 'application/json') throw refuse(415, '请发送 JSON 请求')
  const chunks: Buffer[] = []
  let length = 0
  // What is too large is read to its end too: many callers see a refusal only after they have sent everything.
  for await (const chunk of request) {
    length += chunk.length
    if (length <= mostBytes) chunks.push(chunk)
  }
  if (length > mostBytes) throw refuse(413, '请求过大')
  const value = parseJson(Buffer.concat(chunks).toString())
  if (!isRecord(value)) throw refuse(400, '请求 JSON 无效')
  return value
}
