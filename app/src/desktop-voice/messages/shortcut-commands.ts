/** The page commands by which the settings read, change and record the voice shortcut. */
import {
  type AppCommand,
  type AppCommands,
  type CommandCall,
  failure,
  INVALID_ARGUMENT,
} from '../../bridge/app-commands'
import { isAllowedUrl } from '../../bridge/trusted-hosts'
import { isSameFrame, readFrameSnapshot, sendToFrame } from '../../lib/frames'
import type { Sender } from '../../lib/message-handlers'
import { type Fields, isRecord, parseJson } from '../../lib/values'
import { MODIFIER_SHORTCUTS, SHORTCUT_CAPTURED } from '../channels'
import type { VoiceShortcut } from '../voice-shortcut'

const NOT_READY = failure('NOT_READY')

/** The shortcut is undefined on a platform without voice input. */
export function voiceShortcutCommands(getShortcut: () => VoiceShortcut | undefined): AppCommands {
  return {
    // Answers NOT_READY too when `get()` yields null or undefined, not just when there is no
    // shortcut.
    GetVoiceShortcut: () => getShortcut()?.get() ?? NOT_READY,
    SetVoiceShortcut: withFields((shortcut, fields) => shortcut.set(fields.shortcut)),
    BeginVoiceShortcutCapture: withFields((shortcut, fields, { window, sender }) => {
      const { token, captureFn, captureModifiers } = fields
      if (captureFn !== true) return shortcut.beginCapture(window, token)
      // Modifiers need a second opt-in: with `captureFn` alone the list is `['Fn']`, so
      // `onCaptured` drops a lone modifier.
      const keys = captureModifiers === true ? ['Fn', ...MODIFIER_SHORTCUTS] : ['Fn']
      const onCaptured = (key: string) => keys.includes(key) && tellCaptured(sender, token, key)
      return shortcut.beginCapture(window, token, onCaptured, captureModifiers === true)
    }),
    EndVoiceShortcutCapture: withFields((shortcut, { token }, { window }) =>
      shortcut.endCapture(window, token),
    ),
  }

  function withFields(
    run: (shortcut: VoiceShortcut, fields: Fields, call: CommandCall) => object,
  ): AppCommand {
    return call => {
      // Looked up on each call, so the commands can be set up before the shortcut exists. Its
      // absence is reported first: a call whose fields are no record then gets NOT_READY, not
      // INVALID_ARGUMENT.
      const shortcut = getShortcut()
      const fields = parseJson(call.text)
      if (!shortcut) return NOT_READY
      return isRecord(fields) ? run(shortcut, fields, call) : INVALID_ARGUMENT
    }
  }
}

/**
 * A key is captured some time after the call that asked for it, and by then the frame may be gone
 * or show another page. So the frame is read anew, and the token goes out only to the same, still
 * attached frame at an allowed URL; otherwise the key is dropped silently.
 */
function tellCaptured(sender: Sender, token: unknown, shortcut: string) {
  const frame = readFrameSnapshot(sender.frame)
  if (frame && isSameFrame(frame, sender) && !frame.detached && isAllowedUrl(frame.url))
    sendToFrame(frame, SHORTCUT_CAPTURED, { token, shortcut })
}
