/** Answers the requests of `orvoImageEdit`. */
import type { BrowserWindow } from 'electron'
import { documentRecipientFrames } from '../../documents/document-open/recipient-frames'
import { isSameFrame } from '../../lib/frames'
import { type MessageHandlers, type Sender, senderIf } from '../../lib/message-handlers'
import { fieldsOf } from '../../lib/values'
import { CHANNEL, FORBIDDEN } from './channels'
import type { ImageEditService } from './service'

const UNSUPPORTED_METHOD = { succ: false, error: { code: 'UNSUPPORTED_METHOD' } }

export interface ImageEditBridgeOptions {
  handlers: MessageHandlers
  getWindow: () => BrowserWindow | null
  /** Undefined until a launch has brought an image. */
  getService: () => ImageEditService | undefined
}

/** Returns how to stop answering. */
export function registerImageEditBridge({
  handlers,
  getWindow,
  getService,
}: ImageEditBridgeOptions) {
  // The service is fetched for each request rather than once at registration, because it may come
  // into being later.
  return handlers.answer(CHANNEL, senderIf(isRecipient), FORBIDDEN, ({ method, input }, sender) => {
    const service = getService()
    const { deliveryId, opened } = fieldsOf(input)
    // Answered before the id check, since this request carries no id. Before the first image the
    // page gets an empty list, not an error.
    if (method === 'state') return { succ: true, deliveries: service?.state(sender) ?? [] }
    if (typeof deliveryId !== 'string') return UNSUPPORTED_METHOD
    // Only a literal true counts as opened; a missing or other value is passed on as false.
    if (method === 'ack')
      return { succ: !!service?.acknowledge(deliveryId, sender, opened === true) }
    if (method !== 'read') return UNSUPPORTED_METHOD
    // No service and a read that the service turns down give the same answer, so the page cannot
    // tell them apart.
    const content = service?.read(deliveryId, sender)
    return content ? { succ: true, ...content } : FORBIDDEN
  })

  // The sender must belong to the current window and also be one of its recipient frames. Without
  // a window the first comparison fails.
  function isRecipient(sender: Sender): boolean {
    return (
      getWindow()?.webContents === sender.contents &&
      documentRecipientFrames(sender.contents).some(frame => isSameFrame(frame, sender))
    )
  }
}
