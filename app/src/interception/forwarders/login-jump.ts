/**
 * A login ends on a small jump page that calls its parent window; if that page never finishes loading, the login never
 * completes. This bounds it in time and size and serves a page of its own when none arrives. It never logs the address.
 */
import type { Sls } from '../../foundation/telemetry/sls'
import { codedError } from '../../lib/coded-error'
import {
  discard,
  type Forwarder,
  headerOf,
  type InterceptedRequest,
  type InterceptedResponse,
  type Log,
} from '../forwarder'
import {
  CALLBACK_PATTERN,
  VKPASS_PSP_FALLBACK_HTML,
  VKPASS_PSP_FALLBACK_VERSION,
} from './login-jump-fallback'

/** For the whole exchange, headers and body. */
export const VKPASS_PSP_JUMP_TIMEOUT_MS = 3000
const VKPASS_PSP_JUMP_MAX_RESPONSE_BYTES = 128 * 1024
/** What the login system's real page contains. */
const PAGE_MARKS = ['psp_jump_white_list.js', 'validateCallback', 'location.search']

const PAGE_HEADERS = {
  'Cache-Control': 'no-store',
  'Content-Type': 'text/html; charset=utf-8',
  'Referrer-Policy': 'no-referrer',
  'X-Content-Type-Options': 'nosniff',
}
const FALLBACK_HEADERS = {
  ...PAGE_HEADERS,
  'Content-Security-Policy':
    "default-src 'none'; script-src 'unsafe-inline'; base-uri 'none'; form-action 'none'",
  'X-Orvo-VKPass-Fallback': VKPASS_PSP_FALLBACK_VERSION,
}

interface LoginJumpOptions {
  log: Log
  slsLogger: Pick<Sls, 'log'>
  timeoutMs?: number
}

interface Verdict {
  outcome: 'remote_success' | 'remote_rejected'
  reason?: string
  status: number
  body?: Buffer
}

/** The forwarder never rejects. It passes on a refusal by the server. Without an answer it sends the fallback page. */
export function createVkpassPspJumpForwarder(
  fetch: Forwarder,
  { log, slsLogger, timeoutMs = VKPASS_PSP_JUMP_TIMEOUT_MS }: LoginJumpOptions,
): Forwarder {
  return async function forwardVkpassPspJump(request): Promise<InterceptedResponse> {
    const isHead = request.method === 'HEAD'
    const record = recorderFor(request.url)
    if (!isHead && !isAllowedVkpassCallback(queryValue(request.url, 'fun'))) {
      record('fallback_rejected', 'invalid_callback')
      return { status: 400, headers: PAGE_HEADERS, body: null }
    }

    const upstream = new AbortController()
    const deadline = Promise.withResolvers<never>()
    let timedOut = false
    const timer = setTimeout(() => {
      timedOut = true
      const error = codedError('VKPASS_PSP_TIMEOUT', 'VKPass psp_jump timeout')
      upstream.abort(error)
      deadline.reject(error)
    }, timeoutMs)
    try {
      // Raced, so that the answer is on time even when the fetch or its stream ignores the abort.
      const verdict = await Promise.race([askUpstream(request, upstream), deadline.promise])
      record(verdict.outcome, verdict.reason)
      return { status: verdict.status, headers: PAGE_HEADERS, body: verdict.body ?? null }
    } catch {
      if (timedOut) record('remote_timeout', 'body_timeout')
      else record('remote_error', 'transport_error')
      log(`vkpass psp_jump ${timedOut ? 'timeout' : 'transport error'}; serving audited fallback`)
      record('fallback_success')
      const body = isHead ? null : Buffer.from(VKPASS_PSP_FALLBACK_HTML)
      return { status: 200, headers: FALLBACK_HEADERS, body }
    } finally {
      clearTimeout(timer)
    }
  }

  async function askUpstream(
    request: InterceptedRequest,
    upstream: AbortController,
  ): Promise<Verdict> {
    const signal = AbortSignal.any([upstream.signal, ...(request.signal ? [request.signal] : [])])
    const { status, headers, body } = await fetch({ ...request, signal })
    const withoutBody = (verdict: Verdict) => {
      discard(body)
      return verdict
    }
    if (status < 200 || status > 299) return withoutBody(rejected(`http_${status}`, status))
    if (!/text\/html/i.test(headerOf(headers, 'content-type')))
      return withoutBody(rejected('unexpected_mime'))
    if (request.method === 'HEAD') return withoutBody({ outcome: 'remote_success', status })
    if (!body || status === 204 || status === 205)
      throw codedError('VKPASS_PSP_EMPTY_BODY', 'VKPass psp_jump response has no body')
    return readPage(
      body instanceof Uint8Array ? new Blob([body.slice()]).stream() : body,
      status,
      upstream,
    )
  }

  function recorderFor(url: string) {
    const { loginAttemptId, authTraceId } = vkpassCorrelation(url)
    const fields = { ext1: VKPASS_PSP_FALLBACK_VERSION, ext2: loginAttemptId, ext3: authTraceId }
    return (outcome: string, reason = '') =>
      slsLogger.log({ action: 'vkpass_psp_jump', attr: outcome, ext: reason, ...fields })
  }
}

/** Stops reading at the end of the document: the server may keep its connection open long after it. */
async function readPage(
  stream: ReadableStream<Uint8Array>,
  status: number,
  upstream: AbortController,
) {
  let body = Buffer.alloc(0)
  const judge = (reason?: string): Verdict =>
    isExpectedVkpassPspHtml(body)
      ? { outcome: 'remote_success', reason, status, body }
      : rejected('unexpected_content')
  try {
    for await (const chunk of stream.values({ preventCancel: true })) {
      if (body.length + chunk.length > VKPASS_PSP_JUMP_MAX_RESPONSE_BYTES) {
        upstream.abort(codedError('VKPASS_PSP_BODY_TOO_LARGE', 'VKPass psp_jump body too large'))
        return rejected('body_too_large')
      }
      body = Buffer.concat([body, chunk])
      if (isCompleteVkpassPspHtml(body)) return judge('document_complete')
    }
    return judge()
  } finally {
    discard(stream)
  }
}

function rejected(reason: string, status = 502): Verdict {
  return { outcome: 'remote_rejected', reason, status }
}

function vkpassCorrelation(url: string) {
  const idOf = (name: string) => /^[\w-]{1,128}$/.exec(queryValue(url, name))?.[0] ?? ''
  return { loginAttemptId: idOf('loginAttemptId'), authTraceId: idOf('authTraceId') }
}

const queryValue = (url: string, name: string) => URL.parse(url)?.searchParams.get(name) ?? ''
const isAllowedVkpassCallback = (name: string) => CALLBACK_PATTERN.test(name)
const isCompleteVkpassPspHtml = (body: Buffer) => /<\/html>\s*$/i.test(body.toString())
const isExpectedVkpassPspHtml = (body: Buffer) => PAGE_MARKS.every(mark => body.includes(mark))
