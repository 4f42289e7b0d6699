/**
 * Downloads one file and computes its MD5 on the way, for components and installers alike.
 * Comparing the result with the offer is the caller's task.
 */
import { createHash, type Hash } from 'node:crypto'
import fs from 'node:fs'
import type { IncomingMessage } from 'node:http'
import path from 'node:path'
import { pipeline } from 'node:stream/promises'
import { type GetOptions, httpGet } from './http-get'
import { errorCode, ResourceUpdateError } from './update-error'

const DEFAULT_DOWNLOAD_TIMEOUT_MS = 60_000
const PROGRESS_INTERVAL_MS = 250
const BUFFER_BYTES = 1024 * 1024

export interface DownloadProgress {
  transferred: number
  total: number | undefined
}

export interface DownloadOptions
  extends Partial<Pick<GetOptions, 'timeoutMs' | 'maxRedirects' | 'signal'>> {
  /** Of the whole file, the bytes of an earlier attempt included. */
  maxBytes?: number
  /** The transfer ends with the first chunk beyond it, which is not written. */
  expectedSize?: number
  /** Continues a partial file, and leaves it behind on a failure. Otherwise the destination must not exist. */
  resume?: boolean
  /** With their colon; they hold for every redirect too. */
  allowedProtocols?: readonly string[]
  onProgress?: (progress: DownloadProgress) => void
}

/**
 * Resolves to the size and the MD5 of the whole file, once it is closed. A transfer that passes the expected size stops
 * there, with a size that is larger.
 */
export async function downloadArchive(
  address: string,
  destination: string,
  options: DownloadOptions = {},
): Promise<{ size: number; md5: string }> {
  const { allowedProtocols, expectedSize, maxRedirects, resume, signal } = options
  if (signal?.aborted) throw cancelled()
  const url = new URL(address)
  checkProtocol(url, allowedProtocols)
  const offset = resume ? await keepResumable(destination, expectedSize) : 0
  const request: GetOptions = {
    headers: offset ? { Range: `bytes=${offset}-` } : {},
    timeoutMs: options.timeoutMs || DEFAULT_DOWNLOAD_TIMEOUT_MS,
    maxRedirects,
    signal,
    checkRedirect: target => checkProtocol(target, allowedProtocols),
    timeoutError: () =>
      new ResourceUpdateError('UPDATE_DOWNLOAD_TIMEOUT', 'update download timed out'),
    redirectLimitMessage: 'too many download redirects',
  }

  let isOpened = false
  try {
    return await httpGet(url, request, async (response, finalUrl) => {
      const start = continuesAt(response, offset) ? offset : 0
      if (!start && response.statusCode !== 200) {
        if (offset) await fs.promises.rm(destination, { force: true })
        throw httpFailure(response, finalUrl)
      }
      await fs.promises.mkdir(path.dirname(destination), { recursive: true })
      const file = await fs.promises.open(destination, start ? 'a' : offset ? 'w' : 'wx')
      isOpened = true
      try {
        const hash = createHash('md5')
        if (start) await hashKeptBytes(hash, destination, start, response)
        const size = await receive(response, file, hash, start, options)
        return { size, md5: hash.digest('hex') }
      } finally {
        await file.close()
      }
    })
  } catch (error) {
    if (isOpened && !resume) await fs.promises.rm(destination, { force: true }).catch(() => {}) // the first failure says more
    if (signal?.aborted) throw cancelled()
    throw isOpened && resume && isCutOff(error) ? interrupted(error) : error
  }
}

/** The number of bytes to continue from; a file that cannot be continued is removed. */
async function keepResumable(file: string, expectedSize = Infinity): Promise<number> {
  const stats = await fs.promises.lstat(file).catch(() => undefined)
  if (stats?.isFile() && stats.size > 0 && stats.size < expectedSize) return stats.size
  await fs.promises.rm(file, { force: true, recursive: true })
  return 0
}

function continuesAt({ statusCode, headers }: IncomingMessage, offset: number): boolean {
  return statusCode === 206 && !!headers['content-range']?.startsWith(`bytes ${offset}-`)
}

/** Reading gigabytes may take longer than the time-out, and that silence is not the server's. */
async function hashKeptBytes(hash: Hash, file: string, length: number, response: IncomingMessage) {
  const { socket } = response
  const { timeout = 0 } = socket
  socket.setTimeout(0)
  const kept = fs.createReadStream(file, { end: length - 1, highWaterMark: BUFFER_BYTES })
  for await (const chunk of kept) hash.update(chunk)
  socket.setTimeout(timeout)
}

async function receive(
  response: IncomingMessage,
  file: fs.promises.FileHandle,
  hash: Hash,
  start: number,
  { maxBytes = Infinity, expectedSize, onProgress }: DownloadOptions,
): Promise<number> {
  const offeredSize = expectedSize ?? Infinity
  let transferred = start
  let reportedAt = -Infinity

  async function* counted() {
    for await (const chunk of response) {
      transferred += chunk.length
      if (transferred > maxBytes) {
        const message = `update download exceeds ${maxBytes} bytes`
        throw new ResourceUpdateError('UPDATE_DOWNLOAD_TOO_LARGE', message)
      }
      if (transferred > offeredSize) return // the caller refuses the size
      hash.update(chunk)
      if (performance.now() - reportedAt >= PROGRESS_INTERVAL_MS) {
        reportedAt = performance.now()
        onProgress?.({ transferred, total: expectedSize })
      }
      yield chunk
    }
  }

  await pipeline(counted, file.createWriteStream({ highWaterMark: BUFFER_BYTES, flush: true }))
  return transferred
}

function checkProtocol({ protocol }: URL, allowed: readonly string[] | undefined) {
  if (!allowed || allowed.includes(protocol)) return
  const message = `update download protocol ${protocol} is not allowed`
  throw new ResourceUpdateError('UPDATE_URL_INVALID', message)
}

function isCutOff(error: unknown): boolean {
  return ['ECONNRESET', 'ERR_STREAM_PREMATURE_CLOSE'].includes(errorCode(error))
}

function httpFailure({ statusCode }: IncomingMessage, url: URL) {
  const message = `update download failed with HTTP ${statusCode}`
  const detail = { statusCode, url: url.href }
  return new ResourceUpdateError('UPDATE_DOWNLOAD_HTTP_FAILED', message, { detail })
}

function interrupted(cause: unknown) {
  const message = 'update download connection closed early'
  return new ResourceUpdateError('UPDATE_DOWNLOAD_INTERRUPTED', message, { cause })
}

function cancelled() {
  return new ResourceUpdateError('UPDATE_DOWNLOAD_CANCELLED', 'update download cancelled')
}
