/** For the workspace's authors: serves its pages from local development servers, under their online addresses. */
import { deployment } from '../foundation/deployment'
import { isVmPageHost, isWebUrl, WORK_BOOTSTRAP_HOST } from './classification'
import { isReadOnly } from './forwarder'
import { isExcludedPath, isSubpageHost } from './page-hosts'

const LAUNCHER_HOSTS = [deployment().workHost, deployment().parentPageHost]
const DEFAULT_ORIGIN = 'https://127.0.0.1:443'
/** A device's updater page: the device's label with "-update", below a launcher host. */
const UPDATER_HOST_RE = /^[a-z\d]{33}-update\.(.+)$/

export interface ProxyConfig {
  enabled: boolean
  /** Serves the device pages and the bootstrap entry site. An empty origin leaves its pages online. */
  origin: string
  launcherOrigin: string
  updaterOrigin: string
  host: string
  hosts: string[]
}

interface ProxyTarget {
  kind: 'updater' | 'launcher' | 'subpage'
  url: string
}

export function parseProxyConfig(env: NodeJS.ProcessEnv = process.env): ProxyConfig {
  const trimmed = (text = '') => text.replace(/\/+$/, '')
  const hostOf = (text: string) => URL.parse(text)?.hostname ?? ''
  const origin = trimmed(env.STATIC_LOCAL_ORIGIN || DEFAULT_ORIGIN)
  const launcherOrigin = trimmed(env.LAUNCHER_LOCAL_ORIGIN)
  const updaterOrigin = trimmed(env.UPDATER_LOCAL_ORIGIN)
  return {
    enabled: env.STATIC_LOCAL_PROXY === '1',
    origin,
    launcherOrigin,
    updaterOrigin,
    host: hostOf(origin),
    hosts: [...new Set([origin, launcherOrigin, updaterOrigin].map(hostOf).filter(Boolean))],
  }
}

export function isLocalVmApiRequest(text: string, config: ProxyConfig | undefined): boolean {
  const url = config?.enabled ? URL.parse(text) : null
  return url !== null && isWebUrl(url) && isVmPageHost(url.hostname) && isExcludedPath(url.pathname)
}

export function resolveLocalProxyTarget(
  text: string,
  method: string,
  config: ProxyConfig | undefined,
): ProxyTarget | undefined {
  const url = config?.enabled ? URL.parse(text) : null
  if (!config || !url || !isWebUrl(url)) return undefined
  const target = (kind: ProxyTarget['kind'], origin: string) => {
    const local = rewriteToOrigin(text, origin)
    return local ? { kind, url: local } : undefined
  }

  const host = url.hostname
  // The interface and the API of an updater page have the same origin.
  if (LAUNCHER_HOSTS.includes(UPDATER_HOST_RE.exec(host)?.[1] ?? ''))
    return target('updater', config.updaterOrigin)
  if (!isReadOnly(method) || isExcludedPath(url.pathname)) return undefined
  if (LAUNCHER_HOSTS.includes(host)) return target('launcher', config.launcherOrigin)
  if (host === WORK_BOOTSTRAP_HOST || isSubpageHost(host, LAUNCHER_HOSTS))
    return target('subpage', config.origin)
  return undefined
}

function rewriteToOrigin(text: string, origin: string): string | undefined {
  const url = URL.parse(text)
  return url && URL.canParse(origin) ? origin + url.pathname + url.search + url.hash : undefined
}
