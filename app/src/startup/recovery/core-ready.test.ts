import type { BrowserWindow } from 'electron'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { type CoreReadyReloaderOptions, createCoreReadyReloader, reachMainPage } from './core-ready'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)

function startReloader(options: CoreReadyReloaderOptions = {}) {
  const calls = {
    notify: vi.fn(options.notify ?? (() => false)),
    reload: vi.fn(),
    onSettled: vi.fn(),
    log: vi.fn(),
  }
  return { ...calls, reloader: createCoreReadyReloader({ ...options, ...calls }) }
}

test('a core that was ready before the page needs no notice', async () => {
  const { reloader, notify, onSettled } = startReloader()
  reloader.onCoreReady()
  await pass(2000)
  expect(onSettled).not.toHaveBeenCalled()
  reloader.onWindowLoaded()
  expect(onSettled).toHaveBeenCalledOnce()
  reloader.onCoreReady()
  await pass(60_000)
  expect(notify).not.toHaveBeenCalled()
})

test.each([
  ['does not listen', () => false],
  ['fails', () => Promise.reject(new Error('frame gone'))],
])(
  'a page that %s is reloaded once, and the start settles with that load',
  async (_name, notify) => {
    const { reloader, reload, onSettled, ...calls } = startReloader({ notify })
    reloader.onWindowLoaded()
    await pass(60_000) // the last moment
    reloader.onCoreReady()
    await pass(2999)
    expect(calls.notify).not.toHaveBeenCalled()
    await pass(1)
    expect(reload).toHaveBeenCalledOnce()
    await pass(60_000)
    expect(onSettled).not.toHaveBeenCalled()
    reloader.onWindowLoaded()
    reloader.onWindowLoaded()
    reloader.onCoreReady()
    await pass(60_000)
    expect(onSettled).toHaveBeenCalledOnce()
    expect(reload).toHaveBeenCalledOnce()
  },
)

test('a page that takes care of the core is not reloaded', async () => {
  const { reloader, reload, onSettled } = startReloader({ notify: async () => true })
  reloader.onWindowLoaded()
  reloader.onCoreReady()
  await pass(3000)
  expect(onSettled).toHaveBeenCalledOnce()
  expect(reload).not.toHaveBeenCalled()
})

test('a core that comes after a minute leaves the user alone', async () => {
  const { reloader, notify, onSettled, log } = startReloader()
  onSettled.mockImplementation(() => {
    throw new Error('queue closed')
  })
  reloader.onWindowLoaded()
  await pass(60_001)
  reloader.onCoreReady()
  await pass(10_000)
  expect(notify).not.toHaveBeenCalled()
  expect(log.mock.calls.flat()).toEqual([
    'core ready too late after window load; skip standalone reload',
    'core-ready settled; no reload follows',
    'core-ready settled callback failed: queue closed',
  ])
})

test('a slow page is told again until its time is over', async () => {
  const retries = { notifyRetryMs: 1000, notifyRetryTimeoutMs: 20_000 }
  const { reloader, notify, reload } = startReloader(retries)
  reloader.onWindowLoaded()
  reloader.onCoreReady()
  await pass(3000 + 19_999)
  expect(notify).toHaveBeenCalledTimes(20)
  expect(reload).not.toHaveBeenCalled()
  await pass(1)
  expect(notify).toHaveBeenCalledTimes(21)
  expect(reload).toHaveBeenCalledOnce()
})

test.each([0, 1000])('an answer after the end starts nothing (retry %i)', async notifyRetryMs => {
  const answer = Promise.withResolvers<boolean>()
  const { reloader, reload, notify } = startReloader({
    notify: () => answer.promise,
    notifyRetryMs,
    notifyRetryTimeoutMs: 20_000,
  })
  reloader.onWindowLoaded()
  reloader.onCoreReady()
  await pass(3000)
  reloader.dispose()
  answer.resolve(false)
  await pass(60_000)
  expect(notify).toHaveBeenCalledOnce()
  expect(reload).not.toHaveBeenCalled()
})

test.each([false, true])('the page is reloaded unless the user may lose work: %s', mayLoseWork => {
  const reload = vi.fn()
  const page = reachMainPage({
    getWindow: () => ({ webContents: { reload } }) as unknown as BrowserWindow,
    mayLoseWork: [() => false, () => mayLoseWork],
    onReload() {},
  })
  page.reload()
  expect(reload).toHaveBeenCalledTimes(mayLoseWork ? 0 : 1)
})
