/**
 * The workspace keeps its gateway's address in local storage, and asks the user before it takes another one from the
 * page's address. The client's own choice is stored before the page runs, so that nobody is asked about that.
 */
import { resolveGatewayWsBase } from '../../foundation/workspace-addresses'
import { isLoopbackHost } from '../../lib/addresses'
import { isAllowedHost } from '../trusted-hosts'

export const SETTINGS_KEY = 'dizevozo.control.settings.v1'

interface TextStorage {
  getItem(key: string): string | null
  setItem(key: string, text: string): void
}

/** Returns whether it wrote. Throws when the storage does, or holds no JSON. */
export function seedGatewayUrl(search: string, hash: string, storage: TextStorage): boolean {
  const gatewayUrl = readGatewayUrl(search, hash)
  if (!gatewayUrl) return false
  const settings = JSON.parse(storage.getItem(SETTINGS_KEY) || '{}')
  if (settings.gatewayUrl === gatewayUrl) return false
  settings.gatewayUrl = gatewayUrl
  storage.setItem(SETTINGS_KEY, JSON.stringify(settings))
  return true
}

/** Any link can name a gateway, and the page would present its login there. Before a foreign one, the user must be asked. */
export function namesOwnGateway(search: string, hash: string, env = process.env): boolean {
  const url = URL.parse(readGatewayUrl(search, hash))
  if (url?.protocol !== 'ws:' && url?.protocol !== 'wss:') return false
  const configuredHost = URL.parse(resolveGatewayWsBase(env))?.hostname
  const host = url.hostname
  return isLoopbackHost(host) || isAllowedHost(host, env) || host === configuredHost
}

function readGatewayUrl(search: string, hash: string): string {
  const read = (text: string) => new URLSearchParams(text).get('gatewayUrl')
  return read(search.slice(1)) ?? read(hash.startsWith('#') ? hash.slice(1) : '') ?? ''
}
