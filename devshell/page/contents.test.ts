import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { createHome, startScript, startServer } from '../fixture.ts'

declare const page: Electron.WebContents

/** With a page that holds another one from elsewhere. */
async function startClient({ preload = '' } = {}) {
  const asked: string[] = []
  const { switches } = await startServer((request, response) => {
    asked.push(request.url!)
    response.setHeader('content-type', 'text/html')
    const child = request.url === '/' ? '<iframe src="https://child.example/inner"></iframe>' : ''
    response.end(`<input><a href="/linked" target="_blank">link</a>${child}`)
  })
  const home = createHome()
  const file = path.join(home, 'preload.js')
  fs.writeFileSync(file, preload)
  const client = startScript(
    `app.whenReady().then(() => {
      const webPreferences = { preload: ${JSON.stringify(file)} }
      globalThis.page = new electron.BrowserWindow({ show: false, webPreferences }).webContents
    })`,
    { home, args: switches },
  )
  await client.evaluate(() => page.loadURL('https://top.example/'))
  return { client, asked, home }
}

test('the client decides over the windows that pages open', async () => {
  const { client, asked } = await startClient({
    preload: `require('electron').contextBridge.exposeInMainWorld('place', location.pathname)`,
  })
  const refused = await client.evaluate(async () => {
    const answer = new Promise(resolve =>
      page.setWindowOpenHandler(({ url, referrer }) => {
        resolve([url, referrer.url])
        return { action: 'deny' }
      }),
    )
    const click = 'document.querySelector("a").click()'
    await page.mainFrame.frames[0]!.executeJavaScript(click, true)
    return [await answer, await page.executeJavaScript('open("/refused")', true)]
  })
  expect(refused).toEqual([['https://child.example/linked', 'https://child.example/inner'], null])

  const opened = await client.evaluate(async ({ BrowserWindow }) => {
    page.setWindowOpenHandler(() => ({
      action: 'allow',
      overrideBrowserWindowOptions: { height: 222 },
    }))
    const created = new Promise<Electron.BrowserWindow>(resolve =>
      page.once('did-create-window', resolve),
    )
    await page.executeJavaScript('open("/opened", "", "width=333").name', true)
    const popup = await created
    const size = popup.getSize()
    const seen = await popup.webContents.executeJavaScript('[place, opener !== null]')
    const closed = new Promise<void>(resolve => popup.once('closed', () => resolve()))
    void popup.webContents.executeJavaScript('close()')
    await closed
    return [size, seen, BrowserWindow.getAllWindows().length]
  })
  expect(opened).toEqual([[333, 222], ['/opened', true], 1])
  expect(asked).toEqual(['/', '/inner', '/opened'])
})

test('keys reach the page unless the client keeps them', async () => {
  const { client } = await startClient()
  const typed = await client.evaluate(async () => {
    page.on('before-input-event', (event, { type, key, control }) => {
      if (type === 'keyDown' && key === 'b' && control) event.preventDefault()
    })
    await page.executeJavaScript(`
      var pressed = []
      onkeydown = ({ code, ctrlKey }) => { pressed.push([code, ctrlKey]) }
      document.querySelector('input').focus()`)
    page.sendInputEvent({ type: 'keyDown', keyCode: 'A' })
    page.sendInputEvent({ type: 'char', keyCode: 'a' })
    page.sendInputEvent({ type: 'keyDown', keyCode: 'B', modifiers: ['ctrl'] })
    page.sendInputEvent({ type: 'keyDown', keyCode: 'Escape', modifiers: ['ctrl'] })
    return page.executeJavaScript(`[document.querySelector('input').value, pressed]`)
  })
  const pressed = [
    ['KeyA', false],
    ['Escape', true],
  ]
  expect(typed).toEqual(['a', pressed])
})

test('a frame goes stale with its document, and a crashed page can come back', async () => {
  const { client } = await startClient()
  const seen = await client.evaluate(async () => {
    const old = page.mainFrame
    const child = old.frames[0]!
    const { frameTreeNodeId } = old
    const gone = new Promise<string>(resolve =>
      page.once('render-process-gone', (_event, { reason }) => resolve(reason)),
    )
    page.forcefullyCrashRenderer()
    const reason = await gone
    const loaded = new Promise<void>(resolve => page.once('did-finish-load', resolve))
    page.reload()
    await loaded
    let complaint = ''
    try {
      complaint = child.url
    } catch (error) {
      complaint = String(error)
    }
    return {
      reason,
      complaint,
      destroyed: [old.isDestroyed(), child.isDestroyed()],
      samePlace: page.mainFrame.frameTreeNodeId === frameTreeNodeId,
      children: page.mainFrame.frames.map(({ origin }) => origin),
    }
  })
  expect(seen).toEqual({
    reason: 'crashed',
    complaint: expect.stringContaining('Render frame was disposed'),
    destroyed: [true, true],
    samePlace: true,
    children: ['https://child.example'],
  })
})

test('a preload script learns where a file of the page lies', async () => {
  const { client, home } = await startClient({
    preload: `const { contextBridge, webUtils } = require('electron')
      contextBridge.exposeInMainWorld('pathOf', file => webUtils.getPathForFile(file))`,
  })
  const file = path.join(home, 'package.json')
  const paths = await client.evaluate(async (_electron, file) => {
    await page.executeJavaScript(`document.querySelector('input').type = 'file'`)
    page.debugger.attach()
    const send = (method: string, params: object) => page.debugger.sendCommand(method, params)
    const { root } = await send('DOM.getDocument', {})
    const { nodeId } = await send('DOM.querySelector', { nodeId: root.nodeId, selector: 'input' })
    await send('DOM.setFileInputFiles', { nodeId, files: [file] })
    return page.executeJavaScript(
      `[document.querySelector('input').files[0], new File([], 'made up')].map(pathOf)`,
    )
  }, file)
  expect(paths).toEqual([file, ''])
})
