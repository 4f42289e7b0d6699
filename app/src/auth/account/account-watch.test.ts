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
