/** How the client's own requests reach a server: by the same host rules and trusted keys as Chromium's. */
import { createHash } from 'node:crypto'
import net from 'node:net'
import tls from 'node:tls'
import { commandLine } from '../app/command-line.ts'
import { wildcard } from './wildcard.ts'

interface Target {
  host: string
  port: number
}

interface ConnectOptions {
  hostname: string
  port: string
  protocol: string
  servername: string | null
}

interface Agent {
  destroy(): Promise<void>
}

type Connected = (error: Error | null, socket: net.Socket | null) => void

/** The `dispatcher` for one session's requests. An answer may stay silent as long as it likes, as in Chromium. */
export function createAgent(): Agent {
  // Node.js has no public name for the class that makes the connections of its `fetch`, but takes instances of it.
  const key = Symbol.for('undici.globalDispatcher.1') as unknown as keyof typeof globalThis
  const AgentClass = globalThis[key].constructor as new (options: object) => Agent
  return new AgentClass({ connect, headersTimeout: 0, bodyTimeout: 0 })
}

function connect({ hostname, port, protocol, servername }: ConnectOptions, done: Connected) {
  const secure = protocol === 'https:'
  const asked = { host: hostname, port: Number(port) || (secure ? 443 : 80) }
  const target = mapHost(asked, commandLine.getSwitchValue('host-resolver-rules'))
  const socket = secure
    ? tls.connect({ ...target, servername: servername ?? undefined, rejectUnauthorized: false })
    : net.connect(target)
  const fail = (error: Error) => done(error, null)
  socket.once('error', fail)
  socket.once(secure ? 'secureConnect' : 'connect', () => {
    if (socket instanceof tls.TLSSocket && !isTrusted(socket))
      return socket.destroy(distrust(socket))
    socket.off('error', fail)
    socket.setNoDelay()
    done(null, socket)
  })
}

/** Chromium's `--host-resolver-rules`: the first rule that fits counts, an exclusion before all. */
function mapHost(asked: Target, rules: string): Target {
  const names = [asked.host, `${asked.host}:${asked.port}`]
  const fits = (pattern: string) =>
    names.some(name => RegExp(`^${wildcard(pattern)}$`, 'i').test(name))
  const words = rules.split(',').map(rule => rule.trim().split(/\s+/))
  if (words.some(([kind, pattern]) => kind === 'EXCLUDE' && fits(pattern!))) return asked
  const [, , replacement] = words.find(([kind, pattern]) => kind === 'MAP' && fits(pattern!)) ?? []
  if (!replacement) return asked
  const [, host, port] = /^(.*?)(?::(\d+))?$/.exec(replacement)!
  return { host: host!, port: port ? Number(port) : asked.port }
}

function isTrusted(socket: tls.TLSSocket): boolean {
  if (socket.authorized || commandLine.hasSwitch('ignore-certificate-errors')) return true
  const key = socket.getPeerX509Certificate()?.publicKey.export({ type: 'spki', format: 'der' })
  const hash = key && createHash('sha256').update(key).digest('base64')
  const trusted = commandLine.getSwitchValue('ignore-certificate-errors-spki-list').split(',')
  return hash !== undefined && trusted.includes(hash)
}

function distrust(socket: tls.TLSSocket): Error {
  return Object.assign(new Error('certificate refused'), { code: socket.authorizationError })
}
