/**
 * A page's sockets to the local core: look-alikes of WebSocket, whose real sockets the main process holds (proxy.ts).
 * The function reaches the page's own world as text, so it uses nothing from outside itself.
 */
import type { SocketTransport } from './channels'

/** What a look-alike has in common with a WebSocket. */
export interface SocketLike extends EventTarget {
  readyState: number
  bufferedAmount: number
  protocol: string
  extensions: string
  binaryType: string
  send(data: unknown): void
  close(code?: number, reason?: string): void
}

/** Returns the function that opens one socket. */
export function createPageLocalCoreWsClient(transport: SocketTransport): () => SocketLike {
  const [CONNECTING, OPEN, CLOSING, CLOSED] = [0, 1, 2, 3]
  const sockets = new Map<string, SocketLike>()

  transport.onEvent(record => {
    const socket = sockets.get(record.id)
    if (!socket) return
    if (record.type === 'open' && socket.readyState === CONNECTING) {
      socket.readyState = OPEN
      socket.dispatchEvent(new Event('open'))
    } else if (record.type === 'message' && socket.readyState === OPEN) {
      socket.dispatchEvent(new MessageEvent('message', { data: record.data }))
    } else if (record.type === 'error') {
      socket.dispatchEvent(new Event('error'))
    } else if (record.type === 'close') {
      socket.readyState = CLOSED
      sockets.delete(record.id)
      socket.dispatchEvent(new CloseEvent('close', record))
    }
  })

  return () => {
    const id = transport.createId()
    const socket: SocketLike = Object.assign(new EventTarget(), {
      readyState: CONNECTING,
      bufferedAmount: 0,
      protocol: '',
      extensions: '',
      binaryType: 'blob',

      send(data: unknown) {
        if (socket.readyState !== OPEN) {
          throw new DOMException('WebSocket is not open', 'InvalidStateError')
        }
        if (typeof data !== 'string')
          throw new TypeError('local Core protocol requires text frames')
        transport.send(id, data)
      },

      close() {
        if (socket.readyState >= CLOSING) return
        socket.readyState = CLOSING
        transport.close(id)
      },
    })
    sockets.set(id, socket)
    transport.open(id)
    return socket
  }
}
