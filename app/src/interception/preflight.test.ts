import { expect, test, vi } from 'vitest'
import type { UpstreamAnswer } from './forwarders/request-client'
import { createPreflight } from './preflight'

const ORIGIN = 'https://own.test'
const JSON_TYPE = { 'content-type': 'application/json' }
const allow = (kind: string, value: string) => ({ [`Access-Control-Allow-${kind}`]: value })

test.each([
  ['POST', { 'content-type': 'text/plain; charset=utf-8' }, 'unasked', {}, true],
  ['POST', JSON_TYPE, 200, {}, false],
  ['POST', JSON_TYPE, 204, allow('Headers', 'X-Own, Content-Type'), true],
  ['POST', JSON_TYPE, 302, allow('Headers', '*'), false],
  ['POST', { ...JSON_TYPE, 'x-other': '1' }, 200, allow('Headers', 'Content-Type'), false],
  ['GET', { authorization: 'Bearer a' }, 200, allow('Headers', '*'), false],
  ['PUT', {}, 200, allow('Methods', 'GET, PUT'), true],
  ['PUT', {}, 200, allow('Methods', 'GET'), false],
  ['PUT', {}, 200, { ...allow('Methods', '*'), ...allow('Origin', 'https://other.test') }, false],
])('%s with %j, answered %s with %j, may go out: %s', async (...given) => {
  const [method, headers, status, answered, expected] = given
  const answer = { status, headers: { ...allow('Origin', ORIGIN), ...answered }, body: null }
  const send = vi.fn(async () => answer as never as UpstreamAnswer)
  const request = { url: 'https://a.test/', method, headers: { origin: ORIGIN, ...headers } }
  expect(await createPreflight(send)(request as never)).toBe(expected)
  expect(send).toHaveBeenCalledTimes(status === 'unasked' ? 0 : 1)
})
