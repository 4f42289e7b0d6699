import { expect, test } from 'vitest'
import { deployment } from '../../foundation/deployment'
import type { InterceptedRequest } from '../forwarder'
import { type PlayedAnswer, playUpstream } from './upstream.fixture'
import { createWebOfficeForwarder } from './web-office'

const FILE = `https://${deployment().webOfficeHost}/weboffice/weboffice-static/a.js`
const LIMITS = { maxResponseBytes: 4, maxTotalBufferedBytes: 6 }

function setUp(answers: PlayedAnswer[], limits = {}) {
  const upstream = playUpstream(...answers)
  const forward = createWebOfficeForwarder(upstream.send, {
    ...upstream.reporting,
    ...LIMITS,
    ...limits,
  })
  const ask = (change: Partial<InterceptedRequest> = {}) =>
    forward({ url: `${FILE}?signature=1`, method: 'get', headers: {}, ...change })
  return { ...upstream, ask }
}

test('follows a redirect within the directory, without credentials', async () => {
  const { ask, sent } = setUp([{ redirectTo: `${FILE}2` }, { body: 'four' }, { body: 'too long' }])
  expect(
    String((await ask({ headers: { cookie: 'a', authorization: 'b', accept: '*/*' } })).body),
  ).toBe('four')
  expect(sent[1]).toMatchObject({ url: `${FILE}2` })
  expect(sent.map(({ headers }) => headers)).toEqual([{ accept: '*/*' }, { accept: '*/*' }])
  expect((await ask({ method: 'HEAD' })).body).toBeNull()
})

test.each<[string, string, PlayedAnswer?, Partial<InterceptedRequest>?]>([
  ['scope-boundary', 'ERR_WEBOFFICE_SCOPE_BLOCKED', undefined, { method: 'POST' }],
  ['preflight-abort', 'ERR_ABORTED', undefined, { signal: AbortSignal.abort() }],
  ['redirect-boundary', 'ERR_WEBOFFICE_REDIRECT_BLOCKED', { redirectTo: 'https://a.test/' }],
  ['request-error', 'Error', { event: 'error' }],
  ['transport-abort', 'ERR_ABORTED', { event: 'abort' }],
  ['request-timeout', 'ERR_WEBOFFICE_TIMEOUT', { body: 'a', staysOpen: true }],
  ['decoded-size-limit', 'ERR_WEBOFFICE_RESPONSE_TOO_LARGE', { body: 'fives', staysOpen: true }],
])('fails in phase %s with %s', async (phase, code, answer, change) => {
  const { ask, sent, records } = setUp(
    answer ? [answer] : [],
    phase === 'request-timeout' && { requestTimeoutMs: 20 },
  )
  await expect(ask(change)).rejects.toThrow()
  expect(records()).toMatchObject([
    { action: 'web_office_forward_error', ext: FILE, ext1: code, ext2: phase },
  ])
  expect(sent.map(({ isAborted }) => isAborted)).toEqual(answer ? [true] : [])
})

test('all requests share one budget, which a cancelled one gives back', async () => {
  const { ask, records } = setUp([
    { body: 'four', staysOpen: true },
    { body: 'four' },
    { body: 'four' },
  ])
  const page = new AbortController()
  const first = ask({ signal: page.signal }).catch(error => error.message)
  await expect(ask()).rejects.toThrow('WebOffice buffered responses exceed 6 bytes')
  page.abort()
  expect(await first).toBe('WebOffice request was aborted')
  expect((await ask()).status).toBe(200)
  expect(records().map(({ ext2 }) => ext2)).toEqual(['buffer-budget', 'source-abort'])
})

test.each([0, 1.5])('refuses the limit %d', maxResponseBytes => {
  expect(() => setUp([], { maxResponseBytes })).toThrow(
    'maxResponseBytes must be a positive safe integer',
  )
})
