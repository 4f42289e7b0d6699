/*
 * Drives the offline cache through a whole router, with a mocked network and a real folder on
 * disk. A typical test lets `visit` bring an answer from the network, then uses `ask` or `text`
 * while the network fails, and so sees what was stored; `text` yields the body or the error's
 * message. Tests change `signedIn.account` between the two steps to play a logout or another
 * login. A second router on the same `cacheDir` stands for the client's next start.
 */
import fs from 'node:fs'
import path from 'node:path'
import { describe, expect, onTestFinished, test, vi } from 'vitest'
import { deployment } from '../../foundation/deployment'
import { codedError } from '../../lib/coded-error'
import type { InterceptedResponse } from '../forwarder'
import { setUpRouter, vmPage, WORK } from '../router.fixture'
import { cacheKeyFor } from './cache-rules'
import { clearOfflineCache, EVICT_CHECK_EVERY, MAX_ENTRIES } from './cache-store'
import { MAX_ENTRY_BYTES } from './offline-cache'

/**
 * Doubles as the sign of a miss: when nothing is replayed, the network's own error has to come
 * through.
 */
const GONE = 'net::ERR_INTERNET_DISCONNECTED'
const [HTML, JS, JSON_TYPE] = ['text/html', 'text/javascript', 'application/json']
const ASSET = `${WORK}/assets/index-AbCd1234.js`
const USER_URL = `${WORK}/api/user/info`
const USER = { uid: 123, displayname: '', username: 'u' }
const USER_ANSWER = JSON.stringify({ code: 0, data: USER })

// An empty third column asks for the visited address again. In the first row both addresses shrink
// to a.js?pid=7, because the version, reload and session parameters are dropped, while pid=8 stays
// a different key. /chat/1 and /api share the page's entry, but /index.html has a dot in its last
// segment and doesn't. `${USER_URL}x` is no whole-segment match for the listed path, so its JSON
// isn't kept, though HTML from there is.
test.each([
  [
    `${WORK}/a.js?app_version=1&pid=7&sid=2`,
    JS,
    `${WORK}/a.js?pid=7&_oc_reload=3&fe_version=4&session=5&target_url=6`,
    true,
  ],
  [`${WORK}/a.js?pid=7`, JS, `${WORK}/a.js?pid=8`, false],
  [`${WORK}/`, HTML, `${WORK}/chat/1?pid=2`, true],
  [`${WORK}/`, HTML, `${WORK}/api`, true],
  [`${WORK}/`, HTML, `${WORK}/index.html`, false],
  [`${WORK}/`, HTML, `https://${deployment().bootstrapEntryHost}/`, false],
  [`${WORK}/`, HTML, vmPage('a'), false],
  [vmPage('a'), HTML, `${vmPage('b')}/chat`, true],
  [`${WORK}/theme`, 'text/css', `${WORK}/`, false],
  ['https://a.test/', HTML, 'https://a.test/chat', false],
  [`${USER_URL}/more`, JSON_TYPE, '', true],
  [`${USER_URL}x`, JSON_TYPE, '', false],
  [`${USER_URL}x`, HTML, '', true],
  [`${WORK}/a.woff2`, 'FONT/woff2', '', true],
  [`${WORK}/a.png`, 'image/png', '', false],
  [`${WORK}/a.mp4`, 'video/mp4', '', false],
  [`HEAD ${WORK}/a.js`, JS, `${WORK}/a.js`, false],
  [`https://${deployment().loginHosts[0]}/a.js`, JS, '', false],
])('after %s as %s, is "%s" replayed: %s', async (visited, type, asked, isReplayed) => {
  // The visit may return before its file is written. The question can follow at once, because
  // `read` first waits for the pending write of the same key.
  const { visit, text } = setUpRouter({ persistAsync: true })
  await visit(visited, type)
  expect(await text(asked || visited)).toBe(isReplayed ? 'stored' : GONE)
})

test('stores one file, reports a replay without the query, and never masks an error status', async () => {
  const url = `${WORK}/a.js?token=1`
  const { visit, ask, cacheDir, slsLogger } = setUpRouter({ ipMap: new Map([[url, '10.0.0.1']]) })
  expect((await visit(url, JS)).headers).toEqual({
    'Content-Type': JS,
    'X-Remote-Address': '10.0.0.1',
  })
  const key = cacheKeyFor(url)
  expect(fs.readdirSync(cacheDir)).toEqual([`${key}.json`])
  // Pins the file format: one line of JSON, a line feed, then the body. Header names are stored in
  // lower case, and the X-Remote-Address added for the page isn't stored. "first" is the account
  // logged in here.
  expect(fs.readFileSync(path.join(cacheDir, `${key}.json`), 'utf8')).toBe(
    `{"url":"${url}","status":200,"headers":{"content-type":"${JS}"},"owner":"first"}\nstored`,
  )

  // The network did answer, so the page must see the 500 and not the stored copy. The question
  // after it shows that the 500 didn't replace the stored 200 either.
  expect((await visit(url, JS, 'broken', 500)).status).toBe(500)
  expect(await ask(url)).toEqual({
    status: 200,
    headers: { 'content-type': JS },
    body: Buffer.from('stored'),
  })
  // There is exactly one record, for the replay; the visit that got a 500 adds none. The token in
  // the query stays out of attr.
  expect(slsLogger.log.mock.calls.flat()).toEqual([
    {
      action: 'offline_replay',
      attr: `${WORK}/a.js`,
      ext: GONE,
      ext1: 'Error',
      ext2: 'ERR_INTERNET_DISCONNECTED',
      ext3: 'fetch',
    },
  ])
})

test.each([
  [JS, true, 'stored'],
  [HTML, true, 'fresh'],
  [JS, false, 'fresh'],
])(
  'a hashed asset stored as %s, with the cache on: %s, comes %s',
  async (type, cacheEnabled, expected) => {
    const { visit, cacheDir } = setUpRouter({ cacheEnabled })
    await visit(ASSET, type)
    // The network is up for this second visit, so "stored" proves that a hashed asset is served
    // without asking it. An entry stored as HTML under a script's address fails the type check, so
    // the fresh script is fetched and takes over the same file.
    expect(String((await visit(ASSET, JS, 'fresh')).body)).toBe(expected)
    expect(fs.readdirSync(cacheDir)).toHaveLength(cacheEnabled ? 1 : 0)
  },
)

test('an image is passed on while it still arrives', async () => {
  const { ask, network } = setUpRouter()
  // This stream never delivers or closes. If the router collected the body first, the test would
  // hang, and the identity check also rules out a copy.
  const body = new ReadableStream()
  network.mockResolvedValueOnce({ status: 200, headers: { 'content-type': 'image/png' }, body })
  expect((await ask(`${WORK}/a.png`)).body).toBe(body)
})

// The limit is inclusive: a body of exactly MAX_ENTRY_BYTES is stored, and one byte more leaves no
// file. The page gets the full length in both cases.
test.each([
  [0, 1],
  [1, 0],
])('a body %d bytes over the limit is answered, and leaves %d files', async (excess, files) => {
  const { visit, cacheDir } = setUpRouter()
  const { body } = await visit(ASSET, JS, Buffer.alloc(MAX_ENTRY_BYTES + excess))
  expect((body as Buffer).length).toBe(MAX_ENTRY_BYTES + excess)
  expect(fs.readdirSync(cacheDir)).toHaveLength(files)
})

test('an endless page is passed on past the limit, and ends when the page stops reading', async () => {
  const { ask, network, cacheDir } = setUpRouter()
  let sent = 0
  const cancelled = vi.fn()
  const body = new ReadableStream<Uint8Array>({
    // Each piece is 1 MiB filled with its own number, so the first byte tells which piece it is.
    // Reading 1 to 29 in order shows that none is lost, repeated or swapped where collecting turns
    // into passing on. The numbers stay below 256 and so fit into a byte.
    pull: controller => controller.enqueue(Buffer.alloc(2 ** 20, ++sent)),
    cancel: cancelled,
  })
  network.mockResolvedValueOnce({ status: 200, headers: { 'content-type': HTML }, body })
  const reader = ((await ask(`${WORK}/endless.js`)).body as ReadableStream<Buffer>).getReader()
  for (let count = 1; count < 30; count++) expect((await reader.read()).value![0]).toBe(count)
  await reader.cancel()
  // The page's cancel reaches the network's stream once. Fewer than 40 pieces sent after 29 reads
  // shows that the source is read at the page's pace and not drained ahead of it.
  expect([cancelled.mock.calls.length, sent < 40, fs.readdirSync(cacheDir)]).toEqual([1, true, []])
})

test('the ticket reaches the page, and only its shape the disk', async () => {
  const { visit, text } = setUpRouter()
  const line = `POST ${WORK}/api/vude/v2/ticket`
  // Before a ticket was ever fetched there is nothing to replay, and no answer is made up.
  expect(await text(line)).toBe(GONE)
  const answer = '{"msg":"ok","data":{"ticket":"secret","more":["secret",5]}}'
  expect(String((await visit(line, JSON_TYPE, answer)).body)).toBe(answer)
  // In the replay the strings under data become "offline", also inside the list, while msg and the
  // number 5 stay as they were.
  expect(await text(line)).toBe(answer.replaceAll('secret', 'offline'))
})

test('evicts the oldest entries when it is full', async () => {
  const { visit, cacheDir, log } = setUpRouter()
  const file = (name: string) => path.join(cacheDir, name)
  // With 1950 files here and 50 visits below, the 50th write starts the check and finds 2000 keys.
  // Eviction removes 2000 - 2000 + 1 = 1 entry, which makes room for the next one. Empty files
  // will do, since only names and times are looked at.
  for (let count = 0; count < MAX_ENTRIES - EVICT_CHECK_EVERY; count++)
    fs.writeFileSync(file(`${count}.json`), '')
  fs.writeFileSync(file('7.bin'), '')
  // One second after 1970 makes this entry the oldest, whatever order the files were written in.
  // Its .bin file has to go with it.
  fs.utimesSync(file('7.json'), 1, 1)
  for (let count = 0; count < EVICT_CHECK_EVERY; count++) await visit(`${WORK}/${count}.js`, JS)
  // The write doesn't wait for the eviction it starts, so the last visit can return before the
  // file is gone.
  await vi.waitFor(() =>
    expect(log).toHaveBeenCalledWith('evicted 1 oldest cache entries (limit 2000)'),
  )
  expect(fs.globSync('7.*', { cwd: cacheDir })).toEqual([])
})

describe('trouble on disk', () => {
  test.each(['{"url":', 'null', '{"status":200,"headers":{"a":5}}', '{"status":"x","headers":{}}'])(
    'the entry %s is a miss',
    async meta => {
      const { visit, text, cacheDir } = setUpRouter()
      await visit(ASSET, JS)
      fs.writeFileSync(path.join(cacheDir, `${cacheKeyFor(ASSET)}.json`), meta)
      // A rejected read counts as a miss, so the page gets the network's error and not one from
      // the cache.
      expect(await text(ASSET)).toBe(GONE)
    },
  )

  test('a write that stops half-way neither delays the answer nor is ever replayed', async () => {
    // A copy, so that one method can be swapped below without changing the real module, which the
    // second router still uses.
    const fsPromises = { ...fs.promises }
    const { visit, text, router, cacheDir, slsLogger } = setUpRouter({
      fsPromises,
      persistAsync: true,
    })
    await visit(`${WORK}/a.js`, JS, 'old')
    // The old entry must be on disk before writeFile is swapped, or its own write would be the one
    // that stops.
    await router.drain()
    const [started, stopped] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
    fsPromises.writeFile = async file => {
      // `started` resolves only when the two bytes are in the temporary file. The write then hangs
      // until `stopped` is settled, which holds the client in the middle of a write.
      started.resolve(fs.promises.writeFile(file, 'ne'))
      await stopped.promise
    }
    expect(String((await visit(`${WORK}/a.js`, JS, 'new')).body)).toBe('new')
    await started.promise
    // What the next start finds when the client is killed now.
    expect(await setUpRouter({ cacheDir }).text(`${WORK}/a.js`)).toBe('old')

    // ENOSPC isn't one of the codes that are retried, so the write fails at once. `read` waits for
    // that failure and then finds the old file, which was never touched. The one file left shows
    // that the temporary one was removed.
    stopped.reject(codedError('ENOSPC'))
    expect(await text(`${WORK}/a.js`)).toBe('old')
    expect(fs.readdirSync(cacheDir)).toHaveLength(1)
    expect(slsLogger.log).toHaveBeenCalledWith({
      action: 'persist_failed',
      attr: `${WORK}/a.js`,
      ext: 'ENOSPC',
    })
  })

  test('a kill between any two steps of a write leaves the old answer or the new one, never a mixture', async () => {
    const url = `${WORK}/a.js`
    const key = cacheKeyFor(url)
    const { cacheDir } = setUpRouter()
    // Only the old answer has an etag, so `look` can tell whose headers it got. A mixture would
    // show up as "old new" or "new old".
    const meta = { url, status: 200, headers: { 'content-type': JS, etag: 'old' }, owner: 'first' }
    fs.writeFileSync(path.join(cacheDir, `${key}.json`), `${JSON.stringify(meta)}\nold`)
    fs.writeFileSync(path.join(cacheDir, `${key}.bin`), 'as earlier clients stored it')
    const found: string[] = []
    const look = async () => {
      // Reads with a new router and the real file functions, as a restarted client would, so the
      // look itself doesn't pass through the wrapped steps.
      const { headers, body } = await setUpRouter({ cacheDir }).ask(url)
      found.push(`${headers.etag ?? 'new'} ${body}`)
    }
    const fsPromises = { ...fs.promises }
    // These are the three file operations a write uses. Looking before and after them covers the
    // moments between two steps, including the one where the new entry stands beside the old .bin
    // file.
    for (const step of ['writeFile', 'rename', 'unlink'] as const)
      Object.assign(fsPromises, {
        async [step](...args: never[]) {
          await look()
          await (fs.promises[step] as (...args: never[]) => Promise<void>)(...args)
          await look()
        },
      })
    const writer = setUpRouter({ cacheDir, fsPromises })
    await writer.visit(url, JS, 'new')
    expect(new Set(found)).toEqual(new Set(['old old', 'new new']))
    expect(fs.readdirSync(cacheDir)).toEqual([`${key}.json`])
  })

  test('a file that is held for a while is replaced all the same', async () => {
    const rename = vi.fn(fs.promises.rename)
    // Three failures use up the first try and both repeats, after waits of 25 and 50 ms. The last
    // EPERM makes the store delete the target and rename once more, and that fourth call succeeds.
    for (const code of ['EBUSY', 'EPERM', 'EPERM']) rename.mockRejectedValueOnce(codedError(code))
    const { visit, text } = setUpRouter({ fsPromises: { ...fs.promises, rename } })
    await visit(ASSET, JS)
    expect(await text(ASSET)).toBe('stored')
  })
})

describe('the user', () => {
  test('is learnt online, and again from a replay', async () => {
    const { visit, ask, slsLogger, statisticClient, notifyUserInfoSet } = setUpRouter()
    await visit(USER_URL, JSON_TYPE, USER_ANSWER)
    // The numeric uid is reported as text, and the empty displayname isn't reported.
    expect(slsLogger.setBaseData.mock.calls.flat()).toEqual([{ uid: '123' }, { username: 'u' }])
    expect(statisticClient.setBaseData).toHaveBeenCalledWith({ user_id: '123' })
    await ask(USER_URL)
    // The first call comes from the visit, the second from the replay. Both pass the user on
    // unchanged, with uid still a number.
    expect(notifyUserInfoSet.mock.calls).toEqual([[USER], [USER]])
  })

  test.each([
    ['https://a.test/api/user/info', USER_ANSWER],
    [USER_URL.replace('https', 'http'), USER_ANSWER],
    [`${WORK}/orvo/api/user/info`, USER_ANSWER],
    [USER_URL, USER_ANSWER.replace('0', '"0"')],
    [USER_URL, '{"code":0'],
  ])('is not learnt from %s answering %s', async (url, body) => {
    // The rows differ from the real answer in host, protocol, path, the type of code (the text "0"
    // for the number 0) and broken JSON. The page still gets such an answer, also as a replay, but
    // neither time is a user learnt from it.
    const { visit, text, slsLogger, notifyUserInfoSet } = setUpRouter()
    await visit(url, JSON_TYPE, body)
    expect(await text(url)).toBe(body)
    expect([...slsLogger.setBaseData.mock.calls, ...notifyUserInfoSet.mock.calls]).toEqual([])
  })

  test('is forgotten at a logout, also when the answer was still under way', async () => {
    const { visit, ask, text, network, cacheDir, signedIn, notifyUserInfoSet } = setUpRouter()
    await visit(ASSET, JS)
    fs.writeFileSync(path.join(cacheDir, 'left.1.2.ab.tmp'), '')
    // Holds the answer back until after the logout. The account has to change before `resolve`, or
    // the answer would arrive while its own user is still logged in.
    const { promise, resolve } = Promise.withResolvers<InterceptedResponse>()
    network.mockReturnValueOnce(promise)
    const underWay = ask(USER_URL)
    signedIn.account = ''
    clearOfflineCache(cacheDir)
    resolve({ status: 200, headers: { 'content-type': JSON_TYPE }, body: Buffer.from(USER_ANSWER) })
    await underWay
    // Empty in two respects: clearing took the script and the leftover temporary file, and the
    // late answer wrote nothing, because the store refuses an owner who is no longer logged in.
    expect(fs.readdirSync(cacheDir)).toEqual([])
    expect(notifyUserInfoSet).not.toHaveBeenCalled()

    // Clearing recreates the folder, so the cache goes on working without a restart.
    await visit(ASSET, JS)
    expect(await text(ASSET)).toBe('stored')
  })

  // The login may change while the client is closed, when nobody clears the cache.
  test.each([
    ['first', 'first', USER_ANSWER],
    ['first', 'second', GONE],
    ['first', '', GONE],
    ['first', undefined, GONE],
    [undefined, undefined, GONE],
    ['', 'first', USER_ANSWER],
  ])('of the login "%s" is told to the login "%s": %s', async (owner, account, told) => {
    const { visit, text, signedIn, notifyUserInfoSet } = setUpRouter()
    // An undefined owner matches nobody, not even another undefined one, since two unknown
    // accounts may differ. What was stored under the empty owner, with nobody logged in, is open
    // to everyone.
    signedIn.account = owner
    await visit(USER_URL, JSON_TYPE, USER_ANSWER)
    // The visit has already announced the user. Without this, the count below would include that
    // call and not just the replay's.
    notifyUserInfoSet.mockClear()
    signedIn.account = account
    expect(await text(USER_URL)).toBe(told)
    expect(notifyUserInfoSet).toHaveBeenCalledTimes(told === GONE ? 0 : 1)
  })
})

test.each([
  [ASSET, JS, 'stored'],
  [ASSET, HTML, GONE],
  [`${WORK}/a.js`, JS, GONE],
])('once the login has expired, %s stored as %s is: %s', async (url, type, expected) => {
  const { visit, text, signedIn } = setUpRouter()
  await visit(url, type)
  // Only the hashed script stored as a script is free of an owner. Stored as HTML it loses that
  // status, and a.js has no hash in its name, so both still belong to "first".
  signedIn.account = ''
  expect(await text(url)).toBe(expected)
})

test("a page behind a followed redirect does not replace the workspace's page", async () => {
  const { visit, network, text } = setUpRouter()
  await visit(`${WORK}/`, 'text/html', 'workspace')
  // /status and / share one cache entry. If this redirected answer were stored, the second
  // question below would get "login" too.
  network.mockResolvedValueOnce({
    status: 200,
    headers: { 'content-type': 'text/html' },
    body: Buffer.from('login'),
    redirectedTo: 'https://login.test/',
  })
  expect(await text(`${WORK}/status`)).toBe('login')
  expect(await text(`${WORK}/`)).toBe('workspace')
})

/**
 * The hash in the script's name marks a page of the workspace's own build. The address has no
 * quotes, which the search for links must accept.
 */
const BUILT = '<script src=/assets/index-AbCd1234.js></script>'

test.each([
  ['a notice', BUILT, '<p>Maintenance', BUILT, true],
  ['a newer page', BUILT, `${BUILT}new`, `${BUILT}new`, false],
  ['a page like the stored one', '<p>old', '<p>new', '<p>new', false],
])(
  '%s: of %s and %s, %s stays for a time without a network',
  async (_what, first, next, kept, isNotice) => {
    const { visit, text } = setUpRouter()
    await visit(`${WORK}/`, HTML, first)
    // The visit to /chat writes to the entry that / reads. A page without a hashed asset is a
    // notice only if the stored page has one; in the third row neither has, so the new page simply
    // replaces the old.
    expect(!!(await visit(`${WORK}/chat`, HTML, next)).isNotice).toBe(isNotice)
    expect(await text(`${WORK}/`)).toBe(kept)
  },
)

test.each([
  [`${WORK}/`, 500, 'Internal Server Error', true],
  [`${WORK}/chat`, 404, BUILT, false],
  [`${WORK}/api/user/info`, 500, '{}', undefined],
])('%s answering %i with %s is a notice: %s', async (url, status, body, isNotice) => {
  const { network, ask } = setUpRouter()
  network.mockResolvedValueOnce({ status, headers: {}, body: Buffer.from(body) })
  // Status and body pass unchanged in all rows. The 404 names a hashed script and so counts as the
  // workspace's own page, while an API address isn't judged at all, hence undefined.
  const answer = await ask(url, { accept: HTML })
  expect([answer.status, String(answer.body), answer.isNotice]).toEqual([status, body, isNotice])
})

test('a script has the answer to a refused request while its body is still open', async () => {
  const { network, ask } = setUpRouter()
  // The body never ends, so reading it before answering would leave the script without its 429.
  const body = new ReadableStream()
  network.mockResolvedValueOnce({ status: 429, headers: {}, body })
  expect((await ask(`${WORK}/events`, { accept: 'text/event-stream' })).body).toBe(body)
})

const DEVICES_URL = `${WORK}/api/vude/my`
const DEVICES = '{"code":0,"data":{"list":[1]}}'

// A failure reported inside the JSON, or an HTML page at this address, reaches the page but must
// not overwrite a good list. With code 0 the answer is a valid one and replaces the list, even
// when data is null or empty.
test.each([
  ['{"code":500,"msg":"system busy","data":null}', JSON_TYPE, DEVICES],
  ['<p>Maintenance', HTML, DEVICES],
  ['{"code":0,"data":null}', JSON_TYPE, '{"code":0,"data":null}'],
  ['{"code":0,"data":{}}', JSON_TYPE, '{"code":0,"data":{}}'],
])('the list of devices, then %s as %s, leaves %s', async (next, type, kept) => {
  const { visit, text } = setUpRouter()
  await visit(DEVICES_URL, JSON_TYPE, DEVICES)
  expect(String((await visit(DEVICES_URL, type, next)).body)).toBe(next)
  expect(await text(DEVICES_URL)).toBe(kept)
})

test.each([`${WORK}/`, `https://${deployment().bootstrapEntryHost}/`])(
  'when the connection breaks while %s arrives, the stored page opens',
  async url => {
    const { visit, network, text } = setUpRouter()
    await visit(url, HTML)
    // Delivers half a page under a good status and fails at the next read. The page's body
    // therefore has to be complete before it is answered, or the stored copy could no longer take
    // its place.
    const body = new ReadableStream({
      start: controller => controller.enqueue(Buffer.from('<p>half')),
      async pull() {
        throw new Error('broken off')
      },
    })
    network.mockResolvedValueOnce({ status: 200, headers: { 'content-type': HTML }, body })
    expect(await text(url)).toBe('stored')
  },
)

test('without an answer a stored page opens soon, while data waits for the network, and fails if there is none', async () => {
  const { visit, ask, network, text } = setUpRouter()
  await visit(`${WORK}/`, HTML, 'old')
  await visit(USER_URL, JSON_TYPE, USER_ANSWER)
  const late = new Map<string, PromiseWithResolvers<InterceptedResponse>>()
  // Leaves requests open until the test settles them by address, so it decides which answer
  // arrives when.
  network.mockImplementation(({ url }) => {
    late.set(url, Promise.withResolvers())
    return late.get(url)!.promise
  })
  // The second address could also be one of the workspace's pages.
  const data = [USER_URL, `${WORK}/messages/7`]
  const answers = data.map(url => ask(url))
  const isAnswered = vi.fn()
  for (const answer of answers) void answer.then(isAnswered)
  const bodyOf = async (answer: Promise<InterceptedResponse>) => String((await answer).body)
  expect(await bodyOf(ask(`${WORK}/`, { accept: 'text/html,*/*' }))).toBe('old')
  // USER_URL has a stored answer too, yet it keeps waiting: only the page is opened early from the
  // cache.
  expect(isAnswered).not.toHaveBeenCalled()

  const answer = (body: string, type: string) => ({
    status: 200,
    headers: { 'content-type': type },
    body: Buffer.from(body),
  })
  for (const url of data) late.get(url)!.resolve(answer('fresh', JSON_TYPE))
  expect(await Promise.all(answers.map(bodyOf))).toEqual(['fresh', 'fresh'])
  // The page was already answered with "old". Its late answer must still renew the entry, which
  // happens in the background and is therefore polled for below.
  late.get(`${WORK}/`)!.resolve(answer('new', HTML))
  network.mockRejectedValue(new Error(GONE))
  const isRenewed = async () => expect(await text(`${WORK}/`)).toBe('new')
  await vi.waitFor(isRenewed, { timeout: 30_000 })
  // This address shares its key with the workspace's page, which is stored by now. Failing shows
  // that a request for data isn't handed that HTML.
  await expect(ask(data[1]!)).rejects.toThrow(GONE)
})

test.each([
  ['stops after its first bytes', 1, true],
  ['goes on slowly', 9, false],
])(
  'a page opens from the cache, and the late answer that %s is given up: %s',
  async (_name, pieces, isGivenUp) => {
    const url = `${WORK}/`
    const { visit, ask, network } = setUpRouter()
    await visit(url, HTML)
    let signal: AbortSignal | undefined
    network.mockImplementationOnce(async request => {
      signal = request.signal!
      const body = new ReadableStream<Uint8Array>({
        start(controller) {
          // A mocked stream knows nothing of the request's signal, so the abort is passed on by
          // hand, as fetch would do it.
          signal!.addEventListener('abort', () => controller.error(signal!.reason))
          // One piece means silence after the start. Nine pieces arrive 4 seconds apart, from 0 to
          // 32 seconds, so that answer is still under way when the test ends.
          for (let i = 0; i < pieces; i++)
            setTimeout(() => controller.enqueue(Buffer.from('new')), i * 4000)
        },
      })
      return { status: 200, headers: { 'Content-Type': HTML }, body }
    })
    // Only timeouts and intervals are faked. File access and promises run for real, and the cache
    // needs them to finish.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'] })
    onTestFinished(() => void vi.useRealTimers())
    const answer = ask(url, { accept: HTML })
    await vi.waitFor(() => expect(signal).toBeDefined())
    await vi.advanceTimersByTimeAsync(3100)
    expect(String((await answer).body)).toBe('stored')
    await vi.advanceTimersByTimeAsync(25_000)
    // After about 28 seconds the silent answer is aborted, and the slow one isn't. What counts is
    // the time since the last piece, not the whole duration.
    expect(signal!.aborted).toBe(isGivenUp)
  },
)
