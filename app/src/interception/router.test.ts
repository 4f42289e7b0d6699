/*
 * Checks which forwarder the router picks for a request, and what becomes of answers that are
 * late, failed or forbidden. The forwarders made here return their own name in the answer's
 * headers, so a routing test sends a request line through `ask` and reads the name back. Other
 * tests swap single options to reach a fallback, or hold all forwarders on one promise to look at
 * the requests under way.
 */
import { expect, test, vi } from 'vitest'
import { deployment } from '../foundation/deployment'
import { type Forwarder, type InterceptedResponse, readWhole } from './forwarder'
import { getInFlightUrls } from './in-flight'
import { parseProxyConfig } from './local-proxy'
import { setUpRouter, vmPage, WORK } from './router.fixture'

const { loginHosts, downloadHosts, faqApiHost, webOfficeHost, pushPlatformHosts } = deployment()
const VM = vmPage('a')
const STORAGE = `https://${downloadHosts[0]}`
const OFFICE = `https://${webOfficeHost}/weboffice/weboffice-static/a.js`
const PREVIEW = 'https://expired.orvo-local-preview.invalid/api/typ/a.mp4'
const RANGE = { range: 'bytes=0-' }
const NAMES =
  'faithful upload workspace localVmApi download faq webOffice vkpassPspJump media image pushPlatform'

/** Each answers with its own name and what it was asked. */
function forwarders(wait?: Promise<unknown>) {
  const named =
    (name: string): Forwarder =>
    async ({ url, headers }) => {
      // Without `wait` this continues at once. With it, the call stays open until the promise
      // settles, and a rejection becomes the forwarder's own failure.
      await wait
      return { status: 200, headers: { ...headers, name, url }, body: null }
    }
  return {
    ...Object.fromEntries(NAMES.split(' ').map(name => [`${name}Forwarder`, named(name)])),
    fetchImpl: named('fetch'),
    localPreviewHandler: named('preview'),
  }
}

// Many rows fit several rules, so they pin the order. The upload to a login host also looks like
// an upload, but the rule for hosts without cache comes first. An empty range counts as none, and
// a HEAD with a range is no media request, so both go to the download forwarder.
test.each([
  [PREVIEW, RANGE, 'preview'],
  [`${WORK}/psp_jump.html?attname=a.png`, {}, 'vkpassPspJump'],
  [`POST ${WORK}/psp_jump.html`, {}, 'fetch'],
  [`https://${pushPlatformHosts[1]}/typ/a.mp4`, RANGE, 'pushPlatform'],
  [`POST https://${loginHosts[12]}/s3/upload`, {}, 'faithful'],
  [`HEAD ${OFFICE}`, {}, 'webOffice'],
  [`POST ${OFFICE}`, {}, 'fetch'],
  [`${STORAGE}/a`, RANGE, 'media'],
  [`${STORAGE}/a`, { range: '' }, 'download'],
  [`HEAD ${STORAGE}/a`, RANGE, 'download'],
  ['https://a.test/a.mp4', RANGE, 'media'],
  ['https://a.test/a.mp4', {}, 'fetch'],
  [`${VM}/a?attname=a.png`, { 'sec-fetch-dest': 'image' }, 'image'],
  [`${VM}/a?attname=a.png`, { 'sec-fetch-dest': 'document' }, 'download'],
  [`PUT https://${faqApiHost}/`, {}, 'faq'],
  [`POST ${VM}/orvo/api/s3/upload`, {}, 'upload'],
  [`${VM}/api/x`, {}, 'workspace'],
  [`${VM}/a`, RANGE, 'fetch'],
  [`POST ${VM}/api/x`, {}, 'fetch'],
])('%s with %j goes to %s', async (line, headers, name) => {
  expect((await setUpRouter(forwarders()).ask(line, headers)).headers.name).toBe(name)
})

// The limit is 4 * 1024 ** 3 = 4294967296 bytes and is itself still allowed. "many" becomes NaN,
// for which no comparison holds, so it is treated like a body that is too long.
test.each([
  ['4294967296', 'faithful'],
  ['4294967297', 'fetch'],
  ['many', 'fetch'],
])('without its own forwarder an upload of %s bytes goes to %s', async (length, name) => {
  const { ask } = setUpRouter({ ...forwarders(), uploadForwarder: undefined })
  expect((await ask(`POST ${WORK}/s3/upload`, { 'content-length': length })).headers.name).toBe(
    name,
  )
})

test('while debugging, pages come from the local server and device APIs from the test gateway, with the channel header', async () => {
  const staticLocalProxy = parseProxyConfig({
    STATIC_LOCAL_PROXY: '1',
    STATIC_LOCAL_ORIGIN: 'http://localhost:1',
  })
  const { ask } = setUpRouter({
    ...forwarders(),
    staticLocalProxy,
    requestHeaders: { 'X-Channel': 'store' },
  })
  // `toEqual` also shows that the page's request gets no channel header.
  expect((await ask(`${VM}/chat?a`)).headers).toEqual({
    name: 'fetch',
    url: 'http://localhost:1/chat?a',
  })
  // The router lowercases the configured names, so "X-Channel" replaces the page's own "x-channel"
  // and doesn't stand beside it.
  expect((await ask(`${VM}/api/x`, { 'x-channel': 'forged' })).headers).toMatchObject({
    name: 'localVmApi',
    'x-channel': 'store',
  })
})

test.each([
  [undefined, 404],
  [() => Promise.reject(new Error('broken')), 500],
])('a local preview never reaches the network', async (localPreviewHandler, status) => {
  const { ask, network } = setUpRouter({ localPreviewHandler })
  expect(await ask(PREVIEW)).toMatchObject({
    status,
    body: null,
    headers: { 'Cache-Control': 'no-store' },
  })
  expect(network).not.toHaveBeenCalled()
})

test('lists every call under way without its query, but never the jump page or the preview CDN', async () => {
  const { promise, reject } = Promise.withResolvers<InterceptedResponse>()
  const { ask, log } = setUpRouter(forwarders(promise))
  const signed = [1, 2].map(signature => `PUT ${WORK}/a?signature=${signature}`)
  const answers = [...signed, `${WORK}/psp_jump.html`, OFFICE].map(line => ask(line))
  // The other two calls are open as well, but their forwarders aren't tracked, so the count stays
  // at two.
  await vi.waitFor(() => expect(getInFlightUrls()).toHaveLength(2))
  const shown = { method: 'PUT', url: `${WORK}/a` }
  // Both addresses are equal once the signature is cut off, yet each call keeps its own entry.
  expect(getInFlightUrls()).toMatchObject([shown, shown])
  reject(Object.assign(new Error('lost'), { code: 'ELOST' }))
  await Promise.allSettled(answers)
  expect(getInFlightUrls()).toEqual([])
  const line = `network request failed resource=${WORK}/a code=ELOST`
  // All four calls fail, but only the two tracked ones are logged, without their signatures.
  expect(log.mock.calls).toEqual([[line], [line]])
})

// Only a 503 for a top-level document with less than 1024 bytes counts as a gateway failure. Any
// other row passes with its status and whole body.
test.each([
  [503, 'document', 1023, 'HTTP_503'],
  [503, 'document', 1024, 503],
  [500, 'document', 0, 500],
  [503, 'iframe', 0, 503],
  [503, 'empty', 0, 503],
])('%d for a "%s" with %d bytes becomes %s', async (status, destination, size, outcome) => {
  const fetchImpl: Forwarder = async () => ({
    status,
    headers: {},
    body: new Blob(['x'.repeat(size)]).stream(),
  })
  const { ask } = setUpRouter({ fetchImpl })
  // A rejection gives a list with the code alone, an answer its status and the length read.
  const answer = ask(`${WORK}/`, { 'sec-fetch-dest': destination }).then(
    async ({ status, body }) => [status, (await readWhole(body)).length],
    error => [error.code],
  )
  expect(await answer).toEqual(typeof outcome === 'string' ? [outcome] : [outcome, size])
})
