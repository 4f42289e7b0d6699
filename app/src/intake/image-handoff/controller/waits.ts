/** The two things that a request may wait for: the workspace page's context, and the user's login. */
import { quietly } from '../../../lib/quietly'
import { type Failure, INTERNAL } from '../constants'
import { clearLoginRequestIfIdle, failAll, failRequest, NO_WINDOW } from './endings'
import { type AcceptedRequestRecord, type Handoff, observe, pendingOf } from './handoff'

/** Returns the failure with which the request has ended instead, if any. */
export async function markAwaitingContext(
  handoff: Handoff,
  record: AcceptedRequestRecord,
): Promise<Failure | undefined> {
  const { requestId } = record
  const written = await handoff.store.awaitContext(requestId).catch(() => INTERNAL)
  if (!written.ok) return failRequest(handoff, requestId, written, 'CONTEXT_PENDING')
  record.resumeFromLogin ||= record.awaiting === 'login'
  record.awaiting = 'context'
  clearLoginRequestIfIdle(handoff)
  requestContext(handoff, requestId)
  observe(handoff, 'queued', requestId, { reason: 'CONTEXT_PENDING' })
}

/** Returns the failure with which the request has ended instead, if any. */
export async function markAwaitingLogin(
  handoff: Handoff,
  record: AcceptedRequestRecord,
): Promise<Failure | undefined> {
  const { requestId } = record
  const written = await handoff.store.awaitLogin(requestId).catch(() => INTERNAL)
  if (!written.ok) return failRequest(handoff, requestId, written, 'LOGIN_OPEN_FAILED')
  record.awaiting = 'login'
  observe(handoff, 'awaiting_login', requestId, { reason: 'LOGIN_REQUIRED' })
  void requestLogin(handoff, requestId)
}

export function requestContext(handoff: Handoff, requestId: string) {
  quietly(() => handoff.onContextPending({ requestId }))
}

/** A delivered prompt changes nothing: the wait ends when the page sets its context. Never await this in a step. */
export async function requestLogin(handoff: Handoff, requestId: string) {
  handoff.loginPrompt ??= new AbortController()
  const { signal } = handoff.loginPrompt
  const prompt = async () => (await handoff.onLoginRequired({ requestId, signal })).ok
  if (await prompt().catch(() => false)) return
  await handoff.queue.run(async () => {
    if (signal.aborted) return
    const waiters = pendingOf(handoff).filter(record => record.awaiting === 'login')
    await failAll(handoff, waiters, NO_WINDOW, 'LOGIN_OPEN_FAILED')
  })
}
