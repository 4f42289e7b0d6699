/** Ties an image from an outside viewer to one document of the work window, and to no other. */

import { sameUnderlyingFrame } from '../../intake/image-handoff/work-source'
import { topFrame } from '../../lib/frames'
import type { Sender } from '../../lib/message-handlers'
import { quietly } from '../../lib/quietly'
import { CHANNELS } from '../channels'
import type { HandoffCallbacks, HandoffContext, WorkPage } from '../contracts'
import { OK, type Refusal, refusal } from '../records'
import { pushToPage } from '../windows/page-records'
import type { ImageHandoffBinding, QuickChatRecord } from './quick-chat-record'
import { originOf } from './surface-address'

/** After these the page can't be trusted to be what it was, and the next open replaces the window. */
const SPOILING_REASONS = ['CONTEXT_INVALIDATED', 'WINDOW_LOAD_FAILED']

/**
 * Tolerates missing arguments despite the types. The other callbacks are optional. `isPageValid`
 * comes last, because it calls into the work page, whose `isValid` must be known to be worth
 * calling.
 */
export function isValidHandoff(
  context: HandoffContext,
  workPage: WorkPage,
  callbacks: HandoffCallbacks,
): boolean {
  const texts = [context?.requestId, context?.fileToken, workPage?.key, workPage?.url]
  const required = [callbacks?.onConsumeImageHandoff, callbacks?.onReportImageHandoffReceipt]
  return (
    context?.type === 'image_handoff' &&
    texts.every(text => typeof text === 'string') &&
    required.every(callback => typeof callback === 'function') &&
    isPageValid(workPage)
  )
}

export function bindImageHandoff(
  record: QuickChatRecord,
  context: HandoffContext,
  workPage: WorkPage,
  callbacks: HandoffCallbacks,
) {
  // Has to come before the new binding is stored, as it clears whatever the record holds. The
  // earlier owner hears that its image is gone, and its launch context is removed.
  invalidateImageHandoff(record, 'SOURCE_GONE')
  record.onCancelImageHandoffs = callbacks.onCancelImageHandoffs ?? record.onCancelImageHandoffs
  // The generation is a snapshot. If it is 3 here and the record later stands at 4, `isBound`
  // fails and the image can't reach the newer document.
  const binding: ImageHandoffBinding = {
    context,
    workPage,
    callbacks,
    trustedOrigin: originOf(workPage.url),
    prepared: false,
    documentGeneration: record.documentGeneration,
  }
  record.imageHandoff = binding
  // Outlives the binding: it is cleared only when an invalidation asks for `releaseOwner`.
  record.imageOwner = { requestId: context.requestId, bindingKey: workPage.key }
  record.launchContexts.add({ type: 'image_handoff', requestId: context.requestId })
}

/**
 * Asks for the same frame and also the same origin, since a frame stays in its place while it
 * navigates. Without a known origin the answer is no, so two unknown ones never count as equal.
 */
export function imageHandoffAuthorized(
  { imageHandoff, page }: QuickChatRecord,
  sender: Sender,
): boolean {
  return (
    !!imageHandoff?.trustedOrigin &&
    isPageValid(imageHandoff.workPage) &&
    sameUnderlyingFrame(sender, topFrame(page)) &&
    originOf(sender.url) === imageHandoff.trustedOrigin
  )
}

export async function prepareImageHandoff(
  record: QuickChatRecord,
): Promise<{ ok: true } | Refusal> {
  const binding = record.imageHandoff
  if (!binding || !isBound(record, binding)) return refusal('SOURCE_GONE')
  // Calls that overlap share one preparation. The promise is kept after a refusal too, so a
  // binding is prepared once and not tried again.
  binding.preparePromise ??= prepare(record, binding).catch(() => refusal('SOURCE_GONE'))
  return binding.preparePromise
}

export async function prepareAndPush(record: QuickChatRecord) {
  const binding = record.imageHandoff
  await undefined // the service notes which window it has opened once that call has returned
  if (!binding || record.imageHandoff !== binding) return
  const { ok } = await prepareImageHandoff(record)
  // Preparing takes time, so the binding is checked again. Its context is read only now, because
  // `prepare` may have replaced it.
  if (ok && isCurrent(record, binding))
    pushToPage(record, CHANNELS.ENTRY_CONTEXT_CHANGED, binding.context)
}

/** Returns whether a binding was ended. */
export function invalidateImageHandoff(
  record: QuickChatRecord,
  reason: string,
  { notify = true, releaseOwner = false, notifyWeb = reason !== 'COMPLETED' } = {},
): boolean {
  const binding = record.imageHandoff
  // Cleared before anyone is told, so a callback that calls this function again finds no binding
  // and returns false.
  record.imageHandoff = null
  if (releaseOwner) record.imageOwner = null
  if (!binding) return false
  const { requestId } = binding.context
  if (SPOILING_REASONS.includes(reason)) record.requiresReload = true
  record.launchContexts.remove(requestId)
  // A completed handoff isn't announced to the page as cancelled, unless the caller asks for it.
  if (notifyWeb)
    pushToPage(record, CHANNELS.ENTRY_CONTEXT_CHANGED, {
      type: 'image_handoff_cancel',
      requestId,
      reason,
    })
  if (notify) quietly(() => binding.callbacks.onContextInvalidated?.(requestId, reason))
  return true
}

async function prepare(record: QuickChatRecord, binding: ImageHandoffBinding) {
  if (binding.callbacks.onPrepareImageHandoff) {
    const answer = await binding.callbacks.onPrepareImageHandoff({
      requestId: binding.context.requestId,
      entryKey: binding.workPage.key,
      // Lets the callback find out during its own work that the image is no longer wanted.
      isCurrent: () => isCurrent(record, binding),
    })
    if (!answer?.ok || !answer.context || !isCurrent(record, binding))
      return refusal(answer?.code || 'SOURCE_GONE')
    // From here on, pushes and a later invalidation use this context, including its `requestId`.
    binding.context = { ...answer.context, type: 'image_handoff' }
  }
  binding.prepared = true
  return OK
}

function isBound(record: QuickChatRecord, binding: ImageHandoffBinding): boolean {
  return record.imageHandoff === binding && record.documentGeneration === binding.documentGeneration
}

function isCurrent(record: QuickChatRecord, binding: ImageHandoffBinding): boolean {
  return isBound(record, binding) && isPageValid(binding.workPage)
}

function isPageValid(workPage: WorkPage): boolean {
  try {
    return workPage.isValid()
  } catch {
    // A check that throws counts as a page that is no longer valid.
    return false
  }
}
