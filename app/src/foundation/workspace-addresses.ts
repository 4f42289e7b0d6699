/** Where the main window begins, and which cloud gateway its workspace page talks to. */
import { deployment } from './deployment'

export const DEFAULT_LAUNCHER_BASE_URL = `https://${deployment().workHost}?vm_target=elec`

/** The site that carries login and device binding, before the workspace itself. */
export const ORVODESK_BOOTSTRAP_ENTRY_URL = `https://${deployment().bootstrapEntryHost}?vm_target=elec`

export function resolveLauncherBaseUrl(env: NodeJS.ProcessEnv = process.env): string {
  const override = env.ORVO_CLOUD_ENTRY_URL?.trim() ?? ''
  if (/^https?:$/.test(URL.parse(override)?.protocol ?? '')) return override
  return env.ORVODESK_BOOTSTRAP_ENTRY_ENABLED === '0'
    ? DEFAULT_LAUNCHER_BASE_URL
    : ORVODESK_BOOTSTRAP_ENTRY_URL
}

/** The cloud server's gateway, never the local core's. */
export function resolveGatewayWsBase(env: NodeJS.ProcessEnv = process.env): string {
  return env.ORVO_CLOUD_GATEWAY_URL?.trim() || `wss://${deployment().cloudHost}/api/vude/ws`
}
