/**
 * Writes an upload to a private file first, and then sends it with its exact length. The gateway refuses large chunked
 * bodies, and a page's body arrives without its length. Here it is never held in memory. Electron itself holds a File
 * or Blob that a page passes to `fetch`, and streams only those of forms and XMLHttpRequest.
 */
import fs, { type FileHandle } from 'node:fs/promises'
import type https from 'node:https'
import os from 'node:os'
import path from 'node:path'
import tls from 'node:tls'
import type { Session } from 'electron'
import { codedError } from '../../lib/coded-error'
import { lazy } from '../../lib/lazy'
import { WORK_SITE_HEADERS } from '../classification'
import {
  type Forwarder,
  type InterceptedRequest,
  isBodyless,
  offlineCacheLog,
  safeUrl,
  withoutHeaders,
} from '../forwarder'
import { type CookieSession, nodeCookieHeader, readCookies, storeCookies } from './cookies'
import { NOT_COPIED } from './faithful'
import { exchange, type NodeAnswer } from './node-client'
import { openTunnel } from './proxy-tunnel'
import { filterResponseHeaders } from './response-headers'

const SPOOL_PREFIX = 'orvo-upload-'
/** 4 GiB of file, and room for the headers of its multipart form. */
const MAX_UPLOAD_BYTES = 4 * 1024 ** 3 + 1024 ** 2
const MAX_RESPONSE_BYTES = 8 * 1024 ** 2
const IDLE_MS = 60_000
const STALE_SPOOL_MS = 86_400_000
/** Small enough to be sent within the idle limit even on a slow line. */
const PIECE_BYTES = 128 * 1024

export type UploadSession = CookieSession & Pick<Session, 'resolveProxy'>

export interface UploadOptions {
  /** Whether to accept an invalid certificate of this host. */
  allowDevCertificate?: (host: string) => boolean
  /** These override the other options of the request. If they set `lookup`, no proxy is used. */
  requestOptions?: (url: URL) => https.RequestOptions
  tempRoot?: string
  maxBytes?: number
  idleMs?: number
}

export function createDiskUploadForwarder(
  session: UploadSession,
  options: UploadOptions,
): Forwarder {
  const { tempRoot = os.tmpdir(), maxBytes = MAX_UPLOAD_BYTES, idleMs = IDLE_MS } = options
  const removeStaleOnce = lazy(() => removeStaleSpools(tempRoot))
  const trustedRoots = lazy(createTrustedRoots)

  return async request => {
    await removeStaleOnce()
    const folder = await fs.mkdtemp(path.join(tempRoot, SPOOL_PREFIX))
    let file: FileHandle | undefined
    try {
      file = await fs.open(path.join(folder, 'body'), 'wx+', 0o600)
      return await send(request, file, await spool(request, file, maxBytes))
    } finally {
      await file?.close()
      await removeSpool(folder)
    }
  }

  async function send(request: InterceptedRequest, file: FileHandle, size: number) {
    const { method, signal, askedAt = performance.now() } = request
    // The login may have been renewed since then, so its cookies are read only now. The next user's would be wrong.
    const cookies = await readCookies(session, request)
    if (session.login.hasLeftSince(askedAt)) throw codedError('UPLOAD_LOGIN_ENDED')
    const url = new URL(request.url)
    const headers = {
      ...(!request.isUntrusted && WORK_SITE_HEADERS),
      ...withoutHeaders(request.headers, [...NOT_COPIED, 'transfer-encoding']),
      'content-length': size,
      ...nodeCookieHeader(cookies),
    }
    const settings = {
      method,
      headers,
      signal,
      secureContext: trustedRoots(),
      rejectUnauthorized: !options.allowDevCertificate?.(url.hostname),
      ...options.requestOptions?.(url),
    }
    const proxies = settings.lookup ? 'DIRECT' : await session.resolveProxy(request.url)
    const socket = await openTunnel(proxies, url, { ...settings, idleMs })
    const idle = { ms: idleMs, error: () => codedError('UPLOAD_TIMEOUT') }
    const body = readPieces(file, size)
    return exchange(
      { url, options: settings, body, socket, idle, maxResponseBytes: MAX_RESPONSE_BYTES },
      answer => answerPage(request, answer),
    )
  }

  async function answerPage(request: InterceptedRequest, { status, headers, body }: NodeAnswer) {
    // The server already has the file. If a cookie is refused, the user must not have to upload it again.
    const results = await storeCookies(session, request, headers)
    const refused = results.filter(result => result.startsWith('(set-err:'))
    if (refused.length)
      offlineCacheLog(`upload cookies refused ${safeUrl(request.url)} [${refused.join(', ')}]`)
    return {
      status,
      headers: filterResponseHeaders(headers),
      body: isBodyless(status) ? null : body,
    }
  }
}

/** Returns the body's size. */
async function spool({ body, signal }: InterceptedRequest, file: FileHandle, maxBytes: number) {
  if (!body) throw codedError('EMPTY_UPLOAD')
  let size = 0
  const counter = new WritableStream<Uint8Array>({
    async write(chunk) {
      size += chunk.length
      if (size > maxBytes) throw codedError('UPLOAD_TOO_LARGE')
      await file.writeFile(chunk) // appends, and always writes the whole chunk, unlike `write`
    },
  })
  await body.pipeTo(counter, { signal })
  return size
}

async function* readPieces(file: FileHandle, size: number) {
  const buffer = Buffer.allocUnsafe(PIECE_BYTES)
  for (let position = 0; position < size; ) {
    const { bytesRead } = await file.read(buffer, 0, PIECE_BYTES, position)
    if (!bytesRead) throw codedError('EIO', 'the spooled upload is shorter than it was written')
    position += bytesRead
    yield buffer.subarray(0, bytesRead)
  }
}

/** A process that is killed leaves its file behind. */
async function removeStaleSpools(tempRoot: string) {
  const entries = await fs.readdir(tempRoot, { withFileTypes: true }).catch(() => [])
  for (const entry of entries) {
    if (!entry.isDirectory() || !entry.name.startsWith(SPOOL_PREFIX)) continue
    const folder = path.join(tempRoot, entry.name)
    const stats = await fs.stat(folder).catch(() => undefined) // another process has just removed it
    if (stats && Date.now() - stats.mtimeMs > STALE_SPOOL_MS) await removeSpool(folder)
  }
}

function removeSpool(folder: string): Promise<void> {
  // If a virus scanner still uses a file, a later run removes it as stale.
  return fs.rm(folder, { recursive: true, force: true, maxRetries: 3 }).catch(() => {})
}

/** Includes the system's roots, which hold the certificate of a company's inspecting proxy. */
function createTrustedRoots(): tls.SecureContext {
  const ca = [...tls.getCACertificates('default')]
  try {
    return tls.createSecureContext({ ca: [...ca, ...tls.getCACertificates('system')] })
  } catch {
    return tls.createSecureContext({ ca }) // the system's store cannot be read
  }
}
