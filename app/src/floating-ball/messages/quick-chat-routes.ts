/** The requests of the quick-chat page. */
import type { Sender } from '../../lib/message-handlers'
import { type Fields, textOf } from '../../lib/values'
import { CHANNELS } from '../channels'
import type { MessageHost, PageRecord, WindowCallbacks } from '../contracts'
import { type HandoffCancelReason, OK, refusal } from '../records'
import { validSessionTarget } from '../settings/open-main-target'
import { INVALID_ARGUMENT, isOneOf, present, type Route } from './route'

export const IMAGE_HANDOFF_CANCEL_REASONS = ['user_close', 'new_conversation', 'open_main'] as const
/**
 * All of these are optional in a receipt, but any other key has the request refused. The handler
 * still insists on a matching `requestId`.
 */
const RECEIPT_KEYS = ['version', 'requestId', 'stage', 'code', 'errorCode', 'retryable']
const VOICE_COMMANDS = ['submit', 'accepted', 'answerStopped', 'error', 'supersede']
const VOICE_ERRORS = ['AUTH_REQUIRED', 'WINDOW_FAILED', 'SEND_UNKNOWN']
const SOURCE_GONE = refusal('SOURCE_GONE')

/**
 * All these routes belong to the `entry` surface, which the local `route` helper fills in. State
 * lives in the page's record, so the handlers work on whichever record the request came with.
 */
export function quickChatRoutes(host: MessageHost, callbacks: WindowCallbacks): Route[] {
  const route = (
    channel: Route['channel'],
    keys: Route['keys'],
    handle: Route['handle'],
  ): Route => ({
    channel,
    surface: 'entry',
    keys,
    handle,
  })

  return [
    route(CHANNELS.ENTRY_ACK_ACTION, ['requestId'], ({ requestId }, { launchContexts }) =>
      launchContexts?.remove(requestId) ? OK : SOURCE_GONE,
    ),
    route(CHANNELS.ENTRY_GET_CONTEXT, [], (_, record, sender) => launchContextOf(record, sender)),
    route(CHANNELS.ENTRY_GET_VISIBILITY, [], (_, record) => ({
      ok: true,
      value: host.quickChatVisibility(record),
    })),
    route(CHANNELS.ENTRY_RESIZE, ['phase', 'edge'], ({ phase, edge }, record) =>
      host.resizeQuickChat(record, phase, edge),
    ),
    route(CHANNELS.ENTRY_VOICE_COMMAND, ['requestId', 'type', 'code'], commandVoice),
    route(CHANNELS.ENTRY_CONSUME_IMAGE, ['imageHandle'], ({ imageHandle }) =>
      callbacks.onConsumeImage(textOf(imageHandle)),
    ),
    route(CHANNELS.ENTRY_CONSUME_IMAGE_HANDOFF, ['fileToken'], (payload, record, sender) => {
      const handoff = preparedHandoff(record, sender)
      const fileToken = handoff?.context.fileToken
      // `!fileToken` is needed besides the comparison: a context without a file token would
      // otherwise match a payload whose `fileToken` is `undefined`.
      if (!handoff || !fileToken || payload.fileToken !== fileToken) return SOURCE_GONE
      const { requestId } = handoff.context
      return handoff.callbacks.onConsumeImageHandoff({ requestId, fileToken })
    }),
    route(
      CHANNELS.ENTRY_REPORT_IMAGE_HANDOFF_RECEIPT,
      payload => present(payload, RECEIPT_KEYS),
      ({ token: _token, ...receipt }, record, sender) => {
        // Only a handoff that is prepared and still authorized may be reported on, and only under
        // its own request id, so a late receipt for an earlier one gets `SOURCE_GONE`.
        const handoff = preparedHandoff(record, sender)
        if (!handoff || receipt.requestId !== handoff.context.requestId) return SOURCE_GONE
        return handoff.callbacks.onReportImageHandoffReceipt(receipt)
      },
    ),
    route(CHANNELS.ENTRY_CANCEL_IMAGE_HANDOFF, ['reason'], ({ reason }, record) =>
      isOneOf(IMAGE_HANDOFF_CANCEL_REASONS, reason)
        ? cancelHandoffs(record, reason)
        : INVALID_ARGUMENT,
    ),
    route(
      CHANNELS.ENTRY_READ_DROP,
      ['deliveryId', 'index'],
      ({ deliveryId, index }, record) =>
        host.fileDropOf(record)?.read(deliveryId, index) ?? SOURCE_GONE,
    ),
    route(CHANNELS.ENTRY_ACK_DROP, ['deliveryId'], ({ deliveryId }, record) => ({
      ok: host.fileDropOf(record)?.acknowledge(deliveryId) ?? false,
    })),
    route(CHANNELS.ENTRY_COLLAPSE, [], (_, record) => {
      leave(record, 'user_close')
      return OK
    }),
    route(CHANNELS.ENTRY_OPEN_MAIN, ['target'], ({ target }, record) => {
      // Checked before leaving, so an invalid target neither cancels a handoff nor hides the
      // window.
      if (!validSessionTarget(target)) return INVALID_ARGUMENT
      leave(record, 'open_main')
      return callbacks.onOpenMain(target)
    }),
  ]

  // Answers with the first waiting context, or with an `undefined` value when there is none.
  // Reading does not take it off the list; the page does that by acknowledging its request id.
  async function launchContextOf(record: PageRecord, sender: Sender) {
    // The generation is noted before the await, so that the `finally` block can tell whether the
    // same document is still there.
    const { launchContexts, documentGeneration } = record
    const context = launchContexts?.first()
    try {
      return context?.type === 'image_handoff'
        ? await preparedContext(record, sender)
        : { ok: true, value: context }
    } finally {
      // After this answer has gone out. Another document asks for itself.
      setImmediate(() => {
        if (record.documentGeneration === documentGeneration) launchContexts?.noteAnswer()
      })
    }
  }

  // Preparing takes time, in which the page may navigate or the handoff be replaced. The handoff
  // and the generation are therefore noted first and compared afterwards, and the authorization is
  // checked on both sides of the await.
  async function preparedContext(record: PageRecord, sender: Sender) {
    const { imageHandoff, documentGeneration } = record
    if (!host.imageHandoffAuthorized(record, sender)) return SOURCE_GONE
    const preparation = await host.prepareImageHandoff(record)
    if (!preparation.ok) return preparation
    const isUnchanged =
      record.imageHandoff === imageHandoff && record.documentGeneration === documentGeneration
    if (!imageHandoff || !isUnchanged || !host.imageHandoffAuthorized(record, sender))
      return SOURCE_GONE
    return { ok: true, value: imageHandoff.context }
  }

  async function commandVoice({ requestId, type, code }: Fields, record: PageRecord) {
    if (typeof requestId !== 'string' || requestId !== record.voiceRequestId) return SOURCE_GONE
    // An `error` must name one of the known codes, and every other command must send `null`. So
    // `submit` with an empty string is refused, as is `error` with `null`.
    const codes: (string | null)[] = type === 'error' ? VOICE_ERRORS : [null]
    if (!isOneOf(VOICE_COMMANDS, type) || !isOneOf(codes, code)) return SOURCE_GONE
    // `NOT_READY` stands for a missing callback as well as for one that gives no answer.
    return (await callbacks.onVoiceCommand?.(requestId, type, code)) ?? refusal('NOT_READY')
  }

  // Gives the handoff only while it is prepared and the sender is authorized, so callers need just
  // one test for `undefined`.
  function preparedHandoff(record: PageRecord, sender: Sender) {
    const handoff = record.imageHandoff
    return handoff?.prepared && host.imageHandoffAuthorized(record, sender) ? handoff : undefined
  }

  // Starts the cancellation and hides the window without waiting for it. Callers that can refuse a
  // request must do so before calling this.
  function leave(record: PageRecord, reason: HandoffCancelReason) {
    cancelHandoffs(record, reason).catch(() => {}) // the window hides whether or not that succeeds
    host.hideQuickChat()
  }
}

/**
 * A record without a cancel callback has nothing to cancel and counts as done. Being async, this
 * also turns a throw inside the callback into a rejection, which the `catch` in `leave` relies on.
 */
async function cancelHandoffs(record: PageRecord, reason: HandoffCancelReason) {
  return (await record.onCancelImageHandoffs?.(reason)) ?? OK
}
