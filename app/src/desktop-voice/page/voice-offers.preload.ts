/** What trusted pages are offered of voice input: the microphone's lease, and on macOS the keys that no page can see. */
import { contextBridge } from 'electron'
import { isFloatingBallSupportedPlatform } from '../../floating-ball/settings/platform'
import { ask, subscribe } from '../../lib/messages.preload'
import { CAPTURE, MODIFIER_SHORTCUTS, SHORTCUT_CAPTURED } from '../channels'

export function offerVoiceCapture() {
  if (!isFloatingBallSupportedPlatform(process.platform)) return
  contextBridge.exposeInMainWorld('orvoVoiceCapture', {
    acquire: () => ask(CAPTURE, { action: 'acquire' }),
    release: (leaseId: unknown) => ask(CAPTURE, { action: 'release', leaseId }),
  })
}

/** Members of `orvoFloatingBallHost`. */
export const SINGLE_KEY_MEMBERS = {
  standaloneVoiceModifiers: true,
  subscribeVoiceShortcutCapture(listener: (captured: object) => void) {
    if (typeof listener !== 'function') return () => {}
    return subscribe(SHORTCUT_CAPTURED, captured => {
      const isSingleKey = ['Fn', ...MODIFIER_SHORTCUTS].includes(captured.shortcut)
      if (isSingleKey && typeof captured.token === 'string') listener(captured)
    })
  },
}
