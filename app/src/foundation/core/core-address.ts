/** Where the local core listens. Read anew at every call: developer options change the environment after the start. */

/** The hosts that mean this computer. */
export const LOOPBACK_HOSTS = ['127.0.0.1', 'localhost', '::1']
const DEFAULT_HOST = '127.0.0.1'
const DEFAULT_PORT = 19798

export interface CoreAddress {
  host: string
  port: number
  /** Always host:port, the authority of the core's URLs. */
  addr: string
}

export function parseCoreAddr(env: NodeJS.ProcessEnv = process.env): CoreAddress {
  const text = env.ORVODESK_CORE_ADDR?.trim() ?? ''
  const colon = text.lastIndexOf(':')
  const host = colon > 0 ? text.slice(0, colon) : DEFAULT_HOST
  const given = colon > 0 ? Number.parseInt(text.slice(colon + 1), 10) : DEFAULT_PORT
  const port = Number.isNaN(given) ? DEFAULT_PORT : given
  return { host, port, addr: `${host}:${port}` }
}
