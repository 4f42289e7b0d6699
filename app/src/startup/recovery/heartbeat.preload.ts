/** The workspace in a child frame sends its heartbeat to the top page, whose bridge script hands it on. */
import { CHILD_PAGE_ALIVE } from '../../bridge/channels'
import { isChildFrame } from '../../bridge/page/frame-relay.preload'
import { tell } from '../../lib/messages.preload'
import { isChildAliveMessage } from './heartbeat-page'

export function relayHeartbeat() {
  addEventListener('message', ({ source, data, origin }) => {
    if (isChildFrame(source) && isChildAliveMessage(location.href, data?.action))
      tell(CHILD_PAGE_ALIVE, { origin })
  })
}
