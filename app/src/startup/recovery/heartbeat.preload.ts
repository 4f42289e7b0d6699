/** The workspace in a child frame sends its heartbeat to the top page, whose bridge script hands it on. */
import { CHILD_PAGE_ALIVE } from '../../bridge/channels'
import { tell } from '../../lib/messages.preload'
import { isChildAliveMessage } from './heartbeat-page'

export function relayHeartbeat() {
  addEventListener('message', ({ source, data, origin }) => {
    const children = [...document.querySelectorAll('iframe')]
    if (!children.some(child => child.contentWindow === source)) return
    if (isChildAliveMessage(location.href, data?.action)) tell(CHILD_PAGE_ALIVE, { origin })
  })
}
