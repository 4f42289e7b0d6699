/*
 * Checks where a link goes when a page tries to open a window: to the callbacks in the window's
 * frames, to the system browser, to the overlay manager or nowhere. A fake window runs the
 * broadcast code in separate script contexts and keeps the registered handler, so a test can call
 * it with an address and a referrer. The answer comes back at once, but callbacks and failures
 * settle later, so tests wait one turn of the event loop for them.
 */
import { setImmediate } from 'node:timers/promises'
import vm from 'node:vm'
import type { BrowserWindow, HandlerDetails, WindowOpenHandlerResponse } from 'electron'
import { expect, test, vi } from 'vitest'
import { registerWindowOpenHandler, type WindowOpenOptions } from './window-open'

const TRUSTED = 'https://work.orvodesk.test/'
const PREVIEW = 'https://a.orvo-local-preview.invalid/'
const OVERLAY: WindowOpenHandlerResponse = { action: 'allow' }

/** Each frame is a page of its own, with the callbacks that its scripts have set. */
function openWindow(...pages: object[]) {
  const frames = pages.map(page => {
    const world = vm.createContext({ location: { href: TRUSTED }, ...page })
    world.window = world
    const executeJavaScript = async (code: string) => vm.runInContext(code, world)
    return { url: TRUSTED, isDestroyed: () => false, executeJavaScript }
  })
  let open: (details: HandlerDetails) => WindowOpenHandlerResponse
  const webContents = {
    isDestroyed: () => false,
    mainFrame: { framesInSubtree: frames },
    setWindowOpenHandler: (handler: typeof open) => {
      open = handler
    },
  }
  const window = { webContents, isDestroyed: () => false } as unknown as BrowserWindow
  // Opening always fails here, so each accepted link also takes the path that catches the
  // rejection and logs a warning.
  const openExternal = vi.fn(() => Promise.reject(new Error('no browser')))
  const options: WindowOpenOptions = {
    isAllowedUrl: url => url === TRUSTED,
    shell: { openExternal },
    globalOverlayWindowOpenResponse: (_window, { frameName }) => (frameName ? OVERLAY : null),
  }
  registerWindowOpenHandler(window, options)
  const request = (url: string, referrer: string, frameName = '') =>
    open({ url, frameName, referrer: { url: referrer } } as HandlerDetails).action
  return { request, openExternal }
}

test('a link of a trusted page reaches the callback of every frame that has one', async () => {
  const log = vi.spyOn(console, 'log').mockReturnValue()
  // A quote, a line separator and a closing script tag could break code that pastes the address in
  // unescaped; each callback has to get exactly this string.
  const url = `${TRUSTED}?quote="\u2028</script>`
  const top = { openUrlCallback: vi.fn() }
  // This callback throws. Its frame is then logged with an unknown href and no callback, and the
  // frame after it is still served.
  const child = { openUrlCallback: vi.fn(() => expect.unreachable()) }
  const { request, openExternal } = openWindow(top, child, {})
  expect(request(url, TRUSTED)).toBe('deny')
  await setImmediate()
  expect(top.openUrlCallback).toHaveBeenCalledExactlyOnceWith(url)
  expect(child.openUrlCallback).toHaveBeenCalledExactlyOnceWith(url)
  expect(openExternal).not.toHaveBeenCalled()
  expect(log.mock.calls.flat()).toEqual([
    `[main] broadcast-open-url-callback url=${url} frames=3`,
    `[main] broadcast-open-url-callback frame#0 href=${TRUSTED} hasOpenUrlCallback=true`,
    '[main] broadcast-open-url-callback frame#1 href=unknown hasOpenUrlCallback=false',
    `[main] broadcast-open-url-callback frame#2 href=${TRUSTED} hasOpenUrlCallback=false`,
  ])
  log.mockRestore()
})

test.each([
  ['https://Other.test', 'https://other.test/'],
  ['https://user@other.test/', undefined],
  ['mailto:a@other.test', undefined],
])('the link %s of another page opens %s in the system browser', async (url, opened) => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue()
  const { request, openExternal } = openWindow({ openUrlCallback: () => expect.unreachable() })
  expect(request(url, 'https://foreign.test/')).toBe('deny')
  expect(openExternal.mock.calls.flat()).toEqual(opened ? [opened] : [])
  // Lets the rejected opening reach its warning while the console is still mocked.
  await setImmediate()
  warn.mockRestore()
})

// The second request carries a frame name that the manager would allow, so it shows that the
// preview check comes first.
test('overlays are answered by their manager, local previews by nobody', () => {
  const { request, openExternal } = openWindow()
  expect(request(TRUSTED, TRUSTED, 'overlay')).toBe('allow')
  expect(request(PREVIEW, TRUSTED, 'overlay')).toBe('deny')
  expect(request('https://other.test/', PREVIEW)).toBe('deny')
  expect(openExternal).not.toHaveBeenCalled()
})
