/**
 * Sends a request with Node.js's own HTTP client, if the client must set its length, host or IP address itself.
 * Chromium doesn't allow that.
 */
import http from 'node:http'
import https from 'node:https'
import type { Socket } from 'node:net'
import { promisify } from 'node:util'
import zlib from 'node:zlib'
import { codedError } from '../../lib/coded-error'
import { headerOf, type ResponseHeaders } from '../forwarder'

const DECODERS = [
  ['gzip', zlib.gunzip],
  ['deflate', zlib.inflate],
  ['br', zlib.brotliDecompress],
] as const

interface Exchange {
  url: URL
  options: https.RequestOptions
  /** The memory of a chunk may be reused as soon as the next one is requested. */
  body: AsyncIterable<Uint8Array> | Uint8Array[]
  /** An open connection to use instead of making one. */
  socket?: Socket
  idle: { ms: number; error: () => Error }
  maxResponseBytes?: number
}

export interface NodeAnswer {
  status: number
  headers: ResponseHeaders
  /** The decoded body. */
  body: Buffer
}

/** Resolves once the answer has arrived and been handled and the whole body is sent, in whichever order. */
export async function exchange<Result>(
  { url, options, body, socket, idle, maxResponseBytes = Infinity }: Exchange,
  handle: (answer: NodeAnswer) => Promise<Result>,
): Promise<Result> {
  const client = url.protocol === 'https:' ? https : http
  // Without keep-alive Node.js would close the connection after an early answer, in the middle of the body.
  const agent = new client.Agent({ keepAlive: true })
  if (socket) agent.createConnection = () => socket
  try {
    const request = client.request(url, { ...options, agent })
    const [answer] = await new Promise<[Promise<Result>]>((resolve, reject) => {
      const answered = new Promise<NodeAnswer>((arrived, broke) =>
        request.on('response', response =>
          receive(response, maxResponseBytes).then(arrived, broke),
        ),
      )
      const handled = answered.then(handle)
      handled.catch(reject)
      request.on('error', reject)
      request.on('socket', connection => connection.setTimeout(idle.ms, () => reject(idle.error())))
      send(request, body)
        .then(() => answered)
        .then(() => resolve([handled]), reject)
    })
    return await answer
  } finally {
    agent.destroy()
    socket?.destroy()
  }
}

/** Waits for each write: Node.js emits no `drain` any more once the answer is complete. */
async function send(request: http.ClientRequest, body: Exchange['body']) {
  for await (const chunk of body) {
    await new Promise<void>((resolve, reject) => {
      const onClose = () => reject(codedError('ECONNRESET', 'connection closed while sending'))
      if (request.destroyed) return onClose()
      request.once('close', onClose).write(chunk, error => {
        request.off('close', onClose)
        if (error) reject(error)
        else resolve()
      })
    })
  }
  request.end()
}

async function receive(response: http.IncomingMessage, maxBytes: number): Promise<NodeAnswer> {
  const chunks: Buffer[] = []
  let size = 0
  for await (const chunk of response) {
    size += chunk.length
    if (size > maxBytes) throw codedError('UPLOAD_RESPONSE_TOO_LARGE')
    chunks.push(chunk)
  }
  const headers = response.headers as ResponseHeaders
  const body = await decompressResponse(Buffer.concat(chunks), headers)
  return { status: response.statusCode ?? 502, headers, body }
}

/** Returns a body that can't be decoded as it is. */
export async function decompressResponse(body: Buffer, headers: ResponseHeaders): Promise<Buffer> {
  const encoding = headerOf(headers, 'content-encoding').toLowerCase()
  const [, decode] = DECODERS.find(([name]) => encoding.includes(name)) ?? []
  return decode ? promisify<Buffer, Buffer>(decode)(body).catch(() => body) : body
}
