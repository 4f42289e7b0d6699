import { beforeEach, expect, test, vi } from 'vitest'
import { createCookieStore } from '../../core/cookies/cookie-store.fixture'
import { watchAccount } from './account-watch'

const LOGIN = { domain: '.orvodesk.test', path: '/' }
const settled = () => new Promise(setImmediate)

beforeEach(() => void vi.spyOn(performance, 'now').mockReturnValue(1))

test('another account replaces the last one, and a renewed login or a lost copy does not', async () => {
  const store = createCookieStore()
  const signIn = (account: string, session = '') => {
    for (const name of ['T', 'Q'])
      store.put({ ...LOGIN, name, value: encodeURIComponent(`qid=${account}&id=${session}`) })
  }
  signIn('ann')
  const onReplaced = vi.fn()
  const { endedAt } = watchAccount({ cookies: store.cookies, onReplaced })
  await settled()

  signIn('ann', 'renewed')
  store.put({ ...LOGIN, name: 'Q', value: 'stale', domain: 'velk.test' })
  store.drop(({ value }) => value === 'stale')
  await settled()
  vi.mocked(performance.now).mockReturnValue(2)
  expect([endedAt(), onReplaced.mock.calls]).toEqual([2, []])

  store.drop(() => true)
  await settled()
  vi.mocked(performance.now).mockReturnValue(3)
  expect(endedAt()).toBe(2)
  signIn('ann')
  expect(endedAt()).toBe(3)
  store.drop(() => true)
  await settled()
  vi.mocked(performance.now).mockReturnValue(4)
  signIn('bob')
  signIn('cleo')
  expect(onReplaced.mock.calls).toEqual([[3], [4]])
})

test('knows what has become of the login of some time', async () => {
  const store = createCookieStore()
  const setTime = (now: number) => vi.mocked(performance.now).mockReturnValue(now)
  const signIn = (account: string) =>
    store.put({ ...LOGIN, name: 'Q', value: encodeURIComponent(`qid=${account}`) })
  store.put({ ...LOGIN, name: 'Q', value: 'without an id' })
  store.put({ ...LOGIN, name: 'T', value: 'proof' })
  const { since } = watchAccount({ cookies: store.cookies, onReplaced() {} })
  await settled()
  const SAME = { hasEnded: false, mayHaveEnded: false, hasBegun: false }
  const ENDED = { ...SAME, hasEnded: true, mayHaveEnded: true }
  expect(since(0)).toEqual(SAME)

  setTime(2)
  store.drop(({ name }) => name === 'Q')
  expect(since(1)).toEqual({ ...SAME, mayHaveEnded: true })
  await settled()
  expect(since(1)).toEqual(ENDED)
  setTime(3)
  store.drop(() => true)
  expect(since(2)).toEqual(SAME) // a login that was asked for then may come
  setTime(4)
  signIn('ann')
  setTime(5)
  signIn('ann') // renewed
  expect([1, 3, 4].map(since)).toEqual([
    { ...ENDED, hasBegun: true },
    { ...SAME, hasBegun: true },
    SAME,
  ])
  setTime(6)
  signIn('bob')
  expect([5, 6].map(since)).toEqual([{ ...ENDED, hasBegun: true }, SAME])
})
