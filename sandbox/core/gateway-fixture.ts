/** For tests: a gateway inside the test's own process, and a way to ask a running core something. */
import { on, once } from 'node:events'
import fs from 'node:fs'
import http from 'node:http'
import type { AddressInfo } from 'node:net'
import os from 'node:os'
import path from 'node:path'
import { WebSocket } from 'ws'
import {
  type GatewayOptions,
  type GatewayRequest,
  serveGateway,
  signedAuth,
  tokenFile,
} from './gateway.ts'
import type { Params } from './gateway-methods.ts'

export type TestGateway = Awaited<ReturnType<typeof startGateway>>

/** Listens on a free port as a core that the user runs by hand, and keeps its token in a new state directory. */
export async function startGateway() {
  const stateDir = fs.mkdtempSync(path.join(os.tmpdir(), 'gateway-'))
  const identity = {
    ok: true,
    status: 'live',
    pid: process.pid,
    version: '1',
    runMode: 'standalone',
  }
  const server = http
    .createServer((_request, response) => response.end(JSON.stringify(identity)))
    .listen(0, '127.0.0.1')
  await once(server, 'listening')
  const requests: GatewayRequest[] = []
  const behaviour: Pick<GatewayOptions, 'intercept'> = {}
  const gateway = serveGateway(server, {
    stateDir,
    intercept(request) {
      requests.push(request)
      return behaviour.intercept?.(request)
    },
  })

  return {
    address: { host: '127.0.0.1', port: (server.address() as AddressInfo).port },
    stateDir,
    readToken: () => readToken(stateDir),
    server,
    requests,
    behaviour,
    clients: gateway.clients,
    close() {
      gateway.close()
      server.close()
      fs.rmSync(stateDir, { recursive: true, force: true })
    },
  }
}

/** Connects as the client would and returns the payload of the method's response. */
export async function askGateway(
  { port, stateDir }: { port: number; stateDir: string },
  method: string,
  params: Params = {},
) {
  const socket = new WebSocket(`ws://127.0.0.1:${port}`, { origin: `http://127.0.0.1:${port}` })
  const frames = on(socket, 'message', { close: ['close'] })
  const receive = async () => JSON.parse(String((await frames.next()).value?.[0]))
  const ask = async (method: string, params: Params) => {
    socket.send(JSON.stringify({ type: 'req', id: method, method, params }))
    const { ok, payload, error } = await receive()
    if (!ok) throw new Error(`${method} was refused: ${error.code}`)
    return payload
  }
  try {
    const { nonce } = (await receive()).payload
    const auth = signedAuth(readToken(stateDir), nonce)
    await ask('connect', { minProtocol: 3, maxProtocol: 3, auth })
    return await ask(method, params)
  } finally {
    socket.close()
  }
}

function readToken(stateDir: string): string {
  return fs.readFileSync(tokenFile(stateDir), 'utf8').trim()
}
