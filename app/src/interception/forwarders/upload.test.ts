/** The two forwarders that use Node.js's own client, against real servers. */
import { once } from 'node:events'
import fs from 'node:fs'
import http, { type RequestListener } from 'node:http'
import https from 'node:https'
import type { AddressInfo } from 'node:net'
import os from 'node:os'
import path from 'node:path'
import { buffer } from 'node:stream/consumers'
import { brotliCompressSync, deflateSync, gzipSync } from 'node:zlib'
import type { Cookie, CookiesSetDetails } from 'electron'
import { describe, expect, onTestFinished, test, vi } from 'vitest'
import { createCertificate } from '../../../../sandbox/certificate.ts'
import { startConnectProxy } from '../../../../sandbox/connect-proxy.ts'
import { deployment } from '../../foundation/deployment'
import type { InterceptedRequest } from '../forwarder'
import { createLocalVmApiForwarder } from './local-vm-api'
import { decompressResponse } from './node-client'
import { createDiskUploadForwarder, type UploadOptions } from './upload'
import { createLogin } from './upstream.fixture'

const { workHost } = deployment()
const LARGE = 24 * 1024 ** 2

const echo: RequestListener = async (request, response) => {
  const seen = { ...request.headers, url: request.url, size: (await buffer(request)).length }
  response
    .writeHead(200, { 'content-encoding': 'gzip', 'set-cookie': ['a=1', 'b=2'] })
    .end(gzipSync(JSON.stringify(seen)))
}

async function setUp(
  listener: RequestListener,
  { secure = false, ...options }: UploadOptions & { secure?: boolean } = {},
) {
  const server = secure
    ? https.createServer(createCertificate([workHost]), listener)
    : http.createServer(listener)
  server.keepAliveTimeout = 0 // only the forwarder closes connections
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const { port } = server.address() as AddressInfo
  const proxy = await startConnectProxy(port)
  const tempRoot = fs.mkdtempSync(path.join(os.tmpdir(), 'spool-root-'))
  onTestFinished(() => {
    proxy.close()
    server.close().closeAllConnections()
    fs.rmSync(tempRoot, { recursive: true })
  })
  const session = {
    cookies: {
      get: vi.fn(async () => [{ name: 'Q', value: '1' }] as Cookie[]),
      set: vi.fn(async (_details: CookiesSetDetails) => {}),
    },
    resolveProxy: vi.fn(async () => ''),
    login: createLogin(),
  }
  const forward = createDiskUploadForwarder(session, { tempRoot, ...options })
  const url = `${secure ? 'https' : 'http'}://127.0.0.1:${port}/s3/upload`
  const upload = (size: number, change: Partial<InterceptedRequest> = {}) =>
    forward({ url, method: 'POST', headers: {}, body: bytes(size), ...change })
  return { upload, session, proxy, port, tempRoot, left: () => fs.readdirSync(tempRoot).sort() }
}

const bytes = (size: number) => new Blob([new Uint8Array(size)]).stream()

test('sends the exact length with the cookies, and succeeds although a cookie of the answer is refused', async () => {
  const { upload, session, left } = await setUp(echo, { maxBytes: 300_000 })
  session.cookies.set.mockImplementation(async ({ name }) => {
    if (name === 'a') throw new Error('refused')
  })
  const answer = await upload(300_000, {
    headers: { origin: 'https://own.test', cookie: 'forged=1', 'transfer-encoding': 'chunked' },
  })
  expect(JSON.parse(String(answer.body))).toMatchObject({
    size: 300_000,
    'content-length': '300000',
    origin: 'https://own.test',
    referer: `https://${workHost}/`,
    cookie: 'Q=1',
  })
  expect(answer.headers).not.toHaveProperty('set-cookie')
  expect(session.cookies.set).toHaveBeenCalledWith(expect.objectContaining({ name: 'b' }))
  expect(left()).toEqual([])
})

test('a file whose account has left goes to nobody', async () => {
  const listener = vi.fn(echo)
  const { upload, session, left } = await setUp(listener)
  session.login.hasLeftSince.mockReturnValue(true)
  await expect(upload(10, { askedAt: 5 })).rejects.toThrow('UPLOAD_LOGIN_ENDED')
  expect([session.login.hasLeftSince.mock.calls, listener.mock.calls, left()]).toEqual([
    [[5]],
    [],
    [],
  ])
})

test('sends a cookie with Chinese text as UTF-8', async () => {
  const { upload, session } = await setUp(echo)
  session.cookies.get.mockResolvedValue([{ name: 'nick', value: '小明' }] as Cookie[])
  const { cookie } = JSON.parse(String((await upload(1)).body))
  expect(Buffer.from(cookie, 'latin1').toString()).toBe('nick=小明')
})

test('goes on sending after an early answer', async () => {
  const received = Promise.withResolvers<Buffer>()
  const { upload } = await setUp((request, response) => {
    received.resolve(buffer(request))
    response.writeHead(204).end()
  })
  expect(await upload(LARGE)).toMatchObject({ status: 204, body: null })
  expect((await received.promise).length).toBe(LARGE)
})

describe('fails, and leaves no folder', () => {
  type Case = [
    string | RegExp,
    RequestListener,
    { size?: number } & Parameters<typeof setUp>[1],
    Partial<InterceptedRequest>?,
  ]
  const page = new AbortController()

  test.each<Case>([
    ['EMPTY_UPLOAD', echo, {}, { body: null }],
    ['UPLOAD_TOO_LARGE', echo, { maxBytes: 9 }],
    ['UPLOAD_TIMEOUT', () => {}, { idleMs: 50 }],
    [
      'UPLOAD_RESPONSE_TOO_LARGE',
      (_request, response) => response.end(Buffer.alloc(9 * 1024 ** 2)),
      {},
    ],
    ['self-signed certificate', echo, { secure: true }],
    ['aborted', echo, {}, { signal: AbortSignal.abort(), body: new ReadableStream() }],
    ['aborted', () => page.abort(), { size: LARGE }, { signal: page.signal }],
    [
      /EPIPE|ECONNRESET|closed/,
      (request, response) => response.end('early', () => request.socket.destroy()),
      { size: LARGE },
    ],
  ])('with %s', async (message, listener, { size = 10, ...options }, change) => {
    const { upload, left } = await setUp(listener, options)
    await expect(upload(size, change)).rejects.toThrow(message)
    expect(left()).toEqual([])
  })

  test.each([
    ['UNSUPPORTED_UPLOAD_PROXY', 'SOCKS5', 200],
    ['UPLOAD_PROXY_FAILED', 'PROXY', 407],
    ['UPLOAD_PROXY_TIMEOUT', 'PROXY', 0],
    ['self-signed certificate', 'PROXY', 200],
  ])('with %s at a proxy, and never goes around it', async (message, kind, status) => {
    const listener = vi.fn(echo)
    const { upload, session, proxy, left } = await setUp(listener, {
      secure: true,
      idleMs: status ? undefined : 50,
    })
    session.resolveProxy.mockResolvedValue(` ${proxy.rule.replace('PROXY', kind)}; DIRECT`)
    proxy.behaviour.status = status
    await expect(upload(10)).rejects.toThrow(message)
    expect(listener).not.toHaveBeenCalled()
    expect(left()).toEqual([])
  })
})

test('a large body gets through a tunnel with TLS, which is closed afterwards', async () => {
  const closed = Promise.withResolvers()
  const listener: RequestListener = (request, response) => {
    request.socket.on('close', closed.resolve)
    echo(request, response)
  }
  const { upload, session, proxy } = await setUp(listener, {
    secure: true,
    allowDevCertificate: () => true,
  })
  session.resolveProxy.mockResolvedValue(proxy.rule)
  expect(JSON.parse(String((await upload(LARGE)).body))).toMatchObject({ size: LARGE })
  await closed.promise
})

test('tunnels plain http too', async () => {
  const { upload, session, proxy } = await setUp(echo)
  session.resolveProxy.mockResolvedValue(proxy.rule)
  expect((await upload(10, { url: 'http://far.test/s3/upload' })).status).toBe(200)
  expect(proxy.tunnels).toEqual(['far.test:80'])
})

test('removes only the old folders of killed uploads', async () => {
  const { upload, tempRoot, left } = await setUp(echo)
  const hoursOld = {
    'orvo-upload-old': 48,
    'orvo-upload-new': 2,
    'orvo-upload-file': 48,
    other: 48,
  }
  for (const [name, hours] of Object.entries(hoursOld)) {
    const entry = path.join(tempRoot, name)
    if (name.endsWith('file')) fs.writeFileSync(entry, '')
    else fs.mkdirSync(entry)
    fs.utimesSync(entry, 0, Date.now() / 1000 - hours * 3600)
  }
  await upload(1)
  expect(left()).toEqual(['orvo-upload-file', 'orvo-upload-new', 'other'])
})

test.each([
  ['GET', '/orvo/api/x?y=1', '/api/x?y=1', 0],
  ['PUT', '/orvo', '/orvo', 10],
  ['POST', '/orvo/api/s3/upload', '/api/s3/upload', 10],
])(
  "a device's %s %s reaches the test gateway as %s of the work site",
  async (method, asked, sent, size) => {
    const { session, port } = await setUp(echo, { secure: true })
    const url = `https://${'a'.repeat(33)}.${workHost}:${port}${asked}`
    const ask = (isAllowed: boolean) =>
      createLocalVmApiForwarder(session, {
        log() {},
        targetIp: '127.0.0.1',
        allowDevCertificate: () => isAllowed,
      })({ url, method, headers: {}, body: bytes(10) })
    expect(JSON.parse(String((await ask(true)).body))).toMatchObject({
      url: sent,
      size,
      host: `${workHost}:${port}`,
      cookie: 'Q=1',
    })
    expect(session.cookies.set).toHaveBeenCalledWith({ url, name: 'a', value: '1' })
    expect(session.resolveProxy).not.toHaveBeenCalled()
    await expect(ask(false)).rejects.toThrow('self-signed certificate')
  },
)

test.each([
  ['DEFLATE', deflateSync('text')],
  ['br', brotliCompressSync('text')],
  ['gzip', Buffer.from('text')],
  ['other', Buffer.from('text')],
])('decodes %s, or passes it on as it came', async (encoding, body) => {
  expect(String(await decompressResponse(body, { 'Content-Encoding': encoding }))).toBe('text')
})
