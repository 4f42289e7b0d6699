/** What the main process sends to the main window's page about dropped files, and what it hears back. */
import type { BrowserWindow } from 'electron'
import { FILE_UNAVAILABLE } from '../../launch/delivery/channels'
import { allFrames, sendToFrame } from '../../lib/frames'
import { logToken } from '../../lib/log-token'
import type { MessageHandlers, Sender } from '../../lib/message-handlers'
import {
  type AcceptedFileDrop,
  DESKTOP_FILES_DROP,
  DESKTOP_FILES_DROP_ACK,
  DESKTOP_FILES_DROP_DIAGNOSTIC,
  OS_DRAG_DROP,
} from './channels'

/** Returns the number of frames reached. */
export function broadcastDesktopFilesDrop(
  window: BrowserWindow | null,
  {
    paths = [],
    deliveryId = '',
    forceHome,
    source,
  }: Partial<AcceptedFileDrop & { deliveryId: string }>,
): number {
  // This comes first because Electron throws when webContents is read from a destroyed window.
  if (!window || window.isDestroyed()) return 0
  // The defaults fill in what the caller left out, and forceHome becomes a strict boolean, so
  // undefined is sent as false.
  const message = {
    paths,
    deliveryId,
    forceHome: forceHome === true,
    source: source || OS_DRAG_DROP,
  }
  // The filter does the sending: each frame is sent the message as it is tested, and those for
  // which sendToFrame reports success are counted. A count above zero does not mean that the page
  // took the files, which only the acknowledgement tells.
  return allFrames(window.webContents).filter(frame =>
    sendToFrame(frame, DESKTOP_FILES_DROP, message),
  ).length
}

export interface FileDropListenerOptions {
  handlers: MessageHandlers
  getMainWindow: () => BrowserWindow | null
  acknowledge: (deliveryId: unknown) => boolean
  /** Some files of a batch, or all, could not be read. */
  onFileUnavailable: () => void
}

/** Returns how to stop. */
export function listenForFileDrop({
  handlers,
  getMainWindow,
  acknowledge,
  onFileUnavailable,
}: FileDropListenerOptions) {
  // The window is looked up again for each message, so a replaced main window is recognised.
  // Without one the result is null, otherwise it tells the handler below whether the sender is
  // that window.
  const whileMainWindowExists = ({ contents }: Sender) => {
    const window = getMainWindow()
    return window && { isMainWindow: window.webContents === contents }
  }
  const stops = [
    handlers.listen(
      DESKTOP_FILES_DROP_ACK,
      whileMainWindowExists,
      ({ deliveryId, error }, { isMainWindow }) => {
        const id = logToken(deliveryId)
        if (!isMainWindow)
          return console.warn(`[file-drop] delivery ACK rejected id=${id} reason=sender`)
        // When acknowledge returns false nothing more happens, so such a message brings neither a
        // log line nor a notice about missing files.
        if (!acknowledge(deliveryId)) return
        console.log(`[file-drop] delivery acknowledged id=${id}`)
        // The error does not undo the acknowledgement: the batch is finished, and the user only
        // learns that some of it was missing.
        if (error === FILE_UNAVAILABLE) onFileUnavailable()
      },
    ),
    handlers.listen(
      DESKTOP_FILES_DROP_DIAGNOSTIC,
      sender => sender,
      ({ stage, deliveryId, callbackReady, hostname }) =>
        console.log(
          `[file-drop] page bridge stage=${logToken(stage || 'unknown')} id=${logToken(deliveryId)} callbackReady=${callbackReady === true} host=${logToken(hostname)}`,
        ),
    ),
  ]
  // Both listeners have to be stopped together, as each was registered on its own.
  return () => {
    for (const stop of stops) stop()
  }
}
