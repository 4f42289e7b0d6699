import type { Cookies } from 'electron'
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

test('who has signed out has left, although the next account is in the store before any event tells of it', async () => {
  const store = createCookieStore()
  const putAccount = (name: string) => store.put({ ...LOGIN, name: 'Q', value: `qid%3D${name}` })
  putAccount('ann')
  store.put({ ...LOGIN, name: 'T', value: 'proof' })
  const untold: (() => void)[] = []
  const on = (_: string, listen: (...change: unknown[]) => void) =>
    store.cookies.on('changed', (...change) => void untold.push(() => listen(...change)))
  const cookies = { get: store.cookies.get, on } as unknown as Cookies
  const { hasLeftSince } = watchAccount({ cookies, onReplaced() {} })
  await settled()

  vi.mocked(performance.now).mockReturnValue(2)
  store.drop(({ name }) => name === 'Q')
  putAccount('bob')
  untold.shift()!()
  await settled()
  expect([untold.length, hasLeftSince(1)]).toEqual([1, true])
})
