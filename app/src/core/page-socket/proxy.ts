/**
 * Holds the pages' sockets to the local core. A page may neither know the core's token nor choose its Origin, so it
 * gets a look-alike (local-socket.page.ts) whose frames pass through here.
 */
import type { WebContents } from 'electron'
import { isAllowedUrl, trustedSender } from '../../bridge/trusted-hosts'
import { isLoopbackHost } from '../../lib/addresses'
import { isSameFrame, readFrameSnapshot, sendToFrame } from '../../lib/frames'
import type { MessageHandlers, Sender } from '../../lib/message-handlers'
import { type Navigation, watchNavigations } from '../../window/navigation-watcher'
import type { CoreSocket, CoreSocketAddress, OpenCoreSocket } from '../socket/local-core-socket'
import { SOCKET_COMMAND, SOCKET_EVENT, type SocketEvent } from './channels'

const CONNECTION_ID = /^[A-Za-z0-9-]{1,80}$/
/** For all frames of a page together. */
const MAX_CONNECTIONS = 32

const CLOSED: SocketEvent = { type: 'close', code: 1000, reason: '', wasClean: true }
const REFUSED: SocketEvent = { type: 'close', code: 1006, reason: '', wasClean: false }

export interface LocalCoreWsProxyOptions {
  address: CoreSocketAddress
  createSocket: OpenCoreSocket
}

/** The page's end of a connection: the frame as it was when it opened it, and the id it chose. */
interface PageEnd {
  sender: Sender
  id: string
}

interface Connection extends PageEnd {
  socket: CoreSocket
}

/** Returns how to stop, which closes every page's sockets. */
export function registerLocalCoreWsProxy(
  handlers: MessageHandlers,
  options: LocalCoreWsProxyOptions,
): () => void {
  const owners = new Map<WebContents, ReturnType<typeof createOwner>>()

  const stopListening = handlers.listen(SOCKET_COMMAND, trustedSender, (command, sender) => {
    const { id, action, data } = command
    if (sender.contents.isDestroyed() || typeof id !== 'string' || !CONNECTION_ID.test(id)) return
    const owner = ownerOf(sender.contents)
    if (action === 'open') owner.open({ sender, id })
    if (action === 'send') owner.send({ sender, id }, data)
    if (action === 'close') owner.close({ sender, id })
  })

  return () => {
    stopListening()
    for (const owner of owners.values()) owner.destroy()
  }

  function ownerOf(contents: WebContents) {
    const owner =
      owners.get(contents) ?? createOwner(contents, options, () => owners.delete(contents))
    owners.set(contents, owner)
    return owner
  }
}

/** The connections of one page, over all its frames. */
function createOwner(
  contents: WebContents,
  { address, createSocket }: LocalCoreWsProxyOptions,
  onDestroyed: () => void,
) {
  const connections = new Map<string, Connection>()
  /** Connections that a navigation under way has ended. If it comes to nothing, their page lives on and is told. */
  let interrupted: PageEnd[] = []

  const stopWatching = watchNavigations(contents, {
    started(navigation) {
      for (const connection of connections.values()) {
        if (!isLeftBy(navigation, connection)) continue
        dispose(connection)
        interrupted.push(connection)
      }
    },
    replaced(navigation) {
      interrupted = interrupted.filter(end => !isLeftBy(navigation, end))
      disposeOrphans()
    },
    stayed() {
      for (const end of interrupted.splice(0)) deliver(end, CLOSED)
    },
  })
  contents.once('destroyed', destroy)

  return { open, send, close, destroy }

  function open(end: PageEnd) {
    const { detached, processId, routingId } = end.sender
    if (detached) {
      const details = `id=${end.id} processId=${processId} routingId=${routingId}`
      console.log(`[local-core-ws] open from a detached frame, served by its page ${details}`)
    }
    disposeOrphans()
    if (connections.has(keyOf(end))) return
    const socket = connect()
    if (socket) return forwardEvents({ ...end, socket })
    deliver(end, { type: 'error' })
    deliver(end, REFUSED)
  }

  function connect(): CoreSocket | undefined {
    if (!isLoopbackHost(address.host) || connections.size >= MAX_CONNECTIONS) return
    try {
      return createSocket(address)
    } catch {
      return // the page sees a refused connection
    }
  }

  function forwardEvents(connection: Connection) {
    const { socket } = connection
    const forward = (event: SocketEvent) => {
      if (!isHeld(connection)) return
      if (!deliver(connection, event) || event.type === 'close') dispose(connection)
    }
    connections.set(keyOf(connection), connection)
    socket.addEventListener('open', () => forward({ type: 'open' }))
    socket.addEventListener('message', ({ data }) => forward({ type: 'message', data: `${data}` }))
    socket.addEventListener('error', () => forward({ type: 'error' }))
    socket.addEventListener('close', ({ code, reason, wasClean }) =>
      forward({ type: 'close', code, reason, wasClean }),
    )
  }

  function send(end: PageEnd, data: unknown) {
    if (typeof data !== 'string') return close(end)
    try {
      connections.get(keyOf(end))?.socket.send(data)
    } catch {
      close(end) // not open yet, or a `connect` request that cannot be signed
    }
  }

  function close(end: PageEnd) {
    const connection = connections.get(keyOf(end))
    if (!connection) return
    deliver(connection, CLOSED)
    dispose(connection)
  }

  function destroy() {
    for (const connection of connections.values()) dispose(connection)
    stopWatching()
    contents.off('destroyed', destroy)
    onDestroyed()
  }

  /** Electron tells nobody of an iframe that was removed. */
  function disposeOrphans() {
    for (const connection of connections.values()) if (!liveFrame(connection)) dispose(connection)
  }

  function dispose(connection: Connection) {
    if (!isHeld(connection)) return
    connections.delete(keyOf(connection))
    connection.socket.close()
  }

  function isHeld(connection: Connection) {
    return connections.get(keyOf(connection)) === connection
  }
}

function keyOf({ sender, id }: PageEnd): string {
  return `${sender.processId}:${sender.routingId}:${id}`
}

function isLeftBy({ isMainFrame, from }: Navigation, { sender }: PageEnd): boolean {
  return isMainFrame || isSameFrame(from, sender)
}

/** False when the document that opened the connection is gone. */
function deliver(end: PageEnd, event: SocketEvent): boolean {
  const record = { id: end.id, ...event }
  const frame = liveFrame(end)
  if (!frame) return false
  if (!frame.detached && sendToFrame(frame, SOCKET_EVENT, record)) return true
  if (!liveFrame(end)) return false
  try {
    // After a crash and a reload the frame counts as detached for good, and only its page reaches the document.
    end.sender.contents.send(SOCKET_EVENT.name, record)
    return true
  } catch {
    return false
  }
}

function liveFrame({ sender }: PageEnd) {
  const frame = sender.contents.isDestroyed() ? undefined : readFrameSnapshot(sender.frame)
  return isSameFrame(frame, sender) && isAllowedUrl(frame?.url) ? frame : undefined
}
