/**
 * The local endpoint where the core has its device credentials renewed. That needs the user's login, which only the
 * client has. The core reads the port and the bearer token from a private file.
 */
import fs from 'node:fs'
import type { IncomingMessage, ServerResponse } from 'node:http'
import path from 'node:path'
import { writeFileAtomic } from '../../lib/atomic-file'
import { codedError, publicErrorCode } from '../../lib/coded-error'
import {
  createLoopbackServer,
  newBearerToken,
  passesChecks,
  readBody,
  removeOwnDescriptor,
} from '../../lib/loopback-server'
import { quietly } from '../../lib/quietly'
import { type Fields, fieldsOf, parseJson } from '../../lib/values'
import { type RenewalOptions, renew } from './renewal'

const MAX_BODY_BYTES = 16_384
const TIME_LIMITS = { headersMs: 5000, requestMs: 20_000 }
const JSON_TYPE = { 'Content-Type': 'application/json' }
const UNAVAILABLE = 'QT_RECOVERY_UNAVAILABLE'

export interface RenewalHostOptions extends RenewalOptions {
  stateDir: string
  /** Must send nothing to the core, which holds its refresh lock until it has the answer. */
  onRecovered: () => void
}

export function createCredentialRenewalHost(options: RenewalHostOptions) {
  const descriptor = path.join(options.stateDir, 'runtime', 'desktop-qt-recovery.json')
  const token = newBearerToken()
  const server = createLoopbackServer({
    onRequest: serve,
    onError: error => log(publicErrorCode(error, UNAVAILABLE)),
    timeLimits: TIME_LIMITS,
  })
  let isBusy = false
  let isStopped = false
  let port: number | undefined

  return {
    /** May be called again after it has failed. */
    async start() {
      if (isStopped) throw codedError(UNAVAILABLE)
      port ??= await server.listen()
      if (isStopped) return
      fs.mkdirSync(path.dirname(descriptor), { recursive: true, mode: 0o700 })
      writeFileAtomic(descriptor, JSON.stringify({ version: 1, port, token }))
    },

    async stop() {
      isStopped = true
      await server.close()
      removeOwnDescriptor(descriptor, token)
    },
  }

  async function serve(request: IncomingMessage, response: ServerResponse) {
    if (!isAdmitted(request)) return void response.writeHead(403).end()
    try {
      const answer = await renewAlone(await readFields(request))
      // The service has replaced the token, so from here on nothing may prevent the core from getting the new one.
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

  /** Requests with an origin come from web pages and are refused. */
  function isAdmitted(request: IncomingMessage): boolean {
    if (request.method !== 'POST' || request.url !== '/refresh') return false
    return passesChecks(request, { origin: origin => origin === '', token })
  }

  async function renewAlone(asked: Fields) {
    if (isBusy || isStopped) throw codedError(UNAVAILABLE)
    isBusy = true
    try {
      return await renew(asked, options)
    } finally {
      isBusy = false
    }
  }
}

async function readFields(request: IncomingMessage): Promise<Fields> {
  const bytes = await readBody(request, MAX_BODY_BYTES)
  if (!bytes) throw codedError('QT_RECOVERY_INVALID_REQUEST')
  const body = parseJson(bytes.toString('utf8'))
  if (body === undefined || body === null) throw codedError(UNAVAILABLE)
  return fieldsOf(body)
}

function log(line: string) {
  quietly(() => console.log(`[qt-recovery] ${line}`))
}
