/** Gives a quick-chat page `orvoFloatingEntry`. Each request carries the window's token, which the page never sees. */
import { contextBridge } from 'electron'
import type { PushChannel, RequestChannel } from '../../../lib/messages'
import { ask, askNow, subscribe } from '../../../lib/messages.preload'
import { fieldsOf } from '../../../lib/values'
import { PAGE_ARGUMENTS } from '../../../window/page-arguments'
import { CHANNELS, TOKEN_ARGUMENT } from '../../channels'
import type { QuickChatVisibility } from '../../records'
import { exposeQuickChatBridge } from './expose-bridge.page'
import { argumentValue, readFrameArguments } from './frame-arguments'
import { installResizeHandles } from './resize-handles.preload'

/**
 * Builds the members in this isolated world, where the token stays in a closure, and has the
 * object itself put together in the page's world. Resize handles follow only where the window
 * needs them.
 */
export function offerQuickChatBridge() {
  const given = askNow(PAGE_ARGUMENTS)
  const token = argumentValue(given, TOKEN_ARGUMENT)
  const { windowFrame, insets, surface } = readFrameArguments(given)
  let entrySource = 'unknown'
  const remember = (state: QuickChatVisibility) => {
    // A state without a source keeps the last known one.
    entrySource = state.entrySource || entrySource
  }
  subscribe(CHANNELS.ENTRY_VISIBILITY_CHANGED, remember) // first, so that the page's listeners find the new source

  const members = {
    nativeAnalyticsVersion: 2,
    windowFrame,
    surface,
    getLaunchContext: () => send(CHANNELS.ENTRY_GET_CONTEXT),
    // Remembers the source before it returns the answer, so a page that has awaited this already
    // reads the matching `currentEntrySource`.
    async getVisibilityState() {
      const answer = await send(CHANNELS.ENTRY_GET_VISIBILITY)
      if (answer.ok) remember(answer.value)
      return answer
    },
    voiceCommand: (requestId: unknown, type: unknown, code: unknown = null) =>
      send(CHANNELS.ENTRY_VOICE_COMMAND, { requestId, type, code }),
    acknowledgeAction: (requestId: unknown) => send(CHANNELS.ENTRY_ACK_ACTION, { requestId }),
    consumeImage: (imageHandle: unknown) => send(CHANNELS.ENTRY_CONSUME_IMAGE, { imageHandle }),
    consumeImageHandoff: (fileToken: unknown) =>
      send(CHANNELS.ENTRY_CONSUME_IMAGE_HANDOFF, { fileToken }),
    // The receipt's fields are sent side by side with the token, not nested under a key of their
    // own.
    reportImageHandoffReceipt: (receipt: unknown) =>
      send(CHANNELS.ENTRY_REPORT_IMAGE_HANDOFF_RECEIPT, fieldsOf(receipt)),
    cancelImageHandoff: (reason: unknown) => send(CHANNELS.ENTRY_CANCEL_IMAGE_HANDOFF, { reason }),
    readDroppedFile: (deliveryId: unknown, index: unknown) =>
      send(CHANNELS.ENTRY_READ_DROP, { deliveryId, index }),
    acknowledgeFilesDrop: (deliveryId: unknown) => send(CHANNELS.ENTRY_ACK_DROP, { deliveryId }),
    collapse: () => send(CHANNELS.ENTRY_COLLAPSE),
    openMain: (target: unknown = null) => send(CHANNELS.ENTRY_OPEN_MAIN, { target }),
    onFilesDrop: subscriber(CHANNELS.ENTRY_FILES_DROP),
    onLaunchContextChanged: subscriber(CHANNELS.ENTRY_CONTEXT_CHANGED),
    onVisibilityChanged: subscriber(CHANNELS.ENTRY_VISIBILITY_CHANGED),
  }
  // The source is handed over as a function, since a plain string would stay 'unknown' for the
  // page's whole life.
  contextBridge.executeInMainWorld({
    func: exposeQuickChatBridge,
    args: [members, () => entrySource],
  })

  // The bridge is already exposed here, so these cases lose only the handles: a native frame,
  // margins that couldn't be read, and a frame inside the page, whose borders aren't the window's.
  if (windowFrame === 'native' || !insets || window !== window.top) return
  installResizeHandles({
    insets,
    isRounded: windowFrame === 'transparent-compact',
    // A refused or failed step only leaves the window as it is.
    report: (phase, edge) => void send(CHANNELS.ENTRY_RESIZE, { phase, edge }).catch(() => {}),
  })

  /** The fields are the page's own, and the main process checks them. */
  function send<Payload, Answer>(
    channel: RequestChannel<Payload, Answer>,
    fields: object = {},
  ): Promise<Answer> {
    // The token is spread last, so a field of that name from the page, for instance in a receipt,
    // can't replace it.
    return ask(channel as RequestChannel<object, Answer>, { ...fields, token })
  }
}

/**
 * Binds the channel in advance, so the page chooses only the listener. What `subscribe` returns is
 * passed on to the page.
 */
function subscriber<Payload>(channel: PushChannel<Payload>) {
  return (listener: (payload: Payload) => void) => subscribe(channel, listener)
}
