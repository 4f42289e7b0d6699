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
  addEventListener('message', ({ source, data, origin }) => {
    const message = fieldsOf(data)
    const relay = byAction.get(message.action)
    if (!relay || !isAllowedUrl(origin)) return // a workspace page may show foreign ones in frames
    const children = [...document.querySelectorAll('iframe')]
    const child = children.find(({ contentWindow }) => contentWindow === source)
    if (child) relay(message, child)
  })
}
