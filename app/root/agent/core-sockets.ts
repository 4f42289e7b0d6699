/**
 * The main process's sockets to the local core, each tapped for the inspector. The login travels on them, so whoever
 * else holds the core's port gets none.
 */
import type { OpenCoreSocket } from '../../src/core/socket/local-core-socket'
import { codedError } from '../../src/lib/coded-error'
import { lazy } from '../../src/lib/lazy'
import type { Core } from './core'

type StoreModule = typeof import('../../src/core/ws-inspector/store')
type SocketModule = typeof import('../../src/core/socket/local-core-socket')

interface Neighbours {
  core: Pick<Core, 'isVerified'>
}

export type CoreSockets = ReturnType<typeof wireCoreSockets>

export function wireCoreSockets() {
  let core: Neighbours['core'] | undefined
  const isCoreVerified = () => core?.isVerified() ?? false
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
    /** Until then every socket is refused. */
    connect(neighbours: Neighbours) {
      core = neighbours.core
    },
  }
}
