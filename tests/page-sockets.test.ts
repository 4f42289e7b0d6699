/** How workspace pages reach the local core. Except in the last test, the test itself plays the core's gateway. */
import fs from 'node:fs'
import path from 'node:path'
import { afterAll, beforeEach, expect, test } from 'vitest'
import { startGateway } from '../sandbox/core/gateway-fixture.ts'
import { sampleDevice } from '../sandbox/samples.ts'
import cloudGateway from '../sandbox/services/cloud-gateway.ts'
import { openWorkspace, type Page, shareClient } from './client.ts'
import { withSampleCore } from './core.ts'
import { openProbePage, serveProbePage } from './harness/probe-page.ts'

const core = await startGateway()
afterAll(core.close)
const CORE_URL = `ws://127.0.0.1:${core.address.port}`

const { workspace, client } = await shareClient({
  platform: 'win32',
  signedIn: true,
  prepare: serveProbePage,
  env: { ORVODESK_CORE_ADDR: new URL(CORE_URL).host, ORVODESK_STATE_DIR: core.stateDir },
})
const cloud = workspace.stateOf(cloudGateway)
const mid = await (await client.page()).run<string>('external.GetMID()')
const own = sampleDevice({ id: 'ab'.repeat(16), type: 4, box_sn: `${mid}_10001` })
const other = sampleDevice({ id: 'cd'.repeat(16), type: 4, box_sn: 'another_10001' })
workspace.behaviour.devices = [own, other]

beforeEach(() => {
  cloud.isDown = false
})

/** Opens `window.socket` and returns who answered on it, or how it closed. */
function talk(page: Page, url: string) {
  return page.run(
    url =>
      new Promise<string>(resolve => {
        const socket = new WebSocket(url, url.startsWith('wss') ? ['first', 'ticket'] : [])
        const send = (method: string, params = {}) =>
          socket.send(JSON.stringify({ type: 'req', id: method, method, params }))
        Object.assign(window, { socket })
        socket.onclose = ({ code }) => resolve(`closed ${code}`)
        socket.onmessage = ({ data }) => {
          const { id, ok, payload, error } = JSON.parse(data)
          if (!id) send('connect', { minProtocol: 3, maxProtocol: 3 })
          else if (!ok) resolve(error.code)
          else if (id === 'connect') send('sample.echo')
          else resolve(payload.cloud ? 'cloud' : 'core')
        }
      }),
    url,
  )
}

const gatewayOf = ({ url }: { url: string }) => url.replace('https', 'wss')
const deviceListRequests = () =>
  workspace.requests.filter(({ url }) => url.pathname === '/orvo/api/vude/my')

test("this computer's own device is reached locally once the device list has named it", async () => {
  const page = await openProbePage(client, own.url)
  const before = deviceListRequests().length
  expect(await talk(page, gatewayOf(own))).toBe('cloud')
  await expect.poll(() => talk(page, gatewayOf(own))).toBe('core')
  expect(await page.run('[socket instanceof WebSocket, socket.OPEN, socket.protocol]')).toEqual([
    true,
    1,
    'first',
  ])

  // The next documents know at once, each about its own device.
  const top = await openProbePage(client, other.url)
  expect(await talk(top, gatewayOf(other))).toBe('cloud')
  expect(await talk(await openProbePage(client, own.url, top), gatewayOf(own))).toBe('core')
  expect(deviceListRequests().slice(before)).toMatchObject([{ headers: { mid, vm_id: own.id } }])
  const record = fs.readFileSync(path.join(workspace.stateFolder, 'identity', 'current-vm.json'))
  expect(JSON.parse(String(record))).toMatchObject({ vmId: own.id, isProd: true })
})

test("only a trusted frame's plain socket passes the core's Origin check, and it is not signed", async () => {
  const top = await openProbePage(client, own.url)
  const trusted = await openProbePage(client, other.url, top)
  const foreign = await openProbePage(client, 'https://elsewhere.test', top)
  const outcomes = await Promise.all([top, trusted, foreign].map(page => talk(page, CORE_URL)))
  expect(outcomes).toEqual(['UNAUTHORIZED', 'UNAUTHORIZED', 'closed 1006'])
})

test('a page that survives a navigation is told that its socket is gone; a replaced one leaves none', async () => {
  cloud.isDown = true
  workspace.route(`GET ${new URL(other.url).host}/nothing`, () => ({ status: 204 }))
  const page = await openProbePage(client, other.url)
  expect(await talk(page, gatewayOf(other))).toBe('core')
  const code = await page.run(`new Promise(resolve => {
    socket.onclose = ({ code }) => resolve(code)
    location = '/nothing'
  })`)
  expect(code).toBe(1000)

  expect(await talk(page, gatewayOf(other))).toBe('core')
  await openProbePage(client, other.url)
  await expect.poll(() => core.clients.size).toBe(0)
})

test('without the core, its own device is reached through the cloud; without both, the socket closes', async () => {
  const page = await openProbePage(client, own.url)
  await expect.poll(() => talk(page, gatewayOf(own))).toBe('core')
  core.close()
  const next = await openProbePage(client, own.url)
  expect(await talk(next, gatewayOf(own))).toBe('cloud')
  expect(await next.run('socket.url')).toBe(CORE_URL)
  cloud.isDown = true
  expect(await talk(next, gatewayOf(own))).toBe('closed 1006')
})

test('the sample page reaches the started core: by the fallback, then directly', async () => {
  const workspace = await openWorkspace({ platform: 'darwin' })
  const { health } = withSampleCore(workspace)
  const client = await workspace.start({ signedIn: true })
  await client.settled() // the core answers before the client trusts it
  const { pid } = (await health())!
  const page = await client.devicePage()
  async function send(button: string) {
    await page.click(button)
    return page.waitFor(() => document.querySelector('#gateway-source')!.textContent)
  }

  expect(await send('#gateway-send')).toBe('云端网关')
  expect(await send('#gateway-send-offline')).toContain(`本地核心（进程 ${pid}`)
  await page.click('#gateway-switch')
  await page.waitFor(() => location.host.startsWith('n'))
  await expect.poll(() => send('#gateway-send')).toContain(`本地核心（进程 ${pid}`)
})
