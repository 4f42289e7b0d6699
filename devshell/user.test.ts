import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { createHome, startScript, startServer } from './fixture.ts'

declare const window: Electron.BrowserWindow

const PRELOAD = `const { contextBridge, webUtils } = require('electron')
  contextBridge.exposeInMainWorld('pathOf', file => webUtils.getPathForFile(file))`

const PAGE = `<button style="margin:40px">choose</button>
  <script>
    var seen = []
    const note = (how, files) => seen.push([how, ...[...files].map(pathOf)].join(' '))
    const input = Object.assign(document.createElement('input'), { type: 'file' })
    var picked = new Promise(resolve => { input.onchange = () => resolve(note('pick', input.files)) })
    document.querySelector('button').onclick = event => event.isTrusted ? note('click', []) : input.click()
    ondragenter = ondragover = event => event.preventDefault()
    ondrop = event => { event.preventDefault(); note('drop', event.dataTransfer.files) }
  </script>`

test('the mouse, drops and picked files reach the frame that is on top at the point', async () => {
  const { switches } = await startServer((request, response) => {
    const framed = '<iframe style="margin:70px" src="https://child.example/inner"></iframe>'
    response.setHeader('content-type', 'text/html').end(request.url === '/' ? framed : PAGE)
  })
  const home = createHome()
  const preload = path.join(home, 'preload.js')
  fs.writeFileSync(preload, PRELOAD)
  const client = startScript(
    `app.whenReady().then(() => {
      const webPreferences = { preload: ${JSON.stringify(preload)}, nodeIntegrationInSubFrames: true }
      globalThis.window = new electron.BrowserWindow({ x: -20, y: -10, width: 900, webPreferences })
    })`,
    { home, args: switches },
  )
  const seen = await client.evaluate(async ({ user, WebContentsView }, file) => {
    await window.loadURL('https://top.example/')
    const width = await window.webContents.executeJavaScript('innerWidth')
    window.webContents.setZoomFactor(1.5)
    const child = window.webContents.mainFrame.frames[0]!
    const cover = new WebContentsView()
    window.contentView.addChildView(cover)
    cover.setBounds({ x: 0, y: 0, width: 900, height: 600 })
    await cover.webContents.loadURL('data:text/html,<body onmousedown="self.clicks = 1">')

    const button = await user.find(child, 'button')
    await user.click(button)
    cover.setVisible(false)
    await user.click(button)
    await user.dropFiles(button, [file])
    await user.pickFiles(child, 'button', [file])
    return {
      width,
      cover: await cover.webContents.executeJavaScript('clicks'),
      child: await child.executeJavaScript('picked.then(() => seen)'),
      madeUp: await child.executeJavaScript('[new File([], "a"), new Blob()].map(pathOf)'),
    }
  }, preload)
  expect(seen).toEqual({
    width: 900, // although the window's corner is off the display
    cover: 1,
    child: ['click', `drop ${preload}`, `pick ${preload}`],
    madeUp: ['', ''],
  })
})
