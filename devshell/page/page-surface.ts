/** How large a page is, how near and where; and a picture of it. */
import { setTimeout } from 'node:timers/promises'
import type { Rectangle } from 'electron'
import { isHeadless } from '../chromium/browser.ts'
import { screen } from '../desktop/screen.ts'
import type { Page } from './page.ts'

export interface Place extends Rectangle {
  /** Only on a screen does a page learn of it. */
  isShown: boolean
}

export type PageSurface = ReturnType<typeof createPageSurface>

/**
 * One at a time: in the background Chromium sometimes never finishes a picture, nor one of a page that goes elsewhere
 * meanwhile. Such a one holds up the next only for a while.
 */
let lastPicture: Promise<unknown> = Promise.resolve()
const LONGEST_PICTURE_MS = 5000

export function createPageSurface(page: Page) {
  let place: Place = { x: 0, y: 0, width: 800, height: 600, isShown: true }
  let zoomFactor = 1

  function draw() {
    const { x, y, width, height } = place
    const { width: screenWidth, height: screenHeight } = screen.getPrimaryDisplay().size
    if (!isHeadless()) moveWindow().catch(() => {}) // the page has gone
    if (isHeadless() || zoomFactor !== 1)
      page.order('Emulation.setDeviceMetricsOverride', {
        // What has no size keeps a point of it: zero would mean that of the screen.
        width: Math.ceil(width / zoomFactor) || 1,
        height: Math.ceil(height / zoomFactor) || 1,
        deviceScaleFactor: isHeadless() ? zoomFactor : 0,
        mobile: false,
        ...{ screenWidth, screenHeight, positionX: Math.round(x), positionY: Math.round(y) },
      })
    else page.order('Emulation.clearDeviceMetricsOverride')
  }

  /** On a screen each page is a window of Chromium, with its own frame around it. */
  async function moveWindow() {
    const { x: left, y: top, width, height, isShown } = place
    const { windowId } = await page.send('Browser.getWindowForTarget')
    const move = (bounds: object) => page.order('Browser.setWindowBounds', { windowId, bounds })
    move({ windowState: isShown ? 'normal' : 'minimized' })
    if (!isShown) return
    move({ left, top })
    page.order('Browser.setContentsSize', { windowId, width, height })
  }

  return {
    getZoomFactor: () => zoomFactor,
    setZoomFactor(factor: number) {
      zoomFactor = factor
      draw()
    },
    setPlace(next: Partial<Place>) {
      place = { ...place, ...next }
      draw()
    },
    /** Behind what the page itself draws. */
    setBackground(color: string) {
      page.order('Emulation.setDefaultBackgroundColorOverride', { color: readColor(color) })
    },
    /** A PNG file; the scale says how many of its points one of the page's gets. */
    async capture(area: Partial<Rectangle> = {}, scale = 1): Promise<Buffer> {
      const { x = 0, y = 0, width = place.width, height = place.height } = area
      const clip = {
        x: x / zoomFactor,
        y: y / zoomFactor,
        width: width / zoomFactor,
        height: height / zoomFactor,
        scale,
      }
      const take = async () => {
        if (isHeadless()) await page.send('Page.bringToFront')
        return page.send('Page.captureScreenshot', { format: 'png', clip })
      }
      const picture = lastPicture.then(take)
      lastPicture = Promise.race([picture, setTimeout(LONGEST_PICTURE_MS)]).catch(() => {})
      return Buffer.from((await picture).data, 'base64')
    },
  }
}

/** In the shell's notation the opacity comes first: #AARRGGBB. Names other than "transparent" are white here. */
function readColor(text: string) {
  if (text === 'transparent') return { r: 0, g: 0, b: 0, a: 0 }
  const digits = /^#(?:[0-9a-f]{3}|[0-9a-f]{6}|[0-9a-f]{8})$/i.test(text) ? text.slice(1) : 'fff'
  const long = digits.length === 3 ? digits.replace(/./g, '$&$&') : digits
  const [a, r, g, b] = Buffer.from(long.padStart(8, 'f'), 'hex')
  return { r, g, b, a: a! / 255 }
}
