/** The main process's sockets to the local core, each tapped for the inspector. Both load with their first use. */
import type { OpenCoreSocket } from '../../src/core/socket/local-core-socket'
import { lazy } from '../../src/lib/lazy'

type StoreModule = typeof import('../../src/core/ws-inspector/store')
type SocketModule = typeof import('../../src/core/socket/local-core-socket')

export type CoreSockets = ReturnType<typeof wireCoreSockets>

export function wireCoreSockets() {
  const storeModule = (): StoreModule => require('../../src/core/ws-inspector/store')
  const traffic = lazy(() => storeModule().createStore())

  const open: OpenCoreSocket = address => {
    const {
      createLocalCoreWebSocket,
    }: SocketModule = require('../../src/core/socket/local-core-socket')
    return createLocalCoreWebSocket(address, {
      observeSocket: (socket, url) => storeModule().observeSocket(traffic(), socket, url),
    })
  }

  return { open, traffic }
}
