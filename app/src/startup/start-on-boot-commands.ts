/** The commands behind the workspace's switch for starting the client with the computer. */
import { type AppCommands, INVALID_ARGUMENT, readObject, withStatus } from '../bridge/app-commands'
import type { StartOnBootStatus } from './start-on-boot'

export function startOnBootCommands(startOnBoot: {
  getStatus: () => StartOnBootStatus
  /**
   * Takes unknown because the value comes from the page; the command checks it before passing it
   * on.
   */
  setEnabled: (enabled: unknown) => Promise<StartOnBootStatus>
}): AppCommands {
  return {
    GetStartOnBootStatus() {
      return withStatus('START_ON_BOOT_QUERY_FAILED', () => startOnBoot.getStatus())
    },

    SetStartOnBoot({ text }) {
      // Text that yields no object leaves enabled undefined, which the next check refuses.
      const { enabled } = readObject(text) ?? {}
      // No conversion: a string such as "true" is refused before the system setting is touched.
      if (typeof enabled !== 'boolean') return INVALID_ARGUMENT
      return withStatus('START_ON_BOOT_UPDATE_FAILED', () => startOnBoot.setEnabled(enabled))
    },
  }
}
