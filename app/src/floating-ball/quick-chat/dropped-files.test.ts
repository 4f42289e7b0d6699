/*
 * Runs the drop offers against the real delivery queue, with a fake window whose main frame
 * records each notice instead of sending it. Fake timers stand for the repeated announcements and
 * the expiry, while files are really read from disk. Navigation is played by emitting the page's
 * events by hand.
 */
import { EventEmitter } from 'node:events'
import type { BrowserWindow } from 'electron'
import { afterEach, expect, test, vi } from 'vitest'
import { createFileDropDeliveryQueue } from '../../intake/file-drop/delivery-queue'
import { createEntryFileDrop } from './dropped-files'

const GONE = { ok: false, code: 'SOURCE_GONE' }
/**
 * The first path exists and the second doesn't, so index 1 is a valid index whose read fails.
 */
const paths = [__filename, `${__filename}.missing`]

afterEach(() => void vi.useRealTimers())

function setUp() {
  vi.useFakeTimers()
  const notices: { deliveryId: string }[] = []
  const mainFrame = {
    isDestroyed: () => false,
    send: (_channel: string, notice: never) => notices.push(notice),
  }
  const page = Object.assign(new EventEmitter(), {
    mainFrame,
    isDestroyed: () => false,
    isLoadingMainFrame: () => false,
  })
  const window = { webContents: page, isDestroyed: () => false } as unknown as BrowserWindow
  const drops = createEntryFileDrop({ createQueue: createFileDropDeliveryQueue })
  drops.attachWindow(window)
  return {
    drops,
    page,
    window,
    notices,
    // Empties the record, so each call returns only what was announced since the last one.
    takeIds: () => notices.splice(0).map(notice => notice.deliveryId),
  }
}

test('each batch is announced without its paths, at most every 250 ms, until it is acknowledged or expires', async () => {
  const { drops, notices, takeIds } = setUp()
  const first = drops.enqueue({ paths })
  expect(notices).toStrictEqual([{ deliveryId: first, fileCount: 2, quickIssues: [] }])
  vi.advanceTimersByTime(200)
  const second = drops.enqueue({ paths })
  vi.advanceTimersByTime(300)
  // By 500 ms the first batch has been announced three times and the second twice.
  expect(takeIds()).toEqual([first, second, first, first, second])
  // Only the first acknowledgement of a batch counts; repeating it changes nothing.
  expect([second, second, ''].map(id => drops.acknowledge(id))).toEqual([true, false, false])
  vi.advanceTimersByTime(120_000)
  expect(takeIds()).not.toContain(second)
  expect(await drops.read(first, 0)).toEqual(GONE)
  expect(vi.getTimerCount()).toBe(0)
})

test.each([
  ['a new page has loaded', ['did-navigate', 'did-finish-load']],
  ['the navigation has come to nothing', ['did-stop-loading']],
])('batches wait during a navigation, until %s', (_name, events) => {
  const { drops, page, takeIds } = setUp()
  page.emit('did-start-navigation', { isMainFrame: true })
  const ids = [drops.enqueue({ paths }), drops.enqueue({ paths })]
  vi.advanceTimersByTime(1000)
  expect(takeIds()).toEqual([])
  for (const event of events) page.emit(event)
  expect(takeIds()).toEqual(ids)
})

test('a batch belongs to the frame that reads it first', async () => {
  const { drops } = setUp()
  const id = drops.enqueue({ paths })
  expect(drops.acknowledge(id, 'a')).toBe(false)
  // None of these indexes names a file, so the refusals come before an owner is set, and 'a' can
  // still become the first reader.
  for (const index of [2, -1, 0.5, '0']) expect(await drops.read(id, index, 'b')).toEqual(GONE)
  expect(await drops.read(id, 0, 'a')).toMatchObject({ value: { name: 'dropped-files.test.ts' } })
  expect(await drops.read(id, 1, 'a')).toEqual(GONE)
  expect(await drops.read(id, 0, 'b')).toEqual(GONE)
  expect([drops.acknowledge(id, 'b'), drops.acknowledge(id, 'a')]).toEqual([false, true])
})

test("another account gets none of the last one's bytes, and can use the queue", async () => {
  const { drops, window, takeIds } = setUp()
  // Not awaited, so that `dispose` comes while the file is being read. The check after the read
  // must then withhold the bytes.
  const reading = drops.read(drops.enqueue({ paths }), 0)
  drops.dispose()
  expect(await reading).toEqual(GONE)
  takeIds()
  drops.attachWindow(window)
  const next = drops.enqueue({ paths })
  vi.advanceTimersByTime(250)
  // One notice comes on enqueueing and one after 250 ms, both for the new batch alone.
  expect(takeIds()).toEqual([next, next])
})
