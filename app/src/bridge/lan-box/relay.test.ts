import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import type koffi from 'koffi'
import { afterAll, beforeAll, describe, expect, onTestFinished, test, vi } from 'vitest'
import { startGateway } from '../../../../sandbox/core/gateway-fixture'
import { buildLanLibrary, canBuildLanLibrary } from '../../../../sandbox/lan-library'
import { connectRequest } from '../../core/socket/gateway-frames'
import { createLocalCoreWebSocket } from '../../core/socket/local-core-socket'
import { createDiagnostics } from './diagnostics'
import { loadLanLibrary } from './lan-library'
import { targetsLocalCore } from './pylon-request'
import { createLanBoxRelay, type LanBoxRelayOptions } from './relay'

const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'lan-box-'))
afterAll(() => fs.rmSync(folder, { recursive: true }))

const MESSAGES = [
  { method: 'connect', params: connectRequest('').params },
  'no message',
  { id: 'own', method: 'system.mcporter.headers.set', params: { headers: { COOKIE: 'secret' } } },
]
const setHeaders = (websocket_url: string, more: object = {}) => ({
  function_name: 'set_headers',
  callback: 'secretCallback',
  data: { websocket_url, messages: MESSAGES, ...more },
})

function setUp(options: Partial<LanBoxRelayOptions> = {}) {
  const lines: string[] = []
  const records: object[] = []
  const posted: string[] = []
  const { invokePylon } = createLanBoxRelay({
    getCoreStatus: () => ({ status: 'running', healthOk: true }),
    openCoreSocket: () => expect.unreachable(),
    loadLibrary: () => loadLanLibrary({ resourcesFolder: folder, platform: 'darwin', arch: 'x64' }),
    diagnose: line => lines.push(line),
    sls: { log: record => records.push(record) },
    ...options,
  })
  onTestFinished(() => expect(JSON.stringify([lines, records])).not.toMatch(/secret|盒子/))
  const ask = (request: object | string) => {
    const text = typeof request === 'string' ? request : JSON.stringify(request)
    return invokePylon(text, (_name, result) => posted.push(result))
  }
  return { ask, lines, posted }
}

test.each([
  ['ws://localhost:19798', '127.0.0.1', 19798, true],
  ['ws://[::1]:19798/path', '127.0.0.1', 19798, true],
  ['wss://Core.test', 'CORE.test', 443, true],
  ['ws://127.0.0.2:19798', '127.0.0.1', 19798, false],
  ['ws://127.0.0.1', '127.0.0.1', 19798, false],
  ['no address', '127.0.0.1', 19798, false],
])('%s is the core at %s:%d: %s', (url, host, port, expected) => {
  expect(targetsLocalCore(setHeaders(url), { host, port })).toBe(expected)
})

describe("this computer's own core", () => {
  async function withCore(options: Partial<LanBoxRelayOptions> = {}) {
    const gateway = await startGateway()
    onTestFinished(gateway.close)
    const relay = setUp({
      getCoreAddress: () => ({ ...gateway.address, addr: '' }),
      openCoreSocket: address => createLocalCoreWebSocket(address, gateway),
      loadLibrary: () => expect.unreachable(),
      ...options,
    })
    const url = `ws://localhost:${gateway.address.port}/?secret`
    return { ...relay, gateway, send: (more?: object) => relay.ask(setHeaders(url, more)) }
  }

  test('gets the messages one by one, and the page the last response', async () => {
    const { send, gateway, posted, lines } = await withCore()
    expect(await send()).toEqual({ succ: true, rc: 0 })
    expect(gateway.requests.map(({ id }) => id)).toEqual(['lan-direct-1', 'own'])
    expect(posted).toEqual(['{"type":"res","id":"own","ok":true,"payload":{}}'])
    expect(lines[0]).toContain(
      '"messageCount":3,"methods":["connect","other","system.mcporter.headers.set"],' +
        '"headerCount":1,"hasCookie":true,"hasAuthorization":false,"hasOtherHeaders":false}',
    )
  })

  test('a refusal ends the messages and is posted; a failure is only answered', async () => {
    const { send, gateway, posted } = await withCore()
    gateway.behaviour.intercept = () => 'refuse'
    expect(await send()).toEqual({ succ: true, rc: 0 })
    expect(gateway.requests).toHaveLength(1)

    expect(await send({ messages: [{}] })).toMatchObject({
      error: 'set_headers messages are required',
    })
    gateway.close()
    expect(await send()).toEqual({ succ: false, error: 'local core websocket error' })
    expect(posted).toEqual([expect.stringContaining('REFUSED')])
  })

  test('a core that does not answer in time is given up', async () => {
    const { send, gateway } = await withCore({ timeoutMs: 50 })
    gateway.behaviour.intercept = () => 'ignore'
    expect(await send()).toMatchObject({ code: 'NATIVE_CALL_STUCK', retryable: true })
  })

  test.each([
    () => ({ status: 'transitioning', healthOk: true }),
    () => ({ status: 'running', healthOk: false }),
    () => Promise.reject(new Error('no status')),
  ])('one that is not ready gets no socket (%#)', async getCoreStatus => {
    const { send } = await withCore({ getCoreStatus, openCoreSocket: () => expect.unreachable() })
    expect(await send()).toMatchObject({ code: 'CORE_NOT_READY', retryable: true })
  })
})

describe.skipIf(!canBuildLanLibrary())('the library (needs gcc to build one)', () => {
  beforeAll(() => buildLanLibrary(path.join(folder, 'bundled-ovcore', 'darwin-x64')))

  test("reports boxes from its own thread after the call, and a discovery's callback is never freed", async () => {
    const unregister = vi.spyOn(require('koffi') as typeof koffi, 'unregister')
    const { ask, posted } = setUp()
    const done = { succ: true, rc: 0 }
    expect(await ask({ function_name: 'start_discovery', callback: 'found' })).toEqual(done)
    await expect
      .poll(() => posted.map(text => JSON.parse(text).name))
      .toEqual(['客厅的盒子', '书房的盒子'])

    expect(await ask({ function_name: 'stop_discovery' })).toEqual(done)
    expect(await ask({ function_name: 'secret', callback: 'f' })).toEqual({ succ: true, rc: -1 })
    expect(posted.slice(2)).toEqual([''])
    await expect.poll(() => unregister.mock.calls.length).toBe(2)
  })

  test('an address whose call hangs is refused until the library returns; others are served', async () => {
    const { ask, posted } = setUp({ timeoutMs: 1000 })
    const gate = path.join(folder, 'gate')
    onTestFinished(() => fs.writeFileSync(gate, ''))
    const box = setHeaders('ws://secret-box:1', { wait_for: gate })

    const hanging = ask(box)
    expect(await ask(box)).toMatchObject({ code: 'NATIVE_CALL_BUSY' })
    expect(await hanging).toMatchObject({ error: 'native call did not return in time' })
    expect(await ask(box)).toMatchObject({ error: 'native call is still running' })
    await ask(setHeaders('ws://secret-box:2'))
    await expect.poll(() => posted).toHaveLength(1)

    fs.writeFileSync(gate, '')
    await expect.poll(() => ask(box)).toEqual({ succ: true, rc: 0 })
  })
})

test('without a library every request gets the one remembered failure', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const { ask, lines } = setUp({ loadLibrary: () => loadLanLibrary({ platform: 'linux' }) })
  const failure = { succ: false, error: 'lan_discovery 不支持当前平台: linux' }
  expect(await ask('{')).toEqual({ succ: false, error: 'invalid p1 json' })
  expect([await ask('null'), await ask(setHeaders('ws://box'))]).toEqual([failure, failure])
  expect(lines.filter(line => line.startsWith('原生库加载失败'))).toHaveLength(1)
})

test('the diagnostics file takes a burst up to its limit, in order, and later lines again', async () => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  const file = path.join(folder, 'new', 'lan-discovery.log')
  const diagnose = createDiagnostics(file)
  const written = () => fs.readFileSync(file, 'utf8').match(/(?<=Z ).*/g)
  const burst = Array.from({ length: 300 }, (_, line) => String(line))
  burst.forEach(diagnose)
  await expect.poll(written).toHaveLength(256)
  diagnose('later')
  await expect.poll(written).toEqual([...burst.slice(0, 256), 'later'])
})
