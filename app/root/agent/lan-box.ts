/** The relay through which workspace pages reach agent boxes on the local network. */
import { lanBoxCommands } from '../../src/bridge/lan-box/lan-box-commands'
import type { LanBoxRelayOptions } from '../../src/bridge/lan-box/relay'
import { lazy } from '../../src/lib/lazy'
import type { Needs } from '../bootstrap'
import type { CoreSockets } from './core-sockets'

type RelayModule = typeof import('../../src/bridge/lan-box/relay')

export interface LanBoxOptions extends Needs<'sls'>, Pick<LanBoxRelayOptions, 'getCoreStatus'> {
  coreSockets: CoreSockets
}

export function wireLanBox({ coreSockets, getCoreStatus, sls }: LanBoxOptions) {
  const relay = lazy(() => {
    const { createLanBoxRelay }: RelayModule = require('../../src/bridge/lan-box/relay')
    return createLanBoxRelay({ getCoreStatus, openCoreSocket: coreSockets.open, sls })
  })
  return { commands: lanBoxCommands(relay) }
}
