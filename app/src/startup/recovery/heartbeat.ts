/** Hears from the main window's top frame that the workspace in its child frame has come up. */
import type { BrowserWindow } from 'electron'
import { CHILD_PAGE_ALIVE } from '../../bridge/channels'
import { isAllowedUrl } from '../../bridge/trusted-hosts'
import { type MessageHandlers, senderIf } from '../../lib/message-handlers'
import { textOf } from '../../lib/values'
import type { WhitescreenProbe } from './whitescreen-probe'

export function listenForHeartbeat(
  handlers: MessageHandlers,
  getMainWindow: () => BrowserWindow | null,
  probe: Pick<WhitescreenProbe, 'recordChildHandshake'>,
) {
  // The main window is looked up inside the check, not captured at registration, so a replaced
  // window is followed. Without a main window the comparison is against undefined and fails.
  const mainWindowTop = senderIf(
    ({ url, frame, contents }) =>
      isAllowedUrl(url) && frame.parent === null && contents === getMainWindow()?.webContents,
  )
  return handlers.listen(CHILD_PAGE_ALIVE, mainWindowTop, (heartbeat, { url }) => {
    const origin = textOf(heartbeat.origin)
    // False for a repeated heartbeat or one from a page that is not awaited, so each wait logs at
    // most one line.
    const isAwaited = probe.recordChildHandshake(url, origin)
    if (isAwaited) console.log(`[main] child handshake alive origin=${origin}`)
  })
}
