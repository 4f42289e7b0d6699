/**
 * The one door through which the core drives the desktop: a loopback endpoint for the holder of this run's token,
 * published in a descriptor file. It also keeps the user's pause. The broker behind it is loaded at the first request.
 */
import fs from 'node:fs'
import type { IncomingMessage, ServerResponse } from 'node:http'
import path from 'node:path'
import { writeFileAtomic } from '../lib/atomic-file'
import { codedError, errorMessage } from '../lib/coded-error'
import { lazy } from '../lib/lazy'
import {
  createLoopbackServer,
  newBearerToken,
  passesChecks,
  readBody,
  removeOwnDescriptor,
} from '../lib/loopback-server'
import { fieldsOf } from '../lib/values'
import type { createComputerUseBroker } from './broker'
import { computerUseCode } from './driver/driver-tools'

const MAX_BODY_BYTES = 1_048_576

interface ComputerUseHostOptions {
  stateDir: string
  loadBroker: (isPaused: () => boolean) => ReturnType<typeof createComputerUseBroker>
}

export function createComputerUseHost({ stateDir, loadBroker }: ComputerUseHostOptions) {
  const descriptor = path.join(stateDir, 'runtime', 'computer-use.json')
  const token = newBearerToken()
  let isPausedByUser = false
  let isScreenLocked = false
  let isDisposed = false
  let port: number | undefined
  const broker = lazy(() => loadBroker(() => isPausedByUser || isScreenLocked))
  const server = createLoopbackServer({
    onRequest: serve,
    onError: error => console.error(`[computer-use] ${errorMessage(error)}`),
    timeLimits: { headersMs: 5000, requestMs: 25_000 },
  })

  return {
    isPaused: () => isPausedByUser,
    endLease,

    /** The user takes the desktop back, or gives it to agents again. */
    async togglePaused() {
      isPausedByUser = !isPausedByUser
      if (isPausedByUser) await endLease()
    },

    /** Nobody watches a locked screen, so it pauses the agents too. */
    async setScreenLocked(isLocked: boolean) {
      isScreenLocked = isLocked
      if (isLocked) await endLease()
    },

    /** May be called again after it has failed. */
    async start() {
      if (isDisposed) throw codedError('CUA_DESKTOP_UNAVAILABLE')
      port ??= await server.listen()
      if (isDisposed) throw codedError('CUA_CANCELLED')
      fs.mkdirSync(path.dirname(descriptor), { recursive: true, mode: 0o700 })
      writeFileAtomic(descriptor, JSON.stringify({ version: 1, port, token, pid: process.pid }))
    },

    async stop() {
      isDisposed = true
      try {
        await Promise.all([server.close(), broker.ifMade()?.dispose()])
      } finally {
        removeOwnDescriptor(descriptor, token)
      }
    },
  }

  async function endLease() {
    await broker.ifMade()?.invalidate()
  }

  async function serve(request: IncomingMessage, response: ServerResponse) {
    const isAdmitted =
      request.method === 'POST' &&
      request.url === '/' &&
      passesChecks(request, { origin: origin => origin === '', token })
    if (!isAdmitted) return void response.writeHead(403).end()
    const answer = (body: object, onSent?: () => void) =>
      response
        .writeHead(200, { 'content-type': 'application/json' })
        .end(JSON.stringify(body), onSent)
    try {
      const body = await readBody(request, MAX_BODY_BYTES)
      if (!body) throw codedError('CUA_REQUEST_TOO_LARGE')
      const input = JSON.parse(body.toString())
      if (isDisposed) throw codedError('CUA_DESKTOP_UNAVAILABLE')
      answer({ result: await broker().dispatch(input) })
    } catch (error) {
      const { rpcError, requestPermissions } = fieldsOf(error)
      // The system's prompts come only after the answer, so that they never hold the core's request open.
      answer(
        { error: computerUseCode(error, 'CUA_DRIVER_UNAVAILABLE'), rpcError },
        requestPermissions as (() => void) | undefined,
      )
    }
  }
}
