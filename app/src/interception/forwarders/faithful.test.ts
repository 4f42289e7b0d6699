import type { Cookie, CookiesSetDetails } from 'electron'
import { expect, test, vi } from 'vitest'
import { createCookieStore } from '../../core/cookies/cookie-store.fixture'
import { deployment } from '../../foundation/deployment'
import { WORK_SITE_HEADERS } from '../classification'
import { parseSetCookieHeader, storeCookies } from './cookies'
import { createFaithfulForwarder } from './faithful'
import { createLogin, type PlayedAnswer, playUpstream } from './upstream.fixture'

const URL = 'https://a.test/login'

function setUp(...answers: PlayedAnswer[]) {
  const upstream = playUpstream(...answers)
  const cookies = {
    get: vi.fn(
      async () =>
        [
          { name: 'Q', value: '1' },
          { name: 'T', value: '2' },
        ] as Cookie[],
    ),
    async set({ name }: CookiesSetDetails) {
      if (name === 'refused') throw new Error('no')
    },
  }
  const forward = createFaithfulForwarder(
    upstream.send,
    { cookies, login: createLogin() },
    { ...upstream.reporting, redirect: 'follow' },
  )
  return {
    ...upstream,
    cookies,
    ask: (headers = {}) => forward({ url: `${URL}?ticket=1`, method: 'GET', headers }),
  }
}

test("sends the session's cookies and the page's headers, without one that is refused", async () => {
  const { ask, sent, lines, records } = setUp({ status: 304 })
  const answer = await ask({
    origin: 'https://own.test',
    cookie: 'forged=1',
    host: 'x',
    token: 'a\nb',
  })
  expect(sent[0]!.headers).toEqual({
    origin: 'https://own.test',
    referer: WORK_SITE_HEADERS.referer,
    cookie: 'Q=1; T=2',
  })
  expect(lines()[0]).toBe(`faithful setHeader skipped: token(Invalid value: …) <- ${URL}`)
  expect(answer.body).toBeNull()
  expect(records()).toEqual([])
})

test('when the cookie store fails, the request goes without cookies', async () => {
  const lines = ['flag; Path=/', 'refused=1', 'a=1; Domain=.a.test', 'b=2']
  const { ask, cookies, records } = setUp({
    headers: { 'set-cookie': lines, 'content-length': '2' },
    body: 'ok',
  })
  cookies.get.mockRejectedValue(new Error('locked'))
  expect(await ask()).toEqual({ status: 200, headers: {}, body: Buffer.from('ok') })
  const ext3 = '(parse-null:flag; Path=/)|(set-err:no)|a@.a.test=ok|b@(host)=ok'
  expect(records()).toEqual([
    { action: 'faithful_forward', attr: 'GET', ext: URL, ext1: 200, ext2: 4, ext3 },
  ])
})

test.each([
  [[{ event: 'error' as const }], 'net::ERR_FAILED'],
  [Array(21).fill({ redirectTo: URL }), 'net::ERR_TOO_MANY_REDIRECTS'],
])('reports a request that gets no answer', async (answers, message) => {
  const { ask, records } = setUp(...answers)
  await expect(ask()).rejects.toThrow(message)
  expect(records()).toEqual([{ action: 'faithful_forward_error', attr: URL, ext: ` ${message}` }])
})

test('a server may delete an HttpOnly cookie or replace it with a plain one', async () => {
  const { cookies, put, all } = createCookieStore()
  for (const name of ['gone', 'plain', 'kept'])
    put({ name, value: 'old', domain: 'a.test', httpOnly: true })
  const lines = ['gone=; Max-Age=0; Path=/', 'plain=new; Path=/']
  const session = { cookies, login: createLogin() }
  expect(await storeCookies(session, { url: URL }, { 'set-cookie': lines })).toEqual([
    'gone@(host)=ok',
    'plain@(host)=ok',
  ])
  expect(all().map(({ name, value, httpOnly }) => [name, value, httpOnly])).toEqual([
    ['kept', 'old', true],
    ['plain', 'new', undefined],
  ])
})

test.each([
  ['of the same login', {}, ['T', 'other']],
  ['of a login that has ended', { mayHaveEnded: true }, ['other']],
  ['sent before anybody had signed in', { hasBegun: true }, ['Q', 'T', 'other']],
  ['of the login before this one', { mayHaveEnded: true, hasBegun: true }, ['Q', 'other']],
])('an answer %s', async (_, history, expected) => {
  const { cookies, put, all } = createCookieStore()
  const domain = `.${deployment().webDomain}`
  const at = `; Domain=${domain}; Path=/`
  put({ name: 'Q', value: 'old', domain })
  const session = { cookies, login: createLogin(history) }
  const url = `https://${deployment().workHost}/`
  const lines = [`Q=; Max-Age=0${at}`, `T=new${at}`, `other=1${at}`]
  await storeCookies(session, { url }, { 'set-cookie': lines })
  expect(all().map(({ name }) => name)).toEqual(expected)
})

test.each([
  [
    ' a = b=c ;Secure; HTTPONLY; path=/x; other=1',
    { name: 'a', value: 'b=c', secure: true, httpOnly: true, path: '/x' },
  ],
  ['a=; SameSite=NONE', { sameSite: 'no_restriction' }],
  ['a=; SameSite=constructor', { sameSite: 'unspecified' }],
])('reads the cookie "%s"', (line, details) => {
  expect(parseSetCookieHeader(URL, line)).toMatchObject({ url: URL, ...details })
})

const NOW = expect.closeTo(Date.now() / 1000, -3)
const LONG_AGO = 'Thu, 01 Jan 1970 00:00:09 GMT'

test.each([
  [`Expires=${LONG_AGO}; Max-Age=0`, NOW],
  [`Max-Age=0; Expires=${LONG_AGO}`, NOW],
  [`Expires=${LONG_AGO}; Max-Age=soon`, 9],
  ['Expires=never', undefined],
  [`Expires=${LONG_AGO}`, 12, 3000],
])('the expiry of a cookie with "%s"', (attributes, expected, clockAheadMs = 0) => {
  const details = parseSetCookieHeader(URL, `a=; ${attributes}`, clockAheadMs)
  expect(details?.expirationDate).toEqual(expected)
})
