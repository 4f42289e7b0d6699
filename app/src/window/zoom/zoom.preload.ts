/** Connects the zoom indicator of a top frame to the main process. */
import { APP_COMMAND } from '../../bridge/channels'
import { ask, subscribe } from '../../lib/messages.preload'
import { installZoomHud } from './zoom-indicator.page'
import { ZOOM_CHANGED } from './zoom-messages'

export function showZoomIndicator() {
  installZoomHud({
    sendAppCommand: (eventName, p1) => ask(APP_COMMAND, { eventName, p1 }),
    onZoomChanged: listener => subscribe(ZOOM_CHANGED, listener),
  })
}
