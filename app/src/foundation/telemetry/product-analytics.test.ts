/*
 * Runs the reporter against a local HTTP service and checks the query it builds, the reason it
 * gives for refusals and failed requests, and how many requests it keeps open. `create` fills in
 * options under which events are accepted, and the tests override what they are about. As `report`
 * returns before anything arrives, the outcome comes back through the service's handler or through
 * `onFailure`.
 */
import type http from 'node:http'
import { expect, test, vi } from 'vitest'
import { startHttpService } from '../../lib/http-service.fixture'
import type { Fetch } from '../../lib/timed-request'
import { deployment } from '../deployment'
import { PACKAGE_VERSION } from '../version'
import { createProductAnalytics, type ProductAnalyticsOptions } from './product-analytics'

const startService = async (answer: http.RequestListener) =>
  `${await startHttpService(answer)}/tessal/p.htm`

const create = (options: Partial<ProductAnalyticsOptions>) =>
  createProductAnalytics({
    fetch: fetch as Fetch,
    platform: 'win32',
    // The options come after these defaults, so an explicit `fetch: undefined` takes the real one
    // away again.
    getDeviceId: () => 'mid',
    ...options,
  })

test('sends one event as a query, with the account of that moment', async () => {
  const arrived = Promise.withResolvers<string>()
  const endpoint = await startService((request, response) => {
    arrived.resolve(`${request.method} ${request.url}`)
    response.end()
  })
  let userId = 'u 1'
  const report = create({
    endpoint,
    platform: 'linux',
    allPlatforms: true,
    getUserId: () => userId,
  })
  expect(report({ t: 'never', key: 'own', page: 'a&b', count: 2 })).toBe(true)
  // Changed after the report but before the request has arrived: the query must still say `u 1`,
  // because `report` builds it before it returns.
  userId = 'next'

  const root = encodeURIComponent(`https://${deployment().workHost}/`)
  // The time is taken from the request itself, so that the rest of the query can be compared as
  // one exact text.
  const [, time] = /&t=(\d+)&/.exec(await arrived.promise) ?? []
  expect(Math.abs(Number(time) - Date.now())).toBeLessThan(5000)
  expect(await arrived.promise).toBe(
    `GET /tessal/p.htm?p=LI_06626_0752&u=${root}&platform=diro_div&os=linux&mid=mid&m2=mid` +
      `&user_id=u+1&client_version=${PACKAGE_VERSION}&key=own&t=${time}&page=a%26b&count=2`,
  )
})

test.each<[string, Partial<ProductAnalyticsOptions>]>([
  ['unsupported_platform', { platform: 'darwin' }],
  ['transport_unavailable', { fetch: undefined }],
  ['identity_unavailable', { getDeviceId: () => '' }],
  ['prepare_failed', { getDeviceId: fail }],
])('refuses with %s', (failure, options) => {
  // The observer throws as well: the result must still be false, with a single call for each
  // refusal.
  const onFailure = vi.fn(fail)
  expect(create({ ...options, onFailure })({})).toBe(false)
  expect(onFailure.mock.calls).toEqual([[failure]])
})

function fail(): never {
  throw new Error('broken')
}

test('tells failures on the way apart', async () => {
  const endpoint = await startService((request, response) => {
    if (request.url?.startsWith('/missing')) response.writeHead(404).end()
    else if (request.url?.startsWith('/broken')) request.destroy()
  })
  // The handler does nothing for `/silent`, so that request ends by its 50 ms limit; the long
  // limit keeps a slow machine from turning the other two into timeouts.
  for (const [page, failure] of [
    ['missing', 'http_error'],
    ['broken', 'network_error'],
    ['silent', 'timeout'],
  ]) {
    const failed = Promise.withResolvers<string>()
    const url = new URL(`/${page}`, endpoint).href
    create({
      endpoint: url,
      timeoutMs: page === 'silent' ? 50 : 20_000,
      onFailure: failed.resolve,
    })({})
    expect(await failed.promise).toBe(failure)
  }
})

test('sends eight events at a time and the others in order as these end', async () => {
  // Answers are held back here, so a request stays in flight until the test ends its response.
  const open: http.ServerResponse[] = []
  const pages: (string | null)[] = []
  const endpoint = await startService((request, response) => {
    pages.push(new URL(request.url!, endpoint).searchParams.get('page'))
    open.push(response)
  })
  const report = create({ endpoint, timeoutMs: 20_000 })
  for (let page = 0; page < 10; page++) expect(report({ page })).toBe(true)
  await vi.waitFor(() => expect(pages).toHaveLength(8))
  open[3]!.end()
  await vi.waitFor(() => expect(pages.slice(8)).toEqual(['8']))
  // A failed answer frees its place just like a good one.
  open[0]!.writeHead(500).end()
  await vi.waitFor(() => expect(pages.slice(8)).toEqual(['8', '9']))
})
