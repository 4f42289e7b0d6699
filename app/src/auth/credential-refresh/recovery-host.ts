/**
 * The loopback endpoint at which the core has its device credentials renewed; only the client holds the user's login
 * that this takes. The core finds the port and the bearer token in a private file.
 */
import { randomBytes, timingSafeEqual } from 'node:crypto'
import { once } from 'node:events'
import fs from 'node:fs'
import http, { type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import path from 'node:path'
import { writeFileAtomic } from '../../lib/atomic-file'
import { codedError, publicErrorCode } from '../../lib/coded-error'
import { quietly } from '../../lib/quietly'
import { type Fields, fieldsOf, parseJson } from '../../lib/values'
import { type RecoveryOptions, recover } from './recovery'

const MAX_BODY_BYTES = 16_384
const LIMITS = { headersTimeout: 5000, requestTimeout: 20_000, connectionsCheckingInterval: 5000 }
const JSON_TYPE = { 'Content-Type': 'application/json' }
const UNAVAILABLE = 'QT_RECOVERY_UNAVAILABLE'

export interface RecoveryHostOptions extends RecoveryOptions {
  stateDir: string
  /** Must send nothing to the core, which holds its refresh lock until it has the answer. */
  onRecovered: () => void
}

export function createQtRecoveryHost(options: RecoveryHostOptions) {
  const descriptor = path.join(options.stateDir, 'runtime', 'desktop-qt-recovery.json')
  const token = randomBytes(32).toString('hex')
  const authorization = Buffer.from(`Bearer ${token}`)
  const server = http.createServer(LIMITS, serve)
  let listening: Promise<unknown> | undefined
  let isBusy = false
  let isStopped = false

  return {
    async start() {
      if (isStopped) throw codedError(UNAVAILABLE)
      listening = once(server.listen(0, '127.0.0.1'), 'listening')
      await listening
      if (isStopped) return
      server.on('error', error => log(publicErrorCode(error, UNAVAILABLE)))
      const { port } = server.address() as AddressInfo
      fs.mkdirSync(path.dirname(descriptor), { recursive: true, mode: 0o700 })
      writeFileAtomic(descriptor, JSON.stringify({ version: 1, port, token }))
    },

    /** A descriptor that another run has written since stays. */
    async stop() {
      isStopped = true
      await listening?.catch(() => {}) // the start reports it
      server.closeAllConnections()
      server.close()
      try {
        const { token: published } = fieldsOf(JSON.parse(fs.readFileSync(descriptor, 'utf8')))
        if (published === token) fs.rmSync(descriptor)
      } catch (error) {
        if (publicErrorCode(error, '') !== 'ENOENT') throw error
      }
    },
  }

  async function serve(request: IncomingMessage, response: ServerResponse) {
    if (!isAdmitted(request)) return void response.writeHead(403).end()
    try {
      const answer = await recoverAlone(await readBody(request))
      // The service has rotated the token: from here on nothing may keep it from the core.
      quietly(options.onRecovered)
      log('browser refresh succeeded')
      response.writeHead(200, { ...JSON_TYPE, 'Cache-Control': 'no-store' })
      response.end(JSON.stringify(answer))
    } catch (error) {
      const code = /^QT_RECOVERY_[A-Z_]+$/.exec(publicErrorCode(error, ''))?.[0] ?? UNAVAILABLE
      log(code)
      response.writeHead(503, JSON_TYPE).end(JSON.stringify({ error: code }))
    }
  }

  /** A request with an origin comes from a web page. */
  function isAdmitted({ method, url, headers }: IncomingMessage): boolean {
    if (method !== 'POST' || url !== '/refresh' || headers.origin) return false
    const given = Buffer.from(headers.authorization ?? '')
    return given.length === authorization.length && timingSafeEqual(given, authorization)
  }

  async function recoverAlone(asked: Fields) {
    if (isBusy || isStopped) throw codedError(UNAVAILABLE)
    isBusy = true
    try {
      return await recover(asked, options)
    } finally {
      isBusy = false
    }
  }
}

async function readBody(request: IncomingMessage): Promise<Fields> {
  const { promise, resolve, reject } = Promise.withResolvers<void>()
  const chunks: Buffer[] = []
  let size = 0
  request.on('end', resolve).on('error', reject)
  request.on('data', chunk => {
    size += chunk.length
    if (size > MAX_BODY_BYTES) reject(codedError('QT_RECOVERY_INVALID_REQUEST'))
    else chunks.push(chunk)
  })
  await promise
  const body = parseJson(Buffer.concat(chunks).toString('utf8'))
  if (body === undefined || body === null) throw codedError(UNAVAILABLE)
  return fieldsOf(body)
}

function log(line: string) {
  quietly(() => console.log(`[qt-recovery] ${line}`))
}
