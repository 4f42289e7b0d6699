/**
 * Fetches a document or image that the client is asked to open by a link. It is a plain HTTPS request, without the
 * browsing session and its login. The copy stays in a folder of its own; a failure leaves nothing behind.
 */
import fs from 'node:fs'
import type { IncomingMessage } from 'node:http'
import https from 'node:https'
import path from 'node:path'
import { pipeline } from 'node:stream/promises'
import { codedError, publicErrorCode } from '../../lib/coded-error'
import { isDownloadCode } from './download-errors'
import { chooseFileName, isHttpsFileUrl } from './remote-file'

const DOWNLOAD_TIMEOUT_MS = 60_000
export const MAX_DOCUMENT_DOWNLOAD_BYTES = 256 * 1024 * 1024

const MAX_REDIRECTS = 5
const REDIRECTS = [301, 302, 303, 307, 308]
const PAGE_TYPES = ['text/html', 'application/xhtml+xml']

export interface DownloaderOptions {
  getDirectory: () => string
  request?: (
    url: string,
    options: https.RequestOptions,
    onResponse: (response: IncomingMessage) => void,
  ) => ReturnType<typeof https.get>
  timeoutMs?: number
}

export interface DownloadOptions {
  maxBytes: number
  /** Its keys are the accepted extensions. */
  formats: object
  signal?: AbortSignal
}

export function createExternalOpenDownloader({
  getDirectory,
  request = https.get,
  timeoutMs = DOWNLOAD_TIMEOUT_MS,
}: DownloaderOptions) {
  const running = new Set<Promise<unknown>>()
  const disposed = new AbortController()

  return {
    /** Resolves with the copy's path; rejects with one of the download codes. */
    download(url: string, options: DownloadOptions): Promise<string> {
      const job = downloadInTime(url, options).finally(() => running.delete(job))
      running.add(job)
      return job
    },

    async dispose() {
      disposed.abort()
      await Promise.allSettled(running)
    },
  }

  async function downloadInTime(url: string, options: DownloadOptions) {
    const late = new AbortController()
    const timer = setTimeout(() => late.abort(), timeoutMs)
    const signal = AbortSignal.any([disposed.signal, late.signal, options.signal ?? []].flat())
    try {
      return await fetchCopy(url, { ...options, signal })
    } catch (error) {
      if (signal.aborted)
        throw codedError(
          signal.reason === late.signal.reason ? 'DOWNLOAD_TIMEOUT' : 'DOWNLOAD_CANCELLED',
        )
      const code = publicErrorCode(error, '')
      throw codedError(isDownloadCode(code) ? code : 'DOWNLOAD_FAILED')
    } finally {
      clearTimeout(timer)
    }
  }

  async function fetchCopy(
    firstUrl: string,
    { maxBytes, formats, signal }: Required<DownloadOptions>,
  ) {
    if (!Number.isSafeInteger(maxBytes) || maxBytes < 1) throw codedError('DOWNLOAD_FAILED')
    if (!isHttpsFileUrl(firstUrl)) throw codedError('INVALID_URL')
    const { response, finalUrl } = await followRedirects(firstUrl, signal)
    let folder: string | undefined
    try {
      const declaredBytes = checkAnswer(response, maxBytes)
      const disposition = response.headers['content-disposition'] ?? ''
      const name = chooseFileName({ disposition, finalUrl, firstUrl }, formats)
      const directory = getDirectory()
      await fs.promises.mkdir(directory, { recursive: true })
      folder = await fs.promises.mkdtemp(path.join(directory, 'copy-'))
      const part = path.join(folder, '.download.part')
      const bytes = await store(response, part, maxBytes, signal)
      if (bytes === 0 || bytes !== (declaredBytes ?? bytes)) throw codedError('DOWNLOAD_FAILED')
      await fs.promises.rename(part, path.join(folder, name))
      signal.throwIfAborted()
      return path.join(folder, name)
    } catch (error) {
      response.destroy()
      if (folder) await fs.promises.rm(folder, { recursive: true, force: true, maxRetries: 3 })
      throw error
    }
  }

  async function followRedirects(firstUrl: string, signal: AbortSignal) {
    for (let url = firstUrl, redirects = 0; ; redirects++) {
      signal.throwIfAborted()
      const response = await new Promise<IncomingMessage>((resolve, reject) => {
        request(url, { signal, headers: { 'Accept-Encoding': 'identity' } }, resolve).on(
          'error',
          reject,
        )
      })
      if (!REDIRECTS.includes(response.statusCode!)) return { response, finalUrl: url }
      response.destroy()
      const { location } = response.headers
      const next = location && URL.parse(location, url)?.href
      if (redirects === MAX_REDIRECTS || !isHttpsFileUrl(next))
        throw codedError('DOWNLOAD_REDIRECT')
      url = next
    }
  }
}

/** Returns the declared length, if there is one. */
function checkAnswer(
  { statusCode, headers }: IncomingMessage,
  maxBytes: number,
): number | undefined {
  if (statusCode !== 200) throw codedError('DOWNLOAD_HTTP')
  const type = (headers['content-type'] ?? '').split(';')[0]!.trim().toLowerCase()
  const encoding = headers['content-encoding'] ?? 'identity'
  if (PAGE_TYPES.includes(type) || encoding !== 'identity') throw codedError('DOWNLOAD_NOT_FILE')
  const length = headers['content-length']
  if (length === undefined) return
  if (!/^\d+$/.test(length) || !Number.isSafeInteger(Number(length)))
    throw codedError('DOWNLOAD_FAILED')
  if (Number(length) > maxBytes) throw codedError('FILE_TOO_LARGE')
  return Number(length)
}

/** Returns the number of bytes. The file is opened first, so that no late open can outlive a failure's clean-up. */
async function store(body: IncomingMessage, file: string, maxBytes: number, signal: AbortSignal) {
  let bytes = 0
  async function* counted(chunks: AsyncIterable<Buffer>) {
    for await (const chunk of chunks) {
      bytes += chunk.length
      if (bytes > maxBytes) throw codedError('FILE_TOO_LARGE')
      yield chunk
    }
  }
  const handle = await fs.promises.open(file, 'wx', 0o600)
  try {
    await pipeline(counted(body), handle.createWriteStream(), { signal })
  } finally {
    await handle.close()
  }
  return bytes
}
