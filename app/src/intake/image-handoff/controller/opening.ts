/** Opens the work window for a waiting request, and gives its page a fresh token when the page asks for its context. */
import { type Failure, INTERNAL } from '../constants'
import { clearLoginRequestIfIdle, failRequest, NO_WINDOW } from './endings'
import {
  type AcceptedRequestRecord,
  type Handoff,
  hasOtherLogin,
  isHostUsable,
  observe,
  pendingOf,
  probeAuthentication,
  resolveEntry,
} from './handoff'
import { markAwaitingContext } from './waits'

const SOURCE_GONE = { ok: false, code: 'SOURCE_GONE' } as const

export interface Preparation {
  requestId: string
  /**
   * The key of the workspace page for which the window was opened. It must match both the record's
   * `entryKey` and the page bound now.
   */
  entryKey: string
  /** Whether the window still holds this request. */
  isCurrent(): boolean
}

/** A request keeps its place until it has opened or failed. A change of identity leaves it to that change's own step. */
export async function flushPending(handoff: Handoff) {
  const { identityRevision } = handoff
  const isUnchanged = () => handoff.identityRevision === identityRevision
  for (const record of pendingOf(handoff)) {
    // Tested before each record, because opening the previous one may have taken a while. With A,
    // B and C waiting, if A fails to open and B opens, B is now active and C keeps its place.
    if (handoff.active || !isHostUsable(handoff) || !isUnchanged()) return
    await openAccepted(handoff, record, isUnchanged)
  }
}

/** For a step after which the next request may open. */
export function queueFlush(handoff: Handoff) {
  // Not awaited, since callers may be inside a step themselves, and a step that awaited a later
  // one would block the queue for good.
  if (pendingOf(handoff).length) void handoff.queue.run(() => flushPending(handoff))
}

export async function failActiveAndAdvance(
  handoff: Handoff,
  requestId: string,
  ...cause: [cause: Failure, reason: string, nativeErrorCode?: unknown]
) {
  // Read before the failure is recorded, because `failRequest` clears `handoff.active`. The next
  // request opens only if the one that failed held the window and no change of identity came in
  // between.
  const { active, identityRevision } = handoff
  await failRequest(handoff, requestId, ...cause)
  const isUnchanged = !handoff.disposed && handoff.identityRevision === identityRevision
  if (active?.requestId === requestId && isUnchanged) await flushPending(handoff)
}

export async function prepareImageHandoff(handoff: Handoff, preparation: Preparation) {
  const { store, identityRevision, active: record } = handoff
  const { requestId } = preparation
  // A page that asks for a request which is no longer its own, or asks a second time, is turned
  // away here without ending any request.
  if (record?.requestId !== requestId || !isAwaitedBy(handoff, record, preparation))
    return SOURCE_GONE
  const isUnchanged = () => !handoff.disposed && handoff.identityRevision === identityRevision
  // Ends the request as `NO_WINDOW` in the store, while the page that asked is told `SOURCE_GONE`.
  const giveUp = (reason: string) =>
    failRequest(handoff, requestId, NO_WINDOW, reason).then(() => SOURCE_GONE)
  observe(handoff, 'context_requested', requestId)

  if (record.authFingerprint) {
    const isSameLogin = !hasOtherLogin(record, await probeAuthentication(handoff))
    // The probe takes time, so the login, the revision and the window are all tested after it,
    // before the store is asked for a new context.
    if (!isSameLogin || !isUnchanged() || !holds(preparation.isCurrent))
      return giveUp('AUTH_CONTEXT_CHANGED')
  }
  const { resumeFromLogin } = record
  const reissue = resumeFromLogin ? store.reissueAfterLogin : store.reissueAfterContext
  const reissued = await reissue(requestId).catch(() => INTERNAL)
  if (!reissued.ok) {
    const reason = resumeFromLogin ? 'LOGIN_REISSUE_FAILED' : 'CONTEXT_REISSUE_FAILED'
    await failRequest(handoff, requestId, reissued, reason)
    // The failed request has released the window, so the next may open. This runs within a step,
    // hence a queued flush and not a direct one.
    queueFlush(handoff)
    return { ok: false, code: reissued.code }
  }
  // Tested again after the store's answer: the page or the account may have changed during the
  // wait, and the fresh context must not reach a page that no longer holds the request.
  if (!isUnchanged() || !isAwaitedBy(handoff, record, preparation))
    return giveUp('CONTEXT_INVALIDATED')

  record.context = reissued.context
  // From here `isAwaitedBy` is false for this record, so its context is handed out once. The
  // record stays active until a receipt or a failure ends it.
  record.awaiting = undefined
  clearLoginRequestIfIdle(handoff)
  observe(handoff, 'accepted', requestId)
  if (resumeFromLogin) observe(handoff, 'login_resumed', requestId, { reason: 'LOGIN_RESUMED' })
  return { ok: true, context: launchContextOf(record) }
}

async function openAccepted(
  handoff: Handoff,
  record: AcceptedRequestRecord,
  isUnchanged: () => boolean,
) {
  const { requestId } = record
  const giveUp = (reason: string) => failRequest(handoff, requestId, NO_WINDOW, reason)
  // Only a request accepted with a login fingerprint is probed; the others open without that wait.
  const isSameLogin =
    !record.authFingerprint || !hasOtherLogin(record, await probeAuthentication(handoff))
  if (handoff.disposed) return giveUp('DISPOSED')
  if (!isSameLogin) return giveUp('AUTH_CONTEXT_CHANGED')
  // A result means that the request has already ended with a failure, so nothing is left to open.
  // One already waiting for the context skips the write.
  if (record.awaiting !== 'context' && (await markAwaitingContext(handoff, record))) return
  // The request isn't failed here: it stays pending, and the step of the change that raised the
  // revision decides what becomes of it.
  if (handoff.disposed || !isUnchanged()) return

  const entry = resolveEntry(handoff)
  if (!entry) return giveUp('ENTRY_URL_UNAVAILABLE')
  const { windowHost, windowCallbacks } = handoff
  // A refusal and an exception count the same. `active` is set only after success, so a failed
  // opening leaves the place free for the next request in `flushPending`.
  if (!holds(() => windowHost.open(launchContextOf(record), entry, windowCallbacks).ok))
    return giveUp('WINDOW_OPEN_FAILED')
  handoff.active = record
  // The page can't be answered before this is set, even if it asks at once: `prepareImageHandoff`
  // is queued and starts only after the present step.
  record.entryKey = entry.key
  observe(handoff, 'window_opened', requestId)
  handoff.log('[image-handoff] stage=awaiting_context')
}

function isAwaitedBy(
  handoff: Handoff,
  record: AcceptedRequestRecord,
  { entryKey, isCurrent }: Preparation,
): boolean {
  const entry = resolveEntry(handoff)
  return (
    handoff.active === record &&
    record.awaiting === 'context' &&
    record.entryKey === entryKey &&
    entry?.key === entryKey &&
    holds(entry.isValid) &&
    holds(isCurrent)
  )
}

function launchContextOf({ context }: AcceptedRequestRecord) {
  return { type: 'image_handoff' as const, ...context }
}

/** Asking a window or a frame that is gone can throw. */
function holds(ask: () => boolean): boolean {
  try {
    return ask()
  } catch {
    return false
  }
}
