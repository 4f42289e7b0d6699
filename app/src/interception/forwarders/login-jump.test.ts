import { expect, test } from 'vitest'
import type { Forwarder } from '../forwarder'
import { createVkpassPspJumpForwarder } from './login-jump'
import { VKPASS_PSP_FALLBACK_HTML } from './login-jump-fallback'
import { type PlayedAnswer, playUpstream } from './upstream.fixture'

const MARKS = 'psp_jump_white_list.js validateCallback location.search'
const PAGE = `${MARKS}</HTML>\n`
const FULL = PAGE.padStart(128 * 1024)
const QUERY = 'fun=top.VkUserJsonp1'
const html = (body: string, staysOpen = true) => ({
  headers: { 'content-type': 'Text/HTML', 'set-cookie': 'a=1' },
  body,
  staysOpen,
})

function setUp(
  answer: PlayedAnswer,
  { timeoutMs, fetch }: { timeoutMs?: number; fetch?: Forwarder } = {},
) {
  const upstream = playUpstream(answer)
  const forward = createVkpassPspJumpForwarder(fetch ?? upstream.send, {
    ...upstream.reporting,
    timeoutMs,
  })
  return {
    ...upstream,
    ask: (query = QUERY, method = 'GET') =>
      forward({ url: `https://a.test/psp_jump.html?${query}`, method, headers: {} }),
    outcomes: () =>
      upstream
        .records()
        .map(({ attr, ext }) => `${attr} ${ext}`.trim())
        .join(', '),
  }
}

test.each<[string, PlayedAnswer, number, string | null]>([
  ['remote_success document_complete', html(FULL), 200, FULL],
  ['remote_success', html(MARKS, false), 200, MARKS],
  ['remote_rejected body_too_large', html(` ${FULL}`), 502, null],
  ['remote_rejected unexpected_content', html('</html>'), 502, null],
  ['remote_rejected unexpected_mime', { ...html(PAGE), headers: {} }, 502, null],
  ['remote_rejected http_503', { ...html(PAGE), status: 503 }, 503, null],
  ['remote_rejected http_302', { redirectTo: 'https://b.test/' }, 302, null],
  [
    'remote_error transport_error, fallback_success',
    { event: 'error' },
    200,
    VKPASS_PSP_FALLBACK_HTML,
  ],
  [
    'remote_error transport_error, fallback_success',
    { ...html('', false), status: 204 },
    200,
    VKPASS_PSP_FALLBACK_HTML,
  ],
])('%s', async (expected, upstream, status, body) => {
  const { ask, outcomes, sent } = setUp(upstream)
  const answer = await ask()
  expect([answer.status, answer.body && String(answer.body), outcomes()]).toEqual([
    status,
    body,
    expected,
  ])
  expect(Object.keys(answer.headers)).toHaveLength(body === VKPASS_PSP_FALLBACK_HTML ? 6 : 4)
  if (upstream.staysOpen) await expect.poll(() => sent[0]!.isAborted).toBe(true)
})

test.each<Forwarder>([
  () => new Promise(() => {}),
  async () => ({ status: 200, headers: html('').headers, body: new ReadableStream() }),
])('the deadline holds when the fetch ignores the abort', async fetch => {
  const { ask, outcomes } = setUp({}, { timeoutMs: 10, fetch })
  expect((await ask()).headers).toHaveProperty('X-Orvo-VKPass-Fallback')
  expect(outcomes()).toBe('remote_timeout body_timeout, fallback_success')
})

test.each(['', 'fun=VkUserJsonp', 'fun=opener.VkUserJsonp1', 'fun=VkUserJsonp1.call'])(
  'the callback "%s" is refused without a request, except for HEAD',
  async query => {
    const { ask, sent, records } = setUp(html(PAGE))
    expect((await ask(`${query}&loginAttemptId=a.b&authTraceId=A_1-`)).status).toBe(400)
    expect(sent).toEqual([])
    expect(records()).toMatchObject([
      { attr: 'fallback_rejected', ext: 'invalid_callback', ext2: '', ext3: 'A_1-' },
    ])
    expect(await ask(query, 'HEAD')).toMatchObject({ status: 200, body: null })
  },
)
