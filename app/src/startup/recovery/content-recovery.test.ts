import { EventEmitter } from 'node:events'
import type { BrowserWindow } from 'electron'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { StartupDomSummary } from './content-probe'
import { attachDirectStartupRecovery, isDirectStartupUrl } from './content-recovery'

const ENTRY = 'https://work.orvodesk.test/?vm_target=elec'
const DEVICE = 'https://n1.work.orvodesk.test/chat?vm_target=elec'
const BLANK = { frames: 1, probed: 1, complete: true, topText: 0, contentFrames: 0 }
const CONTENT = { ...BLANK, topText: 5 }
const LOADING = { ...BLANK, complete: false }

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

function openWindow(summary: StartupDomSummary | null = BLANK, url = ENTRY) {
  const page = Object.assign(new EventEmitter(), { url, getURL: () => page.url })
  const emitter = Object.assign(new EventEmitter(), { webContents: page, isDestroyed: () => false })
  const window = emitter as unknown as BrowserWindow
  const start = (url: string, isSameDocument = false) =>
    page.emit('did-start-navigation', { url, isMainFrame: true, isSameDocument })
  const arrive = (url: string) => {
    page.url = url
    page.emit('did-navigate', {}, url)
  }
  const inspect = vi.fn(async () => summary)
  const retry = vi.fn(async (_window: BrowserWindow, url: string) => {
    start(url)
    arrive(url)
    return { succ: true }
  })
  const recover = vi.fn(async () => {})
  const onBlank = vi.fn()
  const log = vi.fn()
  const options = { initialUrl: ENTRY, inspect, retry, recover, onBlank, log }
  const { dispose } = attachDirectStartupRecovery(window, options)
  return { ...options, window, page, start, arrive, dispose }
}

const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)

test('a page that stays blank is loaded once more, then the recovery page comes', async () => {
  const { window, inspect, retry, recover, onBlank, arrive } = openWindow()
  await pass(19_999)
  expect(inspect).not.toHaveBeenCalled()
  await pass(1 + 1499)
  expect(onBlank).not.toHaveBeenCalled()
  await pass(1)
  expect(onBlank).toHaveBeenCalledExactlyOnceWith(BLANK)
  expect(retry).toHaveBeenCalledExactlyOnceWith(window, ENTRY)
  expect(recover).not.toHaveBeenCalled()

  await pass(21_500)
  expect(recover).toHaveBeenCalledExactlyOnceWith(window, ENTRY, 'startup-content-blank')
  arrive(DEVICE)
  await pass(21_500)
  expect(retry).toHaveBeenCalledOnce()
  expect(recover).toHaveBeenLastCalledWith(window, DEVICE, 'startup-content-blank')
})

test.each([
  ['answers that it failed', async () => ({ succ: false })],
  ['throws', () => Promise.reject(new Error('offline'))],
])('a retry that %s leads to the recovery page at once', async (_name, answer) => {
  const { retry, recover } = openWindow()
  retry.mockImplementation(answer)
  await pass(21_500)
  expect(recover).toHaveBeenCalledOnce()
})

test('a failed retry that has begun a navigation leaves the decision to that page', async () => {
  const { retry, recover, start } = openWindow()
  retry.mockImplementation(async (_window, url) => {
    start(url)
    return { succ: false }
  })
  await pass(21_500)
  expect(recover).not.toHaveBeenCalled()
  await pass(21_500)
  expect(recover).toHaveBeenCalledOnce()
})

test.each([
  ['with content', CONTENT, 1],
  ['that never finishes loading', LOADING, 5],
  ['that does not answer', null, 5],
])('a page %s is left alone', async (_name, summary, inspections) => {
  const { inspect, onBlank, recover, arrive } = openWindow(summary)
  arrive(ENTRY)
  await pass(20_000 + 4 * 2500)
  expect(inspect).toHaveBeenCalledTimes(inspections)
  await pass(100_000)
  expect(inspect).toHaveBeenCalledTimes(inspections)
  expect(onBlank).not.toHaveBeenCalled()
  expect(recover).not.toHaveBeenCalled()
})

test('a page that never arrives gives way to the recovery page', async () => {
  const { window, recover } = openWindow(null, '')
  await pass(29_999)
  expect(recover).not.toHaveBeenCalled()
  await pass(1)
  expect(recover).toHaveBeenCalledExactlyOnceWith(window, ENTRY, 'startup-content-blank')
})

test('a page with content that is busy stays when loading it again leads nowhere', async () => {
  const { recover, start, arrive } = openWindow({ ...CONTENT, frames: 21, complete: false })
  arrive(ENTRY)
  start(ENTRY)
  await pass(100_000)
  expect(recover).not.toHaveBeenCalled()
})

test('a blank page that tries to leave for a mail program is still found', async () => {
  const { onBlank, start, arrive } = openWindow()
  arrive(ENTRY)
  await pass(10_000)
  start('mailto:somebody@velk.test')
  await pass(21_500)
  expect(onBlank).toHaveBeenCalledOnce()
})

test('every load starts a new round, a change inside the page does not', async () => {
  const { inspect, onBlank, start, arrive, window } = openWindow()
  await pass(19_000)
  start(`${ENTRY}#part`, true)
  await pass(1000)
  expect(inspect).toHaveBeenCalledTimes(1)
  start(ENTRY)
  arrive(ENTRY)
  await pass(19_999)
  expect(inspect).toHaveBeenCalledTimes(1)
  start('https://elsewhere.test/')
  arrive('https://elsewhere.test/')
  await pass(60_000)
  arrive(ENTRY)
  window.emit('closed')
  await pass(60_000)
  expect(inspect).toHaveBeenCalledTimes(1)
  expect(onBlank).not.toHaveBeenCalled()
})

test('a page that changes while it is inspected is not judged', async () => {
  const { inspect, onBlank, page } = openWindow()
  inspect.mockImplementation(async () => {
    page.url = DEVICE
    return BLANK
  })
  await pass(60_000)
  expect(inspect).toHaveBeenCalledOnce()
  expect(onBlank).not.toHaveBeenCalled()
})

test.each([
  [ENTRY, true],
  ['https://desktop.orvodesk.test?a=b&vm_target=elec', true],
  ['https://N-1.work.orvodesk.test/any/path?vm_target=elec', true],
  ['https://a.b.work.orvodesk.test/?vm_target=elec', false],
  ['https://work.orvodesk.test/vude?vm_target=elec', false],
  ['https://work.orvodesk.test/?vm_target=web', false],
  ['https://me:secret@work.orvodesk.test/?vm_target=elec', false],
  ['http://work.orvodesk.test/?vm_target=elec', false],
  ['https://evilwork.orvodesk.test/?vm_target=elec', false],
  ['', false],
])('%s is watched: %s', (url, watched) => {
  expect(isDirectStartupUrl(url)).toBe(watched)
})
