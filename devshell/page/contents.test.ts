import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { createHome, startScript, startServer } from '../fixture.ts'

declare const page: Electron.WebContents

/** A client whose page has a cross-origin child frame. */
async function startClient({ preload = '', sandbox = true } = {}) {
  const asked: string[] = []
  const { switches } = await startServer((request, response) => {
    asked.push(request.url!)
    response.setHeader('content-type', 'text/html')
    const child = request.url === '/' ? '<iframe src="https://child.example/inner"></iframe>' : ''
    response.end(`<input autofocus><a href="/linked" target="_blank">link</a>${child}`)
  })
  const home = createHome()
  const file = path.join(home, 'preload.js')
  fs.writeFileSync(file, preload)
  const client = startScript(
    `app.whenReady().then(() => {
      const webPreferences = { preload: ${JSON.stringify(file)}, sandbox: ${sandbox} }
      globalThis.page = new electron.BrowserWindow({ show: false, webPreferences }).webContents
    })`,
    { home, args: switches },
  )
  await client.evaluate(() => page.loadURL('https://top.example/'))
  return { client, asked }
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
    const seen = await popup.webContents.executeJavaScript('[typeof place, opener !== null]')
    const closed = new Promise<void>(resolve => popup.once('closed', () => resolve()))
    void popup.webContents.executeJavaScript('close()')
    await closed
    return [size, seen, BrowserWindow.getAllWindows().length]
  })
  expect(opened).toEqual([[333, 222], ['undefined', true], 1])
  expect(asked).toEqual(['/', '/inner', '/opened'])
})

test('keys reach the page unless the client keeps them, also when its debugger sends them', async () => {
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
    page.sendInputEvent({ type: 'char', keyCode: 'b' }) // of a key that the client keeps
    page.sendInputEvent({ type: 'keyDown', keyCode: 'Escape', modifiers: ['ctrl'] })
    page.debugger.attach()
    for (const key of ['b', 'c']) {
      const pressed = { type: 'rawKeyDown', key, code: `Key${key.toUpperCase()}`, modifiers: 2 }
      await page.debugger.sendCommand('Input.dispatchKeyEvent', pressed)
    }
    return page.executeJavaScript(`[document.querySelector('input').value, pressed]`)
  })
  const pressed = [
    ['KeyA', false],
    ['Escape', true],
    ['KeyC', true],
  ]
  expect(typed).toEqual(['a', pressed])
})

test('a page that its debugger brings to the front has the keyboard only with the reply', async () => {
  const { client } = await startClient()
  const seen = await client.evaluate(async ({ BrowserWindow }) => {
    BrowserWindow.fromWebContents(page)!.showInactive()
    new BrowserWindow().focus()
    page.debugger.attach()
    let [isDone, isEarly] = [false, false]
    void page.debugger.sendCommand('Page.bringToFront').then(() => {
      isDone = true
    })
    while (!isDone) {
      isEarly ||= page.isFocused()
      await new Promise(resolve => setImmediate(resolve))
    }
    return [isEarly, page.isFocused()]
  })
  expect(seen).toEqual([false, true])
})

test('what is typed while a page opens a window reaches the page afterwards, and once', async () => {
  const { client } = await startClient({ sandbox: false })
  const typed = await client.evaluate(async () => {
    const webPreferences = { sandbox: false }
    page.setWindowOpenHandler(() => ({
      action: 'allow',
      overrideBrowserWindowOptions: { show: false, webPreferences },
    }))
    await page.executeJavaScript(`
      onkeydown = ({ key }) => { if (key === 'o') open('/opened') }
      setTimeout(() => open('/later'), 50)
      document.querySelector('input').focus()`)
    for (const letter of 'some words') {
      page.sendInputEvent({ type: 'keyDown', keyCode: letter === ' ' ? 'Space' : letter })
      page.sendInputEvent({ type: 'char', keyCode: letter })
      await new Promise(resolve => setTimeout(resolve, 10))
    }
    return page.executeJavaScript(`document.querySelector('input').value`)
  })
  expect(typed).toBe('some words')
})

test('a frame gets new ids with each document, its children go stale, and a crashed page can come back', async () => {
  const { client } = await startClient()
  const seen = await client.evaluate(async () => {
    const old = page.mainFrame
    const child = old.frames[0]!
    const { frameTreeNodeId, processId, routingId } = old
    const gone = new Promise<string>(resolve =>
      page.once('render-process-gone', (_event, { reason }) => resolve(reason)),
    )
    await page.executeJavaScript('void (onkeydown = () => { for (;;); })')
    for (const keyCode of 'lost') {
      page.sendInputEvent({ type: 'keyDown', keyCode })
      page.sendInputEvent({ type: 'char', keyCode })
    }
    page.forcefullyCrashRenderer()
    const reason = await gone
    const loaded = new Promise<void>(resolve => page.once('did-finish-load', resolve))
    const committed = new Promise(resolve =>
      page.once('did-frame-navigate', (...args) => resolve(args.slice(-2))),
    )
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
      sameIds: [
        old.frameTreeNodeId === frameTreeNodeId,
        old.processId === processId,
        old.routingId === routingId,
      ],
      commitHasNewIds: String(await committed) === `${old.processId},${old.routingId}`,
      children: page.mainFrame.frames.map(({ origin }) => origin),
      typed: await page.executeJavaScript(`document.querySelector('input').value`),
    }
  })
  expect(seen).toEqual({
    reason: 'crashed',
    complaint: expect.stringContaining('Render frame was disposed'),
    destroyed: [false, true],
    sameIds: [true, false, false],
    commitHasNewIds: true,
    children: ['https://child.example'],
    typed: '',
  })
})

test('a view adopts the page of a popup, which stays connected to its opener', async () => {
  const { client } = await startClient({ sandbox: false })
  const seen = await client.evaluate(async ({ WebContentsView, BrowserWindow }) => {
    const open = async (webPreferences: Electron.WebPreferences) => {
      const adopted = Promise.withResolvers<Electron.WebContents>()
      page.setWindowOpenHandler(() => ({
        action: 'allow',
        overrideBrowserWindowOptions: { webPreferences },
        createWindow(options) {
          const { webContents } = new WebContentsView(options)
          webContents.once('did-finish-load', () => adopted.resolve(webContents))
          return webContents
        },
      }))
      await page.executeJavaScript('void (self.popup = open("/view", ""))')
      const contents = await adopted.promise
      return { contents, link: await page.executeJavaScript('popup?.document.links[0].text') }
    }
    const connected = await open({ sandbox: false })
    const apart = await open({})
    const windows = BrowserWindow.getAllWindows()
    windows[0]!.once('closed', () => new BrowserWindow()) // keeps the client alive
    windows[0]!.destroy()
    return [connected.link, apart.link, windows.length, connected.contents.isDestroyed()]
  })
  expect(seen).toEqual(['link', undefined, 1, true])
})

test('a debugger can be attached again right after it was detached', async () => {
  const { client } = await startClient()
  const values = await client.evaluate(async () => {
    const ask = () => page.debugger.sendCommand('Runtime.evaluate', { expression: '1 + 1' })
    page.debugger.attach()
    await ask()
    page.debugger.detach()
    page.debugger.attach()
    return [(await ask()).result.value, (await ask()).result.value]
  })
  expect(values).toEqual([2, 2])
})

test('a hidden view gets no frames, unless its background throttling is off', async () => {
  const client = startScript('')
  const seen = await client.evaluate(async ({ BrowserWindow, WebContentsView }) => {
    const window = new BrowserWindow()
    const view = new WebContentsView()
    window.contentView.addChildView(view)
    view.setBounds({ x: 0, y: 0, width: 100, height: 100 })
    const { webContents } = view
    await webContents.loadURL('data:text/html,<title>view</title>')
    const getsFrames = async (expected: boolean) => {
      // Chromium follows a moment later.
      const isHidden = () => webContents.executeJavaScript('document.hidden')
      while ((await isHidden()) === expected) await new Promise(resolve => setTimeout(resolve, 10))
      return webContents.executeJavaScript(`new Promise(resolve => {
        requestAnimationFrame(() => resolve(true))
        if (document.hidden) setTimeout(resolve, 500, false)
      })`)
    }
    const seen = [await getsFrames(true)]
    view.setVisible(false)
    seen.push(await getsFrames(false))
    webContents.setBackgroundThrottling(false)
    seen.push(await getsFrames(true))
    webContents.setBackgroundThrottling(true)
    window.hide()
    view.setVisible(true)
    seen.push(await getsFrames(false))
    window.show()
    return [...seen, await getsFrames(true)]
  })
  expect(seen).toEqual([true, false, true, false, true])
})

test('a page speaks to the user in message boxes of its window, as its preferences allow', async () => {
  const client = startScript('')
  const seen = await client.evaluate(async ({ BrowserWindow, user }) => {
    const say = async (webPreferences: Electron.WebPreferences) => {
      const { webContents } = new BrowserWindow({ webPreferences })
      await webContents.loadURL('data:text/html,<title>page</title>')
      const before = user.dialogs.length
      const script = `[confirm('1'), confirm('2'), confirm('3'), prompt('4')]`
      const answers = await webContents.executeJavaScript(script)
      const shown = user.dialogs.slice(before)
      return [answers, ...shown.map(({ message, checkboxLabel }) => `${message}${checkboxLabel}`)]
    }
    user.answerDialog({ button: 'OK' })
    user.answerDialog({ button: 'OK', checkboxChecked: true })
    return [
      await say({ safeDialogs: true, safeDialogsMessage: ' silence' }),
      await say({ disableDialogs: true }),
      await say({}),
    ]
  })
  expect(seen).toEqual([
    [[true, true, false, null], '1', '2 silence'],
    [[false, false, false, null]],
    [[false, false, false, null], '1', '2', '3'],
  ])
})
