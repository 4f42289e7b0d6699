import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createLoginDelivery, type RetryOptions } from './login-delivery'

const SERVER = { Q: 'sq', T: 'st', refreshToken: 'refresh' }

beforeEach(() => {
  vi.useFakeTimers()
  vi.spyOn(console, 'log').mockImplementation(() => {})
})
afterEach(() => void vi.useRealTimers())

/** Each attempt stays open until `answer` is called. */
function setUp(retry: RetryOptions = {}) {
  const sent: string[] = []
  const open: ((ok: boolean) => void)[] = []
  const delivery = createLoginDelivery(cookie => {
    sent.push(cookie)
    return new Promise(resolve => open.push(resolve))
  }, retry)
  return {
    ...delivery,
    sent,
    read(login: string, force = false) {
      delivery.setDesired({ value: login, count: 2, Q: login, T: login }, force)
      return delivery.deliverIfChanged()
    },
    async answer(ok: boolean) {
      await vi.advanceTimersByTimeAsync(0)
      open.shift()!(ok)
      await vi.advanceTimersByTimeAsync(0)
    },
  }
}

test('one attempt runs at a time, and only the latest value follows it', async () => {
  const { read, answer, sent } = setUp()
  const results = Promise.all([read('a'), read('b'), read('c')])
  await answer(false)
  await answer(true)
  expect(await results).toEqual([true, true, true])
  expect(await read('c')).toBe(true)
  expect(sent).toEqual(['a', 'c'])
  expect(vi.getTimerCount()).toBe(0)
})

test('a forced delivery is not absorbed by the running attempt', async () => {
  const { read, answer, sent } = setUp()
  void read('a')
  const forced = read('a', true)
  await answer(true)
  await answer(false)
  expect(await forced).toBe(false)
  expect(sent).toEqual(['a', 'a'])
})

test.each([
  [{}, [1000, 2000, 4000, 8000, 16_000, 30_000, 30_000], 1000],
  [{ retryBaseMs: 5000, retryMaxMs: 1000 }, [5000, 5000], 5000],
])('with %o retries after %j, and from the start after a success', async (retry, waits, first) => {
  const { read, answer } = setUp(retry)
  const failAndWait = async () => {
    await answer(false)
    const from = Date.now()
    await vi.advanceTimersToNextTimerAsync()
    return Date.now() - from
  }
  void read('a')
  for (const wait of waits) expect(await failAndWait()).toBe(wait)
  await answer(true)
  void read('b')
  expect(await failAndWait()).toBe(first)
})

test.each([true, false])('a browser-only pair never follows an attempt (ok: %s)', async ok => {
  const { read, answer, sent, setBrowserOnlyPair } = setUp()
  void read('mine')
  setBrowserOnlyPair({ Q: 'theirs', T: 'theirs' })
  expect(await read('theirs')).toBe(true)
  setBrowserOnlyPair(undefined) // a login change, which is read only after the debounce
  await answer(ok)
  expect(vi.getTimerCount()).toBe(0)
  void read('next')
  expect(sent).toEqual(['mine', 'next'])
})

test('server credentials are written last, and browser cookies no longer', async () => {
  const { read, answer, sent, syncBoundCredentials, redeliverBound } = setUp()
  void read('a')
  void read('b')
  const binding = syncBoundCredentials(SERVER)
  expect(sent).toEqual(['a'])
  await answer(false)
  await answer(true)
  expect(await binding).toBe(true)
  expect(await read('c', true)).toBe(true)

  const again = redeliverBound()
  await answer(false)
  expect(await again).toBe(false)
  expect(sent).toEqual(['a', 'Q=sq; T=st', 'Q=sq; T=st'])
  expect(vi.getTimerCount()).toBe(0)
})

test('a binding that is blank or fails leaves the earlier one in place', async () => {
  const { answer, sent, syncBoundCredentials, redeliverBound } = setUp()
  void syncBoundCredentials(SERVER)
  await answer(true)
  expect(await syncBoundCredentials({ ...SERVER, Q: 'blank', refreshToken: ' ' })).toBe(false)
  const failing = syncBoundCredentials({ ...SERVER, Q: 'new' })
  await answer(false)
  expect(await failing).toBe(false)
  void redeliverBound()
  expect(sent).toEqual(['Q=sq; T=st', 'Q=new; T=st', 'Q=sq; T=st'])
})

test('a login change during a binding wins, also back to the value delivered before', async () => {
  const { read, answer, sent, syncBoundCredentials, discardBoundCredentials } = setUp()
  void read('')
  await answer(true)
  const binding = syncBoundCredentials(SERVER)
  await vi.advanceTimersByTimeAsync(0)
  discardBoundCredentials()
  await answer(true)
  expect(await binding).toBe(false)
  void read('')
  expect(sent).toEqual(['', 'Q=sq; T=st', ''])
})

test('a sign-out during a slow delivery of server credentials is the last that the core hears', async () => {
  const { read, answer, sent, syncBoundCredentials, redeliverBound, discardBoundCredentials } =
    setUp()
  void syncBoundCredentials(SERVER)
  await answer(true)
  void redeliverBound()
  discardBoundCredentials()
  const signedOut = read('')
  expect(sent).toEqual(['Q=sq; T=st', 'Q=sq; T=st'])
  await answer(true)
  await answer(true)
  expect(await signedOut).toBe(true)
  expect(sent.slice(2)).toEqual([''])
})

test.each(['the browser', 'a binding'])(
  'once the core has renewed the login of %s, nothing follows until the cookies are read again',
  async source => {
    const { read, answer, sent, syncBoundCredentials, discardBoundCredentials } = setUp()
    void read('a')
    if (source === 'a binding') {
      await answer(true)
      void syncBoundCredentials(SERVER)
    }
    await answer(false)
    const sentBefore = sent.length
    discardBoundCredentials()
    expect([vi.getTimerCount(), sent.length]).toEqual([0, sentBefore])
    void read('a', true)
    expect(sent.slice(sentBefore)).toEqual(['a'])
  },
)

test('nothing is sent or retried after the stop', async () => {
  const { read, answer, sent, stop, syncBoundCredentials } = setUp()
  void read('a')
  stop()
  await answer(false)
  expect([await read('b'), await syncBoundCredentials(SERVER)]).toEqual([false, false])
  expect(sent).toEqual(['a'])
  expect(vi.getTimerCount()).toBe(0)
})
