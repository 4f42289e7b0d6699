/*
 * Drives the preview service through its public calls, with a clock, a login and file watchers
 * that the tests move by hand. A preview is opened on a file in the artifact folder; each request
 * then passes the gate, which approves it, and the handler, which answers it. That order matters,
 * as the handler refuses a request that has no live approval. File changes reach the service only
 * through the captured report functions, and its notices to the owner collect in one list. The
 * tests read statuses, notices and the number of watchers left.
 */
import fs from 'node:fs'
import { expect, onTestFinished, test, vi } from 'vitest'
import { readWhole } from '../interception/forwarder'
import type { FileReport } from './capabilities/watcher'
import type { LocalPreviewChange } from './page/channels'
import { OWNER_ORIGIN, scratchHome, type TestFrame, testPage } from './preview.fixture'
import { createLocalPreviewService } from './preview-service'
import { BUILTIN_PDF_VIEWER_ID } from './preview-urls'

const WEB = 'https://example.test/'
/**
 * Resolves as a browser would: the route replaces the entry's last path segment and drops its
 * query, and with it the revision.
 */
const beside = (url: string, route: string) => new URL(route, url).href

function setUp() {
  const { at, write } = scratchHome()
  const page = testPage()
  // The service reads both through closures at each call, so a test can move the clock or change
  // the login after the service is made.
  const world = { time: 0, generation: 0 }
  const authorizer = {
    authorize: vi.fn(async () => true),
    getIdentityHash: vi.fn(() => 'device'),
    getGeneration: () => world.generation,
  }
  // Holds the report function of each open watcher. Closing removes it, so the size shows whether
  // a preview has let go of its file.
  const watchers = new Set<(report: FileReport) => void>()
  const service = createLocalPreviewService({
    authorizer,
    now: () => world.time,
    maxPptSnapshotBytes: 15,
    createWatcher(_file, report) {
      watchers.add(report)
      return { close: () => void watchers.delete(report) }
    },
  })
  onTestFinished(service.dispose)
  const owner = page.ownerOf(page.top)
  const changes: LocalPreviewChange[] = []
  const put = (name: string, content?: string) => write(`Downloads/AI_OutPut/${name}`, content)

  async function open(name: string, content?: string) {
    const localPath = put(name, content)
    const opened = await service.open({ localPath, owner, notify: change => changes.push(change) })
    // A set keeps insertion order, so the last one belongs to the newest preview. This holds only
    // while opens are awaited one by one.
    const report = [...watchers].at(-1)!
    // The file is examined at the call, so a change after a new write reports the new state.
    const change = () => report({ eventType: 'changed', stat: fs.statSync(localPath) })
    return { ...opened, url: opened.previewUrl, localPath, report, change }
  }
  const gate = (url: string, frame = page.top as TestFrame, resourceType = 'xhr', method = 'GET') =>
    service.authorizeBeforeRequest({ url, frame, resourceType, method, webContentsId: 7 } as never)
  const handle = (url: string, headers = {}, method = 'GET') =>
    service.handleRequest({ url, method, headers })
  /** As the owner, through the gate. */
  function get(url: string, headers = {}, method = 'GET', resourceType = 'xhr') {
    // The verdict is ignored on purpose: a refused request still reaches the handler, whose status
    // the tests check.
    gate(url, page.top, resourceType, method)
    return handle(url, headers, method)
  }
  const status = async (...request: Parameters<typeof get>) => (await get(...request)).status
  /** A new child frame of the owner that has loaded this address; undefined when the gate refuses. */
  function show(url: string) {
    const frame = page.addFrame(page.top, url)
    return gate(url, frame, 'subFrame') ? frame : undefined
  }
  const navigate = (initiator: TestFrame, frame: TestFrame, url: string) =>
    service.handleFrameNavigation({ initiator, frame, url } as never)

  const parts = { at, put, page, world, authorizer, watchers, service, owner, changes }
  return { ...parts, open, gate, handle, get, status, show, navigate }
}

// The file has ten bytes, numbered 0 to 9. A suffix of 50 is cut to the whole file and an end of
// 100 to 9, while a start of 10 lies past the end. Several ranges or another unit also give 416
// instead of the whole file.
test.each([
  ['bytes=0-0', 206, 'bytes 0-0/10', '0'],
  ['bytes=-5', 206, 'bytes 5-9/10', '56789'],
  ['bytes=-50', 206, 'bytes 0-9/10', '0123456789'],
  ['bytes=3-100', 206, 'bytes 3-9/10', '3456789'],
  ...['bytes=10-', 'bytes=-0', 'bytes=-', 'bytes=5-4', 'bytes=0-1,3-4', 'lines=0-1'].map(
    range => [range, 416, 'bytes */10', ''] as [string, number, string, string],
  ),
])('the range %s is answered with %i', async (range, ...expected) => {
  const { open, get } = setUp()
  const { status, headers, body } = await get((await open('a.mp4')).url, { range })
  expect([status, headers['Content-Range'], String(await readWhole(body))]).toEqual(expected)
})

test('methods, origins and referrers are judged by the handler itself', async () => {
  const { open, get, status } = setUp()
  const { url } = await open('a.pdf')
  const preflight = { 'access-control-request-method': 'GET', origin: OWNER_ORIGIN }
  // The gate helper is not given these headers, so the differences between them are the handler's
  // own verdicts. A HEAD with a range still gets 200, and the opaque origin "null" is accepted for
  // a font but not for an iframe.
  const cases: [string, object, number][] = [
    ['POST', {}, 405],
    ['HEAD', { range: 'bytes=0-0' }, 200],
    ['OPTIONS', { ...preflight, 'access-control-request-headers': 'Range' }, 204],
    ['OPTIONS', { ...preflight, 'access-control-request-headers': 'cookie' }, 403],
    ['GET', { origin: new URL(url).origin }, 200],
    ['GET', { origin: 'https://example.test' }, 403],
    ['GET', { origin: 'null', 'sec-fetch-dest': 'font' }, 200],
    ['GET', { origin: 'null', 'sec-fetch-dest': 'iframe' }, 403],
    ['GET', { 'sec-fetch-dest': 'iframe', referer: `${OWNER_ORIGIN}/` }, 200],
    ['GET', { 'sec-fetch-dest': 'iframe', referer: WEB }, 403],
    ['GET', { 'sec-fetch-dest': 'iframe' }, 200],
    ['GET', { 'sec-fetch-dest': 'worker' }, 403],
  ]
  for (const [method, headers, expected] of cases)
    expect.soft(await status(url, headers, method), JSON.stringify(headers)).toBe(expected)
  expect((await get(url, { origin: OWNER_ORIGIN })).headers).toMatchObject({
    'Access-Control-Allow-Origin': OWNER_ORIGIN,
    'Cache-Control': 'no-store',
  })
  // A wrong scheme is refused with 403, while a host that belongs to no open preview is simply not
  // found.
  expect(await status(url.replace('https', 'http'))).toBe(403)
  expect(await status(url.replace(/\/\/\w+/, `//${'0'.repeat(48)}`))).toBe(404)
})

test('each approval of the gate is good for one answer within ten seconds', async () => {
  const { open, gate, handle, world } = setUp()
  const { url } = await open('a.png')
  const answer = async () => (await handle(url)).status
  // Two approvals pay for two answers, so the third request gets 403. The fragment makes no
  // difference to which address is approved. Exactly 10,000 ms later an approval still counts; at
  // 10,001 it has lapsed.
  gate(url)
  gate(`${url}#top`)
  world.time += 10_000
  expect([await answer(), await answer(), await answer()]).toEqual([200, 200, 403])
  gate(url)
  world.time += 10_001
  expect(await answer()).toBe(403)
})

test('a revision begins with its entry and a new attestation', async () => {
  const { open, put, status, service, owner, authorizer, changes } = setUp()
  const { url, resourceId, versionTag, change } = await open('a.md')
  put('a.png')
  const image = () => status(beside(url, 'a.png'), {}, 'GET', 'image')
  const check = (revision: number) => service.check(resourceId, revision, owner)
  // Nothing has been served yet, so the revision is not available and its image is refused,
  // although the file exists.
  expect([check(1).available, await image()]).toEqual([false, 403])
  expect([await status(url), await image()]).toEqual([200, 200])
  expect(check(1)).toEqual({ available: true, revision: 1, versionTag })

  // The change moves the preview to revision 2. The old address and one that names its revision
  // twice both get 409, and the image is closed again until the new entry is served.
  change()
  const second = url.replace('=1', '=2')
  const stale = [await status(url), await status(`${second}&revision=2`), await image()]
  expect([...stale, check(1).available]).toEqual([409, 409, 403, false])
  // The file changes while the authorization is still running. The preview is then at revision 3,
  // so the answer for revision 2 must not go out.
  authorizer.authorize.mockImplementationOnce(async () => {
    change()
    return true
  })
  expect(await status(second)).toBe(409)
  // A failed authorization ends the preview. Two changes had led to revision 3, and the revocation
  // itself counts as the fourth.
  authorizer.authorize.mockRejectedValue(new Error('no identity'))
  expect(await status(url.replace('=1', '=3'))).toBe(403)
  expect(changes.at(-1)).toEqual({ resourceId, revision: 4, eventType: 'revoked' })
})

test('a deleted entry serves nothing until it is there again', async () => {
  const { open, status, service, owner } = setUp()
  const { url, resourceId, report, change, localPath } = await open('a.txt')
  const entry = () => service.getOwnedEntry(resourceId, owner)?.filePath
  // The deletion also counts as a revision: 2 is the deleted state with 404, and 3 the restored
  // file.
  report({ eventType: 'deleted' })
  expect([await status(url.replace('=1', '=2')), entry()]).toEqual([404, undefined])
  change()
  expect([await status(url.replace('=1', '=3')), entry()]).toEqual([200, localPath])
})

test.skipIf(process.platform === 'win32')('no asset leaves the folder (needs POSIX)', async () => {
  const { open, put, at, status } = setUp()
  const { url } = await open('notes/a.md')
  fs.symlinkSync(put('secret.png'), at('Downloads/AI_OutPut/notes/link.png'))
  // The entry has to be served first. Otherwise each asset would be refused for that reason alone,
  // and the loop would prove nothing about the folder.
  await status(url)
  // The URL parser treats "%2e%2e" as a parent step and climbs before the request is made, whereas
  // "..%2F" and "..%5C" arrive as part of one segment.
  for (const route of ['link.png', '..%2Fsecret.png', '..%5Csecret.png', '%2e%2e/secret.png'])
    expect([403, 404]).toContain(await status(beside(url, route), {}, 'GET', 'image'))
})

test('presentations share a budget, and are served only as last announced', async () => {
  const { open, put, get, status } = setUp()
  const { url } = await open('a.pptx')
  // Even a range of two bytes holds the whole ten-byte file in the budget of 15. With two bytes
  // counted, the next request would need only 12 and fit; instead it gets 413.
  const first = await get(url, { range: 'bytes=1-2' })
  expect(await status(url)).toBe(413)
  // Reading a body to its end frees its share, and so does cancelling it, which the next two
  // requests show.
  expect(String(await readWhole(first.body))).toBe('12')
  await ((await get(url)).body as ReadableStream).cancel()
  expect(await status(url)).toBe(200)
  // The file is new but no change was reported, so it no longer matches what was announced.
  put('a.pptx', 'new')
  expect(await status(url)).toBe(409)
})

test('a download fails when its preview is released or its file gets shorter', async () => {
  const { open, put, get, service, owner } = setUp()
  const { url, resourceId } = await open('a.mp4')
  // Both downloads start before the file is touched, and their bodies are read only later.
  const [cut, released] = [await get(url), await get(url)]
  put('a.mp4', '')
  await expect(readWhole(cut.body)).rejects.toThrow('PREVIEW_ENDED')
  expect(await readWhole((await get(url)).body)).toHaveLength(0)
  // The content is put back so that only the release can make the second download fail.
  put('a.mp4')
  service.release(resourceId, owner)
  await expect(readWhole(released.body)).rejects.toThrow('PREVIEW_ENDED')
})

type Setting = ReturnType<typeof setUp>
// Each row gives the event, the status of the next request and the number of notices. The owner is
// told when time or identity ends the preview, but not when its own document has changed or gone.
test.each<[string, (setting: Setting) => unknown, number, number]>([
  ['an hour of idleness', ({ world }) => (world.time += 3_600_000), 404, 1],
  ['another login', ({ world }) => world.generation++, 403, 1],
  [
    'an unreadable identity',
    ({ authorizer }) => authorizer.getIdentityHash.mockImplementation(() => JSON.parse('')),
    403,
    1,
  ],
  ['another address of the owner', ({ page }) => (page.top.url += '#other'), 403, 0],
  ['another document at the same address', ({ page }) => page.top.routingId++, 403, 0],
  ['the end of the page', ({ page }) => page.contents.emit('destroyed'), 404, 0],
  [
    "the owner's reload, which may keep the frame's ids",
    ({ page }) => page.contents.emit('did-navigate', {}, page.top.url),
    404,
    0,
  ],
])('a preview ends with %s', async (_name, happen, expected, notices) => {
  const setting = setUp()
  const { url } = await setting.open('a.png')
  happen(setting)
  // The request stands first in the array and is awaited before the notices are counted, so those
  // it causes are included.
  expect([await setting.status(url), setting.changes.length]).toEqual([expected, notices])
  expect([setting.watchers.size, setting.page.contents.listenerCount('destroyed')]).toEqual([0, 0])
})

test('the least recently used of 128 previews makes room, and only the owner releases one', async () => {
  const { open, status, world, changes, service, page, owner } = setUp()
  const [used, idle] = [await open('a.png'), await open('a.png')]
  // From here on one preview was last used at time 1 and the other at 0, which decides which of
  // them goes.
  world.time++
  await status(used.url)
  // These 127 opens make 129 in total, one too many, so the idle preview is revoked.
  for (let count = 2; count <= 128; count++) await open('a.png')
  expect(changes).toEqual([{ resourceId: idle.resourceId, revision: 2, eventType: 'revoked' }])
  const sibling = page.ownerOf(page.addFrame(page.top, page.top.url))
  // The sibling frame has the owner's address but is not the owner. After the owner's one release,
  // 127 of the 128 remain for the last call.
  const releases = [sibling, owner, owner].map(who => service.release(used.resourceId, who))
  expect([...releases, service.releaseAll()]).toEqual([false, true, false, 127])
})

test('an open fails when its owner leaves meanwhile, and after the disposal', async () => {
  const { open, page, service, watchers } = setUp()
  // Not awaited, so the owner's document changes while the open is still under way.
  const opening = open('a.png')
  page.top.routingId++
  await expect(opening).rejects.toMatchObject({ code: 'FORBIDDEN' })
  service.dispose()
  await expect(open('a.png')).rejects.toMatchObject({ code: 'NOT_READY' })
  expect(watchers.size).toBe(0)
})

test('an HTML entry runs in two child frames at most, which load only typed assets', async () => {
  const { open, gate, show, page } = setUp()
  const [{ url }, other] = [await open('a.html'), await open('b.html')]
  // The third frame is refused as two are already running, and the owner itself may not fetch the
  // HTML entry. Removing a frame frees its place.
  const [first, second, third] = [show(url)!, show(url)!, show(url)]
  expect([third, gate(url)]).toEqual([undefined, false])
  page.removeFrame(second)
  expect(show(url)).toBeDefined()

  // Each text pairs a file name with a resource type, and both must match. The files need not
  // exist, because only the gate is asked.
  const loads = ['a.js script', 'a.css stylesheet', 'a.SVG image', 'a.eot font', 'a.ogg media']
  const refused = ['a.txt script', 'a.js image', 'a.css script', 'a.js xhr', 'b.html subFrame']
  const mayLoad = (asked: string) => {
    const [name = '', type] = asked.split(' ')
    return gate(beside(url, name), first, type)
  }
  expect([...loads, ...refused].filter(mayLoad)).toEqual(loads)
  expect(gate(beside(other.url, 'a.js'), first, 'script')).toBe(false)
  // Once the frame has moved to the other preview, it loses the assets of the first. The order in
  // the array matters here.
  expect([gate(other.url, first, 'subFrame'), mayLoad('a.js script')]).toEqual([true, false])
})

test('an HTML frame is fenced in, also after its revocation, until its owner replaces it', async () => {
  const { open, show, navigate, page, service, owner } = setUp()
  const [{ url, resourceId }, next] = [await open('a.html'), await open('b.html')]
  const frame = show(url)!
  // The first argument starts the navigation and the second is the frame that would move. The
  // frame may reload its own entry, and the owner may put another preview in it; the other five
  // attempts are blocked.
  const attempts = () => [
    navigate(frame, frame, `${url}&q=a`),
    navigate(page.top, frame, next.url),
    navigate(frame, frame, beside(url, 'c.html')),
    navigate(frame, frame, WEB),
    navigate(frame, frame, next.url),
    navigate(frame, page.top, url),
    navigate(page.top, frame, WEB),
  ]
  expect(attempts().join()).toBe('allow,allow,block,block,block,block,block')
  service.release(resourceId, owner)
  // Only the first verdict changes: the released entry can no longer be reloaded, but the fence
  // around the frame stays.
  expect(attempts().join()).toBe('block,allow,block,block,block,block,block')
  // The blank page must come first. It lifts the fence, so the web address that was blocked for
  // the owner before now gets "pass".
  expect(navigate(page.top, frame, 'about:blank')).toBe('allow')
  expect(navigate(page.top, frame, WEB)).toBe('pass')
})

test("a PDF's viewer works inside its frame, and a mail link of the owner ends no preview", async () => {
  const { open, show, gate, navigate, page } = setUp()
  const { url } = await open('a.pdf')
  const address = `chrome-extension://${BUILTIN_PDF_VIEWER_ID}/index.html`
  // The viewer is a child of the preview's frame, so it is two levels below the owner.
  const viewer = page.addFrame(show(url)!, address)
  // The same address gets "allow" for a frame inside the viewer and "pass" for one directly below
  // the owner.
  expect(navigate(viewer, page.addFrame(viewer), address)).toBe('allow')
  expect(navigate(viewer, page.addFrame(page.top), address)).toBe('pass')
  expect(navigate(page.top, page.top, 'mailto:someone@example.test')).toBe('pass')
  // Asked after the mail link, so it also shows that the preview is still alive. The viewer may
  // fetch its own PDF but not a neighbour.
  expect([gate(url, viewer), gate(beside(url, 'b.pdf'), viewer)]).toEqual([true, false])
})
