/** How a request ends: by the page's receipt, or by a failure of the client's own. Each runs within a queued step. */
import type { Fields } from '../../../lib/values'
import {
  dropOldest,
  type ErrorCode,
  type Failure,
  failure,
  INTERNAL,
  isErrorCode,
  isTerminalStage,
  type TerminalStage,
} from '../constants'
import {
  type AcceptedRequestRecord,
  type Answer,
  type Handoff,
  observe,
  pendingOf,
  TERMINAL_CACHE_LIMIT,
} from './handoff'

/**
 * When the host changes, waiting requests end with `NO_WINDOW` and the active one, whose window
 * was already open, with `NOT_ATTACHED`.
 */
export const NO_WINDOW = failure('WINDOW_UNAVAILABLE', true)
export const NOT_ATTACHED = failure('ATTACHMENT_FAILED', true)

const WEB_ERROR_CODES = new Map<unknown, ErrorCode>([
  ['request_expired', 'REQUEST_EXPIRED'],
  ['invalid_context', 'MANIFEST_INVALID'],
  ['consume_failed', 'SOURCE_GONE'],
  ['invalid_image_payload', 'MANIFEST_INVALID'],
  ['attachment_injection_failed', 'ATTACHMENT_FAILED'],
  ['attachment_injection_timeout', 'ATTACHMENT_FAILED'],
])

/** A request whose receipt can't be written stays as it was, so that the page may report again. */
export async function takeReceipt(handoff: Handoff, receipt: Fields): Promise<Answer> {
  const { stage } = receipt
  const requestId = String(receipt.requestId)
  if (!isTerminalStage(stage)) return { ok: false, code: 'INVALID_RECEIPT' }
  // A repeated receipt gets the stage that was recorded first, whatever it now claims: after
  // `failed`, any later valid stage is answered with `duplicate: true` and `failed`, and nothing
  // is written.
  const finished = answerIfFinished(handoff, requestId)
  if (finished) return finished

  // Stays undefined for any stage but `failed`, and the steps below take that as success. A failed
  // receipt with `attachment_injection_timeout` gives `ATTACHMENT_FAILED` here, is observed as
  // `WEB_ATTACHMENT_TIMEOUT`, and clears the window with the reason `failed`.
  const errorCode = stage === 'failed' ? receiptErrorCode(receipt) : undefined
  const written = await handoff.store
    .report({ requestId, stage, errorCode, retryable: receipt.retryable === true })
    .catch(error => {
      observeUnwritten(handoff, requestId, INTERNAL)
      throw error
    })
  if (!written.ok) return observeUnwritten(handoff, requestId, written)

  const isTimeout = receipt.code === 'attachment_injection_timeout'
  const reason = isTimeout ? 'WEB_ATTACHMENT_TIMEOUT' : 'WEB_RECEIPT'
  // Has to come before `finish`, which deletes the record from which `observe` takes the context
  // and the original creation time.
  observe(handoff, stage, requestId, errorCode && { reason, code: errorCode })
  finish(handoff, requestId, stage, errorCode && 'failed')
  handoff.log(`[image-handoff] stage=${stage} code=${errorCode ?? 'NONE'}`)
  return { ok: true }
}

export function receiptErrorCode(receipt: Fields): ErrorCode {
  const code = receipt.code || receipt.errorCode
  // The page's own names are translated first, then a code the client already knows passes
  // unchanged, and anything else becomes `ATTACHMENT_FAILED`. So `consume_failed` gives
  // `SOURCE_GONE`. `errorCode` is read only where `code` is missing or empty.
  return WEB_ERROR_CODES.get(code) ?? (isErrorCode(code) ? code : 'ATTACHMENT_FAILED')
}

/** The request is finished whether or not its receipt can be written. Returns the failure. */
export async function failRequest(
  handoff: Handoff,
  requestId: string,
  cause: Failure,
  reason: string,
  nativeErrorCode?: unknown,
): Promise<Failure> {
  // Makes it harmless to fail a request twice. A batch put together before its step ran, as in
  // `onContextInvalidated`, can hold requests that have ended since.
  if (!requestId || handoff.terminal.has(requestId)) return cause
  const { code, retryable } = cause
  // A store that throws is turned into a result, so that `failAll` goes on to the remaining
  // requests and this one is still finished below.
  const written = await handoff.store
    .report({ requestId, stage: 'failed', errorCode: code, retryable })
    .catch(() => INTERNAL)
  observe(handoff, 'failed', requestId, { reason, code, nativeErrorCode })
  if (!written.ok) observeUnwritten(handoff, requestId, written)
  // A cancellation passes its own reason to the work page, such as `user_close` or `superseded`;
  // any other failure tells it just `failed`.
  finish(handoff, requestId, 'failed', code === 'CANCELLED' ? reason : 'failed')
  handoff.log(`[image-handoff] stage=failed code=${code}`)
  return cause
}

export async function failAll(
  handoff: Handoff,
  records: (AcceptedRequestRecord | undefined)[],
  cause: Failure,
  reason: string,
) {
  // One after the other, each receipt settled before the next begins. Gaps are allowed so that
  // callers can pass `handoff.active` without testing it.
  for (const record of records)
    if (record) await failRequest(handoff, record.requestId, cause, reason)
}

export function answerIfFinished({ terminal }: Handoff, requestId: string): Answer | undefined {
  const stage = terminal.get(requestId)
  return stage && { ok: true, duplicate: true, stage }
}

export function rememberFinished({ terminal }: Handoff, requestId: string, stage: TerminalStage) {
  // Setting a key that a `Map` already holds keeps its old position. Deleting it first moves the
  // id to the newest end, so it isn't among the first to be dropped at the limit.
  terminal.delete(requestId)
  dropOldest(terminal.set(requestId, stage), TERMINAL_CACHE_LIMIT)
}

export function clearLoginRequestIfIdle(handoff: Handoff) {
  // One prompt serves all requests that wait for a login, so it is withdrawn only when the last of
  // them has stopped waiting.
  if (pendingOf(handoff).some(record => record.awaiting === 'login')) return
  handoff.loginPrompt?.abort()
  handoff.loginPrompt = undefined
}

/** Without a reason the work page is told nothing. */
function finish(handoff: Handoff, requestId: string, stage: TerminalStage, reason?: string) {
  rememberFinished(handoff, requestId, stage)
  handoff.acceptedRequests.delete(requestId)
  if (handoff.active?.requestId === requestId) {
    handoff.active = undefined
    handoff.windowHost.clearContext(requestId, reason ? { reason } : undefined)
  }
  // Comes after the deletion above; otherwise the request that has just ended would still count as
  // waiting and keep the prompt open.
  clearLoginRequestIfIdle(handoff)
}

function observeUnwritten(handoff: Handoff, requestId: string, cause: Failure): Failure {
  observe(handoff, 'failed', requestId, { reason: 'RECEIPT_WRITE_FAILED', code: cause.code })
  return cause
}
