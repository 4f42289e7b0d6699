/** Where the local core listens. Read anew at every call: developer options change the environment after the start. */

const DEFAULT_HOST = '127.0.0.1'
const DEFAULT_PORT = 19798

export interface CoreAddress {
  /** In lower case, an IPv6 address without brackets: the form in which a socket takes it. */
  host: string
  port: number
  /** The authority of the core's URLs. */
  addr: string
}

export function parseCoreAddr(env: NodeJS.ProcessEnv = process.env): CoreAddress {
  const text = env.ORVODESK_CORE_ADDR?.trim() ?? ''
  const colon = text.lastIndexOf(':')
  const host = colon > 0 ? normalizeHost(text.slice(0, colon)) : DEFAULT_HOST
  const given = colon > 0 ? Number.parseInt(text.slice(colon + 1), 10) : DEFAULT_PORT
  const port = Number.isNaN(given) ? DEFAULT_PORT : given
  return { host, port, addr: authorityOf(host, port) }
}

export function authorityOf(host: string, port: number): string {
  const isBareIpv6 = host.includes(':') && !host.startsWith('[')
  return isBareIpv6 ? `[${host}]:${port}` : `${host}:${port}`
}

function normalizeHost(text: string): string {
  return text
    .trim()
    .toLowerCase()
    .replace(/^\[(.*)\]$/, '$1')
}
