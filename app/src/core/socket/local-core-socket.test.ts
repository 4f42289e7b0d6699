/*
 * Runs the real socket and the real exchange against a gateway started afresh for each test. The
 * gateway's state folder reaches the code under test through ORVODESK_STATE_DIR, so that variable
 * must be stubbed before a `connect` request is sent. Tests of outcomes run a whole exchange,
 * while tests of single frames take a socket that has been challenged but has sent nothing, and
 * check what arrives at the other end.
 */
import { once } from 'node:events'
import fs from 'node:fs'
import path from 'node:path'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { signedAuth, tokenFile } from '../../../../sandbox/core/gateway'
import { startGateway, type TestGateway } from '../../../../sandbox/core/gateway-fixture'
import { exchangeWithCore } from './exchange'
import { connectRequest } from './gateway-frames'
import { type CoreSocketOptions, createLocalCoreWebSocket } from './local-core-socket'

let gateway: TestGateway
beforeEach(async () => {
  gateway = await startGateway()
  vi.stubEnv('ORVODESK_STATE_DIR', gateway.stateDir)
})
afterEach(() => {
  gateway.close()
  vi.unstubAllEnvs()
})

const ECHO = { type: 'req', id: 'b', method: 'sample.echo', params: { text: '你好' } }

function talk(options?: CoreSocketOptions, timeoutMs = 30_000) {
  const socket = createLocalCoreWebSocket(gateway.address, options)
  return exchangeWithCore(socket, [connectRequest('a'), ECHO], { timeoutMs })
}

/** A socket that has had the core's challenge, and the core's end of it. */
async function challenged(host = '127.0.0.1') {
  const socket = createLocalCoreWebSocket({ ...gateway.address, host })
  onTestFinished(() => socket.close())
  // The signing listener was added first, so the nonce is already stored when this resolves.
  await once(socket, 'message')
  return { socket, peer: [...gateway.clients].at(-1)! }
}

test('passes the Origin and signature checks, also when the inspector fails', async () => {
  const observeSocket = () => expect.unreachable()
  const outcome = await talk({ observeSocket })
  expect(outcome).toMatchObject({ ok: true, response: { payload: { text: '你好' } } })
})

test('reads the token for every connect and sends nothing without one', async () => {
  const file = tokenFile(gateway.stateDir)
  expect(await talk()).toMatchObject({ ok: true })
  fs.writeFileSync(file, 'of another core')
  // The signature made with the wrong token is refused, so the exchange ends at index 0 and the
  // echo is never sent.
  expect(await talk()).toMatchObject({ ok: false, requestIndex: 0 })

  // Drops what the two exchanges above have sent, so that the final check covers just the two
  // without a token.
  gateway.requests.length = 0
  fs.writeFileSync(file, ' \n')
  expect(await talk()).toMatchObject({ message: 'Desktop capability token unavailable' })
  fs.rmSync(file)
  expect(await talk()).toMatchObject({ message: expect.stringContaining('ENOENT') })
  expect(gateway.requests).toEqual([])
})

test("finds the token below the system's home folder, whatever ORVODESK_HOME says", async () => {
  // `os.homedir()` follows HOME on POSIX systems and USERPROFILE on Windows.
  for (const name of ['HOME', 'USERPROFILE']) vi.stubEnv(name, path.dirname(gateway.stateDir))
  vi.stubEnv('ORVODESK_HOME', path.resolve('elsewhere'))
  vi.stubEnv('ORVODESK_STATE_DIR', `~/${path.basename(gateway.stateDir)}`)
  expect(await talk()).toMatchObject({ ok: true })
})

test("signs the latest challenge in place of the caller's auth, and no unusable one", async () => {
  const { socket, peer } = await challenged()
  const connect = { ...connectRequest('a'), params: { role: 'page', auth: { signature: 'own' } } }
  const challenge = async (nonce: unknown) => {
    peer.send(JSON.stringify({ type: 'event', event: 'connect.challenge', payload: { nonce } }))
    await once(socket, 'message')
  }
  // Each of these replaces the gateway's own valid nonce, so a fallback to the older one would
  // show up as a missing error. 257 is one above the limit.
  for (const nonce of ['', 7, 'n'.repeat(257)]) {
    await challenge(nonce)
    expect(() => socket.send(JSON.stringify(connect))).toThrow(
      'Desktop challenge nonce unavailable',
    )
  }
  // The limit counts UTF-16 units, not bytes: this nonce has 256 units but 768 bytes in UTF-8, and
  // is signed.
  await challenge('字'.repeat(256))
  socket.send(JSON.stringify(connect))
  await once(socket, 'message')
  const auth = signedAuth(gateway.readToken(), '字'.repeat(256))
  expect(gateway.requests.map(({ params }) => params)).toEqual([{ role: 'page', auth }])
})

// Parsing and serialising again would drop the spaces and turn 1.0 into 1. The second frame names
// `connect` but is no request.
test.each([
  ['127.0.0.1', '{ "type":"req", "method":"other", "params":{"n":1.0} }'],
  ['127.0.0.1', '{"type":"event","method":"connect"}'],
  ['127.0.0.1', 'plain text'],
  ['LOCALHOST', JSON.stringify(connectRequest('a'))], // not one of the loopback names: never signed
])('to %s, %s leaves byte for byte', async (host, frame) => {
  // A host name in capitals is not the core's own Origin, so the handshake is let through here.
  gateway.server.prependListener('upgrade', ({ headers }) => {
    headers.origin = headers.origin?.toLowerCase()
  })
  const { socket, peer } = await challenged(host)
  socket.send(frame)
  expect(String((await once(peer, 'message'))[0])).toBe(frame)
})

test('brackets an IPv6 host, and closing while it connects harms nobody', async () => {
  const socket = createLocalCoreWebSocket({ host: '::1', port: gateway.address.port })
  expect(socket.url).toBe(`ws://[::1]:${gateway.address.port}/`)
  socket.close()
  // `once(socket, 'close')` would reject here, because the early close emits an error first.
  await new Promise(resolve => socket.on('close', resolve))
})

test.each([
  [' ', 80],
  ['127.0.0.1', 0],
  ['127.0.0.1', 65536],
  ['127.0.0.1', 1.5],
])('refuses the address "%s" %d', (host, port) => {
  expect(() => createLocalCoreWebSocket({ host, port })).toThrow('invalid local core address')
})

test('an exchange ignores rubbish, and ends when the core is mute, dies or is gone', async () => {
  gateway.behaviour.intercept = () => {
    for (const noise of ['null', '{', '{"type":"res","id":"x","ok":false}']) {
      for (const client of gateway.clients) client.send(noise)
    }
  }
  expect(await talk()).toMatchObject({ ok: true })

  gateway.behaviour.intercept = () => 'ignore'
  expect(await talk({}, 100)).toEqual({ kind: 'timeout' })
  // The timeout also closes the socket, but the closing handshake ends a little later, hence the
  // polling.
  await expect.poll(() => gateway.clients.size).toBe(0)

  gateway.behaviour.intercept = () => {
    for (const client of gateway.clients) client.terminate()
  }
  expect(await talk()).toEqual({ kind: 'closed' })

  gateway.close()
  // A refused connection emits an error and then a close; the first one decides the outcome.
  expect(await talk()).toEqual({ kind: 'error' })
})
