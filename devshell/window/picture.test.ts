import { Transformer } from '@napi-rs/image'
import { expect, test } from 'vitest'
import { startScript } from '../fixture.ts'

/** The picture's width, and the colours at these places along a line near its top. */
function readPicture(png: Uint8Array, ...places: number[]) {
  const { width, height } = new Transformer(png).metadataSync()
  const pixels = new Transformer(png).rawPixelsSync()
  const channels = pixels.length / width / height
  const colorAt = (at: number) => pixels.toString('hex', at * channels, at * channels + 3)
  return [width, ...places.map(x => colorAt(25 * width + x))]
}

test('pictures show views and windows as they lie above each other', async () => {
  const client = startScript('')
  const { own, desktop } = await client.evaluate(async electron => {
    const { BrowserWindow, WebContentsView, screen, pictureOf, pictureOfDesktop } = electron
    screen.setDisplays([{ id: 1, bounds: { x: 0, y: 0, width: 300, height: 200 } }])
    const fill = (contents: Electron.WebContents, color: string) =>
      contents.loadURL(`data:text/html,<body style="background:${color};height:200vh">`)
    const open = async (color: string, x: number, options = {}) => {
      const window = new BrowserWindow({ x, y: 0, width: 100, height: 100, ...options })
      await fill(window.webContents, color)
      return window
    }
    await open('rgb(0 0 0 / .2)', 90, { alwaysOnTop: true, transparent: true })
    await open('black', 200, { show: false })
    const window = await open('lime', 20)
    await window.webContents.executeJavaScript('scroll(0, 50)')
    const add = async (color: string, x: number, isVisible = true) => {
      const view = new WebContentsView()
      window.contentView.addChildView(view)
      view.setBounds({ x, y: 0, width: 40, height: 50 })
      view.setVisible(isVisible)
      await fill(view.webContents, color)
    }
    await Promise.all([add('red', 0), add('blue', 20), add('black', 0, false)])
    return { own: await pictureOf(window), desktop: await pictureOfDesktop() }
  })
  expect(readPicture(own, 10, 30, 70)).toEqual([100, 'ff0000', '0000ff', '00ff00'])
  expect(readPicture(desktop, 30, 95, 250)).toEqual([300, 'ff0000', '00cc00', '5b7083'])
})
