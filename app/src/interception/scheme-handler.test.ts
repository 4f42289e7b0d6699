/*
 * Checks what the handler lets a page see of an answer. `setUp` catches the listener that the
 * handler registers, so a test can announce a request's type before it asks, as the browser's hook
 * would.
 */
import { expect, test } from 'vitest'
import type { ResponseHeaders } from './forwarder'
import type { RequestHooks } from './request-hooks'
import { createSchemeHandler } from './scheme-handler'

const REQUEST = { url: 'https://a.test/secret', method: 'GET', initiatorOrigin: 'https://b.test' }

function setUp(headers: ResponseHeaders = {}) {
  let announce: (details: object) => void = () => {}
  const onBeforeRequest = (_urls: unknown, listener: typeof announce) => {
    announce = listener
  }
  const route = async () => ({ status: 200, headers, body: Buffer.from('answer') })
  const handler = createSchemeHandler(
    route,
    { onBeforeRequest, onErrorOccurred() {} } as unknown as RequestHooks,
    () => {},
    async () => true,
  )
  return {
    // The hook ignores details without a `webContentsId`.
    announce: (resourceType: string) => announce({ ...REQUEST, resourceType, webContentsId: 1 }),
    ask: (initiatorOrigin?: string) =>
      handler(Object.assign(new Request(REQUEST.url), { initiatorOrigin })),
  }
}

// One announcement serves one request; a second finds none and is judged as a readable fetch. If
// both types are announced for the same address, neither request can be told apart, so both get
// 403.
test.each([
  [['image'], [200]],
  [['image'], [200, 403]],
  [
    ['image', 'xhr'],
    [403, 403],
  ],
  [
    ['xhr', 'image'],
    [403, 403],
  ],
  [[], [403]],
])('a foreign fetch cannot pass as an image: %j gets %j', async (types, statuses) => {
  const { announce, ask } = setUp()
  types.forEach(announce)
  const answers = await Promise.all(statuses.map(() => ask(REQUEST.initiatorOrigin)))
  expect(answers.map(({ status }) => status)).toEqual(statuses)
})

test('a header that cannot be sent is left out', async () => {
  const answer = await setUp({
    'bad name': 'a',
    broken: 'a\nb',
    name: '名é',
    list: ['é', '2'],
  }).ask()
  // "名" doesn't fit into a header, so that value is percent-encoded, its "é" included. Alone, "é"
  // fits and stays.
  expect(Object.fromEntries(answer.headers)).toEqual({ name: '%E5%90%8D%C3%A9', list: 'é, 2' })
  expect(await answer.text()).toBe('answer')
})
