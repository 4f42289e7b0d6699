/**
 * The one-time channel between the strict import command and the desktop client. The command listens, then starts the
 * host; whichever client ends up with the session connects back, shows the token, gets the request and answers it.
 */
import type { ChildProcess } from 'node:child_process'
import { randomBytes, randomUUID, timingSafeEqual } from 'node:crypto'
import fs from 'node:fs'
import net from 'node:net'
import type { CliDiagnostics } from '../../launch/cli/cli-diagnostics'
import { codedError, publicErrorCode } from '../../lib/coded-error'
import { type Fields, fieldsOf, parseJson } from '../../lib/values'
import type { DeviceBindResult } from '../bind-result'
import type { StrictImportContext } from '../login-import/login-controller'
import {
  isSessionToken,
  MAX_MESSAGE_BYTES,
  publicResult,
  type StrictImportRequest,
  type StrictImportResult,
  type StrictImportSession,
  TOTAL_TIMEOUT_MS,
  validateRequest,
  validSession,
} from './protocol'

const MAX_CONNECTIONS = 8

interface ChannelOptions {
  diagnostics: CliDiagnostics
  timeoutMs?: number
}

export function endpoint(session: StrictImportSession, platform = process.platform): string {
  if (!validSession(session)) throw codedError('INVALID_SESSION')
  const name = `orvodesk-strict-${session.id}`
  return platform === 'win32' ? `\\\\.\\pipe\\${name}` : `/tmp/${name}.sock`
}

/** The command's side. Rejects with the channel's code. */
export async function requestViaDesktop(
  request: StrictImportRequest,
  launch: (session: StrictImportSession) => ChildProcess | undefined,
  { diagnostics, timeoutMs = TOTAL_TIMEOUT_MS }: ChannelOptions,
): Promise<StrictImportResult> {
  const session: StrictImportSession = {
    version: 1,
    id: randomUUID(),
    token: randomBytes(32).toString('hex'),
  }
  diagnostics.setContext({ requestId: request.requestId, sessionId: session.id })
  const outcome = Promise.withResolvers<StrictImportResult>()
  const fail = (code: string) => outcome.reject(codedError(code))
  const finished = new AbortController()
  const timer = setTimeout(fail, timeoutMs, 'IMPORT_TIMEOUT')
  let isClaimed = false

  const server = net.createServer(socket => void serveConnection(socket))
  server.maxConnections = MAX_CONNECTIONS
  server.on('error', () => fail('IPC_UNAVAILABLE'))
  diagnostics('ipc_listen_start')
  server.listen(endpoint(session), launchHost)
  try {
    const result = await outcome.promise
    diagnostics('ipc_finish', { code: result.code })
    return result
  } catch (error) {
    diagnostics('ipc_finish', { code: publicErrorCode(error, 'INTERNAL_ERROR') })
    throw error
  } finally {
    clearTimeout(timer)
    finished.abort()
    server.close()
  }

  function launchHost() {
    diagnostics('ipc_listening')
    try {
      if (process.platform !== 'win32') fs.chmodSync(endpoint(session), 0o600)
      diagnostics('host_launch_start')
      const host = launch(session)
      const childPid = host?.pid
      diagnostics('host_launch_returned', { childPid })
      host?.unref()
      host?.on('spawn', () => diagnostics('host_spawned', { childPid }))
      host?.on('error', () => fail('DESKTOP_START_FAILED'))
      host?.on('exit', code => {
        diagnostics('host_exited', { childPid, code })
        // If the code is 0, that process has passed the session to a client that was already running.
        if (code !== 0 && !isClaimed) fail('DESKTOP_START_FAILED')
      })
    } catch {
      fail('DESKTOP_START_FAILED')
    }
  }

  async function serveConnection(socket: net.Socket) {
    diagnostics('ipc_connected')
    destroyOnAbort(socket, finished.signal)
    // A failed connection may be a stranger's. The desktop client's may still come.
    const hello = await readLine(socket).catch(() => undefined)
    if (isClaimed || !hello || !provesSession(hello, session)) return socket.destroy()
    isClaimed = true
    diagnostics('ipc_authenticated')
    exchange(socket).then(outcome.resolve, outcome.reject)
  }

  async function exchange(socket: net.Socket): Promise<StrictImportResult> {
    const sent = () => send(socket, { request }).then(() => diagnostics('ipc_request_sent'))
    const [answer] = await Promise.all([readLine(socket), sent()])
    const { code, data } = fieldsOf(answer.result)
    const hasCode = typeof code === 'number' || typeof code === 'string'
    if (answer.requestId !== request.requestId || !hasCode || typeof data !== 'string')
      throw codedError('INVALID_RESPONSE')
    diagnostics('ipc_result_received', { code })
    return { code, data }
  }
}

/** The desktop client's side. Returns whether the answer was sent. The signal aborts when the command is gone. */
export async function serveStrictSession(
  session: StrictImportSession,
  handle: (request: StrictImportRequest, context: StrictImportContext) => Promise<DeviceBindResult>,
  { diagnostics, timeoutMs = TOTAL_TIMEOUT_MS }: ChannelOptions,
): Promise<boolean> {
  if (!validSession(session)) return false
  diagnostics.setContext({ sessionId: session.id })
  const exchange = new AbortController()
  const { signal } = exchange
  const timer = setTimeout(() => exchange.abort('IMPORT_TIMEOUT'), timeoutMs)
  diagnostics('ipc_connect_start')
  const socket = net.connect(endpoint(session), () => diagnostics('ipc_connected'))
  destroyOnAbort(socket, signal)
  socket.on('close', () => exchange.abort())
  try {
    const greet = () =>
      send(socket, { id: session.id, token: session.token }).then(() =>
        diagnostics('ipc_hello_sent'),
      )
    const [message] = await Promise.all([readLine(socket), greet()])
    const request = validateRequest(message.request)
    diagnostics.setContext({ requestId: request.requestId })
    diagnostics('ipc_request_received')
    const result = await handle(request, { signal, diagnostics })
    diagnostics('business_result_ready', { code: result.code })
    if (signal.aborted) return false
    await send(socket, { requestId: request.requestId, result: publicResult(result) })
    diagnostics('ipc_response_sent')
    return true
  } catch (error) {
    const isLate = signal.reason === 'IMPORT_TIMEOUT'
    diagnostics('ipc_failed', {
      code: isLate ? signal.reason : publicErrorCode(error, 'INTERNAL_ERROR'),
    })
    return false
  } finally {
    clearTimeout(timer)
    socket.destroy()
    diagnostics('ipc_closed')
  }
}

function provesSession({ id, token }: Fields, session: StrictImportSession): boolean {
  return (
    id === session.id &&
    isSessionToken(token) &&
    timingSafeEqual(Buffer.from(token), Buffer.from(session.token))
  )
}

function destroyOnAbort(socket: net.Socket, signal: AbortSignal) {
  const destroy = () => socket.destroy()
  signal.addEventListener('abort', destroy)
  socket.on('close', () => signal.removeEventListener('abort', destroy))
  socket.on('error', () => {}) // the close that follows ends the pending read
}

/** Each side sends one line and then waits, so nothing may follow the line feed. */
function readLine(socket: net.Socket): Promise<Fields> {
  const { promise, resolve, reject } = Promise.withResolvers<Fields>()
  const line = Buffer.alloc(MAX_MESSAGE_BYTES)
  let length = 0
  const onClose = () => reject(codedError('IPC_CLOSED'))
  socket.on('data', onData).on('close', onClose)
  return promise.finally(() => {
    socket.off('data', onData).off('close', onClose)
    line.fill(0)
  })

  function onData(chunk: Buffer) {
    if (length + chunk.length > line.length) return reject(codedError('PAYLOAD_TOO_LARGE'))
    length += chunk.copy(line, length)
    const end = line.indexOf('\n')
    if (end < 0) return
    const value = end === length - 1 ? parseJson(line.toString('utf8', 0, end)) : undefined
    if (value === undefined) reject(codedError('INVALID_RESPONSE'))
    else resolve(fieldsOf(value))
  }
}

function send(socket: net.Socket, message: object): Promise<void> {
  return new Promise((resolve, reject) => {
    socket.write(`${JSON.stringify(message)}\n`, error =>
      error ? reject(codedError('IPC_CLOSED')) : resolve(),
    )
  })
}
