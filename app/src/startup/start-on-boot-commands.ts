/** The commands behind the workspace's switch for starting the client with the computer. */
import { type AppCommands, INVALID_ARGUMENT, readObject } from '../bridge/app-commands'
import { publicErrorCode } from '../lib/coded-error'
import type { StartOnBootStatus } from './start-on-boot'

export function startOnBootCommands(startOnBoot: {
  getStatus: () => StartOnBootStatus
  setEnabled: (enabled: unknown) => Promise<StartOnBootStatus>
}): AppCommands {
  return {
    GetStartOnBootStatus() {
      return withStatus('START_ON_BOOT_QUERY_FAILED', () => startOnBoot.getStatus())
    },

    SetStartOnBoot({ text }) {
      const { enabled } = readObject(text) ?? {}
      if (typeof enabled !== 'boolean') return INVALID_ARGUMENT
      return withStatus('START_ON_BOOT_UPDATE_FAILED', () => startOnBoot.setEnabled(enabled))
    },
  }
}

/** A failure tells the page the real state as well, when it is known. */
async function withStatus(
  fallbackCode: string,
  ask: () => StartOnBootStatus | Promise<StartOnBootStatus>,
): Promise<object> {
  try {
    const status = await ask()
    if (status.supported) return { succ: true, ...status }
    const code = status.reason ?? 'UNSUPPORTED_PLATFORM'
    return { succ: false, ...status, error: { code } }
  } catch (error) {
    const { status } = error as { status?: object }
    return { succ: false, ...status, error: { code: publicErrorCode(error, fallbackCode) } }
  }
}
