/** How pages reach the local core: through the main process's proxy, or by a plain socket with the core's Origin. */
import { answerConnectionMessages } from '../../src/core/page-socket/connection-messages'
import { registerVudeWsOriginRewrite } from '../../src/core/page-socket/origin-rewrite'
import { registerLocalCoreWsProxy } from '../../src/core/page-socket/proxy'
import { parseCoreAddr } from '../../src/foundation/core/core-address'
import { createCurrentVmStore } from '../../src/foundation/current-vm'
import type { RequestHooks } from '../../src/interception/request-hooks'
import type { Needs } from '../bootstrap'
import type { CoreSockets } from './core-sockets'

type Probes = typeof import('../../src/core/supervisor/probes')

interface Neighbours {
  coreSockets: CoreSockets
  /** Those of the default session. */
  requestHooks: RequestHooks
}

export function wirePageSockets(
  { handlers }: Needs<'handlers'>,
  { coreSockets, requestHooks }: Neighbours,
) {
  const address = parseCoreAddr()
  const probes = (): Probes => require('../../src/core/supervisor/probes')

  registerLocalCoreWsProxy(handlers, { address, createSocket: coreSockets.open })
  registerVudeWsOriginRewrite(requestHooks, address, coreSockets.isCoreVerified)
  answerConnectionMessages(handlers, {
    currentVmStore: createCurrentVmStore(),
    probePort: async (...target) => coreSockets.isCoreVerified() && probes().probePort(...target),
  })
}
