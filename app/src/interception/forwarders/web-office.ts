/**
 * Fetches the static files of the online document preview, and nothing else: without credentials, within one directory
 * of its CDN, and bounded in time and memory. Some of them hang for half a minute on the plain route.
 */
import type { Sls } from '../../foundation/telemetry/sls'
import { codedError, publicErrorCode } from '../../lib/coded-error'
import { isWebOfficeRequest } from '../classification'
import {
  type Forwarder,
  type InterceptedRequest,
  isBodyless,
  isReadOnly,
  type Log,
  safeUrl,
  withoutHeaders,
} from '../forwarder'
import { NOT_COPIED } from './faithful'
import { type RequestClient, TRANSPORT_ABORTED, type UpstreamAnswer } from './request-client'
import { filterResponseHeaders } from './response-headers'

const WEB_OFFICE_MAX_RESPONSE_BYTES = 20 * 1024 * 1024
const WEB_OFFICE_MAX_TOTAL_BUFFERED_BYTES = 64 * 1024 * 1024
const WEB_OFFICE_REQUEST_TIMEOUT_MS = 45_000
const MAX_REDIRECTS = 20
const NOT_SENT = [...NOT_COPIED, 'authorization', 'proxy-authorization']

/** The code and message of each failure, by the phase in which it ends a request. */
const FAILURES = {
  'scope-boundary': [
    'ERR_WEBOFFICE_SCOPE_BLOCKED',
    'WebOffice request is outside the dedicated static-resource boundary',
  ],
  'preflight-abort': ['ERR_ABORTED', 'WebOffice request was already aborted'],
  'source-abort': ['ERR_ABORTED', 'WebOffice request was aborted'],
  'transport-abort': ['ERR_ABORTED', 'WebOffice transport was aborted'],
  'response-abort': ['ERR_ABORTED', 'WebOffice response was aborted'],
  'request-timeout': ['ERR_WEBOFFICE_TIMEOUT', 'WebOffice request timed out'],
  'redirect-boundary': ['ERR_WEBOFFICE_REDIRECT_BLOCKED', 'WebOffice redirect was blocked (%)'],
  'decoded-size-limit': ['ERR_WEBOFFICE_RESPONSE_TOO_LARGE', 'WebOffice response exceeds % bytes'],
  'buffer-budget': [
    'ERR_WEBOFFICE_BUFFER_BUDGET_EXCEEDED',
    'WebOffice buffered responses exceed % bytes',
  ],
} as const

interface WebOfficeOptions {
  log: Log
  slsLogger: Pick<Sls, 'log'>
  maxResponseBytes?: number
  /** For all bodies together that are being received at one time. */
  maxTotalBufferedBytes?: number
  requestTimeoutMs?: number
}

/** A running request: its phase, and how to stop it. */
interface Progress {
  phase: string
  reservedBytes: number
  stop: AbortController
}

export function createWebOfficeForwarder(
  send: RequestClient,
  {
    log,
    slsLogger,
    maxResponseBytes = WEB_OFFICE_MAX_RESPONSE_BYTES,
    maxTotalBufferedBytes = WEB_OFFICE_MAX_TOTAL_BUFFERED_BYTES,
    requestTimeoutMs = WEB_OFFICE_REQUEST_TIMEOUT_MS,
  }: WebOfficeOptions,
): Forwarder {
  for (const [name, limit] of Object.entries({
    maxResponseBytes,
    maxTotalBufferedBytes,
    requestTimeoutMs,
  }))
    if (!Number.isSafeInteger(limit) || limit < 1)
      throw new RangeError(`${name} must be a positive safe integer`)
  let bufferedBytes = 0

  return async given => {
    const request = { ...given, method: given.method.toUpperCase() }
    const stop = new AbortController()
    const progress: Progress = { phase: 'request-start', reservedBytes: 0, stop }
    const onAbort = () => stop.abort(failure('source-abort'))
    const timer = setTimeout(() => stop.abort(failure('request-timeout')), requestTimeoutMs)
    request.signal?.addEventListener('abort', onAbort)
    try {
      return await forward(request, progress)
    } catch (cause) {
      const error = stop.signal.aborted ? stop.signal.reason : nameAbort(cause, progress.phase)
      stop.abort(error)
      reportFailure(request, error, error?.phase ?? progress.phase)
      throw error
    } finally {
      bufferedBytes -= progress.reservedBytes
      clearTimeout(timer)
      request.signal?.removeEventListener('abort', onAbort)
    }
  }

  async function forward(request: InterceptedRequest, progress: Progress) {
    if (!isInScope(request)) throw failure('scope-boundary')
    if (request.signal?.aborted) throw failure('preflight-abort')
    const { status, headers, body: stream } = await askWithinScope(request, progress)
    const hasBody = request.method !== 'HEAD' && !isBodyless(status)

    progress.phase = 'response-error'
    const chunks: Uint8Array[] = []
    for await (const chunk of stream ?? []) {
      if (!hasBody) continue
      reserve(chunk.length, progress)
      chunks.push(chunk)
    }

    progress.phase = 'build-response'
    const body = Buffer.concat(chunks)
    log(
      `web-office forward ${request.method} ${safeUrl(request.url)} -> ${status} body=${body.length}`,
    )
    return { status, headers: filterResponseHeaders(headers), body: hasBody ? body : null }
  }

  async function askWithinScope(request: InterceptedRequest, progress: Progress) {
    const headers = withoutHeaders(request.headers, NOT_SENT)
    let target = { url: request.url, method: request.method }
    for (let redirects = 0; redirects <= MAX_REDIRECTS; redirects++) {
      const asked = send({ ...target, headers, signal: progress.stop.signal })
      progress.phase = 'request-error'
      const answer: UpstreamAnswer = await asked
      if (!answer.next) return answer
      if (!isInScope(answer.next)) throw failure('redirect-boundary', answer.status)
      target = answer.next
      progress.phase = 'redirect-follow'
    }
    throw new Error('net::ERR_TOO_MANY_REDIRECTS')
  }

  function reserve(size: number, progress: Progress) {
    if (progress.reservedBytes + size > maxResponseBytes)
      throw failure('decoded-size-limit', maxResponseBytes)
    if (bufferedBytes + size > maxTotalBufferedBytes)
      throw failure('buffer-budget', maxTotalBufferedBytes)
    progress.reservedBytes += size
    bufferedBytes += size
  }

  function reportFailure(
    request: InterceptedRequest,
    error: NodeJS.ErrnoException | undefined,
    phase: string,
  ) {
    const [method, url] = [request.method, safeUrl(request.url)]
    const code = error?.code || error?.name || 'ERR_WEBOFFICE_FORWARD'
    log(`web-office forward failed ${method} ${url} phase=${phase} code=${code}`)
    slsLogger.log({
      action: 'web_office_forward_error',
      attr: method,
      ext: url,
      ext1: code,
      ext2: phase,
    })
  }
}

function isInScope({ method, url }: { method: string; url: string }): boolean {
  return isReadOnly(method) && isWebOfficeRequest(url)
}

function failure(phase: keyof typeof FAILURES, figure?: number) {
  const [code, message] = FAILURES[phase]
  return Object.assign(codedError(code, message.replace('%', String(figure))), { phase })
}

/** Electron's own aborts get one code before the answer, and another while the body arrives. */
function nameAbort(error: unknown, phase: string): unknown {
  if (publicErrorCode(error, '') !== TRANSPORT_ABORTED) return error
  if (phase === 'request-error') return failure('transport-abort')
  return phase === 'response-error' ? failure('response-abort') : error
}
