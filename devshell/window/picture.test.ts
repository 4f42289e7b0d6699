import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { createHome, startScript } from '../fixture.ts'

test('a picture shows the views of a window as they lie above each other', async () => {
  const client = startScript('')
  const colors = await client.evaluate(async ({ BrowserWindow, WebContentsView, pictureOf }) => {
    const fill = (contents: Electron.WebContents, color: string) =>
      contents.loadURL(`data:text/html,<body style="background:${color}">`)
    const window = new BrowserWindow({ show: false, width: 100, height: 100 })
    const add = async (color: string, x: number, isVisible = true) => {
      const view = new WebContentsView()
      window.contentView.addChildView(view)
      view.setBounds({ x, y: 0, width: 40, height: 50 })
      view.setVisible(isVisible)
      await fill(view.webContents, color)
    }
    await Promise.all([
      fill(window.webContents, 'lime'),
      add('red', 0),
      add('blue', 20),
      add('black', 0, false),
    ])
    const file = (await pictureOf(window)).toString('base64')
    return window.webContents.executeJavaScript(`(async () => {
      const image = new Image()
      image.src = 'data:image/png;base64,${file}'
      await image.decode()
      const drawing = new OffscreenCanvas(image.width, image.height).getContext('2d')
      drawing.drawImage(image, 0, 0)
      const colorAt = (x, y) => [...drawing.getImageData(x, y, 1, 1).data.slice(0, 3)].join()
      return [image.width, colorAt(10, 25), colorAt(30, 25), colorAt(50, 25), colorAt(30, 75)]
    })()`)
  })
  expect(colors).toEqual([100, '255,0,0', '0,0,255', '0,0,255', '0,255,0'])
})

test('without a screen, a file shows the visible window and follows its pages', async () => {
  const home = createHome()
  const file = path.join(home, 'window.png')
  const client = startScript('', { home, env: { DEVSHELL_PICTURE: file } })
  const show = (color: string) =>
    client.evaluate(async ({ BrowserWindow }, color) => {
      const [window = new BrowserWindow()] = BrowserWindow.getAllWindows()
      await window.loadURL(`data:text/html,<body style="background:${color}">`)
    }, color)
  await show('lime')
  await expect.poll(() => fs.existsSync(file)).toBe(true)
  const first = fs.readFileSync(file)
  await show('red')
  await expect.poll(() => fs.readFileSync(file).equals(first)).toBe(false)
})
