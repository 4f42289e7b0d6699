/** The page's side of the typed channels, and the only module that touches `ipcRenderer`. */
import { ipcRenderer } from 'electron'
import type { NoticeChannel, PushChannel, QueryChannel, RequestChannel } from './messages'

/** A channel without a payload is used without an argument. */
// biome-ignore lint/suspicious/noConfusingVoidType: `void` is how a channel says so
type Argument<Payload> = [Payload] extends [void] ? [] : [payload: NoInfer<Payload>]

export function ask<Payload, Answer>(
  channel: RequestChannel<Payload, Answer>,
  ...payload: Argument<Payload>
): Promise<Answer> {
  return ipcRenderer.invoke(channel.name, ...payload)
}

/** Blocks the page until the main process has answered. */
export function askNow<Payload, Answer>(
  channel: QueryChannel<Payload, Answer>,
  ...payload: Argument<Payload>
): Answer {
  return ipcRenderer.sendSync(channel.name, ...payload)
}

export function tell<Payload>(channel: NoticeChannel<Payload>, ...payload: Argument<Payload>) {
  ipcRenderer.send(channel.name, ...payload)
}

/** Returns how to unsubscribe. The listener may come from a page, so it may be no function at all, or throw. */
export function subscribe<Payload>(
  channel: PushChannel<Payload>,
  listener: (payload: Payload) => void,
): () => void {
  if (typeof listener !== 'function') return () => {}
  const receive = (_event: unknown, payload: Payload) => {
    try {
      listener(payload)
    } catch {
      // The other listeners must still be called.
    }
  }
  ipcRenderer.on(channel.name, receive)
  return () => {
    ipcRenderer.off(channel.name, receive)
  }
}
