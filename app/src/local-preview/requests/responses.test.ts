/** The headers alone keep a page from calling anybody: the preload doesn't run in the blank frames that a page makes. */
import { type Browser, chromium } from 'playwright-core'
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest'
import { findHeadlessChromium } from '../../../../devshell/chromium/chromium'
import { callTrap, listenForCalls } from '../../../../tests/film-limits'
import { buildPreviewUrl } from '../preview-urls'
import { fileHeaders } from './responses'

/**
 * One browser serves all cases; each opens tabs of its own.
 */
let browser: Browser
beforeAll(async () => {
  browser = await chromium.launch({
    executablePath: findHeadlessChromium(),
    args: ['--no-sandbox'],
  })
})
afterAll(() => browser.close())

/**
 * `encodeURIComponent` leaves single quotes alone, but the code also ends up inside single-quoted
 * strings and attributes, which a bare quote would end.
 */
const encode = (code: string) => encodeURIComponent(code).replaceAll("'", '%27')
const script = (code: string) => `<script>${code}</script>`
/**
 * Frames can be nested because each "javascript:" address undoes one layer of encoding: a quote in
 * the inner frame is %27 there and %2527 in the outer one.
 */
const frame = (code: string, attributes = '') =>
  `<iframe ${attributes} src="javascript:${encode(code)}"></iframe>`

/** Pages that run the code, each in another place. */
test.each<[string, (code: string) => string, file?: string]>([
  ['itself', script],
  ['a frame', frame],
  ['a frame without credentials', code => frame(code, 'credentialless')],
  ['a frame set', code => frame(code).replaceAll('iframe', 'frame').replace(/.*/s, '<frameset>$&')],
  ['a written frame', code => script(`document.write('${frame(code)}')`)],
  ['an inserted frame', code => `<body>${script(`document.body.innerHTML = '${frame(code)}'`)}`],
  [
    'a closed shadow root',
    code => `<p><template shadowrootmode="closed">${frame(code)}</template></p>`,
  ],
  ['a frame in a frame', code => frame(`void (document.body.innerHTML = '${frame(code)}')`)],
  ['a frame in a frame with content', code => `<iframe srcdoc='${frame(code)}'></iframe>`],
  [
    'a drawing',
    code => {
      // In an SVG document the iframe is an HTML element only with this namespace.
      const content = frame(code, 'xmlns="http://www.w3.org/1999/xhtml"')
      return `<svg xmlns="http://www.w3.org/2000/svg"><foreignObject>${content}</foreignObject></svg>`
    },
    'page.svg',
  ],
])('a page calls nobody from %s', async (_place, makePage, file = 'page.html') => {
  const trap = await listenForCalls()
  onTestFinished(trap.close)
  // `void` keeps the result from replacing the frame's document. The message comes whether the
  // calls succeed or fail.
  const body = makePage(`void (${callTrap})(${trap.port}).finally(() => console.log('called'))`)
  const url = buildPreviewUrl('ab'.repeat(16), file, 1)

  async function show(headers: Record<string, string>) {
    const tab = await browser.newPage()
    onTestFinished(() => tab.close())
    // Answers in place of the network, as the host never resolves.
    await tab.route(url, route => route.fulfill({ headers, body }))
    // Listens before the navigation starts, so an early message isn't missed.
    const called = tab.waitForEvent('console', message => message.text() === 'called')
    await Promise.allSettled([called, tab.goto(url)]) // Chromium ends a page whose frame calls
  }
  const headers = fileHeaders(file, Buffer.byteLength(body), undefined)
  await show(headers)
  expect(trap.heard()).toEqual([])

  // The counter-check: the same page without this one header does reach the trap, by both
  // protocols. So the silence above is due to the header and not to a page or trap that doesn't
  // work.
  const { 'Connection-Allowlist': _, ...others } = headers
  await show(others)
  await expect.poll(trap.heard).toEqual(['tcp', 'udp'])
})
