/** A page's size, zoom and place on the screen, and pictures of it. */
import { setTimeout as wait } from 'node:timers/promises'
import type { Point, Rectangle } from 'electron'
import { screen } from '../desktop/screen.ts'
import type { Page } from './page.ts'

export type PageSurface = ReturnType<typeof createPageSurface>

/**
 * Pictures are taken one at a time, because a page must be Chromium's front tab for it. Chromium never finishes the
 * picture of a page that navigates meanwhile, so the next one waits only this long.
 */
const LONGEST_PICTURE_MS = 5000
/** Frames that follow each other faster than this may hide a dropped one. */
const BURST_MS = 250
let lastPicture: Promise<unknown> = Promise.resolve()

/** Resolves when Chromium may send the next frame. */
type TakeFrame = (data: string, width: number, height: number) => Promise<void>

export function createPageSurface(page: Page) {
  let place: Rectangle = { x: 0, y: 0, width: 800, height: 600 }
  let zoomFactor = 1
  let isDrawn = true
  /** Of the stream that runs now. */
  let takeFrame: TakeFrame | undefined

  page.handle({
    'Page.screencastFrame': ({ data, sessionId, metadata }) =>
      void takeFrame?.(data, metadata.deviceWidth, metadata.deviceHeight).then(() =>
        page.order('Page.screencastFrameAck', { sessionId }),
      ),
  })

  /** In CSS pixels. Zero would mean the size of Chromium's own window. */
  const size = () => ({
    width: Math.ceil(place.width / zoomFactor) || 1,
    height: Math.ceil(place.height / zoomFactor) || 1,
  })

  /** Chromium doesn't resize a page that it doesn't draw. It does so once it draws the page again. */
  function layOut() {
    if (isDrawn) giveSize()
  }

  function giveSize() {
    page.order('Emulation.setDeviceMetricsOverride', {
      ...size(),
      deviceScaleFactor: zoomFactor,
      mobile: false,
      ...placeOnDisplay(place),
    })
  }

  return {
    getZoomFactor: () => zoomFactor,
    setZoomFactor(factor: number) {
      zoomFactor = factor
      layOut()
    },
    setPlace(next: Rectangle) {
      place = next
      layOut()
    },
    /** For a new document, which begins with the present size even if it isn't drawn. */
    giveSize,
    setDrawn(next: boolean) {
      const appears = next && !isDrawn
      isDrawn = next
      if (appears) layOut()
    },
    /** From CSS pixels in the page's viewport. */
    toScreen: ({ x, y }: Point): Point => ({
      x: Math.round(place.x + x * zoomFactor),
      y: Math.round(place.y + y * zoomFactor),
    }),
    /** To the coordinates of Electron's input events, which ignore the zoom. */
    fromScreen: ({ x, y }: Point): Point => ({ x: x - place.x, y: y - place.y }),
    /** The colour behind what the page itself draws. */
    setBackground(color: string) {
      page.order('Emulation.setDefaultBackgroundColorOverride', { color: readColor(color) })
    },

    /** A PNG file with `scale` pixels for each point of the screen. */
    async capture(area: Partial<Rectangle> = {}, scale = 1): Promise<Buffer> {
      const { x = 0, y = 0, width = place.width, height = place.height } = area
      const take = async () => {
        await page.send('Page.bringToFront')
        // Chromium measures the area from the top of the document, not of the scrolled viewport.
        const { pageX, pageY } = (await page.send('Page.getLayoutMetrics')).cssVisualViewport
        const clip = {
          x: pageX + x / zoomFactor,
          y: pageY + y / zoomFactor,
          width: width / zoomFactor,
          height: height / zoomFactor,
          scale,
        }
        return page.send('Page.captureScreenshot', { format: 'png', clip })
      }
      const picture = lastPicture.then(take)
      lastPicture = Promise.race([picture, wait(LONGEST_PICTURE_MS)]).catch(() => {})
      return Buffer.from((await picture).data, 'base64')
    },

    /**
     * Hands over each new look of the page as a PNG file, as fast as `show` takes them. Returns how to stop, which must
     * happen before the next stream.
     */
    stream(show: (picture: Buffer) => Promise<unknown>): () => void {
      let last = { data: '', at: 0 }
      let isShowing = false
      let restart: NodeJS.Timeout | undefined
      const start = () => page.order('Page.startScreencast', { format: 'png' })
      const stop = () => page.order('Page.stopScreencast')
      const refresh = () => {
        stop()
        start()
      }
      takeFrame = async (data, width, height) => {
        // Chromium gives a tab that comes to the front, as when another one closes, the size of its own window.
        if (width !== size().width || height !== size().height) return layOut()
        if (data === last.data) return
        // Chromium drops what changes while two frames are under way, even if it is the last change. A new start shows it.
        const mayHideOne = isShowing || Date.now() - last.at < BURST_MS
        last = { data, at: Date.now() }
        clearTimeout(restart)
        if (mayHideOne) restart = setTimeout(refresh, BURST_MS)
        isShowing = true
        await show(Buffer.from(data, 'base64'))
        isShowing = false
      }
      start()
      return () => {
        takeFrame = undefined
        clearTimeout(restart)
        stop()
      }
    },
  }
}

/** Chromium refuses the whole emulation, with the page's size, when the position lies outside the screen. */
function placeOnDisplay(place: Rectangle) {
  const { x, y, width, height } = screen.getDisplayMatching(place).bounds
  const clamp = (value: number, most: number) => Math.min(Math.max(Math.round(value), 0), most)
  return {
    screenWidth: width,
    screenHeight: height,
    positionX: clamp(place.x - x, width),
    positionY: clamp(place.y - y, height),
  }
}

/** In Electron's notation the opacity comes first: #AARRGGBB. Colour names other than "transparent" are white here. */
function readColor(text: string) {
  if (text === 'transparent') return { r: 0, g: 0, b: 0, a: 0 }
  const digits = /^#(?:[0-9a-f]{3}|[0-9a-f]{6}|[0-9a-f]{8})$/i.test(text) ? text.slice(1) : 'fff'
  const long = digits.length === 3 ? digits.replace(/./g, '$&$&') : digits
  const [a, r, g, b] = Buffer.from(long.padStart(8, 'f'), 'hex')
  return { r, g, b, a: a! / 255 }
}
