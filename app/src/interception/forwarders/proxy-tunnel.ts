/** Opens a CONNECT tunnel for an upload, through the proxy that the workspace's session would use. */
import http from 'node:http'
import https from 'node:https'
import net, { type Socket } from 'node:net'
import { Duplex } from 'node:stream'
import tls from 'node:tls'
import { codedError } from '../../lib/coded-error'

const PROXY_SCHEMES = new Map([
  ['PROXY', 'http'],
  ['HTTPS', 'https'],
])

interface TunnelOptions {
  /** The trusted roots, for the proxy and for the target. */
  secureContext: tls.SecureContext
  /** Whether the target's certificate must be valid. The proxy's always must. */
  rejectUnauthorized?: boolean
  idleMs: number
  signal?: AbortSignal
}

/** `rules` is what `session.resolveProxy` returned; only its first entry counts. Nothing for a direct connection. */
export async function openTunnel(rules: string, target: URL, options: TunnelOptions) {
  const first = (rules || 'DIRECT').split(';')[0]!.trim()
  if (first === 'DIRECT') return undefined
  const [, kind = '', address] = /^(\w+) +(\S+)$/.exec(first) ?? []
  const proxy = PROXY_SCHEMES.has(kind) && URL.parse(`${PROXY_SCHEMES.get(kind)}://${address}`)
  if (!proxy) throw codedError('UNSUPPORTED_UPLOAD_PROXY')

  const socket = await connect(proxy, target, options)
  if (target.protocol !== 'https:') return socket
  const { secureContext, rejectUnauthorized } = options
  const host = target.hostname.replace(/^\[|\]$/g, '')
  const servername = net.isIP(host) ? undefined : host
  // Node.js refuses to start a request on a system socket with unread bytes, and the handshake's may be there already.
  const tunnel = Duplex.from({ readable: socket, writable: socket })
  // Node.js holds back what is written until the handshake has verified the peer, and fails the request otherwise.
  return tls.connect({ socket: tunnel, host, servername, secureContext, rejectUnauthorized })
}

function connect(proxy: URL, target: URL, { secureContext, idleMs, signal }: TunnelOptions) {
  const path = `${target.hostname}:${target.port || (target.protocol === 'https:' ? 443 : 80)}`
  const proxyHost = proxy.hostname.replace(/^\[|\]$/g, '')
  const options = {
    method: 'CONNECT',
    path,
    headers: { host: path },
    // Named, or Node.js would check the proxy's certificate against the Host header.
    servername: net.isIP(proxyHost) ? '' : proxyHost,
    agent: false,
    timeout: idleMs,
    secureContext,
    signal,
  }
  return new Promise<Socket>((resolve, reject) => {
    const request = (proxy.protocol === 'https:' ? https : http).request(proxy, options)
    request.on('error', reject)
    request.on('timeout', () => request.destroy(codedError('UPLOAD_PROXY_TIMEOUT')))
    request.on('connect', ({ statusCode }, socket) => {
      if (statusCode === 200) return resolve(socket.setTimeout(0))
      socket.destroy()
      reject(codedError('UPLOAD_PROXY_FAILED'))
    })
    request.end()
  })
}
