/** What the start-up runs inside pages, run in a real one. */
import fs from 'node:fs'
import http from 'node:http'
import type { AddressInfo } from 'node:net'
import os from 'node:os'
import path from 'node:path'
import type { BrowserWindow, WebContents } from 'electron'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { type Chromium, startChromium } from '../../../../devshell/chromium/chromium.ts'
import { collectNavigationTiming } from '../navigation-timing'
import type { StartupTimeline } from '../timeline'
import { collectStartupDom, isDomBlank } from './content-probe'
import { announceCoreReady } from './core-ready'

const profileFolder = fs.mkdtempSync(path.join(os.tmpdir(), 'page-scripts-'))
/**
 * Shared by the server and openPage: every request is answered with the markup set last, so pages
 * have to be opened one after the other.
 */
let html = ''
const server = http.createServer((_request, response) => {
  response.setHeader('content-type', 'text/html; charset=utf-8')
  // Inline scripts may run, which the listener in the last test needs; srcdoc frames inherit this
  // policy from the page.
  response.setHeader('content-security-policy', "script-src 'unsafe-inline'")
  response.end(`<!doctype html><title>Start</title><body>${html}`)
})
let chromium: Chromium
let sessionId: string

beforeAll(async () => {
  // Port 0 lets the system pick a free port, which openPage reads back from the server.
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
  chromium = startChromium({ profileFolder, headless: true, switches: [] })
  const { targetId } = await chromium.send('Target.createTarget', { url: 'about:blank' })
  ;({ sessionId } = await chromium.send('Target.attachToTarget', { targetId, flatten: true }))
  // Without these two domains enabled, the load and execution context events that openPage waits
  // for would not be sent.
  await chromium.send('Page.enable', {}, sessionId)
  await chromium.send('Runtime.enable', {}, sessionId)
})

afterAll(async () => {
  await chromium.close()
  server.close()
  fs.rmSync(profileFolder, { recursive: true, force: true })
})

/** Loads the markup and gives the page as the main process sees it, with all its frames. */
async function openPage(markup: string): Promise<WebContents> {
  html = markup
  // Keyed by frame, so when a frame gets a new document its new context replaces the old one, in
  // which code could no longer run.
  const contexts = new Map<string, number>()
  const loaded = new Promise<void>(resolve => {
    // Listens before navigating, so that no context and no load event of the new page is missed.
    const stop = chromium.listen(({ method, params }) => {
      if (method === 'Runtime.executionContextsCleared') contexts.clear()
      if (method === 'Runtime.executionContextCreated')
        contexts.set(params.context.auxData.frameId, params.context.id)
      // The top page's load event waits for its child frames, so by now their contexts are in the
      // map as well.
      if (method !== 'Page.loadEventFired') return
      stop()
      resolve()
    })
  })
  const { port } = server.address() as AddressInfo
  await chromium.send('Page.navigate', { url: `http://127.0.0.1:${port}/` }, sessionId)
  await loaded
  // Each context becomes a function that evaluates code in that one frame, which is how pageOf
  // expects its frames.
  return pageOf(
    [...contexts.values()].map(contextId => async expression => {
      // returnByValue brings back the result itself, where an object would otherwise arrive as a
      // remote handle.
      const options = { expression, contextId, returnByValue: true }
      const answer = await chromium.send('Runtime.evaluate', options, sessionId)
      // An error thrown in the page comes back as part of a normal answer; throwing it here makes
      // the caller's promise reject, as it would for a real frame.
      if (answer.exceptionDetails) throw new Error(answer.exceptionDetails.exception.description)
      return answer.result.value
    }),
  )
}

/**
 * Imitates just the parts of WebContents that the tested code reaches for. The frames are plain
 * functions, so a test can pass a real page's contexts or fixed answers.
 */
function pageOf(frames: ((code: string) => Promise<unknown>)[]): WebContents {
  const isDestroyed = () => false
  const framesInSubtree = frames.map(executeJavaScript => ({ isDestroyed, executeJavaScript }))
  return { isDestroyed, mainFrame: { framesInSubtree } } as unknown as WebContents
}

/**
 * A declarative shadow root, which the parser attaches while the page loads, so no script is
 * needed and calls can be nested.
 */
const shadow = (markup: string) => `<div><template shadowrootmode="open">${markup}</template></div>`

// The last two rows show nothing visible and still expect false: a look that stopped at its limit
// has not proved the page blank. In the hidden frame row, text and a button inside do not count
// because the frame itself is not shown.
test.each([
  ['an empty root, a script and a style', '<div id="app"></div><script>1</script>', true],
  ['text', 'Welcome', false],
  ['a button without text', '<button></button>', false],
  ['a button without size', '<button style="all:unset"></button>', true],
  ['a transparent button', '<button style="opacity:0"></button>', true],
  ['a picture that did not load', '<img src="data:," width="9" height="9">', true],
  ['a drawing', '<svg width="9" height="9"></svg>', false],
  ['a control two shadow trees down', shadow(shadow('<input>')), false],
  ['text in a shadow tree', shadow('<slot>Welcome</slot>'), false],
  ['only styles in a shadow tree', shadow('<style>p {}</style><p> </p>'), true],
  ['hidden text in a shadow tree', shadow('<p style="visibility:hidden">x</p>'), true],
  ['text in a child frame', '<iframe srcdoc="Welcome"></iframe>', false],
  ['a hidden frame', '<iframe hidden srcdoc="<script>1</script>x<button>"></iframe>', true],
  ['more nodes than are visited', '<i></i>'.repeat(5001), false],
  ['more frames than are visited', '<iframe srcdoc=""></iframe>'.repeat(20), false],
])('a page with %s is blank: %#', async (_name, markup, blank) => {
  expect(isDomBlank(await collectStartupDom(await openPage(markup)))).toBe(blank)
})

test('the summary tells the top frame from the others', async () => {
  const page = await openPage('Hello<iframe srcdoc="<button>"></iframe><iframe srcdoc=""></iframe>')
  // "Hello" gives the 5 characters of topText. The top page and the frame with the button have
  // content, the empty frame does not, hence 2 of 3.
  expect(await collectStartupDom(page)).toEqual({
    frames: 3,
    probed: 3,
    complete: true,
    topText: 5,
    contentFrames: 2,
  })
})

test('a page gives the timeline its stages, one after the other', async () => {
  const stages = await collectStages(await openPage('Welcome'))
  expect(stages.map(([key]) => key)).toEqual(['文档获取', 'DOM解析', '资源加载'])
  for (const [index, [, startedAt, duration]] of stages.entries()) {
    // The start has to be a wall-clock time near the present, not an offset from the page's own
    // start.
    expect(Math.abs(startedAt - Date.now())).toBeLessThan(30_000)
    // A stage may not begin before the previous one ended; 0.01 ms absorbs rounding. The last
    // stage has no successor, and Infinity lets it pass.
    expect(stages[index + 1]?.[1] ?? Infinity).toBeGreaterThanOrEqual(startedAt + duration! - 0.01)
  }
})

test('the stages are those of the frame that finished last, as far as it got', async () => {
  // The second frame is chosen: 1600 + 500 = 2100 is later than 1000 + 900 = 1900, and the third,
  // although it began last, has no end yet. Its stages start at 1600 + 20 = 1620 for 50 - 20 = 30
  // ms and at 1600 + 50 = 1650 for 500 - 50 = 450 ms. With a zero in qs the document stage is left
  // out.
  const shell = { o: 1000, qs: 5, re: 10, di: 400, le: 900 }
  const application = { o: 1600, qs: 0, re: 20, di: 50, le: 500 }
  const unfinished = { o: 3000, qs: 5, re: 10, di: 0, le: 0 }
  const page = pageOf([shell, application, unfinished].map(timing => async () => timing))
  expect(await collectStages(page)).toEqual([
    ['DOM解析', 1620, 30],
    ['资源加载', 1650, 450],
  ])
})

async function collectStages(webContents: WebContents) {
  const mark = vi.fn<StartupTimeline['mark']>()
  const window = { isDestroyed: () => false, webContents } as BrowserWindow
  await collectNavigationTiming(window, { mark })
  return mark.mock.calls
}

test('any frame can take over the notice that the core is ready', async () => {
  // Cancelling the event is how a page says that it takes over. The listener sits in a child
  // frame, so the notice has to reach more than the top frame.
  const listener = `<script>addEventListener('orvodesk-core-ready', event => {
    if (event.detail.source === 'desktop') event.preventDefault()
  })</script>`
  expect(await announceCoreReady(await openPage('Welcome'))).toBe(false)
  // The markup goes into a double-quoted attribute, so its own double quotes have to be escaped or
  // they would end it early.
  const page = await openPage(`<iframe srcdoc="${listener.replaceAll('"', '&quot;')}"></iframe>`)
  expect(await announceCoreReady(page)).toBe(true)
})
