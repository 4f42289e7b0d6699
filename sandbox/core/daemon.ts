/** The running sample core: its health answer, the preparation requests and the gateway, on one port. */
import { randomBytes } from 'node:crypto'
import { once } from 'node:events'
import fs from 'node:fs'
import http from 'node:http'
import { flushCompileCache } from 'node:module'
import os from 'node:os'
import path from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { coreVersion, isRunning, readBehaviour } from './behaviour.ts'
import { serveGateway } from './gateway.ts'
import { answerVideoRuntime, VIDEO_RUNTIME_PATH } from './video-runtime.ts'

const PREPARE_PATHS = ['/desktop/browser-profile/prepare', '/desktop/builtin-assets/prepare']

interface DaemonOptions {
  host: string
  port: number
  parentPid?: number
  runMode: string
}

export async function runDaemon({ host, port, parentPid, runMode }: DaemonOptions) {
  const { crashAtStart, startDelayMs = 0 } = readBehaviour()
  if (crashAtStart) {
    console.error('crashing at the start')
    process.exit(1)
  }
  process.stdout.on('error', () => {}) // the core outlives the reader of its output
  if (parentPid) setInterval(() => isRunning(parentPid) || process.exit(), 1000)
  await delay(startDelayMs)

  const identity = { pid: process.pid, version: coreVersion(), runMode, parentPid }
  const prepareToken = randomBytes(32).toString('hex')
  const server = http.createServer((request, response) => {
    const { method, url = '', headers } = request
    if (method === 'POST' && VIDEO_RUNTIME_PATH.test(url))
      return void answerVideoRuntime(request, response).catch(error => {
        console.error(error)
        response.writeHead(500).end()
      })
    if (method === 'GET' && url === '/desktop/health') return answerHealth(response, identity)
    if (method !== 'POST' || !PREPARE_PATHS.includes(url)) return response.writeHead(404).end()
    const isAdmitted = headers['x-orvo-desktop-token'] === prepareToken
    const status = isAdmitted ? (readBehaviour().prepareStatus ?? 200) : 401
    console.log(`${url} ${status}`)
    response.writeHead(status).end()
  })
  await once(server.listen(port, host), 'listening')
  writePrepareToken(prepareToken)
  serveGateway(server)
  flushCompileCache() // most cores are killed, and would leave nothing for the next one
  console.log(`listening on ${host}:${port} as ${runMode}`)
}

function answerHealth(response: http.ServerResponse, identity: object) {
  const { health } = readBehaviour()
  if (health === 'mute') return
  const body = JSON.stringify({ ok: true, status: 'live', ...identity })
  response.writeHead(200, { 'content-type': 'application/json', 'content-length': body.length })
  if (health === 'cut') response.write(body.slice(0, 10), () => process.exit(1))
  else response.end(body)
}

function writePrepareToken(token: string) {
  const { DIZEVOZO_STATE_DIR, RUVEZERA_STATE_DIR } = process.env
  const state = DIZEVOZO_STATE_DIR || RUVEZERA_STATE_DIR || path.join(os.homedir(), '.orvodesk')
  const folder = path.join(state, 'runtime', 'browser-use')
  fs.mkdirSync(folder, { recursive: true })
  fs.writeFileSync(path.join(folder, 'desktop-prepare-token'), `${token}\n`, { mode: 0o600 })
}
