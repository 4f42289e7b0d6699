/** How the client's own requests reach a server: by the same host rules and trusted keys as Chromium's. */
import { createHash } from 'node:crypto'
import net from 'node:net'
import tls from 'node:tls'
import type { Session, Request as Verification } from 'electron'
import { commandLine } from '../app/command-line.ts'
import { wildcard } from './wildcard.ts'

interface Target {
  host: string
  port: number
}

export type VerifyProcedure = Parameters<Session['setCertificateVerifyProc']>[0] | undefined

const CERTIFICATE_ERRORS: Record<string, string> = {
  CERT_HAS_EXPIRED: 'net::ERR_CERT_DATE_INVALID',
  ERR_TLS_CERT_ALTNAME_INVALID: 'net::ERR_CERT_COMMON_NAME_INVALID',
}

/** The agents of one session's requests, by scheme. An answer may stay silent as long as it likes, as in Chromium. */
export function createAgents(getProcedure: () => VerifyProcedure) {
  const agentOf = (scheme: 'http' | 'https') => {
    const agent = new (process.getBuiltinModule(scheme).Agent)({ keepAlive: true })
    agent.createConnection = ({ host, port }, done) => {
      const asked = { host: host!, port: Number(port) }
      connect(asked, scheme === 'https', getProcedure()).then(
        socket => done!(null, socket),
        error => done!(error, undefined as never),
      )
      return undefined
    }
    return agent
  }
  return { http: agentOf('http'), https: agentOf('https') }
}

function connect(asked: Target, secure: boolean, procedure: VerifyProcedure) {
  const target = mapHost(asked, commandLine.getSwitchValue('host-resolver-rules'))
  const servername = net.isIP(asked.host) ? undefined : asked.host
  const socket = secure
    ? tls.connect({ ...target, servername, rejectUnauthorized: false })
    : net.connect(target)
  return new Promise<net.Socket>((resolve, reject) => {
    socket.setNoDelay().on('error', reject)
    socket.once(secure ? 'secureConnect' : 'connect', async () => {
      const result =
        socket instanceof tls.TLSSocket && (await verify(socket, asked.host, procedure))
      if (result && result !== 'net::OK') socket.destroy(new Error(result))
      else resolve(socket)
    })
  })
}

/** Chromium's `--host-resolver-rules`: the first rule that fits counts, an exclusion before all. */
export function mapHost(asked: Target, rules: string): Target {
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

/** The session's procedure hears Chromium's result, and says 0 to trust, -3 to leave it at that, or else refuses. */
async function verify(socket: tls.TLSSocket, hostname: string, procedure: VerifyProcedure) {
  const verificationResult = isTrusted(socket)
    ? 'net::OK'
    : (CERTIFICATE_ERRORS[String(socket.authorizationError)] ?? 'net::ERR_CERT_AUTHORITY_INVALID')
  if (!procedure) return verificationResult
  const request = { hostname, verificationResult } as Verification
  const verdict = await new Promise<number>(resolve => procedure(request, resolve))
  if (verdict === -3) return verificationResult
  return verdict === 0 ? 'net::OK' : 'net::ERR_FAILED'
}

function isTrusted(socket: tls.TLSSocket): boolean {
  if (socket.authorized || commandLine.hasSwitch('ignore-certificate-errors')) return true
  const key = socket.getPeerX509Certificate()?.publicKey.export({ type: 'spki', format: 'der' })
  const hash = key && createHash('sha256').update(key).digest('base64')
  const trusted = commandLine.getSwitchValue('ignore-certificate-errors-spki-list').split(',')
  return hash !== undefined && trusted.includes(hash)
}
