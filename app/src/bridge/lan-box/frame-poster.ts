/** Hands later results of a command to the page that sent it. */
import { type FrameSnapshot, isSameFrame, readFrameSnapshot, runInFrame } from '../../lib/frames'
import { isAllowedUrl } from '../trusted-hosts'

const SCRIPT_DEADLINE_MS = 5000

/** Calls the page's global function of that name with the payload, if there is one. */
export type FramePoster = (callbackName: string, payload: string) => void

/** The poster does nothing once the frame shows another document or an untrusted address. */
export function makeFramePoster(sender: FrameSnapshot): FramePoster {
  return (callbackName, payload) => {
    const frame = readFrameSnapshot(sender.frame)
    if (!frame || !isSameFrame(frame, sender) || !isAllowedUrl(frame.url)) return
    // Name and payload enter only as JSON strings, so that neither can add code.
    const script = `try {
      const callback = window[${JSON.stringify(callbackName)}]
      if (typeof callback === 'function') void callback(${JSON.stringify(payload)})
    } catch {}`
    void runInFrame(frame, script, { deadlineMs: SCRIPT_DEADLINE_MS, userGesture: true })
  }
}
