/** The bridge script of the voice windows. A page speaks only for its window's request, and can't choose another. */
import { contextBridge } from 'electron'
import { isTrustedDocument } from '../../bridge/trusted-hosts'
import { argumentValue } from '../../floating-ball/quick-chat/page/frame-arguments'
import { ask, askNow, subscribe } from '../../lib/messages.preload'
import { PAGE_ARGUMENTS } from '../../window/page-arguments'
import {
  CHANGED,
  COMMAND,
  FALLBACK_ARGUMENT,
  REQUEST_ARGUMENT,
  type VoiceSnapshot,
} from '../channels'
import { offerVoiceCapture } from './voice-offers.preload'

const given = askNow(PAGE_ARGUMENTS)
const requestId = argumentValue(given, REQUEST_ARGUMENT)
const isLocalCard = location.href === argumentValue(given, FALLBACK_ARGUMENT)

const command = (type: string, payload?: object) => ask(COMMAND, { ...payload, type, requestId })

if (requestId && (isLocalCard || isTrustedDocument(window))) {
  contextBridge.exposeInMainWorld('orvoDesktopVoice', {
    version: 1,
    command,
    subscribe: (listener: (snapshot: VoiceSnapshot) => void) =>
      subscribe(CHANGED, snapshot => snapshot.requestId === requestId && listener(snapshot)),
  })
  offerVoiceCapture()
  // So much of quick chat's bridge that the workspace's chat runs unchanged in this window.
  contextBridge.exposeInMainWorld('orvoFloatingEntry', {
    surface: 'quick_answer',
    getLaunchContext: async () => ({ ok: true, value: { type: 'open' } }),
    onLaunchContextChanged: () => () => {},
    consumeImage: async () => ({ ok: false }),
    collapse: () => command('collapse'),
    openMain: (target: unknown) => command('openMain', { target }),
  })
}
