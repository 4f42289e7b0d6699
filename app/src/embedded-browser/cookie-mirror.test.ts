import { EventEmitter } from 'node:events'
import type { Cookie, Cookies, CookiesSetDetails } from 'electron'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createEmbeddedBrowserAuthCookieSync } from './cookie-mirror'

const cookie = (name: string, value: string, domain = '.orvodesk.test', more = {}): Cookie => ({
  name,
  value,
  domain,
  path: '/',
  secure: true,
  httpOnly: true,
  sameSite: 'lax',
  ...more,
})
const LOGIN = [cookie('Q', 'q'), cookie('T', 't')]

/** As in Chromium, a removal takes every cookie of that name which the address would get. */
function createStore(initial: Cookie[]) {
  const isSentTo = (url: string, { domain }: Cookie) =>
    `.${new URL(url).hostname}`.endsWith(domain!)
  const store = Object.assign(new EventEmitter(), {
    held: initial,
    steps: [] as string[],
    get: async ({ url }: { url?: string }) => store.held.filter(one => !url || isSentTo(url, one)),
    async set({ url, domain = new URL(url).hostname, ...rest }: CookiesSetDetails) {
      store.steps.push(`set ${rest.name}=${rest.value} ${domain}`)
      const others = store.held.filter(one => one.name !== rest.name || one.domain !== domain)
      store.held = [...others, { ...rest, domain } as Cookie]
    },
    async remove(url: string, name: string) {
      store.steps.push(`remove ${name} ${url}`)
      store.held = store.held.filter(one => one.name !== name || !isSentTo(url, one))
    },
  })
  return store
}

function setUp(atSource: Cookie[], atTarget: Cookie[]) {
  const [source, target, log] = [createStore(atSource), createStore(atTarget), vi.fn()]
  const mirror = createEmbeddedBrowserAuthCookieSync({
    sourceCookies: source as unknown as Cookies,
    targetCookies: target as unknown as Cookies,
    log,
  })
  onTestFinished(mirror.dispose)
  return { source, target, log, mirror }
}

const REMOVALS = ['remove Q https://orvodesk.test/', 'remove T https://orvodesk.test/']

test.each([
  {
    name: 'another login: all removals first, then T before Q',
    source: [...LOGIN, cookie('Q', 'v', 'my.velk.test')],
    target: [cookie('Q', 'old'), cookie('T', 'old')],
    steps: [
      ...REMOVALS,
      'set T=t .orvodesk.test',
      'set Q=q .orvodesk.test',
      'set Q=v my.velk.test',
    ],
  },
  {
    name: 'foreign cookies are neither copied nor removed',
    source: [...LOGIN, cookie('Q', 'x', '.notorvodesk.test'), cookie('theme', 'dark')],
    target: [...LOGIN, cookie('T', 'y', '.shop.test'), cookie('cart', '1')],
    steps: [],
  },
  {
    name: 'a new expiry is written without a removal',
    source: [LOGIN[0]!, cookie('T', 't', undefined, { expirationDate: 9e9 })],
    target: LOGIN,
    steps: ['set T=t .orvodesk.test'],
  },
  {
    name: "a parent domain's cookie that a removal took along comes back",
    source: LOGIN,
    target: [...LOGIN, cookie('Q', 'stray', 'a.orvodesk.test')],
    steps: ['remove Q https://a.orvodesk.test/', 'set Q=q .orvodesk.test'],
  },
  {
    name: "without the work site's pair, other domains log nobody in",
    source: [
      LOGIN[0]!,
      cookie('T', 't', undefined, { expirationDate: 1 }),
      cookie('T', 'v', '.velk.test'),
    ],
    target: [...LOGIN, cookie('T', 'v', '.velk.test')],
    steps: [...REMOVALS, 'remove T https://velk.test/'],
  },
])('$name', async ({ source, target: held, steps }) => {
  const { mirror, target } = setUp(source, held)
  await mirror.sync()
  await mirror.sync()
  expect(target.steps).toEqual(steps)
})

test('a change during a run is mirrored before that run settles', async () => {
  const { mirror, source, target } = setUp(LOGIN, [])
  const { set } = target
  vi.spyOn(target, 'set').mockImplementationOnce(details => {
    source.held = [cookie('Q', 'next'), cookie('T', 'next')]
    source.emit('changed', {}, source.held[0])
    return set(details)
  })
  mirror.start()
  await mirror.sync()
  expect(target.held).toEqual(source.held.toReversed())
})

test("a failure never repeats the store's text, and a disposal ends the run at its next cookie", async () => {
  const { mirror, target, log } = setUp(LOGIN, [])
  const set = vi.spyOn(target, 'set').mockRejectedValueOnce(new Error('cannot set T=t'))
  await expect(mirror.sync()).rejects.toThrow(/^BROWSER_AUTH_COOKIE_SYNC_FAILED$/)
  expect(log.mock.calls).toEqual([['auth cookie sync failed']])

  set.mockImplementationOnce(async () => mirror.dispose())
  await expect(mirror.sync()).rejects.toThrow('BROWSER_AUTH_COOKIE_SYNC_FAILED')
  expect(set).toHaveBeenCalledTimes(2)
  await expect(mirror.sync()).rejects.toThrow('BROWSER_AUTH_COOKIE_SYNC_DISPOSED')
})
