/** The page bridge: the commands of all subsystems, and the messages that belong to none. */
import { BrowserWindow, dialog, shell } from 'electron'
import { type AppCommands, answerAppCommands } from '../../src/bridge/app-commands'
import { answerBridgeMessages } from '../../src/bridge/bridge-messages'
import { clientCommands } from '../../src/bridge/client-commands'
import { fileCommands } from '../../src/bridge/files/file-commands'
import { answerGrantMessages } from '../../src/bridge/files/grant-messages'
import { createFirstMessages } from '../../src/bridge/first-message'
import { createVmMapStore } from '../../src/bridge/vm-map'
import { CLIENT_VERSION } from '../../src/foundation/version'
import { withoutQuery } from '../../src/lib/addresses'
import { answerFailurePages, retryCommands } from '../../src/offline-page/recovery'
import type { Needs } from '../bootstrap'

type ClientNeeds = Needs<
  'grants' | 'handlers' | 'identity' | 'installChannel' | 'logFiles' | 'quit' | 'sls' | 'userConfig'
>

export function wireBridge(client: ClientNeeds, { commands }: { commands: AppCommands[] }) {
  const { grants, handlers, identity, installChannel, logFiles, quit, sls, userConfig } = client
  const firstMessages = createFirstMessages()
  console.log('[bridge] register ready')
  answerAppCommands(handlers, BrowserWindow, [
    clientCommands({
      clientVersion: CLIENT_VERSION,
      installChannel: installChannel.channel,
      identity,
      flushLog: logFiles.flush,
      userConfig,
    }),
    fileCommands({ dialog, shell, grants }),
    firstMessages.commands,
    retryCommands(),
    ...commands,
  ])
  answerBridgeMessages({
    handlers,
    windows: BrowserWindow,
    clientVersion: CLIENT_VERSION,
    getDeviceId: identity.getDeviceId,
    vmMap: createVmMapStore(),
  })
  answerGrantMessages(handlers, grants, shell)
  answerFailurePages({
    handlers,
    BrowserWindow,
    requestRestart: () => quit.request({ restarts: true }),
    log: record => sls.logPending({ ...record, target_url: withoutQuery(record.target_url) }),
  })
  return { firstMessages }
}
