/** The launcher page, which a main window opens when no device page is known. */
import { deployment } from '../foundation/deployment'
import { resolveGatewayWsBase, resolveLauncherBaseUrl } from '../foundation/workspace-addresses'

export interface LauncherUrlOptions {
  /** The id under which this computer's core registers with the cloud. */
  getDeviceId: () => string
  env?: NodeJS.ProcessEnv
}

export function buildLauncherUrl({ getDeviceId, env = process.env }: LauncherUrlOptions): string {
  const entryUrl = resolveLauncherBaseUrl(env)
  // The entry page is only for login and device binding, before which there is no gateway.
  if (isDesktopBootstrapEntry(entryUrl)) return entryUrl
  const wsBase = resolveGatewayWsBase(env)
  const isLocalGateway = /^ws:\/\/(127\.0\.0\.1|localhost)/.test(wsBase)
  const gatewayUrl = isLocalGateway
    ? wsBase
    : `${wsBase}?vm_id=${encodeURIComponent(getDeviceId())}`
  return appendQueryParam(entryUrl, 'gatewayUrl', gatewayUrl)
}

function isDesktopBootstrapEntry(url: string): boolean {
  return URL.parse(url)?.hostname === deployment().bootstrapEntryHost
}

function appendQueryParam(url: string, key: string, value: string): string {
  return `${url}${url.includes('?') ? '&' : '?'}${key}=${encodeURIComponent(value)}`
}
