import { once } from 'node:events'
import zlib from 'node:zlib'
import { describe, expect, test } from 'vitest'
import { createCookieStore } from '../../core/cookies/cookie-store.fixture'
import { abortError } from '../abort'
import { clientFailure } from '../bind-result'
import { createAccountClient } from './account-client'
import { clearOrvoAuthCookies, readClientLogin, waitForOrvoAuthCookiePair } from './auth-cookies'
import { decompressBody, type IsolatedRequest, MAX_RESPONSE_BYTES } from './isolated-request'

const LOGIN = { Q: 'q', T: 't' }
const IDENTITY = { orvoSn: 'sealed', orvoSnSource: 'mid_1', mid: 'mid' }
const INVALID = { ok: false, result: clientFailure('SERVICE_RESPONSE_INVALID') }

const clientOf = (request: IsolatedRequest) =>
  createAccountClient({ request, getUserAgent: () => 'agent', timeoutMs: 20 })
const answering = (status: number, body: unknown) =>
  clientOf(async () => ({ status, ok: status < 300, text: JSON.stringify(body) ?? '' }))

describe('the account service', () => {
  test.each([
    [200, { code: ' 0 ', data: { list: [1] } }, { ok: true, list: [1] }],
    [401, { code: '401', msg: '未登录' }, { ok: false, result: { code: 401, msg: '未登录' } }],
    [200, { code: 7, data: { list: [] } }, INVALID],
    [200, { code: null, data: { list: [] } }, INVALID],
    [500, { code: 0, data: { list: [] } }, INVALID],
    [200, { code: 0, data: { list: {} } }, INVALID],
    [200, undefined, INVALID],
  ])('a device list with status %d and %j', async (status, body, expected) => {
    expect(await answering(status, body).requestMy(LOGIN, IDENTITY)).toEqual(expected)
  })

  test.each([
    [
      { uid: 0, id: '123', nickname: null, displayname: 'A' },
      { uid: '123', nickname: 'A' },
    ],
    [
      { uid: 5, nickname: 5, username: 'B' },
      { uid: '5', nickname: '' },
    ],
    [
      { uid: '0', id: ' ' },
      { ok: false, result: { msg: 'user/info 未返回 uid' } },
    ],
  ])('the user of %j', async (data, expected) => {
    const user = await answering(200, { code: 0, data }).requestUserInfo(LOGIN, IDENTITY)
    expect(user).toMatchObject(expected)
  })

  test('a request without an answer is given up', async () => {
    const client = clientOf((_url, { signal }) =>
      once(signal, 'abort').then(() => Promise.reject(abortError())),
    )
    expect(await client.requestBind(LOGIN, IDENTITY)).toMatchObject({
      result: { code: 'SERVICE_TIMEOUT' },
    })
  })

  test('a body is decoded once, and never beyond the limit', async () => {
    const plain = Buffer.from('{"a":1}')
    const decoded = (bytes: Buffer, header: string | string[]) =>
      decompressBody(bytes, header).then(String, ({ code }) => code)
    expect(
      await Promise.all([
        decoded(plain, 'gzip'),
        decoded(zlib.gzipSync(plain), [' GZIP ', 'br']),
        decoded(zlib.brotliCompressSync(plain), 'br'),
        decoded(zlib.deflateSync(plain), 'deflate'),
        decoded(Buffer.from('x'), 'compress'),
        decoded(zlib.gzipSync(Buffer.alloc(MAX_RESPONSE_BYTES + 1)), 'gzip'),
      ]),
    ).toEqual([...Array(4).fill('{"a":1}'), ...Array(2).fill('SERVICE_RESPONSE_INVALID')])
  })
})

describe("the browser's login", () => {
  const APEX = '.orvodesk.test'
  const WORK = 'work.orvodesk.test'

  function storeWith(...cookies: [name: string, value: string, domain: string, path?: string][]) {
    const store = createCookieStore()
    for (const [name, value, domain, path = '/'] of cookies)
      store.put({ name, value, domain, path })
    return store
  }

  test('counts only as one whole pair', async () => {
    const store = storeWith(['Q', 'q', APEX], ['Q', 'q', WORK], ['T', 'other', APEX, '/app'])
    expect(await readClientLogin(store.cookies)).toBeNull()
    store.put({ name: 'T', value: 't', domain: APEX })
    expect(await readClientLogin(store.cookies)).toEqual(LOGIN)
    store.put({ name: 'T', value: 'second', domain: WORK })
    await expect(readClientLogin(store.cookies)).rejects.toThrow('ambiguous client auth cookies')
  })

  test('is waited for until both cookies have a value', async () => {
    const store = storeWith(['Q', 'q', APEX], ['T', '', APEX])
    expect(await waitForOrvoAuthCookiePair(store.cookies, 0)).toBe(false)
    const waiting = waitForOrvoAuthCookiePair(store.cookies)
    store.put({ name: 'T', value: 't', domain: APEX })
    expect(await waiting).toBe(true)
  })

  test('is removed from all of the product, and nothing else is', async () => {
    const store = storeWith(
      ['T', 't', APEX],
      ['__NS_T', 'n', WORK, 'app'],
      ['q', 'other name', APEX],
      ['Q', 'other site', '.notorvodesk.test'],
    )
    // Whoever reads the store when the sign-out is noted finds no login any more.
    const noteSignOut = () => void store.journal.push('signed out')
    expect(await clearOrvoAuthCookies(store.cookies, noteSignOut)).toEqual({
      succ: true,
      removedCount: 2,
    })
    expect(store.journal.at(-1)).toBe('signed out')
    expect(store.all().map(({ value }) => value)).toEqual(['other name', 'other site'])
  })

  test('that survives its removal is a failure', async () => {
    const { cookies, failing } = storeWith(['sdt', 's', APEX])
    expect(await clearOrvoAuthCookies({ get: cookies.get, async remove() {} }, () => {})).toEqual({
      succ: false,
      error: { code: 'COOKIE_CLEAR_INCOMPLETE' },
      remainingCount: 1,
    })
    failing.push('get')
    expect(await clearOrvoAuthCookies(cookies, () => {})).toEqual({
      succ: false,
      error: { code: 'COOKIE_CLEAR_FAILED', message: 'store unavailable' },
    })
  })
})
