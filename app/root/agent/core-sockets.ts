/**
 * The main process's sockets to the local core, each tapped for the inspector. The login travels on them, so whoever
 * else holds the core's port gets none.
 */
import type { OpenCoreSocket } from '../../src/core/socket/local-core-socket'
import { codedError } from '../../src/lib/coded-error'
import { lazy } from '../../src/lib/lazy'

type StoreModule = typeof import('../../src/core/ws-inspector/store')
type SocketModule = typeof import('../../src/core/socket/local-core-socket')

export type CoreSockets = ReturnType<typeof wireCoreSockets>

export function wireCoreSockets({ isCoreVerified }: { isCoreVerified: () => boolean }) {
  const storeModule = (): StoreModule => require('../../src/core/ws-inspector/store')
  const traffic = lazy(() => storeModule().createStore())

  const open: OpenCoreSocket = address => {
    if (!isCoreVerified()) throw codedError('CORE_NOT_VERIFIED')
    const {
      createLocalCoreWebSocket,
    }: SocketModule = require('../../src/core/socket/local-core-socket')
    return createLocalCoreWebSocket(address, {
      observeSocket: (socket, url) => storeModule().observeSocket(traffic(), socket, url),
    })
  }

  return {
    isCoreVerified,
    open,
    traffic,
  }
}
