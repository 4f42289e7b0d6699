/** The relay through which workspace pages reach agent boxes on the local network. */
import { lanBoxCommands } from '../../src/bridge/lan-box/lan-box-commands'
import { lazy } from '../../src/lib/lazy'
import type { Needs } from '../bootstrap'
import type { Core } from './core'
import type { CoreSockets } from './core-sockets'

type RelayModule = typeof import('../../src/bridge/lan-box/relay')

interface Neighbours {
  core: Pick<Core, 'lifecycle'>
  coreSockets: Pick<CoreSockets, 'open'>
}

export function wireLanBox({ sls }: Needs<'sls'>, { core, coreSockets }: Neighbours) {
  const getCoreStatus = () => core.lifecycle().getStatus()
  const relay = lazy(() => {
    const { createLanBoxRelay }: RelayModule = require('../../src/bridge/lan-box/relay')
    return createLanBoxRelay({ getCoreStatus, openCoreSocket: coreSockets.open, sls })
  })
  return { commands: lanBoxCommands(relay) }
}
