/*
 * Runs the relay against a hand-made window, document and `addEventListener`, without a browser.
 * `relayChildMessages` registers its listener through the stub, which puts it in `receive`, and
 * the test then calls that with made-up message events.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { DEFAULT_LAUNCHER_BASE_URL } from '../../foundation/workspace-addresses'
import { relayChildMessages } from './frame-relay.preload'

const { origin } = new URL(DEFAULT_LAUNCHER_BASE_URL)

test("only a direct child's messages are relayed, and other frames are looked at once at most", () => {
  let receive = (_message: object) => {}
  let looks = 0
  const page = {}
  // A top window is its own parent, so comparing parents alone would take the page's own messages
  // for a child's.
  Object.assign(page, { parent: page })
  const child = { parent: page }
  // Reading `contentWindow` is what has to be rare, so a getter counts it.
  const frames = [{}, child].map(content => ({
    get contentWindow() {
      looks++
      return content
    },
  }))
  vi.stubGlobal('window', page)
  vi.stubGlobal('document', { querySelectorAll: () => frames })
  vi.stubGlobal('addEventListener', (_name: string, listener: typeof receive) => {
    receive = listener
  })
  onTestFinished(() => void vi.unstubAllGlobals())

  const relay = vi.fn()
  relayChildMessages({ layout: relay })
  const data = { action: 'layout' }
  for (const source of [page, { parent: child }, null]) receive({ source, data, origin })
  receive({ source: child, data, origin: 'https://foreign.test' })
  expect([relay.mock.calls, looks]).toEqual([[], 0])
  receive({ source: child, data, origin })
  receive({ source: child, data, origin })
  expect(relay.mock.calls).toEqual([
    [data, frames[1]],
    [data, frames[1]],
  ])
  // The search reads both frames, as the sender is in the second. The repeated message adds no
  // reads because its element is remembered.
  expect(looks).toBe(frames.length)
})
