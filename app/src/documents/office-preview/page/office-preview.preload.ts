/** The page's `officePreview` object, and the top frame's relays for the views of its child frames. */
import { boundsInWindow } from '../../../bridge/page/child-bounds.preload'
import { isExactCloudArtifactHost, isExactElecPreviewHost } from '../../../bridge/workspace-pages'
import type { PushChannel, RequestChannel } from '../../../lib/messages'
import { ask, subscribe } from '../../../lib/messages.preload'
import { type Fields, textOf } from '../../../lib/values'
import { VIDEO_REPAIR } from '../../../video-workspace/channels'
import * as channels from '../channels'

/**
 * Keyed by the message that a child frame sends. Each relay gets that message and the iframe it
 * came from, whose position is needed to place the bounds in the window.
 */
export const OFFICE_RELAYS = {
  'orvo-office-preview-layout': relayLayout,
  'orvo-office-preview-tooltip': relayTooltip,
}

/** Undefined in a frame that gets no document views. */
export function createOfficePreview(): object | undefined {
  if (!isExactElecPreviewHost(location.href) && !isExactCloudArtifactHost(location.href)) return
  return {
    supportsTextEditing: true,
    supportsJsonEditing: true,
    supportsFileSelection: true,
    supportsSelectionBusy: true,
    supportsPdfEditing: true,
    configureSelection: forward(channels.SELECTION_CONFIGURE),
    completeSelection: forward(channels.SELECTION_COMPLETE),
    checkSelection: forward(channels.SELECTION_CHECK),
    subscribeSelection: listenTo(channels.SELECTION_EVENT),
    setTheme: forward(channels.VIEW_THEME),
    configure: forward(channels.VIEW_CONFIGURE),
    open: forward(channels.VIEW_OPEN),
    status: forward(channels.VIEW_GET_STATUS),
    cancelOpen: forward(channels.VIEW_CANCEL_OPEN),
    layout: forward(channels.VIEW_LAYOUT),
    showTooltip: forward(channels.VIEW_TOOLTIP),
    setModal: forward(channels.VIEW_MODAL),
    play: forward(channels.VIEW_PLAY),
    // The page passes a bare id here, while the channel takes an object, because
    // `releaseForTaskSwitch` shares it.
    requestClose: (viewId: string) => ask(channels.VIEW_REQUEST_CLOSE, { viewId }),
    save: forward(channels.VIEW_SAVE),
    // Uses the same channel as `requestClose`; `backgroundSave` makes the main process release the
    // view instead of asking whether it may close.
    releaseForTaskSwitch: (viewId: string) =>
      ask(channels.VIEW_REQUEST_CLOSE, { viewId, backgroundSave: true }),
    discard: forward(channels.VIEW_DISCARD),
    close: forward(channels.VIEW_CLOSE),
    videoRepair: forward(VIDEO_REPAIR),
    subscribeModal: listenTo(channels.VIEW_MODAL_EVENT),
    subscribe: listenTo(channels.VIEW_STATUS),
  }
}

/** The main process checks what the page has passed. */
function forward(channel: RequestChannel<unknown, unknown>) {
  return (input: unknown) => ask(channel, input)
}

/**
 * Hands back what `subscribe` returns, so the page deals with the subscription directly.
 */
function listenTo<Payload>(channel: PushChannel<Payload>) {
  return (callback: (payload: Payload) => void) => subscribe(channel, callback)
}

function relayLayout(message: Fields, child: HTMLIFrameElement) {
  const { viewId } = message
  const bounds = boundsInWindow(message.bounds, child)
  // Without a view id or usable bounds there is nothing to place, and the message is dropped
  // silently.
  if (typeof viewId !== 'string' || !bounds) return
  // A missing `visible` means shown and a missing `fullscreen` means not: a message with only an
  // id and bounds gives visible true, fullscreen false.
  const look = { visible: message.visible !== false, fullscreen: message.fullscreen === true }
  ask(channels.VIEW_LAYOUT_RELAY, { viewId, bounds, ...look }).catch(() => {}) // the child expects no answer
}

function relayTooltip(message: Fields, child: HTMLIFrameElement) {
  const { viewId } = message
  const anchorBounds = boundsInWindow(message.anchorBounds, child)
  if (typeof viewId !== 'string' || !anchorBounds) return
  // Unlike the layout, a tooltip has to ask for being shown: a missing `visible` hides it. The
  // content is turned into text before it leaves the frame.
  const look = { visible: message.visible === true, content: textOf(message.content) }
  ask(channels.VIEW_TOOLTIP_RELAY, { viewId, anchorBounds, ...look }).catch(() => {}) // likewise
}
