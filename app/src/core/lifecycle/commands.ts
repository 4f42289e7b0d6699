/** The commands with which the workspace shows the core's state, switches its mode and tries again. */
import { type AppCommands, INVALID_ARGUMENT, readObject } from '../../bridge/app-commands'
import type { CoreLifecycleManager } from './lifecycle-manager'

export interface CoreCommandServices
  extends Pick<CoreLifecycleManager, 'getStatus' | 'setPersistentService'> {
  retry: () => Promise<object>
}

export function coreCommands(core: CoreCommandServices): AppCommands {
  return {
    GetOvcoreLifecycleStatus: async () => ({ succ: true, ...(await core.getStatus()) }),

    SetOvcorePersistentService({ text }) {
      const { enabled } = readObject(text) ?? {}
      return typeof enabled === 'boolean' ? core.setPersistentService(enabled) : INVALID_ARGUMENT
    },

    RetryOvcoreLifecycle: () => core.retry(),
  }
}
