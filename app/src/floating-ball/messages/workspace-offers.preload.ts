/** What a trusted workspace page is offered of the floating ball. */
import { contextBridge } from 'electron'
import { SINGLE_KEY_MEMBERS } from '../../desktop-voice/page/voice-offers.preload'
import { ask, subscribe } from '../../lib/messages.preload'
import { CHANNELS } from '../channels'
import type { FilesDropNotice, LaunchContext, SessionTarget } from '../records'
import { isFloatingBallSupportedPlatform } from '../settings/platform'

export function offerFloatingBallHost() {
  const { platform } = process
  if (!isFloatingBallSupportedPlatform(platform)) return
  const singleKeys = platform === 'darwin' && SINGLE_KEY_MEMBERS
  contextBridge.exposeInMainWorld('orvoFloatingBallHost', {
    apiVersion: 1,
    platform,
    ...singleKeys,
  })
}

export function offerDesktopImport() {
  const getLaunchContext = () => ask(CHANNELS.MAIN_GET_ACTION)

  contextBridge.exposeInMainWorld('orvoDesktopImport', {
    getLaunchContext,
    acknowledgeAction: (requestId: string) => ask(CHANNELS.MAIN_ACK_ACTION, requestId),
    readDroppedFile: (deliveryId: string, index: number) =>
      ask(CHANNELS.MAIN_READ_DROP, { deliveryId, index }),
    acknowledgeFilesDrop: (deliveryId: string) => ask(CHANNELS.MAIN_ACK_DROP, deliveryId),
    onFilesDrop: (listener: (notice: FilesDropNotice) => void) =>
      subscribe(CHANNELS.ENTRY_FILES_DROP, listener),
    consumeImage: (handle: string) => ask(CHANNELS.MAIN_CONSUME_IMAGE, handle),
    onLaunchContextChanged: (listener: (context: LaunchContext) => void) =>
      subscribe(CHANNELS.MAIN_ACTION_CHANGED, () => {
        getLaunchContext()
          .then(answer => answer.ok && answer.value && listener(answer.value))
          .catch(() => {}) // the page can still ask for the context itself
      }),
  })
}

/** In the top frame: tells the page of a conversation that quick chat hands over. */
export function receiveOpenedSessions() {
  subscribe(CHANNELS.MAIN_OPEN_SESSION, ({ sessionId, sessionKey, preview }) => {
    if (typeof sessionId !== 'string' || typeof sessionKey !== 'string') return
    const detail = { sessionId, sessionKey, ...(preview && { preview }) }
    contextBridge.executeInMainWorld({ func: announceSession, args: [detail] })
  })
}

/** Runs in the page's own world. The global is for a page that begins to listen later. */
function announceSession(detail: SessionTarget) {
  Object.assign(window, { __orvoFloatingOpenMainTarget: detail })
  window.dispatchEvent(new CustomEvent('orvodesk:floating-open-main', { detail }))
}
