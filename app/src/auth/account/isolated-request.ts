/**
 * Requests that carry exactly the login which their caller names: they take no cookie from the browser's store and
 * leave none there. They use `net.request`, because a fetch would drop the `Cookie` header.
 */
import { promisify } from 'node:util'
import zlib from 'node:zlib'
import type { Net } from 'electron'
import { codedError } from '../../lib/coded-error'
import { parseJson } from '../../lib/values'
import { abortError } from '../abort'

export const ISOLATED_PARTITION = 'external-device-binding'
/** The limit of the body as it is received, and again once it is decompressed. */
export const MAX_RESPONSE_BYTES = 4 * 1024 * 1024
const DECODERS = new Map([
  ['gzip', zlib.gunzip],
  ['br', zlib.brotliDecompress],
  ['deflate', zlib.inflate],
])

export interface IsolatedInit {
  method?: string
  headers: Record<string, string | number>
  body?: string
  signal: AbortSignal
}

export interface IsolatedResponse {
  ok: boolean
  status: number
  text: string
}

/** Rejects for a failed connection, a redirect, an abort, and with SERVICE_RESPONSE_INVALID for an unusable body. */
export type IsolatedRequest = (url: string, init: IsolatedInit) => Promise<IsolatedResponse>

export function createIsolatedRequest(net: Pick<Net, 'request'>): IsolatedRequest {
  return async function isolatedSessionRequest(url, init) {
    const { status, bytes, encoding } = await transfer(net, url, init)
    const text = (await decompressBody(bytes, encoding)).toString('utf8')
    return { ok: status >= 200 && status < 300, status, text }
  }
}

async function transfer(net: Pick<Net, 'request'>, url: string, init: IsolatedInit) {
  const { method = 'GET', headers, body, signal } = init
  if (signal.aborted) throw abortError('request aborted')
  const request = net.request({
    method,
    url,
    partition: ISOLATED_PARTITION,
    useSessionCookies: false,
    bypassCustomProtocolHandlers: true,
    redirect: 'error',
    cache: 'no-store',
  })
  for (const [name, value] of Object.entries(headers)) request.setHeader(name, String(value))

  const { promise, resolve, reject } = Promise.withResolvers<{
    status: number
    bytes: Buffer
    encoding: string | string[] | undefined
  }>()
  const giveUp = (error: Error) => {
    reject(error)
    request.abort()
  }
  const onAbort = () => giveUp(abortError('request aborted'))

  // These listeners are never removed, since a late error without a listener would end the client.
  request.on('error', reject).on('response', response => {
    const chunks: Buffer[] = []
    let size = 0
    response.on('error', reject).on('aborted', () => reject(new Error('response aborted')))
    response.on('data', chunk => {
      size += chunk.length
      if (size > MAX_RESPONSE_BYTES) giveUp(codedError('SERVICE_RESPONSE_INVALID'))
      else chunks.push(chunk)
    })
    response.on('end', () => {
      const encoding = response.headers['content-encoding']
      resolve({ status: response.statusCode, bytes: Buffer.concat(chunks), encoding })
    })
  })
  if (body !== undefined) request.write(body)
  request.end()
  signal.addEventListener('abort', onAbort)
  return promise.finally(() => signal.removeEventListener('abort', onAbort))
}

/** Chromium may have decoded the body already and left the header in place. */
export async function decompressBody(bytes: Buffer, header: string | string[] = '') {
  const encoding = ([header].flat()[0] ?? '').trim().toLowerCase()
  if (!encoding || encoding === 'identity' || parseJson(bytes.toString('utf8')) !== undefined)
    return bytes
  const decode = DECODERS.get(encoding)
  if (!decode) throw codedError('SERVICE_RESPONSE_INVALID')
  return promisify(decode)(bytes, { maxOutputLength: MAX_RESPONSE_BYTES }).catch(() => {
    throw codedError('SERVICE_RESPONSE_INVALID')
  })
}
