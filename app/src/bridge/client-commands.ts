/** The commands with which a page learns about this installation and keeps the user's settings. */
import type { UserConfig } from '../foundation/user-config'
import { type AppCommands, failure, INVALID_ARGUMENT, readObject } from './app-commands'
import { collectFeedbackLogs } from './feedback-logs'

interface ClientCommandsOptions {
  clientVersion: string
  installChannel: string
  identity: { ensureDeviceId: () => string; getDeviceIdSource: () => string }
  /** Resolves when everything that was logged is in the file. */
  flushLog: () => Promise<void>
  userConfig: { merge: (patch: unknown) => boolean; getAll: () => UserConfig }
}

export function clientCommands({
  clientVersion,
  installChannel,
  identity,
  flushLog,
  userConfig,
}: ClientCommandsOptions): AppCommands {
  return {
    /** Returns the channel through which the client was installed. The misleading name is the one that pages use. */
    onGetBrowserPid: () => installChannel,
    GetVersion: () => clientVersion,

    /** The sealed credential, and the text that it stands for. */
    GetDeviceData: () => ({
      ORVO_SN: identity.ensureDeviceId(),
      ORVO_SN_SRC: identity.getDeviceIdSource(),
    }),

    async CollectFeedbackLogs() {
      await flushLog()
      return collectFeedbackLogs()
    },

    SetUserConfig({ text }) {
      const patch = readObject(text)
      if (!patch) return INVALID_ARGUMENT
      return userConfig.merge(patch) ? { succ: true } : failure('USER_CONFIG_WRITE_FAILED')
    },

    GetUserConfig: () => ({ succ: true, config: userConfig.getAll() }),
  }
}
