/**
 * The DevTools protocol cannot hold or change a WebSocket handshake. Chromium therefore sends plain `ws:` connections,
 * and nothing else, through this proxy, which lets the page's session decide about each. `wss:` stays out of reach.
 */
import { once } from 'node:events'
import net, { type AddressInfo, type Socket } from 'node:net'
import { commandLine } from '../app/command-line.ts'
import { mapHost } from './connections.ts'

type Headers = Record<string, string>
/** Returns the headers to send, or null to cancel the request. */
type Decide = (headers: Headers) => Promise<Headers | null>

/** No page tells of a worker's socket; that one goes on unchanged after this wait. */
const CLAIM_WAIT_MS = 5000
const HEAD_END = '\r\n\r\n'

/** By the handshake's random key. The handshake and the page's word about it arrive in either order. */
const claims = new Map<string, PromiseWithResolvers<Decide | undefined>>()

/** Returns Chromium's switches. The host must be one of this machine that no host rule catches. */
export async function startSocketProxy(host: string): Promise<string[]> {
  const server = net.createServer({ noDelay: true }, page => {
    page.on('error', () => {}) // it closes, and takes the other side along
    tunnel(page.unref()).catch(() => page.destroy())
  })
  await once(server.unref().listen(0, '127.0.0.1'), 'listening')
  const { port } = server.address() as AddressInfo
  return [
    // Only WebSockets fall through to the entry named "socks".
    `--proxy-server=http=direct://;https=direct://;socks=http://${host}:${port}`,
    '--proxy-bypass-list=<-loopback>;wss://*',
  ]
}

export function claimHandshake(key: string, decide: Decide) {
  claimOf(key).resolve(decide)
}

async function tunnel(page: Socket) {
  const [connect] = await readHead(page)
  const { hostname, port } = new URL(`ws://${connect!.split(' ')[1]}`)
  page.write(`HTTP/1.1 200 Connection Established${HEAD_END}`)

  const [requestLine, ...lines] = await readHead(page)
  const asked: Headers = Object.fromEntries(lines.map(line => line.split(/: (.*)/)))
  const decide = await claimOf(asked['Sec-WebSocket-Key'] ?? '').promise
  const headers = decide ? await decide(asked) : asked
  if (!headers || page.destroyed) return page.destroy()

  const target = { host: hostname.replace(/^\[|\]$/g, ''), port: Number(port) || 80 }
  const rules = commandLine.getSwitchValue('host-resolver-rules')
  const server = net.connect({ ...mapHost(target, rules), noDelay: true }).unref()
  const fields = Object.entries(headers).map(([name, value]) => `${name}: ${value}`)
  server.write([requestLine, ...fields].join('\r\n') + HEAD_END, 'latin1')
  server.on('error', () => page.destroy())
  page.on('close', () => server.destroySoon())
  page.pipe(server).pipe(page)
}

/** Chromium sends nothing after a head until it has been answered. */
async function readHead(socket: Socket): Promise<string[]> {
  let text = ''
  for await (const chunk of socket.iterator({ destroyOnReturn: false })) {
    text += chunk.toString('latin1')
    if (text.endsWith(HEAD_END)) return text.slice(0, -HEAD_END.length).split('\r\n')
  }
  throw new Error('closed before the end of the head')
}

function claimOf(key: string) {
  const known = claims.get(key)
  if (known) return known
  const claim = Promise.withResolvers<Decide | undefined>()
  claims.set(key, claim)
  setTimeout(() => {
    claims.delete(key)
    claim.resolve(undefined)
  }, CLAIM_WAIT_MS).unref()
  return claim
}
