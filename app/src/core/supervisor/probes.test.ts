/*
 * Runs both probes against real HTTP servers on the loopback address, so that actual sockets,
 * timeouts and parser errors decide the results. The system picks the port of a server, which
 * closes when its test finishes. The first table varies a well-formed answer and checks when it
 * counts as the wanted core. The second breaks the answer in ways that must give a failed result
 * and not a rejection, and the last test turns to ports where nobody can listen.
 */
import { once } from 'node:events'
import http from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, onTestFinished, test, vi } from 'vitest'
import { probeCoreHealth, probePort } from './probes'

const HOST = '127.0.0.1'
const IDENTITY = { ok: true, status: 'live', pid: 4242, version: '1.2.3', runMode: 'service' }

async function serve(answer: (response: http.ServerResponse) => void) {
  const server = http.createServer((_request, response) => answer(response)).listen(0, HOST)
  await once(server, 'listening')
  // Silent and endless answers keep their connections open, and close() alone would leave those
  // standing.
  onTestFinished(() => {
    server.close().closeAllConnections()
  })
  return { server, port: (server.address() as AddressInfo).port }
}

test.for([
  ['any core', {}, 200, {}, true],
  ['the expected core', {}, 200, { expectedMode: 'service', expectedPid: 4242 }, true],
  ['another mode', {}, 200, { expectedMode: 'child' }, false],
  ['another pid', {}, 200, { expectedPid: 7 }, false],
  ['status 503', {}, 503, {}, false],
  ['a pid as text', { pid: '4242' }, 200, {}, false],
  ['a broken pid', { pid: 12.5 }, 200, {}, false],
  ['an unknown mode', { runMode: 'cloud' }, 200, {}, false],
] as const)('a well-formed answer keeps its body: %s', async ([, change, status, expected, ok]) => {
  const payload = { ...IDENTITY, ...change }
  const { port } = await serve(response => response.writeHead(status).end(JSON.stringify(payload)))
  const report = vi.fn()
  const result = await probeCoreHealth(HOST, port, { ...expected, statistic: { report } })
  expect(result).toEqual({ ok, payload })
  // A refused body comes back without an error, so the reported code is the probe's fallback.
  const outcome = ok ? { result: 'ok' } : { result: 'fail', error_code: 'HEALTH_INVALID_RESPONSE' }
  expect(report.mock.calls).toEqual([['core_health', { port, ...outcome }]])
})

function keepWriting(response: http.ServerResponse, chunk: string) {
  const timer = setInterval(() => response.write(chunk), 5)
  response.on('close', () => clearInterval(timer))
}

/**
 * The trickle sends a space every 5 ms, so a limit on idle time alone would never end it.
 */
const MISBEHAVIOURS: [string, string, (response: http.ServerResponse) => unknown][] = [
  ['null', 'HEALTH_INVALID_RESPONSE', response => response.end('null')],
  ['a web page', 'HEALTH_INVALID_RESPONSE', response => response.writeHead(404).end('<html>')],
  ['no end', 'HEALTH_INVALID_RESPONSE', response => keepWriting(response, 'x'.repeat(50_000))],
  ['silence', 'ETIMEDOUT', () => {}],
  ['a trickle', 'ETIMEDOUT', response => keepWriting(response, ' ')],
  ['half an answer', 'ECONNRESET', response => response.write('{"ok', () => response.destroy())],
  ['no HTTP', 'HPE_INVALID_CONSTANT', response => response.socket?.end('SSH-2.0\r\n')],
]

test.for(MISBEHAVIOURS)('%s is one failed probe', async ([, code, answer]) => {
  const { port } = await serve(answer)
  // Only the cases that must time out get a short limit. With 30 s for the others, a slow machine
  // can't turn their code into ETIMEDOUT.
  const timeoutMs = code === 'ETIMEDOUT' ? 200 : 30_000
  const result = await probeCoreHealth(HOST, port, { timeoutMs })
  expect(result).toMatchObject({ ok: false, payload: null, error: { code } })
})

test('an open port, a closed one, and one that cannot exist', async () => {
  const { server, port } = await serve(() => {})
  expect(await probePort(HOST, port, 30_000)).toBe(true)
  server.close()
  expect(await probePort(HOST, port)).toBe(false)
  expect((await probeCoreHealth(HOST, port, { timeoutMs: 30_000 })).error?.code).toBe(
    'ECONNREFUSED',
  )
  // Ports end at 65535, so connecting throws at once instead of emitting an error; the probes must
  // still resolve.
  expect(await probePort(HOST, 70_000)).toBe(false)
  expect((await probeCoreHealth(HOST, 70_000)).ok).toBe(false)
})
