/*
 * Tests the lookup of the recorder's folder and the loop that loads it, with a scratch state
 * directory and fakes in place of Electron and the tab manager. In the loading test the fakes
 * write to `steps`, `pages` and `host`; the test body then takes the page and the host away again
 * to make the loader recover.
 */
import type { Extension, WebContents } from 'electron'
import { expect, onTestFinished, test, vi } from 'vitest'
import { installSampleRecorder } from '../../../sandbox/recorder'
import { scratchFolder } from '../lib/scratch-folder.fixture'
import {
  createEmbeddedBrowserRecorderExtension,
  resolveRecorderExtensionPath,
} from './recorder-loader'

// The version pattern takes one leading character and up to 63 more, so 65 digits are one too
// many. `../elsewhere` fails at its first dot, and the last name differs only in the case of
// `desk`.
test.each([
  { current: { name: 'other' } },
  { current: { version: '../elsewhere' } },
  { current: { version: '1/2' } },
  { current: { version: '1'.repeat(65) } },
  { manifest: { manifest_version: 3 } },
  { manifest: { name: '欧沃 desk 浏览器辅助组件' } },
])('%j is not the recorder', change => {
  const stateDir = scratchFolder()
  installSampleRecorder(stateDir, change)
  expect(resolveRecorderExtensionPath(stateDir)).toBeUndefined()
})

test('a plug-in that comes later is loaded; without its page it is removed, and the current version loaded', async () => {
  const stateDir = scratchFolder()
  const steps: string[] = []
  const pageOf = (type: string) =>
    ({
      isDestroyed: () => false,
      isCrashed: () => false,
      getType: () => type,
      getURL: () => 'chrome-extension://id/page.html',
    }) as WebContents
  const pages = [pageOf('window')]
  let host: WebContents | undefined
  const loader = createEmbeddedBrowserRecorderExtension({
    stateDir,
    extensions: {
      async loadExtension(folder, options) {
        steps.push(`load ${folder} files=${options?.allowFileAccess}`)
        pages.push(pageOf('backgroundPage'))
        return { id: 'id', url: 'chrome-extension://id/' } as Extension
      },
      removeExtension: () => steps.push('remove'),
    },
    getAllWebContents: () => pages,
    manager: {
      recorderCapability: () => (host ? { ready: true, extensionId: 'id' } : { ready: false }),
      setRecorderHost({ webContents }) {
        host = webContents
        return true
      },
    },
    log: line => steps.push(line),
    retryMs: 5,
    backgroundTimeoutMs: 60,
  })
  onTestFinished(loader.stop)
  loader.start()
  // With no plug-in yet, the first start has already looked and set its timer. This one clears
  // that timer, so a single chain of retries goes on.
  loader.start()
  const first = installSampleRecorder(stateDir)
  await vi.waitUntil(() => host)
  expect(host).toBe(pages[1])

  const second = installSampleRecorder(stateDir, { current: { version: '2.0.0' } })
  pages.pop()
  // The next attempt still holds the first extension in `loaded`, waits 60 ms for its page in vain
  // and removes it. Only the attempt after that loads 2.0.0.
  host = undefined
  await vi.waitUntil(() => host)
  expect(steps).toEqual([
    `load ${first} files=false`,
    'recorder extension ready id=id',
    'remove',
    'recorder extension unavailable: recorder background page unavailable',
    `load ${second} files=false`,
    'recorder extension ready id=id',
  ])
})
