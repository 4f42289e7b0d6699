import { setImmediate as nextTurn } from 'node:timers/promises'
import type { Cookie, Cookies, CookiesSetDetails } from 'electron'
import { expect, onTestFinished, test, vi } from 'vitest'
import { watchAccount } from '../../auth/account/account-watch'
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

const DOMAIN = `.${deployment().webDomain}`
const AT = `; Domain=${DOMAIN}; Path=/`
const RENEWED = [`Q=qid%3Dann${AT}`, `T=renewed${AT}`]
const BOB = [`Q=qid%3Dbob${AT}`, `T=his${AT}`]
const SIGN_OUT = [`Q=; Max-Age=0${AT}`, `T=; Max-Age=0${AT}`]
const OUTDATED_COPIES = ['Q=old; Path=/', 'T=old; Path=/']
const WITHOUT_COPIES = ['Q=; Max-Age=0; Path=/', 'T=; Max-Age=0; Path=/']
const OTHER = `sdt=1${AT}`
const EXPIRY: string[] = []
const account = ([Q]: string[]) => [Q!]
const proof = ([, T]: string[]) => [T!]

/** What an answer sets, and how many answers had come when its request was sent. */
type Answer = [cookies: string[], askedAfter?: number]

/** Ann is signed in at first. Returns the cookies in the end. */
async function answerAll(answers: Answer[], { atOnce = false } = {}) {
  let now = 0
  vi.spyOn(performance, 'now').mockImplementation(() => ++now)
  onTestFinished(() => void vi.restoreAllMocks())
  const { cookies, put, drop, all } = createCookieStore()
  put({ name: 'Q', value: 'qid%3Dann', domain: DOMAIN })
  put({ name: 'T', value: 'first', domain: DOMAIN })
  // Chromium tells of a change a moment later.
  const on = (_: string, listen: (...change: unknown[]) => void) =>
    cookies.on('changed', (...change) => void setImmediate(() => listen(...change)))
  const login = watchAccount({
    cookies: { get: cookies.get, on } as unknown as Cookies,
    onReplaced() {},
  })
  await nextTurn()

  const times: number[] = []
  for (const [lines, askedAfter = 0] of answers) {
    times.push(performance.now())
    const request = { url: `https://${deployment().workHost}/`, askedAt: times[askedAfter] }
    if (lines === EXPIRY) drop(() => true, 'expired')
    const stored = storeCookies({ cookies, login }, request, { 'set-cookie': lines })
    if (!atOnce) await stored.then(() => nextTurn())
  }
  await nextTurn()
  return all().map(({ name, value }) => `${name}=${value}${AT}`)
}

test.each<[string, Answer[], string[]]>([
  // A late answer brings nobody back who has left, and takes nothing from the next one.
  ['renews a login', [[RENEWED]], RENEWED],
  ['comes after a sign-out', [[SIGN_OUT], [[...RENEWED, OTHER]]], [OTHER]],
  ['brings only a proof after a sign-out', [[SIGN_OUT], [proof(RENEWED)]], []],
  ['comes amid a sign-out', [[account(SIGN_OUT)], [RENEWED], [proof(SIGN_OUT)]], []],
  ['comes after the next account', [[BOB], [RENEWED]], BOB],
  ['brings only a proof after the next account', [[BOB], [proof(RENEWED)]], BOB],
  ['signs out after the next account has come', [[BOB], [SIGN_OUT]], BOB],
  // Whoever signs in is signed in.
  ['signs in, and was asked for before the sign-out', [[SIGN_OUT], [BOB]], BOB],
  ['signs in amid a long sign-out', [[SIGN_OUT], [SIGN_OUT], [RENEWED, 1], [SIGN_OUT]], RENEWED],
  ['is one of two that sign in', [[account(BOB)], [proof(BOB)]], BOB],
  [
    'signs in while others say that the session has ended',
    [[proof(SIGN_OUT)], [proof(SIGN_OUT)], [RENEWED], [proof(SIGN_OUT)]],
    RENEWED,
  ],
  ['renews a login that has just expired', [[EXPIRY], [RENEWED]], RENEWED],
  [
    'renews a login of which outdated copies have just gone',
    [[OUTDATED_COPIES], [WITHOUT_COPIES], [RENEWED]],
    RENEWED,
  ],
])('an answer that %s', async (_, answers, expected) => {
  expect((await answerAll(answers)).sort()).toEqual(expected)
})

test.each<[string, Answer[], string[]]>([
  ['a sign-out', [[SIGN_OUT], [RENEWED]], []],
  ["the next account's sign-in", [[BOB], [RENEWED]], BOB],
  ["the next account's sign-in, with only a proof", [[BOB], [proof(RENEWED)]], BOB],
  ['the account that it proves', [[account(BOB)], [proof(BOB)]], BOB],
])('an answer that comes in the same moment as %s', async (_, answers, expected) => {
  expect((await answerAll(answers, { atOnce: true })).sort()).toEqual(expected)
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
  ['Expires=0', undefined],
  ['Expires=-1', undefined],
  [`Expires=${LONG_AGO}`, 12, 3000],
])('the expiry of a cookie with "%s"', (attributes, expected, clockAheadMs = 0) => {
  const details = parseSetCookieHeader(URL, `a=; ${attributes}`, clockAheadMs)
  expect(details?.expirationDate).toEqual(expected)
})
