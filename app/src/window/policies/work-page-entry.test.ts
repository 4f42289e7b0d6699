/*
 * Fires one frame navigation at a fake page and reads which address, if any, the main frame loads
 * instead. The defaults describe a navigation that is moved: an empty child frame directly below
 * the launcher page goes to a device's page. Each row changes just what it names, so the second
 * table shows one by one the conditions that keep a navigation in place.
 */
import { EventEmitter } from 'node:events'
import type { WebContents } from 'electron'
import { expect, test, vi } from 'vitest'
import { attachWorkPageEntry } from './work-page-entry'

const DEVICE = `n${'0'.repeat(32)}`
const WORK = `https://${DEVICE}.work.orvodesk.test`
const LAUNCHER = 'https://work.orvodesk.test/?vm_target=elec'

interface Navigation {
  url?: string
  launcher?: string
  /** What the child frame shows already. */
  shown?: string
  isGrandchild?: boolean
  isMainFrame?: boolean
  isDetached?: boolean
  defaultPrevented?: boolean
}

async function navigate({
  url = `${WORK}/chat?a=1&vm_target=web#end`,
  launcher = LAUNCHER,
  shown = '',
  isGrandchild = false,
  isMainFrame = false,
  isDetached = false,
  defaultPrevented = false,
}: Navigation) {
  const loadURL = vi.fn(() => Promise.reject(new Error('ERR_ABORTED (-3)')))
  const page = Object.assign(new EventEmitter(), { isDestroyed: () => false, loadURL })
  const launcherHosts = ['work.orvodesk.test', 'agents.velk.test']
  attachWorkPageEntry(page as unknown as WebContents, { launcherHosts, log: () => {} })
  const preventDefault = vi.fn()
  // A parent above the launcher makes the launcher itself a child frame, and the navigating frame
  // a grandchild.
  const parent = { url: launcher, parent: isGrandchild ? {} : null }
  const frame = { url: shown, detached: isDetached, parent }
  page.emit('will-frame-navigate', { url, frame, isMainFrame, defaultPrevented, preventDefault })
  // The navigation is blocked exactly when another load replaces it, so no address gets lost or
  // loaded twice.
  expect(preventDefault).toHaveBeenCalledTimes(loadURL.mock.calls.length)
  return loadURL.mock.calls.flat()[0]
}

// An existing vm_target is overwritten in place, and the other parameters and the hash stay: web
// becomes elec between a=1 and #end. /apis is moved although /api, in the table below, isn't.
test.each<[Navigation, string]>([
  [{}, `${WORK}/chat?a=1&vm_target=elec#end`],
  [{ shown: 'about:blank', url: `${WORK}/apis` }, `${WORK}/apis?vm_target=elec`],
  [
    { launcher: 'https://agents.velk.test/?vm_target=elec', url: `${WORK}/` },
    `${WORK}/?vm_target=elec`,
  ],
])('%o opens %s in the main frame', async (navigation, expected) => {
  expect(await navigate(navigation)).toBe(expected)
})

test.each<Navigation>([
  { launcher: 'https://work.orvodesk.test/' },
  { launcher: 'https://work.orvodesk.test/?vm_target=Elec' },
  { launcher: 'http://work.orvodesk.test/?vm_target=elec' },
  { launcher: 'https://other.test/?vm_target=elec' },
  { shown: `${WORK}/chat` },
  { isGrandchild: true },
  { isMainFrame: true },
  { isDetached: true },
  { defaultPrevented: true },
  { url: `${WORK}/api` },
  { url: `${WORK}/orvo/x` },
  { url: LAUNCHER },
  { url: `https://x${DEVICE}.work.orvodesk.test/` },
  { url: `https://${DEVICE}.other.test/` },
  { url: `https://user@${DEVICE}.work.orvodesk.test/` },
  { url: 'no address' },
])('%o stays where it is', async navigation => {
  expect(await navigate(navigation)).toBeUndefined()
})
