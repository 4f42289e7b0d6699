/** Takes a launched request in. The newest launch wins: over every unfinished request, and over those still on their way. */
import type { AuthProbeResult } from '../auth-state'
import { CANCELLED } from '../constants'
import { answerIfFinished, failAll, failRequest, NO_WINDOW, rememberFinished } from './endings'
import {
  type AcceptedRequestRecord,
  type Answer,
  blockedReason,
  type Handoff,
  isHostUsable,
  isSupported,
  observe,
  probeAuthentication,
  resolveEntry,
  UNAVAILABLE,
  UNKNOWN_AUTH,
} from './handoff'
import { flushPending, queueFlush } from './opening'
import { markAwaitingContext, markAwaitingLogin, requestContext, requestLogin } from './waits'

/** Rejects only when the store's acceptance does. */
export async function requestOpenEntry(handoff: Handoff, requestId: string): Promise<Answer> {
  const settled = answerAtOnce(handoff, requestId)
  if (settled) return settled
  const { acceptedRequests, cancelledRequests } = handoff
  if (requestId && !acceptedRequests.has(requestId) && requestId !== handoff.latestRequestId) {
    handoff.latestRequestId = requestId
    handoff.identityRevision++
    handoff.requestIntentRevision++
  }
  const { requestIntentRevision } = handoff
  const isOvertaken = () =>
    cancelledRequests.has(requestId) ||
    handoff.requestIntentRevision !== requestIntentRevision ||
    handoff.latestRequestId !== requestId
  const auth = handoff.contextEstablished ? UNKNOWN_AUTH : await probeAuthentication(handoff)

  return handoff.queue.run(() => {
    const known = acceptedRequests.get(requestId)
    if (known ? cancelledRequests.has(requestId) : isOvertaken()) {
      queueFlush(handoff) // this launch may have stopped an opening
      return CANCELLED
    }
    return (
      answerAtOnce(handoff, requestId) ??
      (known ? repeat(handoff, known, auth) : admit(handoff, requestId, auth, isOvertaken))
    )
  })
}

function answerAtOnce(handoff: Handoff, requestId: string): Answer | undefined {
  if (isSupported(handoff) && handoff.started && !handoff.disposed)
    return answerIfFinished(handoff, requestId)
  observe(handoff, 'failed', requestId, { reason: blockedReason(handoff), code: UNAVAILABLE.code })
  return UNAVAILABLE
}

async function repeat(
  handoff: Handoff,
  record: AcceptedRequestRecord,
  auth: AuthProbeResult,
): Promise<Answer> {
  const { requestId, awaiting } = record
  if (awaiting === 'context' && needsLogin(handoff, auth)) {
    const failed = record.authFingerprint
      ? await failRequest(handoff, requestId, NO_WINDOW, 'AUTH_CONTEXT_CHANGED')
      : await markAwaitingLogin(handoff, record)
    return failed ?? { ok: true, duplicate: true, stage: 'awaiting_login' }
  }
  if (awaiting === 'login') void requestLogin(handoff, requestId)
  if (awaiting === 'context') requestContext(handoff, requestId)
  return { ok: true, duplicate: true, stage: awaiting ? `awaiting_${awaiting}` : 'accepted' }
}

async function admit(
  handoff: Handoff,
  requestId: string,
  auth: AuthProbeResult,
  isOvertaken: () => boolean,
): Promise<Answer> {
  const { store, acceptedRequests } = handoff
  await failAll(handoff, [...acceptedRequests.values()], CANCELLED, 'superseded')
  const acceptance = await store.accept(requestId).catch(error => {
    observe(handoff, 'failed', requestId, { reason: 'INTERNAL', code: 'INTERNAL' })
    throw error
  })
  if (isOvertaken()) {
    // If this write fails, the caller tries again: it withdraws every request that ends as CANCELLED.
    await store.report({ requestId, stage: 'failed', errorCode: 'CANCELLED' }).catch(() => {})
    rememberFinished(handoff, requestId, 'failed')
    return CANCELLED
  }
  if (!acceptance.ok) {
    observe(handoff, 'failed', requestId, { reason: 'VALIDATION_FAILED', code: acceptance.code })
    return acceptance
  }
  const { context, duplicate, terminal } = acceptance
  if (terminal) {
    rememberFinished(handoff, requestId, terminal)
    return { ok: true, duplicate: true, stage: terminal }
  }

  const record: AcceptedRequestRecord = {
    requestId,
    context,
    originalCreatedAt: context.createdAt,
    bindingKey: handoff.contextEstablished ? resolveEntry(handoff)?.key : undefined,
    authFingerprint: auth.authFingerprint,
  }
  acceptedRequests.set(requestId, record)
  const forLogin = needsLogin(handoff, auth)
  const failed = await (forLogin ? markAwaitingLogin : awaitPageOrOpen)(handoff, record)
  const stage = forLogin ? 'awaiting_login' : 'awaiting_context'
  return failed ?? { ok: true, duplicate, stage, pending: true }
}

async function awaitPageOrOpen(handoff: Handoff, record: AcceptedRequestRecord) {
  const failed = await markAwaitingContext(handoff, record)
  if (failed || !handoff.contextEstablished) return failed
  if (!isHostUsable(handoff))
    return failRequest(handoff, record.requestId, NO_WINDOW, blockedReason(handoff))
  await flushPending(handoff)
}

function needsLogin(handoff: Handoff, auth: AuthProbeResult): boolean {
  return !handoff.contextEstablished && auth.state === 'signed_out'
}
