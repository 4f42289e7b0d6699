/** Pictures of what somebody in front of the screen would see, as PNG files. */
import type { BrowserWindow, Rectangle } from 'electron'
import { screen } from '../desktop/screen.ts'
import { openPage } from '../page/page.ts'
import { createPageSurface } from '../page/page-surface.ts'
import { controlOf } from '../page/web-contents.ts'
import { areaOf, visiblePages } from './view.ts'
import { stackedWindows } from './window-list.ts'

export const WALLPAPER = '#5b7083'

/** A window with its visible views, also when the window itself is hidden. */
export async function pictureOf(window: BrowserWindow, { scaleFactor = 1 } = {}): Promise<Buffer> {
  const bounds = window.getBounds()
  const html = await drawWindow(window, bounds, scaleFactor)
  return render(html, bounds, 'transparent', scaleFactor)
}

/** All displays, with every visible window at its bounds, in stacking order. */
export async function pictureOfDesktop(): Promise<Buffer> {
  const desktop = screen
    .getAllDisplays()
    .map(({ bounds }) => bounds)
    .reduce(enclose)
  const layers = await Promise.all(stackedWindows().map(window => drawWindow(window, desktop, 1)))
  return render(layers.join(''), desktop, WALLPAPER, 1)
}

/** HTML that shows the window's pages as images, placed relative to the canvas. */
async function drawWindow(window: BrowserWindow, canvas: Rectangle, scaleFactor: number) {
  const bounds = window.getBounds()
  const style = `${placed(bounds, canvas)};overflow:hidden;opacity:${window.getOpacity()}`
  const images = visiblePages(areaOf(window.contentView)).map(async ({ contents, place }) => {
    const file = await controlOf(contents).surface.capture({}, scaleFactor)
    const source = `data:image/png;base64,${file.toString('base64')}`
    return `<img style="${placed(place, bounds)}" src="${source}">`
  })
  return `<div style="${style}">${(await Promise.all(images)).join('')}</div>`
}

function placed({ x, y, width, height }: Rectangle, outer: Rectangle): string {
  return `position:fixed;contain:paint;left:${x - outer.x}px;top:${y - outer.y}px;width:${width}px;height:${height}px`
}

/** Draws the HTML in a page of which the client doesn't know. */
async function render(html: string, size: Rectangle, background: string, scaleFactor: number) {
  const page = openPage()
  const surface = createPageSurface(page)
  surface.setPlace(size)
  surface.setBackground(background)
  try {
    await page.send('Runtime.evaluate', {
      awaitPromise: true,
      expression: `document.body.innerHTML = ${JSON.stringify(html)}
        Promise.all([...document.images].map(image => image.decode()))`,
    })
    return await surface.capture({}, scaleFactor)
  } finally {
    page.close()
  }
}

function enclose(one: Rectangle, other: Rectangle): Rectangle {
  const x = Math.min(one.x, other.x)
  const y = Math.min(one.y, other.y)
  const width = Math.max(one.x + one.width, other.x + other.width) - x
  const height = Math.max(one.y + one.height, other.y + other.height) - y
  return { x, y, width, height }
}
