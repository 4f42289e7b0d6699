/** Answers a workspace page's `officePreview` requests. The manager is loaded by the first of them. */
import { failure } from '../../../bridge/app-commands'
import type { CallerChecks, FrameOwner } from '../../../bridge/frame-owner'
import { isAllowedUrl } from '../../../bridge/trusted-hosts'
import { isSameFrame, topFrame } from '../../../lib/frames'
import {
  type Check,
  type MessageHandlers,
  type Sender,
  senderIf,
} from '../../../lib/message-handlers'
import type { RequestChannel, Unchecked } from '../../../lib/messages'
import { type Fields, isRecord } from '../../../lib/values'
import * as channels from '../channels'
import type { OfficePreviewManager } from '../contracts'
import type { PageOpener } from './page-opener'

const NOT_DONE = { succ: false } as const
/**
 * `succ` tells whether the request was handled and `proceed` whether the page may close the view.
 * A user who declines gives true and false; a request without a valid id gives false twice.
 */
const NOT_CLOSED = { succ: false, proceed: false }
const NOT_SHOWN = { succ: false, active: false }

/** The trusted page that holds the workspace in a child frame. It may place that frame's views, and no more. */
const relayingFrame = senderIf(
  sender => isSameFrame(topFrame(sender.contents), sender) && isAllowedUrl(sender.url),
)

/**
 * `manager` and `opener` are functions so that registering the handlers doesn't create either;
 * they are called when a request arrives.
 */
export interface ViewMessageOptions {
  handlers: MessageHandlers
  checks: Pick<CallerChecks, 'inspectLocalPreviewEvent' | 'inspectOfficePreviewEvent'>
  manager: () => OfficePreviewManager
  opener: () => PageOpener
  /** Returns whether the embedded browser shows the notification. */
  setBrowserNotification: (owner: FrameOwner, input: Fields) => Promise<boolean>
}

export function answerViewMessages(options: ViewMessageOptions) {
  const { handlers, manager, opener } = options
  // Selection requests go through the `local` check and the other direct requests through
  // `document`. The two relays use `relayingFrame`.
  const { inspectLocalPreviewEvent: local, inspectOfficePreviewEvent: document } = options.checks

  handlers.answer(channels.VIEW_CONFIGURE, document, NOT_DONE, (input, owner) => ({
    succ: manager().configure(owner, input),
  }))
  handlers.answer(channels.VIEW_OPEN, document, failure('FORBIDDEN'), (input, owner) =>
    opener().open(input, owner),
  )
  handlers.answer(channels.VIEW_CANCEL_OPEN, document, NOT_DONE, (requestId, owner) => ({
    succ: opener().cancel(owner, requestId),
  }))
  handlers.answer(channels.VIEW_GET_STATUS, document, NOT_DONE, ({ viewId }, owner) =>
    typeof viewId === 'string' ? manager().status(viewId, owner) : NOT_DONE,
  )

  // The operation takes the bare theme, so it is picked out of the input here.
  answerAboutView(channels.VIEW_THEME, document, (viewId, owner, { theme }) =>
    manager().setTheme(viewId, owner, theme),
  )
  answerAboutView(channels.VIEW_LAYOUT, document, (...input) => manager().layout(...input))
  // The view was opened by a child frame, not by this sender, so the manager gets the sender's web
  // contents to match against instead of an owner.
  answerAboutView(channels.VIEW_LAYOUT_RELAY, relayingFrame, (viewId, { contents }, layout) =>
    manager().layoutFromWindow(viewId, contents, layout),
  )
  answerAboutView(channels.VIEW_TOOLTIP, document, (...input) => manager().showTooltip(...input))
  answerAboutView(channels.VIEW_TOOLTIP_RELAY, relayingFrame, (viewId, { contents }, tooltip) =>
    manager().showTooltipFromWindow(viewId, contents, tooltip),
  )
  handlers.answer(channels.VIEW_MODAL, document, NOT_SHOWN, setModal)

  // These four channels carry the bare view id and not an object, so `answerAboutView` doesn't fit
  // them.
  for (const [channel, operation] of [
    [channels.VIEW_PLAY, 'play'],
    [channels.VIEW_SAVE, 'save'],
    [channels.VIEW_DISCARD, 'discard'],
    [channels.VIEW_CLOSE, 'close'],
  ] as const) {
    // An id that isn't text stops before the manager is called, and the answer is `succ: false`.
    handlers.answer(channel, document, NOT_DONE, async (viewId, owner) => ({
      succ: typeof viewId === 'string' && (await manager()[operation](viewId, owner)),
    }))
  }
  handlers.answer(channels.VIEW_REQUEST_CLOSE, document, NOT_CLOSED, async (input, owner) => {
    const { viewId, backgroundSave } = input
    if (typeof viewId !== 'string') return NOT_CLOSED
    // Only an exact true skips the question; any other value asks whether the view may close.
    if (backgroundSave !== true) {
      return { succ: true, proceed: await manager().requestClose(viewId, owner) }
    }
    // Nobody is asked here, so one result answers both: a view that couldn't be released must not
    // be closed by the page either.
    const isReleased = await manager().releaseForTaskSwitch(viewId, owner)
    return { succ: isReleased, proceed: isReleased }
  })

  answerAboutView(channels.SELECTION_CONFIGURE, local, (...input) =>
    manager().configureSelection(...input),
  )
  answerAboutView(channels.SELECTION_COMPLETE, local, (...input) =>
    manager().completeSelection(...input),
  )
  handlers.answer(channels.SELECTION_CHECK, local, NOT_DONE, ({ viewId, since }, owner) => {
    // Rules out NaN, infinity, zero and negative numbers as well as values of another type.
    const isTime = typeof since === 'number' && Number.isFinite(since) && since > 0
    if (typeof viewId !== 'string' || !isTime) return NOT_DONE
    return manager().checkSelection(viewId, owner, since)
  })

  // For operations that answer at once with a boolean. The id is checked here, so an operation can
  // rely on getting a string, but the rest of the input reaches it unchecked.
  function answerAboutView<Payload extends { viewId: string }>(
    channel: RequestChannel<Payload, channels.Done>,
    check: Check<Sender>,
    operation: (viewId: string, sender: Sender, input: Unchecked<Payload>) => boolean,
  ) {
    handlers.answer(channel, check, NOT_DONE, (input, sender) => {
      const { viewId } = input as Fields
      return { succ: typeof viewId === 'string' && operation(viewId, sender, input) }
    })
  }

  /** A notification shows once: above a document when there is one, else above the embedded browser. */
  async function setModal(input: unknown, owner: FrameOwner) {
    if (!isRecord(input)) return NOT_SHOWN
    // The document comes first, since its answer decides what the browser is told.
    const isAboveDocument = await manager().setModal(owner, input)
    const isTaken = isAboveDocument && input.visible === true
    // When a document has taken a notification, the browser is told to hide its own, or it would
    // show twice. If none took it, or the request was to hide, the browser gets the input as it
    // came.
    const forBrowser = isTaken ? { type: input.type, visible: false } : input
    // Dialogs stop at the documents: for any type but `session-notify` the browser isn't asked.
    const isAboveBrowser =
      input.type === 'session-notify' && (await options.setBrowserNotification(owner, forBrowser))
    return { succ: true, active: isAboveDocument || isAboveBrowser }
  }
}
