/** The bot helper, which workspace pages start and stop. */
import { ovbotCommands } from '../../src/core/ovbot/ovbot-commands'
import { lazy } from '../../src/lib/lazy'
import type { Needs } from '../bootstrap'

type ManagerModule = typeof import('../../src/core/ovbot/manager')

export function wireBotHelper({ identity, releases }: Needs<'identity' | 'releases'>) {
  const manager = lazy(() => {
    const { createOvbotManager }: ManagerModule = require('../../src/core/ovbot/manager')
    const made = createOvbotManager({ sealCredential: identity.sealCredential })
    releases.add('bot helper', made.shutdownOvbot)
    return made
  })
  return { commands: ovbotCommands(manager), stop: () => manager.ifMade()?.stopManaged() }
}
