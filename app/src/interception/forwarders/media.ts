/** Answers a media element's range requests in segments, with headers that make Chromium play them inline. */
import type { Sls } from '../../foundation/telemetry/sls'
import {
  type Forwarder,
  HOLD_MS,
  headerOf,
  type InterceptedRequest,
  isBodyless,
  type Log,
  type ResponseHeaders,
  readWithin,
  safeUrl,
  withoutHeaders,
} from '../forwarder'
import { NOT_COPIED } from './faithful'
import { describeError, type RequestClient, sendFollowing } from './request-client'
import { filterResponseHeaders } from './response-headers'

/** About 16 s of video at 1 Mbit/s. Smaller segments show the first frame sooner, but need more requests. */
const MEDIA_SEGMENT_SIZE = 2 * 1024 * 1024

const MEDIA_TYPES = new Map([
  ['mov', 'video/quicktime'],
  ['webm', 'video/webm'],
  ['mkv', 'video/x-matroska'],
  ['avi', 'video/x-msvideo'],
  ['ogv', 'video/ogg'],
  ['mp3', 'audio/mpeg'],
  ['m4a', 'audio/mp4'],
  ['aac', 'audio/aac'],
  ['wav', 'audio/wav'],
  ['ogg', 'audio/ogg'],
  ['oga', 'audio/ogg'],
  ['flac', 'audio/flac'],
  ['opus', 'audio/opus'],
])
/** For mp4, m4v and all extensions that aren't listed. */
const DEFAULT_MEDIA_TYPE = 'video/mp4'

export function createStreamingMediaForwarder(
  send: RequestClient,
  { log, slsLogger }: { log: Log; slsLogger: Pick<Sls, 'log'> },
): Forwarder {
  return async request => {
    const url = safeUrl(request.url)
    const { status, headers, body: stream, redirectedTo, next } = await ask(request, url)
    const encoding = headerOf(headers, 'content-encoding').toLowerCase()
    const shown = (name: string) => headerOf(headers, name) || '?'
    log(
      `media fwd response ${url} → ${status} enc=${encoding || '(none)'} cl=${shown('content-length')} cr=${shown('content-range')} ar=${shown('accept-ranges')} ct=${shown('content-type')}`,
    )

    const bytes = await readWithin(MEDIA_SEGMENT_SIZE, stream, { maxMs: HOLD_MS }).catch(error => {
      const what = encoding ? '(compressed) res' : 'segment'
      log(`media fwd ${what} error ${url}: ${describeError(error)}`)
      throw error
    })
    const size = bytes instanceof ReadableStream ? 'streamed' : bytes.length
    const body = isBodyless(status) ? null : bytes
    if (encoding) {
      log(`media fwd buffered+decompressed ${url}: ${size} bytes`)
      return { status, headers: filterResponseHeaders(headers), body, redirectedTo, next }
    }
    log(`media fwd segment ${url}: ${size} bytes → ${status}`)
    const fixed = fixMediaResponseHeaders(headers, request.url)
    return { status, headers: fixed, body, redirectedTo, next }
  }

  /** Without cookies: storage addresses carry their authorisation in the query. */
  async function ask(request: InterceptedRequest, shownUrl: string) {
    const { url, method, headers: given, signal, isUntrusted } = request
    log(`media fwd start ${method} ${shownUrl} range=${given.range || '(none)'}`)
    const headers = withoutHeaders(given, NOT_COPIED)
    if (given.range) headers.range = clampMediaRange(given.range)
    if (headers.range !== given.range)
      log(`media fwd clamp-range ${shownUrl}: ${given.range} → ${headers.range}`)
    const onSkippedHeaders = (entries: string[]) =>
      log(`media fwd setHeader skipped: ${entries.join(', ')} <- ${shownUrl}`)
    try {
      return await sendFollowing(send, {
        url,
        method,
        headers,
        signal,
        isUntrusted,
        onSkippedHeaders,
      })
    } catch (error) {
      log(`media fwd error ${shownUrl}: ${describeError(error)}`)
      slsLogger.log({ action: 'media_forward_error', attr: shownUrl, ext: describeError(error) })
      throw error
    }
  }
}

/** An open range would bring the whole file before the first frame. A bounded range is never changed. */
export function clampMediaRange(range: string): string {
  const [, start] = /^bytes=(\d+)-$/i.exec(range.trim()) ?? []
  return start ? `bytes=${BigInt(start)}-${BigInt(start) + BigInt(MEDIA_SEGMENT_SIZE - 1)}` : range
}

/** Storage labels media as attachments of no particular type, which Chromium would download instead of playing. */
export function fixMediaResponseHeaders(given: ResponseHeaders, url: string): ResponseHeaders {
  const flags = { keepContentLength: true, stripContentDisposition: true }
  const headers = filterResponseHeaders(given, flags)
  if (/^(video|audio)\//i.test(headerOf(headers, 'content-type'))) return headers
  const [, extension = ''] = /\.([a-z\d]+)$/i.exec(URL.parse(url)?.pathname ?? '') ?? []
  const name = Object.keys(headers).find(key => key.toLowerCase() === 'content-type')
  const type = MEDIA_TYPES.get(extension.toLowerCase()) ?? DEFAULT_MEDIA_TYPE
  return { ...headers, [name ?? 'content-type']: type }
}
