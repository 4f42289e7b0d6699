/** Which pages are the workspace's own: only they reach desktop powers. */
import { deployment } from '../foundation/deployment'
import { isLoopbackHost } from '../lib/addresses'
import type { Sender } from '../lib/message-handlers'

/** A listed domain and every subdomain of it are trusted. */
export const BRIDGE_ALLOWED_HOSTS = [deployment().webDomain, ...deployment().makerDomains]

/** Takes the host as a parsed URL gives it. */
export function isAllowedHost(
  host: string | null | undefined,
  env: NodeJS.ProcessEnv = process.env,
): boolean {
  if (!host) return false
  const isListed = BRIDGE_ALLOWED_HOSTS.some(
    domain => host === domain || host.endsWith(`.${domain}`),
  )
  return isListed || host === locallyServedPage(env)?.hostname
}

/** Only pages of the web have a host to trust: never blank, data, file or blob documents. */
export function isAllowedUrl(text: string | null | undefined, env?: NodeJS.ProcessEnv): boolean {
  const url = text ? URL.parse(text) : null
  return isWebPage(url) && isAllowedHost(url.hostname, env)
}

/**
 * Asked by a bridge script about its own window. A sandboxed frame has a trusted host's address, but not its origin.
 */
export function isTrustedDocument({ location, origin }: BridgedWindow): boolean {
  return origin === location.origin && isAllowedHost(location.hostname)
}

interface BridgedWindow {
  origin: string
  location: { origin: string; hostname: string }
}

/** The sender check of the general bridge messages. */
export function trustedSender(sender: Sender): Sender | null {
  return isAllowedUrl(sender.url) ? sender : null
}

/** A developer's workspace on this computer, named by the same setting that makes it the first page. */
export function locallyServedPage(env: NodeJS.ProcessEnv): URL | undefined {
  const url = URL.parse((env.ORVO_CLOUD_ENTRY_URL ?? '').trim())
  return isWebPage(url) && isLoopbackHost(url.hostname) ? url : undefined
}

function isWebPage(url: URL | null): url is URL {
  return url?.protocol === 'https:' || url?.protocol === 'http:'
}
