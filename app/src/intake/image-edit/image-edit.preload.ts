/** The `orvoImageEdit` object, for the pages that may receive documents. */
import { contextBridge } from 'electron'
import { isDocumentOrigin } from '../../bridge/workspace-pages'
import { ask, subscribe } from '../../lib/messages.preload'
import { CHANGED, CHANNEL } from './channels'

export function offerImageEdit() {
  // The address is tested once, when the script runs; on other pages the object does not exist.
  if (!isDocumentOrigin(location.href)) return
  contextBridge.exposeInMainWorld('orvoImageEdit', {
    apiVersion: 1,
    state: () => ask(CHANNEL, { method: 'state' }),
    read: (deliveryId: unknown) => ask(CHANNEL, { method: 'read', input: { deliveryId } }),
    // A page that leaves out the second argument reports the image as not opened.
    acknowledge: (deliveryId: unknown, opened: unknown = false) =>
      ask(CHANNEL, { method: 'ack', input: { deliveryId, opened } }),
    // The wrapper keeps the arguments of the message from the page's callback.
    subscribe: (callback: () => void) => subscribe(CHANGED, () => callback()),
  })
}
