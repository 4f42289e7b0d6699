/** Answers the main window's pages about the action and the files that the floating ball routed to them. */
import type { BrowserWindow } from 'electron'
import { isAllowedUrl } from '../../bridge/trusted-hosts'
import { type MessageHandlers, type Sender, senderIf } from '../../lib/message-handlers'
import { CHANNELS } from '../channels'
import type { FileDropReader } from '../contracts'
import type { FloatingBallController } from '../controller/controller'
import { refusal } from '../records'

const DENIED = refusal('PERMISSION_DENIED')

export interface MainWindowMessagesOptions {
  controller: Pick<
    FloatingBallController,
    'getMainAction' | 'acknowledgeMainAction' | 'consumeMainImage'
  >
  /**
   * Called again for each request, so a main window that was closed and reopened is recognised
   * without registering the handlers anew.
   */
  getMainWindow: () => BrowserWindow | null
  mainImportFiles: () => FileDropReader
}

export function answerMainWindowMessages(
  handlers: MessageHandlers,
  { controller, getMainWindow, mainImportFiles }: MainWindowMessagesOptions,
) {
  // Without a main window the left side is compared with `undefined`, which no sender's contents
  // equal. The URL is checked as well, because the window can show a page from elsewhere.
  const isMainPage = ({ contents, url }: Sender) =>
    contents === getMainWindow()?.webContents && isAllowedUrl(url)
  const mainPage = senderIf(isMainPage)
  // Dropped files are open only to a main page that the controller has an action for at that
  // moment; it is asked anew on each request.
  const actionOwner = senderIf(
    sender => isMainPage(sender) && controller.getMainAction(sender.contents.id).ok,
  )
  // Names one frame, such as `7:3` for process 7 and routing id 3, so reading and acknowledging a
  // delivery are tied to the same frame.
  const readerOf = ({ processId, routingId }: Sender) => `${processId}:${routingId}`

  handlers.answer(CHANNELS.MAIN_GET_ACTION, mainPage, DENIED, (_, { contents }) =>
    controller.getMainAction(contents.id),
  )
  handlers.answer(CHANNELS.MAIN_ACK_ACTION, mainPage, DENIED, (requestId, { contents }) =>
    controller.acknowledgeMainAction(contents.id, requestId),
  )
  handlers.answer(CHANNELS.MAIN_CONSUME_IMAGE, mainPage, DENIED, (handle, { contents }) =>
    controller.consumeMainImage(contents.id, handle),
  )
  handlers.answer(CHANNELS.MAIN_READ_DROP, actionOwner, DENIED, ({ deliveryId, index }, sender) =>
    mainImportFiles().read(deliveryId, index, readerOf(sender)),
  )
  // The refusal has the shape of an ordinary answer, so the page only has to look at `ok`.
  handlers.answer(CHANNELS.MAIN_ACK_DROP, actionOwner, { ok: false }, (deliveryId, sender) => ({
    ok: mainImportFiles().acknowledge(deliveryId, readerOf(sender)),
  }))
}
