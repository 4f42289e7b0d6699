/**
 * The workspace runs in a child frame, which does not know where it lies in the window. It posts its layout requests
 * to the top frame, whose bridge script hands them on to the main process.
 */
import { type Fields, fieldsOf } from '../../lib/values'
import { isAllowedUrl } from '../trusted-hosts'

/** By the message's `action`. A relay sees the messages of direct child frames only. */
export type FrameRelays = Record<string, (message: Fields, child: HTMLIFrameElement) => void>

export function relayChildMessages(relays: FrameRelays) {
  const byAction = new Map<unknown, FrameRelays[string]>(Object.entries(relays))
  const elements = new WeakMap<object, HTMLIFrameElement>()
  addEventListener('message', ({ source, data, origin }) => {
    const message = fieldsOf(data)
    const relay = byAction.get(message.action)
    // A workspace page may show foreign ones in frames.
    if (!relay || !isAllowedUrl(origin) || !isChildFrame(source)) return
    const child = elements.get(source) ?? findElement(source)
    if (!child) return
    elements.set(source, child)
    relay(message, child)
  })
}

/**
 * Whether a message comes from a direct child frame. Ask the sender, not the frames: Electron runs no preload in a frame
 * whose `contentWindow` was read before its page arrived.
 */
export function isChildFrame(source: MessageEventSource | null): source is Window {
  return source !== null && source !== window && 'parent' in source && source.parent === window
}

/** Reads the frames after all, so it is called once for each sender. */
function findElement(source: Window): HTMLIFrameElement | undefined {
  const frames = [...document.querySelectorAll('iframe')]
  return frames.find(({ contentWindow }) => contentWindow === source)
}
