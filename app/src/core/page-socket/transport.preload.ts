/** Carries the frames of a page's local core sockets between its own world and the main process. */
import { subscribe, tell } from '../../lib/messages.preload'
import { randomUuid } from '../../lib/random-uuid.preload'
import { SOCKET_COMMAND, SOCKET_EVENT, type SocketTransport } from './channels'

export function createLocalCoreWsTransport(): SocketTransport {
  return {
    createId: randomUuid,
    open: id => tell(SOCKET_COMMAND, { id, action: 'open' }),
    send: (id, data) => tell(SOCKET_COMMAND, { id, action: 'send', data }),
    close: id => tell(SOCKET_COMMAND, { id, action: 'close' }),
    onEvent: callback => void subscribe(SOCKET_EVENT, callback),
  }
}
