/*
 * Runs the store on real folders in a scratch temporary directory, with Date, performance and the
 * timeouts under a fake clock. Requests are written as the viewer would write them, sent through
 * the store's public methods, and judged by the returned result, the receipt on disk and whether
 * the folder still exists. The shared helpers bring a request as far as a fresh token, and move
 * the clock on until a due deletion has finished. Limits are tested to the millisecond or byte, so
 * each test sets the clock back to the same start.
 */
import { randomUUID } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { SAMPLE_PNG, writeHandoffRequest } from '../../../../../sandbox/image-viewer'
import { scratchFolder } from '../../../lib/scratch-folder.fixture'
import { createImageHandoffStore } from './store'

const DAY_MS = 86_400_000
/**
 * Read once, before the clock is faked. Each test starts its clock here, so offsets such as `START
 * - 60_001` are exact ages when the store checks them.
 */
const START = Date.now()
const SVG = { fileName: 'a.svg', relativePath: 'a.svg', mimeType: 'image/svg+xml' }
const needsLinks = test.skipIf(process.platform === 'win32')

function setUp() {
  // Must come before the store is created: the default `now = Date.now` is read at that call and
  // would otherwise be the real clock. `performance` is faked too, because token expiry is
  // measured with it.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date', 'performance'], now: START })
  const tempDir = scratchFolder()
  const store = createImageHandoffStore({ tempDir })
  onTestFinished(() => void vi.useRealTimers())
  const write = (options?: Parameters<typeof writeHandoffRequest>[1]) =>
    writeHandoffRequest(tempDir, options)

  async function prepare() {
    const request = write()
    await store.accept(request.id)
    const reissued = await store.reissueAfterContext(request.id)
    return { ...request, fileToken: reissued.ok ? reissued.context.fileToken : '' }
  }

  /** A clean-up that is due runs before the request's next operation. */
  async function existsAfter(ms: number, { id, folder }: { id: string; folder: string }) {
    // A due timer only queues its removal. The report that follows joins the same request's chain,
    // so awaiting it means that the removal has finished. The stage 'none' is not terminal, so the
    // report itself changes nothing.
    vi.advanceTimersByTime(ms)
    await store.report({ requestId: id, stage: 'none' })
    return fs.existsSync(folder)
  }
  return { tempDir, store, write, prepare, existsAfter }
}

// Columns: manifest fields to override, the expected receipt, and the image's text in place of the
// sample PNG. Rows with two faults fix the order of the checks: 3e7 bytes at an age of 60,001 ms
// is REQUEST_EXPIRED, so age comes before size, and 20,971,521 bytes with a bad name is
// IMAGE_TOO_LARGE, so size comes before names. One byte less passes the limit and fails only
// because the real file has another size.
test.each<[object, string, string?]>([
  [{ createdAt: START - 60_000 }, 'awaiting_context'],
  [{ createdAt: START + 5000, fileName: 'A.PNG' }, 'awaiting_context'],
  [SVG, 'awaiting_context', '\ufeff <?xml version="1.0"?>\n<SVG>'],
  [SVG, 'failed UNSUPPORTED_FORMAT', '<!-- a --><svg>'],
  [{}, 'failed UNSUPPORTED_FORMAT', ''],
  [{ createdAt: START - 60_001, sizeBytes: 3e7 }, 'failed REQUEST_EXPIRED retryable'],
  [{ createdAt: START + 5001 }, 'failed REQUEST_EXPIRED retryable'],
  [{ sizeBytes: 20_971_521, fileName: 'a/b.png' }, 'failed IMAGE_TOO_LARGE'],
  [{ sizeBytes: 20_971_520 }, 'failed MANIFEST_INVALID'],
  [{ requestId: randomUUID() }, 'failed MANIFEST_INVALID'],
  [{ sourceAction: 'other', actionKey: undefined }, 'failed MANIFEST_INVALID'],
  [{ actionKey: 'image_zento_work_create' }, 'failed MANIFEST_INVALID'],
  [{ sha256: 'A'.repeat(64) }, 'failed MANIFEST_INVALID'],
  [{ relativePath: '../image.png' }, 'failed MANIFEST_INVALID'],
  [{ relativePath: 'image.gif' }, 'failed MANIFEST_INVALID'],
  [{ fileName: '.png', mimeType: undefined }, 'failed UNSUPPORTED_FORMAT'],
  [{ fileName: 'a.tiff' }, 'failed UNSUPPORTED_FORMAT'],
  [{ sha256: 'a'.repeat(64) }, 'failed HASH_MISMATCH'],
])('a request with %j gets the receipt "%s"', async (fields, status, content) => {
  const { store, write } = setUp()
  const request = write({
    fields,
    bytes: content === undefined ? SAMPLE_PNG : Buffer.from(content),
  })
  expect((await store.accept(request.id)).ok).toBe(status === 'awaiting_context')
  expect(request.status()).toBe(status)
})

needsLinks(
  "links and odd ids never reach beyond a request's own folder (needs POSIX)",
  async () => {
    const { tempDir, store, write, prepare, existsAfter } = setUp()
    const victim = await prepare()
    // Three ways to reach outside: a symbolic link as the image, an image with a second hard link,
    // and a symbolic link as the request folder.
    const [soft, hard, linked] = [write(), write(), write()]
    fs.rmSync(soft.image)
    fs.symlinkSync(victim.image, soft.image)
    fs.linkSync(hard.image, path.join(tempDir, 'second-name'))
    fs.rmSync(linked.folder, { recursive: true })
    fs.symlinkSync(victim.folder, linked.folder)
    for (const request of [soft, hard, linked]) {
      expect(await store.accept(request.id)).toMatchObject({ code: 'PATH_REJECTED' })
      // Lets the deletion that follows a failed receipt fall due, to show that it doesn't follow
      // the links to the victim.
      await existsAfter(5000, request)
    }
    expect(await store.accept('..')).toMatchObject({ code: 'INVALID_REQUEST_ID' })
    await store.remove('..')
    expect(victim.status()).toBe('accepted')

    // Through the linked folder the image is still a plain file of the right size with one link,
    // so only the comparison of real paths can refuse it.
    fs.renameSync(victim.folder, path.join(tempDir, 'moved'))
    fs.symlinkSync(path.join(tempDir, 'moved'), victim.folder)
    expect(await store.consume(victim)).toMatchObject({ code: 'PATH_REJECTED' })
  },
)

needsLinks('nothing is swept under a root that leads elsewhere (needs POSIX)', async () => {
  const { store } = setUp()
  // With a creation time of 0 this request is long overdue, so a sweep that followed the link
  // would delete it.
  const other = writeHandoffRequest(scratchFolder(), { fields: { createdAt: 0 } })
  fs.mkdirSync(path.dirname(store.root))
  fs.symlinkSync(path.dirname(other.folder), store.root)
  expect(await store.accept(other.id)).toMatchObject({ code: 'PATH_REJECTED' })
  await expect(store.cleanupCrashResidue()).rejects.toThrow()
  expect(fs.existsSync(other.image)).toBe(true)
})

test('after a login the token is reissued once, and gives the image once', async () => {
  const { store, write } = setUp()
  const { id, image, status } = write()
  const first = await store.accept(id)
  expect(await store.accept(id)).toEqual({ ...first, duplicate: true })
  await store.awaitLogin(id)
  expect(status()).toBe('awaiting_login')
  // Ten minutes outlast the 60 seconds of the first token. The wait itself has no time limit, and
  // the reissue starts a new period.
  vi.advanceTimersByTime(600_000)
  await store.awaitContext(id)
  const second = await store.reissueAfterLogin(id)
  if (!first.ok || !second.ok) throw new Error('refused')

  // The reissue has cleared both waits, so there is nothing left to reissue, and no new wait may
  // begin.
  expect(await store.reissueAfterContext(id)).toMatchObject({ code: 'REQUEST_NOT_FOUND' })
  expect(await store.awaitContext(id)).toMatchObject({ code: 'REQUEST_EXPIRED' })
  for (const wrong of [first.context, { ...second.context, requestId: randomUUID() }])
    expect(await store.consume(wrong)).toMatchObject({ code: 'TOKEN_INVALID' })
  // Both calls start together but run in turn, so the second finds the token used.
  expect(await Promise.all([1, 2].map(() => store.consume(second.context)))).toMatchObject([
    { bytes: SAMPLE_PNG, localPath: image, fileName: '海边.png' },
    { code: 'TOKEN_CONSUMED' },
  ])
})

test('a changed image and a late token give no bytes', async () => {
  const { store, prepare } = setUp()
  const request = await prepare()
  // The same length gets past the size check, which leaves the digest to find the change.
  fs.writeFileSync(request.image, Buffer.alloc(SAMPLE_PNG.length))
  expect(await store.consume(request)).toMatchObject({ code: 'HASH_MISMATCH' })
  fs.rmSync(request.image)
  // A failed read doesn't use the token up, so the same one gets as far as the file again.
  expect(await store.consume(request)).toMatchObject({ code: 'SOURCE_GONE', retryable: true })
  vi.advanceTimersByTime(60_001)
  expect(await store.consume(request)).toMatchObject({ code: 'REQUEST_EXPIRED' })
})

test('a reissue whose receipt cannot be written can be tried again', async () => {
  const { store, write } = setUp()
  const { id, folder } = write()
  await store.accept(id)
  const receipt = path.join(folder, 'receipt.json')
  fs.rmSync(receipt)
  // A folder in the receipt's place makes the write fail. The wait must survive that, or the
  // second try would find nothing to reissue.
  fs.mkdirSync(receipt)
  await expect(store.reissueAfterContext(id)).rejects.toThrow()
  fs.rmdirSync(receipt)
  expect((await store.reissueAfterContext(id)).ok).toBe(true)
})

test.each([
  ['attachment_ready', undefined, true, DAY_MS],
  ['failed', 'ATTACHMENT_FAILED', true, 5000],
  ['failed', 'CANCELLED', false, 5000],
  ['failed', 'CANCELLED', true, DAY_MS],
] as const)(
  '%s %s (consumed: %s) is final, and the folder stays %i ms',
  async (stage, errorCode, isConsumed, keptMs) => {
    const { store, prepare, existsAfter } = setUp()
    const request = await prepare()
    if (isConsumed) await store.consume(request)
    await store.report({ requestId: request.id, stage, errorCode })
    // The first terminal stage stands: a later refusal is answered as a duplicate and leaves the
    // receipt as it was.
    expect(await store.reject(request.id, 'INTERNAL')).toEqual({ ok: true, duplicate: true })
    expect(request.status()).toBe([stage, errorCode].join(' ').trim())
    expect(await existsAfter(keptMs - 1, request)).toBe(true)
    expect(await existsAfter(1, request)).toBe(false)
  },
)

test("the clean-up of a failed attempt spares the viewer's retry", async () => {
  const { store, write, existsAfter } = setUp()
  const request = write()
  fs.rmSync(request.image)
  await store.accept(request.id)
  expect(request.status()).toBe('failed REQUEST_NOT_FOUND retryable')
  write({ id: request.id })
  // Not awaited on purpose: the old attempt's timer fires while this acceptance is still running,
  // and its removal queues behind it.
  const retry = store.accept(request.id)
  expect(await existsAfter(5000, request)).toBe(true)
  expect((await retry).ok).toBe(true)
})

test('the sweep deletes what is due, times the rest, and leaves alone what is in use or no request', async () => {
  const { tempDir, store, write, prepare, existsAfter } = setUp()
  const earlierRun = createImageHandoffStore({ tempDir })
  const [failed, unanswered, future] = [write(), write(), write({ fields: { createdAt: 9e12 } })]
  await earlierRun.reject(failed.id, 'INTERNAL')
  // Clears the earlier run's timer, which would otherwise delete the failed folder before the
  // sweep could.
  earlierRun.dispose()
  const stranger = write({ id: 'notes', fields: { createdAt: 0 } })
  const inUse = await prepare()
  vi.advanceTimersByTime(5000)

  expect(await store.cleanupCrashResidue()).toBe(1)
  expect(fs.existsSync(failed.folder)).toBe(false)
  // 5000 ms have passed already, so this stops 1 ms short of a full day after the start.
  expect(await existsAfter(DAY_MS - 5001, unanswered)).toBe(true)
  expect(await existsAfter(1, unanswered)).toBe(false)
  // A creation time in the future is ignored and the folder's modification time counts instead.
  // That comes from the real clock, slightly after `START`, hence the extra 5000 ms.
  expect(await existsAfter(5000, future)).toBe(false)
  expect([await existsAfter(0, stranger), await existsAfter(0, inUse)]).toEqual([true, true])
})
