/*
 * Checks when a document that is opened while signed out sends the main window to the entry page.
 * Each row gives the window's address, its one frame's answer to the workspace probe, and whether
 * the page should be loaded.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { createDocumentOpenEntryRouter, DOCUMENT_ENTRY_URL } from './entry-router'

const WORK = 'https://work.orvodesk.test/'
type Probe = (frame: { url: string }) => unknown

test.each<[string, string, Probe, boolean]>([
  ['a mounted workspace', WORK, () => true, false],
  ['the entry page', DOCUMENT_ENTRY_URL.replace('elec', 'other'), () => false, false],
  ['a page without a workspace', WORK, () => false, true],
  ['a page that hangs', WORK, () => new Promise(() => {}), true],
  ['a foreign page', 'https://example.test/', () => true, true],
  [
    'a workspace that leaves while it is asked',
    WORK,
    frame => !!Object.assign(frame, { url: 'https://my.work.orvodesk.test/' }),
    true,
  ],
])('signed out, a document meets %s', async (_name, url, probe, isRouted) => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const alive = { isDestroyed: () => false }
  // The probe gets the frame itself, so a row can change the address while the question is still
  // open.
  const frame = { ...alive, url, executeJavaScript: async (): Promise<unknown> => probe(frame) }
  const webContents = { ...alive, getURL: () => url, mainFrame: { framesInSubtree: [frame] } }
  // The load fails on purpose: a rejection that escaped `opened()` would fail the test.
  const loadURL = vi.fn(() => Promise.reject(new Error('offline')))
  const router = createDocumentOpenEntryRouter({
    whenReady: async () => {},
    isLoggedIn: async () => false,
    getWindow: () => ({ ...alive, webContents, loadURL }) as never,
  })
  // Advancing by the router's probe limit of 1000 ms ends the hanging probe without a real wait.
  await Promise.all([router.opened(), vi.advanceTimersByTimeAsync(1000)])
  expect(loadURL.mock.calls).toEqual(isRouted ? [[DOCUMENT_ENTRY_URL]] : [])
})
