import http from 'node:http'
import type { AddressInfo } from 'node:net'
import type { Session } from 'electron'
import { beforeEach, expect, test } from 'vitest'
import { createCookieStore } from '../../core/cookies/cookie-store.fixture'
import { type AccountApiOptions, createAccountApi, pickUid } from './account-api'
import { resolveStartupUrl, shouldForceParentForLocalTest } from './fast-path'

const ID = '0123456789abcdef0123456789abcdef'
const OWN = { type: 4, status: 'online', box_sn: 'mid_1', url: `https://n${ID}.work.orvodesk.test` }
const DEVICES = { data: { list: [OWN] } }
/** For answers that are to come in time, also on a busy machine. */
const PATIENT_MS = 60_000

/** What the service answers, one entry for each device list request; the last one repeats. */
let answers: { status?: number; body?: unknown; hang?: boolean; drop?: boolean }[]
let requests: { url: string; headers: http.IncomingHttpHeaders }[]
let port: number
/** Requests that the client has given up. */
let abandoned: number

beforeEach(async () => {
  requests = []
  abandoned = 0
  const server = http.createServer((request, response) => {
    requests.push({ url: request.url ?? '', headers: request.headers })
    if (request.url?.startsWith('/api/user/info'))
      return response.end(JSON.stringify({ data: { uid: 0, id: 123 } }))
    const answer = answers.length > 1 ? answers.shift()! : answers[0]!
    if (answer.hang) return void response.once('close', () => abandoned++)
    if (answer.drop) return request.socket.destroy()
    const { status = 200, body } = answer
    response.writeHead(status).end(typeof body === 'string' ? body : JSON.stringify(body))
  })
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
  port = (server.address() as AddressInfo).port
  return () => {
    server.closeAllConnections()
    server.close()
  }
})

const client: AccountApiOptions = {
  fetch: (url, options) => {
    const { pathname, search } = new URL(String(url))
    return fetch(`http://127.0.0.1:${port}${pathname}${search}`, options)
  },
  async requestDirect(url, init) {
    const answer = await client.fetch(url, init as RequestInit)
    return { ok: answer.ok, status: answer.status, text: await answer.text() }
  },
  getDeviceId: () => 'mid',
  getUserAgent: () => 'agent',
}
const api = createAccountApi(client)

function sessionWith(...names: string[]) {
  const { cookies, put } = createCookieStore()
  for (const name of names) put({ name, value: 'x', domain: 'work.orvodesk.test' })
  return { cookies } as Session
}

async function start(options: Partial<Parameters<typeof resolveStartupUrl>[0]> = {}) {
  const trace: Record<string, unknown> = {}
  const session = sessionWith('Q', 'T')
  const url = await resolveStartupUrl({
    session,
    api,
    deviceIdSource: 'mid_1',
    wsBase: 'wss://x',
    timeoutMs: PATIENT_MS,
    trace,
    ...options,
  })
  return { url, trace }
}

test('a bound computer opens its device page at once', async () => {
  answers = [{ body: DEVICES }]
  const { url, trace } = await start()
  expect(url).toBe(`https://n${ID}.work.orvodesk.test?vm_target=elec&status=online`)
  expect(trace).toMatchObject({ decision: 'child', uid: '123', myAttempts: 1, myStatus: 200 })
  const user = requests.find(({ url }) => url.startsWith('/api/user/info'))
  expect(user?.headers).toMatchObject({ mid: 'mid', 'qv-token': expect.any(String) })
})

test.each([
  ['an expired login', [{ status: 401, body: 'no' }], 'my_http_401', 2],
  ['rubbish', [{ body: '<html>' }], 'my_bad_body', 2],
  ['no devices', [{ body: { data: { list: [] } } }], 'my_empty', 1],
  ['a lost connection', [{ drop: true }], 'my_neterr', 2],
  ['silence', [{ hang: true }], 'my_timeout', 1],
])('%s leads to the launcher', async (_, given, reason, attempts) => {
  answers = given
  const { url, trace } = await start(reason === 'my_timeout' ? { timeoutMs: 100 } : {})
  expect(url).toBeUndefined()
  expect(trace).toMatchObject({ decision: 'parent', reason, myAttempts: attempts })
})

test('one failure is made good by the second attempt', async () => {
  answers = [{ status: 502, body: '' }, { body: DEVICES }]
  expect((await start()).trace).toMatchObject({ decision: 'child', myAttempts: 2 })
})

test('an identity that cannot be read costs only the user id', async () => {
  answers = [{ body: DEVICES }]
  const getDeviceId = () => {
    throw new Error('device_identity_invalid')
  }
  const { trace } = await start({ api: createAccountApi({ ...client, getDeviceId }) })
  expect(trace).toMatchObject({ decision: 'child', uid: '' })
})

test('nobody logged in: no request leaves', async () => {
  const { trace } = await start({ session: sessionWith('Q') })
  expect(trace).toMatchObject({ decision: 'parent', reason: 'not_logged_in' })
  expect(requests).toEqual([])
})

test('long answers are kept short', async () => {
  answers = [{ status: 500, body: 'x'.repeat(2500) }]
  const { raw } = await api.fetchMyDevices(PATIENT_MS, () => {})
  expect(raw).toBe(`${'x'.repeat(2000)}…(truncated 2500)`)
})

test.each([
  [
    'the first answer when the network fails after it',
    [{ status: 500, body: 'x' }, { drop: true }],
    'http_500',
    2,
  ],
  ['the second answer', [{ drop: true }, { body: DEVICES }], 'ok', 2],
  ['a refused login at once', [{ status: 403, body: 'x' }, { body: DEVICES }], 'http_403', 1],
])('the proof of being online takes %s', async (_, given, outcome, attempts) => {
  answers = given
  expect(await api.fetchMyDevicesDirect(PATIENT_MS, () => {})).toMatchObject({ outcome, attempts })
})

test('a user id is never zero or blank', () => {
  expect(pickUid({ uid: ' 7 ', id: 8 })).toBe('7')
  expect(pickUid({ uid: '0', id: 123 })).toBe('123')
  expect(pickUid({})).toBe('')
})

test('only an unpackaged test run can force the launcher', () => {
  const wanted = { buildEnv: 'test', forceParent: '1' }
  expect(shouldForceParentForLocalTest(wanted)).toBe(true)
  expect(shouldForceParentForLocalTest({ ...wanted, isPackaged: true })).toBe(false)
  expect(shouldForceParentForLocalTest({ ...wanted, buildEnv: 'prod' })).toBe(false)
})

test('a direct request ends with the wait for it; at the start a late answer still fills the cache', async () => {
  answers = [{ hang: true }]
  const late = { outcome: 'timeout' }
  expect(await api.fetchMyDevices(30, () => {})).toMatchObject(late)
  expect(await api.fetchMyDevicesDirect(30, () => {})).toMatchObject(late)
  await expect.poll(() => abandoned).toBe(1)
  expect(requests).toHaveLength(2)
})
