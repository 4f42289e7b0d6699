/** Pictures of single frames, from a headless browser that reaches nothing but the preview itself. */
import { createRequire } from 'node:module'
import path from 'node:path'
import type { Browser } from 'playwright-core'
import { briefMessage } from '../../lib/coded-error'
import { withTimeLimit } from '../../lib/time-limit'
import type { VideoFrameCaptureInput } from '../frame-capture'
import { pixelsOf } from '../picture-crop'
import { explainBrowserFailure } from './browser-failure'

type Driver = typeof import('playwright-core')

const WAIT_MS = 15_000
const MOST_ERRORS = 5
const LONGEST_ERROR = 500
const LATE = Symbol('late')
const READY = ':root[data-video-frame-ready="true"]'
const UNTIL_DRAWN = `document.fonts.ready.then(() =>
  Promise.all(Array.from(document.images, image => image.decode())).then(() => {}))`
/** Closes what no request filter sees: look-ups of names, and peer-to-peer connections. */
const switchesFor = (previewOrigin: string) => [
  '--host-resolver-rules=MAP * ~NOTFOUND , EXCLUDE 127.0.0.1',
  // A proxy at which nothing answers. `<-loopback>` sends requests to this computer's own ports there too.
  '--proxy-server=http://127.0.0.1:9',
  `--proxy-bypass-list=<-loopback>;${new URL(previewOrigin).host}`,
  // The headless shell knows the first name alone, and Chromium the second.
  '--force-webrtc-ip-handling-policy=disable_non_proxied_udp',
  '--webrtc-ip-handling-policy=disable_non_proxied_udp',
]
/** The host ends the browser itself, after the work that needs it. */
const NO_SIGNALS = { handleSIGINT: false, handleSIGTERM: false, handleSIGHUP: false }

export function createFrameCapture(
  executablePath: string | undefined,
  getPreviewOrigin: () => string,
  dependencies?: string,
  withoutSandbox = false,
) {
  let browser: Promise<Browser> | undefined

  async function launch(): Promise<Browser> {
    const installed = createRequire(
      dependencies ? path.join(dependencies, 'package.json') : __filename,
    )
    const { chromium }: Driver = installed('playwright-core')
    // Chromium refuses to run its sandbox as root.
    const chromiumSandbox = !withoutSandbox && process.getuid?.() !== 0
    const args = switchesFor(getPreviewOrigin())
    const options = { executablePath, headless: true, chromiumSandbox, args }
    return chromium.launch({ ...options, ...NO_SIGNALS }).catch(explainBrowserFailure)
  }

  return {
    async capture({ url, width, height, frame, region }: VideoFrameCaptureInput): Promise<Buffer> {
      if (!executablePath) throw new Error('视频画面校验需要已准备的浏览器')
      browser ??= launch()
      const source = new URL(url)
      const origin = getPreviewOrigin()
      const prefix = `/preview/${source.host}/`
      const address = new URL(`${prefix}index.html${source.search}`, origin)
      address.searchParams.set('captureFrame', String(frame))
      const isOwn = (target: URL) => target.origin === origin && target.pathname.startsWith(prefix)

      const context = await (await browser).newContext({ viewport: { width, height } })
      try {
        await context.route('**/*', route =>
          isOwn(new URL(route.request().url())) ? route.continue() : route.abort(),
        )
        await context.routeWebSocket('**/*', socket => socket.close())
        const page = await context.newPage()
        const errors: string[] = []
        page.on('pageerror', error => {
          if (errors.length < MOST_ERRORS) errors.push(error.message.slice(0, LONGEST_ERROR))
        })
        /** A failure of the film's own code is reported in place of the time-out that it leads to. */
        const inTime = async (step: Promise<unknown>) => {
          const own = step.catch(error => {
            throw new Error(briefMessage(error)) // the film can have caused it too
          })
          const isLate = await withTimeLimit(own, WAIT_MS, () => LATE)
          const cause = errors.join('; ')
          if (cause) throw new Error(`目标帧校验失败：${cause}`, { cause })
          if (isLate === LATE) throw new Error('视频截图超时，请修复预览后重试')
        }
        await inTime(page.goto(address.href, { waitUntil: 'load', timeout: 0 }))
        await inTime(page.waitForSelector(READY, { state: 'attached', timeout: 0 }))
        await inTime(page.evaluate(UNTIL_DRAWN))
        const clip = region && pixelsOf(region, width, height)
        return await page.screenshot({ type: 'png', scale: 'css', ...(clip && { clip }) })
      } finally {
        await context.close()
      }
    },

    async close() {
      const opened = await browser?.catch(() => undefined)
      await opened?.close()
    },
  }
}
