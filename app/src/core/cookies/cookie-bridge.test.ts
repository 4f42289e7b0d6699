import { expect, onTestFinished, test, vi } from 'vitest'
import { startGateway } from '../../../../sandbox/core/gateway-fixture'
import { createLocalCoreWebSocket } from '../socket/local-core-socket'
import { createCookieBridge } from './cookie-bridge'
import { createCookieStore } from './cookie-store.fixture'
import { runLoginSteps, WAIT } from './login-steps'

const APEX = '.orvodesk.test'
const SERVER = { Q: 'secret-q', T: 'secret-t', refreshToken: 'secret-refresh', vmId: 'vm' }
const isLogin = ({ name }: { name: string }) => name === 'Q' || name === 'T'

async function setUp() {
  const gateway = await startGateway()
  const store = createCookieStore()
  const printed = vi.spyOn(console, 'log').mockImplementation(() => {})
  const handlers = { onLogout: vi.fn(), onAuthCookieChanged: vi.fn() }
  const records: Record<string, unknown>[] = []
  const bridge = createCookieBridge({
    ...handlers,
    cookies: store.cookies,
    sls: { log: record => records.push(record) },
    getCoreAddress: () => ({ ...gateway.address, addr: 'the-core' }),
    openCoreSocket: address => createLocalCoreWebSocket(address, gateway),
    retryBaseMs: 1,
    retryMaxMs: 1,
  })
  onTestFinished(async () => {
    await bridge.dispose()
    gateway.close()
    expect(JSON.stringify([printed.mock.calls, records])).not.toContain('secret')
    printed.mockRestore()
  })
  const received = () =>
    gateway.requests.filter(({ method }) => method !== 'connect').map(({ params }) => params)
  const delivered = () => received().map(({ headers }) => (headers as { Cookie: string }).Cookie)
  const logIn = (login: string) => {
    for (const name of ['Q', 'T']) store.put({ name, value: login, domain: APEX })
  }
  return { ...handlers, bridge, gateway, store, records, received, delivered, logIn }
}

test('a start without cookies delivers the empty header, and a login arrives as one delivery', async () => {
  const { bridge, store, delivered, logIn, onLogout, onAuthCookieChanged } = await setUp()
  bridge.startCookieBridge()
  await expect.poll(delivered).toEqual([''])

  store.put({ name: 'Q', value: 'stale', domain: '.velk.test' })
  store.put({ name: 'Q', value: 'foreign', domain: '.notorvodesk.test' })
  logIn('secret')
  logIn('secret') // a server sends the cookies again with every answer
  expect(onAuthCookieChanged.mock.calls).toEqual([
    [{ name: 'Q', value: 'secret', removed: false }],
    [{ name: 'T', value: 'secret', removed: false }],
  ])
  await expect.poll(delivered).toEqual(['', 'Q=secret; T=secret'])
  expect(store.all().filter(({ value }) => value === 'secret')).toHaveLength(6)
  expect(onLogout).not.toHaveBeenCalled()
})

test('a login arrives although the service renews it with every answer', async () => {
  const { bridge, store, delivered } = await setUp()
  bridge.startCookieBridge()
  await expect.poll(delivered).toEqual([''])
  let renewals = 0
  const renewing = setInterval(() => {
    store.put({ name: 'T', value: `secret-${++renewals}`, domain: APEX })
  }, 50)
  onTestFinished(() => clearInterval(renewing))
  await expect.poll(delivered, { timeout: 10_000 }).toContainEqual(expect.stringContaining('T='))
})

test("the header has one login, the product's own, in whatever order the store lists", async () => {
  const { bridge, store, delivered, logIn } = await setUp()
  store.put({ name: 'Q', value: 'a-stale-one', domain: '.velk.test' })
  store.put({ name: 'lang', value: 'en', domain: '.velk.test' })
  store.put({ name: 'lang', value: 'zh', domain: '.velk-account.test' })
  store.put({ name: 'lang', value: 'zh', domain: 'work.orvodesk.test' })
  logIn('secret')
  await bridge.flushCookies()
  store.all().reverse()
  await bridge.flushCookies()
  expect(delivered()).toEqual(['Q=secret; T=secret; lang=zh; lang=en'])

  expect(await bridge.onCoreReady()).toBe(true)
  expect(delivered()).toHaveLength(2)
})

test('a sign-out that leaves other cookies is a logout, handled before the core hears of it', async () => {
  const { bridge, store, delivered, logIn, onLogout } = await setUp()
  logIn('secret')
  store.put({ name: 'visits', value: '3', domain: APEX })
  bridge.startCookieBridge()
  await expect.poll(delivered).toHaveLength(1)

  let deliveredBefore: string[] = []
  onLogout.mockImplementation(async () => {
    await store.cookies.get({})
    deliveredBefore = delivered()
    throw new Error('a failing handler changes nothing')
  })
  store.drop(cookie => isLogin(cookie) && cookie.domain === APEX)
  await expect.poll(() => delivered().at(-1)).toBe('visits=3')
  expect(deliveredBefore).toHaveLength(1)
  expect(onLogout).toHaveBeenCalledOnce()
})

test('a sign-out just before the end still reaches the core, and nothing after it', async () => {
  const { bridge, store, delivered, logIn } = await setUp()
  logIn('secret')
  bridge.startCookieBridge()
  await expect.poll(delivered).toHaveLength(1)
  store.drop(cookie => isLogin(cookie) && cookie.domain === APEX) // its copies stay
  await bridge.dispose()
  expect(delivered().at(-1)).toBe('')

  logIn('secret')
  await bridge.flushCookies()
  expect(delivered().at(-1)).toBe('')
})

test("a binding survives its own import, and ends with the server's sign-out", async () => {
  const { bridge, store, received, delivered, logIn, onAuthCookieChanged } = await setUp()
  logIn('old')
  bridge.startCookieBridge()
  await expect.poll(delivered).toHaveLength(1)

  expect(await bridge.syncBoundCredentials(SERVER)).toBe(true)
  expect(await bridge.syncImportedBrowserCookies({ Q: ' ', T: 'blank' })).toBe(false)
  expect(await bridge.syncImportedBrowserCookies(SERVER)).toBe(true)
  expect(onAuthCookieChanged).not.toHaveBeenCalled()
  await bridge.onCoreReady()
  const bound = {
    headers: { Cookie: 'Q=secret-q; T=secret-t' },
    refresh_token: 'secret-refresh',
    vm_id: 'vm',
  }
  expect(received().slice(1)).toEqual([bound, bound])

  store.drop(isLogin, 'expired-overwrite')
  expect(onAuthCookieChanged).toHaveBeenCalledWith({ name: 'T', value: '', removed: true })
  await expect.poll(() => received().at(-1)).toEqual({ headers: { Cookie: '' } })
})

test('a browser-only import stays in the browser until the user logs in otherwise', async () => {
  const { bridge, delivered, logIn } = await setUp()
  await bridge.syncImportedBrowserCookies(SERVER, null, { browserOnly: true })
  bridge.startCookieBridge()
  expect(await bridge.onCoreReady()).toBe(true)
  logIn('mine')
  await expect.poll(delivered).toEqual(['Q=mine; T=mine'])
})

test('a refusing core is retried, at one record in twenty', async () => {
  const { bridge, gateway, records, logIn } = await setUp()
  let refusals = 0
  gateway.behaviour.intercept = ({ method }) => {
    const refused = refusals === 0 ? 'connect' : 'system.mcporter.headers.set'
    return method === refused && refusals++ < 21 ? 'refuse' : undefined
  }
  logIn('secret')
  expect(await bridge.flushCookies()).toBe(false)
  await expect
    .poll(() => records.map(({ attr, ext, ext1 }) => `${attr}, ${ext}, ${ext1}`))
    .toEqual(['fail, connect rejected, 1', 'fail_streak, headers.set rejected, 20', 'ok, ok, 21'])
})

test('a core that is down and a store that cannot be read end in false and a record', async () => {
  const { bridge, gateway, store, records } = await setUp()
  gateway.close()
  expect(await bridge.syncBoundCredentials(SERVER)).toBe(false)
  store.failing.push('get')
  expect(await bridge.onCoreReady()).toBe(false)
  expect(records).toEqual([
    { action: 'cookie_notify', attr: 'fail', ext: 'ws error ws://the-core', ext1: '1' },
    { action: 'cookie_flush_failed', ext: 'store unavailable' },
  ])
})

test('the steps of a login run in their order, whichever of them fail', async () => {
  const errors = vi.spyOn(console, 'error').mockImplementation(() => {})
  const seen: unknown[] = []
  const slow = (name: string) => async () => {
    seen.push(name)
    await new Promise(setImmediate)
    seen.push(`${name} ended`)
    throw new Error('failed late')
  }
  const list = [
    { name: 'cloud edits', signedOut: slow('save') },
    WAIT,
    { name: 'preview authorization', signedOut: slow('invalidate') },
    { name: 'documents', signedOut: (endedAt: number) => seen.push(endedAt) },
    { name: 'bind tasks', changed: () => expect.unreachable() },
    WAIT,
    { name: 'offline cache', signedOut: () => seen.push('cache') },
  ] as const

  await runLoginSteps(list, 'signedOut', 7)
  expect(seen).toEqual(['save', 'save ended', 'invalidate', 7, 'invalidate ended', 'cache'])
  expect(errors).toHaveBeenCalledTimes(2)
})
