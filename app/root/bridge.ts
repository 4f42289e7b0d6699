/** The page bridge: the commands of all subsystems, and the messages that belong to none. */
import { BrowserWindow } from 'electron'
import { type AppCommands, answerAppCommands } from '../src/bridge/app-commands'
import { clientCommands } from '../src/bridge/client-commands'
import { CLIENT_VERSION } from '../src/foundation/version'
import { withoutQuery } from '../src/lib/addresses'
import { answerFailurePages } from '../src/offline-page/recovery'
import type { Needs } from './bootstrap'

export interface BridgeOptions
  extends Needs<'handlers' | 'identity' | 'installChannel' | 'quit' | 'sls' | 'userConfig'> {
  commands: AppCommands[]
}

export function wireBridge(options: BridgeOptions) {
  const { commands, handlers, identity, installChannel, quit, sls, userConfig } = options
  answerAppCommands(handlers, BrowserWindow, [
    clientCommands({
      clientVersion: CLIENT_VERSION,
      installChannel: installChannel.channel,
      identity,
      userConfig,
    }),
    ...commands,
  ])
  answerFailurePages({
    handlers,
    BrowserWindow,
    requestRestart: quit.requestRestart,
    log: record => sls.logPending({ ...record, target_url: withoutQuery(record.target_url) }),
  })
}
