/** Remembers which server answered: for the page's `X-Remote-Address`, and for one report soon after the start. */
import type { Sls } from '../foundation/telemetry/sls'
import { isJsonDataRequest } from './classification'
import { offlineCacheLog } from './forwarder'

export const IP_MAP_CAP = 5000

type Resolver = (host: string) => Promise<string>

export function createServerAddresses(sls: Pick<Sls, 'log'>) {
  const ipMap = new Map<string, string>()
  const dataHosts = new Map<string, string>()

  return {
    ipMap,

    /** An answer that the interception gave itself has no address. */
    capture({ url, method, ip }: { url: string; method: string; ip?: string }) {
      if (!ip) return
      if (ipMap.size > IP_MAP_CAP) ipMap.clear()
      ipMap.set(url, ip)
      if (method === 'GET') recordJsonHostIp(dataHosts, url, ip)
    },

    /** No hook sees the gateway's WebSocket, so its host's address is looked up. */
    async report(gatewayHost: string, resolve: Resolver = lookUp) {
      await ensureHostFallback(dataHosts, gatewayHost, resolve)
      const addresses = JSON.stringify(Object.fromEntries(dataHosts))
      sls.log({ action: 'remoteIp', ext: addresses })
      offlineCacheLog(`remoteIp report: ${addresses}`)
    },
  }
}

function recordJsonHostIp(dataHosts: Map<string, string>, url: string, ip: string) {
  if (!isJsonDataRequest(url)) return
  const { hostname } = new URL(url)
  if (!dataHosts.has(hostname)) dataHosts.set(hostname, ip)
}

async function ensureHostFallback(dataHosts: Map<string, string>, host: string, resolve: Resolver) {
  if (!host || dataHosts.has(host)) return
  const ip = await resolve(host).catch(() => '') // offline: the report goes without it
  if (ip) dataHosts.set(host, ip)
}

async function lookUp(host: string): Promise<string> {
  return (await process.getBuiltinModule('node:dns').promises.lookup(host)).address
}
