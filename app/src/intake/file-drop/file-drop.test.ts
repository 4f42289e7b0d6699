/*
 * Checks the three stages of a drop: validating the paths, choosing the window, and handing the
 * files to the page. Validation runs against real paths, namely this test file, its folder and a
 * path that does not exist. The routing and receiver tests use fakes that record what reaches
 * them. Receiver tests run on fake timers, so the retry interval and the two-minute limit pass at
 * once, and the hook after each test brings the real timers back.
 */
import path from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import type { DeliveredFile, PageFileDelivery } from '../../bridge/page/file-delivery'
import { createPagePort } from '../../launch/delivery/page-port.fixture'
import { validateFileDropPaths } from './dropped-paths'
import { installDesktopFileDropPageBridge } from './file-drop-receiver'
import { routeFileDrop } from './route'

const MISSING = path.join(__dirname, 'missing')

afterEach(() => void vi.useRealTimers())

// Most lists break two rules or mix good with bad, which pins the order of the checks. A relative
// path beside a missing one is refused for its form before the disk is asked, and a missing file
// is reported before a folder.
test.each([
  [[], 'NO_FILES'],
  [__filename, 'NO_FILES'],
  [[MISSING, 'relative.txt'], 'INVALID_FILE_PATH'],
  [[__dirname, MISSING], 'FILE_UNAVAILABLE'],
  [[__filename, __dirname], 'DIRECTORY_NOT_SUPPORTED'],
])('refuses drop %#', async (paths, code) => {
  expect(await validateFileDropPaths(paths)).toEqual({ succ: false, error: { code } })
})

test('a file that is dropped twice counts once', async () => {
  expect(await validateFileDropPaths([__filename, __filename])).toEqual({
    succ: true,
    paths: [__filename],
  })
})

// Only the first case stays with the small window. A refusal, a rejection and another trigger each
// end at the main window.
test.each([
  ['mini_window', async () => ({ ok: true }), 'mini_window'],
  ['mini_window', async () => ({ ok: false }), 'main_window'],
  ['mini_window', () => Promise.reject(new Error('failed')), 'main_window'],
  ['other', async () => ({ ok: true }), 'main_window'],
])('route %#: the trigger %s', async (speedBallTrigger, openSmall, target) => {
  const batch = { paths: [__filename], forceHome: true, source: 'os-drag-drop' }
  const steps: unknown[] = []
  const mainQueue = { enqueue: (queued: unknown) => steps.push(queued) }
  const openMain = () => steps.push('open')
  expect(
    await routeFileDrop(batch, {
      cloudConfig: { speedBallTrigger },
      openSmall,
      openMain,
      mainQueue,
    }),
  ).toBe(target)
  // The order matters too: the main window is opened before the batch is queued, and neither
  // happens when the small window took the files.
  expect(steps).toEqual(target === 'main_window' ? ['open', batch] : [])
})

/**
 * Builds a receiver around a page whose readiness and number of coming failures the test can
 * change while it runs. The file name 'deleted' stands for one that cannot be read.
 */
function setUpReceiver() {
  vi.useFakeTimers()
  const { port, told, send } = createPagePort()
  const page = { isReady: true, failures: 0, got: [] as string[] }
  const delivery = {
    isReady: () => page.isReady,
    async deliver(files: DeliveredFile[]) {
      if (page.failures-- > 0) throw new Error('failed')
      page.got.push(files.map(file => file.name).join())
    },
  } as unknown as PageFileDelivery
  const readFile = async (name: string) =>
    name === 'deleted' ? Promise.reject(new Error('ENOENT')) : { name, bytes: new Uint8Array(1) }
  installDesktopFileDropPageBridge({ port, hostname: '', delivery, readFile, onFileCreated() {} })
  // All batches are sent before any timer moves, so they queue up together. The 100 ms that follow
  // are one retry interval, enough for a waiting receiver to look at the page again.
  async function drop(...batches: [deliveryId: string, ...paths: unknown[]][]) {
    for (const [deliveryId, ...paths] of batches) send({ deliveryId, paths })
    await vi.advanceTimersByTimeAsync(100)
  }
  return {
    page,
    drop,
    acknowledged: () => told.filter(line => line.startsWith('ACK')).map(line => line.slice(4)),
  }
}

test('the page gets each batch once it is ready, and once only, without the files that are gone', async () => {
  const { page, drop, acknowledged } = setUpReceiver()
  page.isReady = false
  // In turn: a batch with one unreadable file, a repeat of its id while it is pending, a batch
  // with nothing readable, and one whose paths are all unusable. The last is never acknowledged.
  await drop(['1', 'a', 'deleted', 'b'], ['1', 'a'], ['2', 'deleted'], ['3', '', 7])
  expect(acknowledged()).toEqual([])
  page.isReady = true
  await drop()
  // The repeat adds a third acknowledgement, with the same error as the first, but no second
  // delivery.
  await drop(['1', 'a'])
  expect(page.got).toEqual(['a,b'])
  expect(acknowledged()).toEqual(['1 FILE_UNAVAILABLE', '2 FILE_UNAVAILABLE', '1 FILE_UNAVAILABLE'])
})

test('a batch that the page fails to take holds back no other, and is delivered when it comes again', async () => {
  const { page, drop, acknowledged } = setUpReceiver()
  // Only the first delivery throws, so batch 1 fails, batch 2 goes through, and batch 1 succeeds
  // when it is sent again.
  page.failures = 1
  await drop(['1', 'a'], ['2', 'b'])
  await drop(['1', 'a'])
  expect(page.got).toEqual(['b', 'a'])
  expect(acknowledged()).toEqual(['2', '1'])
})

test('gives up on a page that is not ready for two minutes', async () => {
  const { page, drop } = setUpReceiver()
  page.isReady = false
  await drop(['1', 'a'])
  // At an age of exactly 120,000 ms the batch is still kept, because the limit must be exceeded.
  // The next retry drops it and arms no further timer, hence the count of zero.
  await vi.advanceTimersByTimeAsync(120_100)
  expect(vi.getTimerCount()).toBe(0)
})
