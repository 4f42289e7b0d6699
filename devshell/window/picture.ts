/** What somebody in front of the screen would see of a window. */
import type { BrowserWindow } from 'electron'
import { openPage } from '../page/page.ts'
import { createPageSurface } from '../page/page-surface.ts'
import { controlOf } from '../page/web-contents.ts'
import { areaOf, placeOf, type ViewArea } from './view.ts'

/** A PNG file of the window with its visible views, also when the window itself is hidden. */
export async function pictureOf(window: BrowserWindow, { scaleFactor = 1 } = {}): Promise<Buffer> {
  const content = areaOf(window.contentView)
  const areas = [content, ...content.children.flatMap(withChildren)].filter(
    ({ contents }) => contents,
  )
  const layers = await Promise.all(areas.map(area => drawLayer(area, content, scaleFactor)))
  return drawTogether(layers.join(''), content, scaleFactor)
}

/** From the lowest to the topmost. */
function withChildren(area: ViewArea): ViewArea[] {
  return area.isVisible ? [area, ...area.children.flatMap(withChildren)] : []
}

async function drawLayer(area: ViewArea, { origin }: ViewArea, scaleFactor: number) {
  const { x, y, width, height } = placeOf(area)
  const file = await controlOf(area.contents!).surface.capture({}, scaleFactor)
  const place = `left:${x - origin!.x}px;top:${y - origin!.y}px;width:${width}px;height:${height}px`
  const style = `position:absolute;${place}`
  return `<img style="${style}" src="data:image/png;base64,${file.toString('base64')}">`
}

/** By a page that nobody else sees. */
async function drawTogether(layers: string, { bounds }: ViewArea, scaleFactor: number) {
  const page = openPage()
  const surface = createPageSurface(page)
  surface.setPlace(bounds)
  surface.setBackground('transparent')
  await page.send('Runtime.evaluate', {
    awaitPromise: true,
    expression: `document.body.innerHTML = ${JSON.stringify(layers)}
      Promise.all([...document.images].map(image => image.decode()))`,
  })
  const picture = await surface.capture({}, scaleFactor)
  page.close()
  return picture
}
