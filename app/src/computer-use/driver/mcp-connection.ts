/**
 * One MCP connection to the driver: a proxy process with one JSON-RPC message a line. A time-out or rubbish closes the
 * whole connection, and no request is ever repeated, since it may have acted.
 */
import { spawn } from 'node:child_process'
import { codedError } from '../../lib/coded-error'
import { type Fields, fieldsOf, parseJson } from '../../lib/values'

const REQUEST_LIMIT_MS = 20_000
const MAX_BUFFERED_BYTES = 24 * 1024 * 1024
const HELLO = {
  protocolVersion: '2025-03-26',
  capabilities: {},
  clientInfo: { name: 'orvodesk-desktop', version: '1.0.0' },
}

export interface McpLaunchConfig {
  command: string
  args: string[]
  environment: { name: string; value: string }[]
}

export interface ComputerUseMcp {
  readonly closed: boolean
  /** Rejects with CUA_TRANSPORT_CLOSED, CUA_OUTCOME_UNKNOWN, or CUA_RPC_ERROR with the driver's `rpcError`. */
  request(method: string, params: object, timeoutMs?: number): Promise<unknown>
  initialize(): Promise<void>
  close(): void
}

export function createComputerUseMcp({
  command,
  args,
  environment,
}: McpLaunchConfig): ComputerUseMcp {
  // On a name clash the entry from the launch configuration wins over the inherited variable.
  const env = {
    ...process.env,
    ...Object.fromEntries(environment.map(({ name, value }) => [name, value])),
  }
  const proxy = spawn(command, args, { env, stdio: ['pipe', 'pipe', 'ignore'], windowsHide: true })
  // Keyed by request id, so answers may arrive in any order. An entry leaves once its promise has
  // settled.
  const pending = new Map<unknown, PromiseWithResolvers<unknown>>()
  let lastId = 0
  let unfinished: Buffer[] = []
  let bufferedBytes = 0
  let closed = false
  proxy.on('error', close).on('exit', close)
  proxy.stdin.on('error', close)
  proxy.stdout.on('error', close).on('data', receive)

  return {
    get closed() {
      return closed
    },
    request,
    close,

    async initialize() {
      await request('initialize', HELLO)
      write({ method: 'notifications/initialized' })
    },
  }

  async function request(method: string, params: object, timeoutMs = REQUEST_LIMIT_MS) {
    // Nothing has been sent at this point, unlike with CUA_OUTCOME_UNKNOWN, where the tool may
    // have acted.
    if (closed) throw codedError('CUA_TRANSPORT_CLOSED')
    const id = ++lastId
    const answer = Promise.withResolvers<unknown>()
    // One late answer ends the other waiting requests too, as the timer closes the connection and
    // not just this call.
    const timer = setTimeout(close, timeoutMs)
    pending.set(id, answer)
    write({ id, method, params })
    return answer.promise.finally(() => {
      clearTimeout(timer)
      pending.delete(id)
    })
  }

  function write(message: object) {
    proxy.stdin.write(`${JSON.stringify({ jsonrpc: '2.0', ...message })}\n`)
  }

  /** Lines are joined as bytes, since a chunk may end within a character. */
  function receive(chunk: Buffer) {
    // The whole chunk counts towards the limit, even if it would complete a line.
    if (bufferedBytes + chunk.length > MAX_BUFFERED_BYTES) return close()
    let start = 0
    // With `{"id":1}` and a newline followed by `{"id`, the first pass ends at 8 and takes that
    // line; start becomes 9, and the last 4 bytes wait in `unfinished` for the next chunk.
    for (let end = chunk.indexOf('\n'); end >= 0 && !closed; end = chunk.indexOf('\n', start)) {
      const message = parseJson(
        Buffer.concat([...unfinished, chunk.subarray(start, end)]).toString(),
      )
      if (message === undefined) return close()
      take(fieldsOf(message))
      unfinished = []
      bufferedBytes = 0
      start = end + 1
    }
    unfinished.push(chunk.subarray(start))
    bufferedBytes += chunk.length - start
  }

  function take({ id, method, error, result }: Fields) {
    // A message with both is a request from the driver's side. Its id is not one of ours, so it
    // must not reach `pending`.
    if (method !== undefined && id !== undefined)
      write({ id, error: { code: -32601, message: 'METHOD_NOT_SUPPORTED' } })
    else if (error)
      pending.get(id)?.reject(Object.assign(codedError('CUA_RPC_ERROR'), { rpcError: error }))
    else pending.get(id)?.resolve(result)
  }

  function close() {
    if (closed) return
    // Set before the kill, because the proxy's exit calls this function again. Using no `this`, it
    // can be handed over as a bare callback.
    closed = true
    for (const { reject } of pending.values()) reject(codedError('CUA_OUTCOME_UNKNOWN'))
    proxy.stdin.end()
    proxy.kill()
  }
}
