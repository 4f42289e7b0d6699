import { once } from 'node:events'
import fs from 'node:fs'
import net from 'node:net'
import path from 'node:path'
import { Transformer } from '@napi-rs/image'
import { expect, onTestFinished, test } from 'vitest'
import { WebSocket } from 'ws'
import type { Client } from '../driver.ts'
import { createHome, startScript } from '../fixture.ts'

const KEYBOARD = path.join(import.meta.dirname, '../platform/win32/libraries/user32.raw-input.ts')
const env = { DEVSHELL_VIEWER: 'http://127.0.0.1:0/?token=key' }

async function addressOf(client: Client): Promise<string> {
  await client.written(' in a browser')
  return /Open (\S+)/.exec(client.output())![1]!
}

/** Returns once the page has got the client's desktop. */
async function openInBrowser(client: Client) {
  const browser = startScript('')
  const inPage = (code: string) =>
    browser.evaluate(
      ({ webContents }, code) => webContents.fromId(1)!.executeJavaScript(code),
      code,
    )
  await browser.evaluate(
    ({ BrowserWindow }, address) => new BrowserWindow().loadURL(address),
    await addressOf(client),
  )
  await expect.poll(() => inPage('document.title')).toBe('fixture')
  return { browser, inPage }
}

test('a browser with the token gets what the windows show at last, and nobody else does', async () => {
  const client = startScript('', { env })
  await client.evaluate(async ({ BrowserWindow }) => {
    await new BrowserWindow({ width: 300, height: 200 }).loadURL('data:text/html,<body>')
  })
  const address = (await addressOf(client)).replace('http', 'ws')
  const refused = [
    new WebSocket(address.replace('key', 'kez')),
    new WebSocket(address, { origin: 'https://other.test' }),
    new WebSocket(address, { headers: { host: 'other.test' } }),
  ]
  for (const socket of refused) await expect(once(socket, 'open')).rejects.toThrow('401')

  const browser = new WebSocket(address)
  let color = ''
  browser.on('message', (data: Buffer, isBinary) => {
    if (!isBinary) return
    color = new Transformer(data.subarray(4)).rawPixelsSync().toString('hex', 0, 3)
    browser.send('["drawn"]')
  })
  await once(browser, 'open')
  await expect.poll(() => color).toBe('ffffff')
  await client.evaluate(async ({ BrowserWindow }) => {
    await BrowserWindow.getAllWindows()[0]!.webContents.executeJavaScript(`(async () => {
      for (const color of ['red', 'blue', 'red', 'blue', 'red', 'blue', 'lime']) {
        document.body.style.background = color
        await new Promise(requestAnimationFrame)
      }
    })()`)
  })
  await expect.poll(() => color, { timeout: 5000 }).toBe('00ff00')
  browser.close()
})

test('a person answers dialogs, chooses from menus and finds minimized windows again', async () => {
  const home = createHome()
  const film = path.join(home, 'film.mp4')
  fs.writeFileSync(film, '')
  const client = startScript(
    `process.send = undefined // from now on no test drives it
    const { BrowserWindow, dialog, Menu, nativeImage, Notification, Tray } = electron
    app.whenReady().then(async () => {
      const window = new BrowserWindow({ title: 'Notes' })
      window.minimize()
      window.on('restore', () => log('window restored'))
      window.on('closed', () => log('window closed'))
      const tray = new Tray(nativeImage.createEmpty())
      tray.setToolTip('Tray')
      const click = () => log('item chosen')
      tray.setContextMenu(Menu.buildFromTemplate([{ type: 'separator' }, { label: 'This && that', click }]))
      const notice = new Notification({ title: 'Done' })
      notice.on('click', () => log('notice clicked'))
      notice.show()
      const filters = [{ name: 'Film', extensions: ['mp4'] }]
      const { filePath } = await dialog.showSaveDialog({ defaultPath: app.getPath('home') + '/film', filters })
      log('saved as ' + filePath)
      log('chosen at once ' + dialog.showMessageBoxSync({ message: 'Go?', buttons: ['Go', 'Remain'] }))
    })`,
    { home, env },
  )

  const browser = startScript('')
  await browser.evaluate(
    async ({ BrowserWindow }, address) => {
      const page = new BrowserWindow().webContents
      await page.loadURL(address)
      await page.executeJavaScript(`
      self.press = async text => {
        const find = () => [...document.querySelectorAll('button')].find(({ textContent }) => textContent.includes(text))
        while (!find()) await new Promise(requestAnimationFrame)
        find().click()
      }; 0`)
    },
    await addressOf(client),
  )
  const inPage = (code: string) =>
    browser.evaluate(
      ({ webContents }, code) => webContents.fromId(1)!.executeJavaScript(code),
      code,
    )

  const question = `new Promise(resolve => {
    self.confirm = resolve // returns nothing, which declines
    press('Save')
  })`
  expect(await inPage(question)).toContain('film.mp4')
  expect(client.output()).not.toContain('saved as')
  await inPage(`self.confirm = () => true; press('Save')`)
  await client.written(`saved as ${film}\n`)
  await inPage(`press('Remain')`)
  await client.written('chosen at once 1')
  await inPage(`press('Tray').then(() => press('This & that'))`)
  await client.written('item chosen')
  await inPage(`press('Done')`)
  await client.written('notice clicked')
  await inPage(`press('Notes')`)
  await client.written('window restored')
  await inPage(`press('×')`)
  await client.written('window closed')
})

test('after a cancelled dialog, letters arrive, and so do the keys of the Edit menu', async () => {
  const client = startScript(
    `process.send = undefined
    app.whenReady().then(async () => {
      const window = new electron.BrowserWindow()
      await window.loadURL('data:text/html,<input autofocus oninput="document.title = value">')
      window.on('page-title-updated', (_, title) => log('typed ' + title))
      window.webContents.focus()
      await electron.dialog.showOpenDialog({})
      log('cancelled')
    })`,
    { env },
  )
  const browser = startScript('')
  const press = (keyCode: string, ...modifiers: 'meta'[]) =>
    browser.evaluate(
      ({ webContents }, event) => {
        const page = webContents.fromId(1)!
        page.sendInputEvent({ type: 'keyDown', ...event })
        if (!event.modifiers.length) page.sendInputEvent({ type: 'char', ...event })
        page.sendInputEvent({ type: 'keyUp', ...event })
      },
      { keyCode, modifiers },
    )
  await browser.evaluate(
    async ({ BrowserWindow, user }, address) => {
      const window = new BrowserWindow()
      await window.loadURL(address)
      const { mainFrame } = window.webContents
      await mainFrame.executeJavaScript(
        `new Promise(resolve => setInterval(() => document.querySelector('select option') && resolve(0), 10))`,
      )
      await user.click(await user.find(mainFrame, 'dialog input[type=text]'))
      await user.click(await user.find(mainFrame, 'dialog footer button:nth-of-type(2)'))
    },
    await addressOf(client),
  )
  await client.written('cancelled')
  await press('a')
  await client.written('typed a\n')
  await press('z', 'meta')
  await client.written('typed \n')
  for (const key of ['b', 'c']) await press(key)
  await client.written('typed bc\n')
  await press('a', 'meta')
  await press('d')
  await client.written('typed d\n')
})

test('a change is sent once, however often the page was loaded before', async () => {
  const client = startScript('', { env })
  await client.evaluate(async ({ BrowserWindow }) => {
    await new BrowserWindow({ width: 300, height: 200 }).loadURL('data:text/html,<body>')
  })
  const address = (await addressOf(client)).replace('http', 'ws')
  let frames = 0
  const open = async () => {
    const browser = new WebSocket(address)
    frames = 0
    browser.on('message', (_data, isBinary) => {
      if (!isBinary) return
      frames++
      browser.send('["drawn"]')
    })
    await expect.poll(() => frames).toBeGreaterThan(0)
    return browser
  }
  for (let load = 0; load < 8; load++) (await open()).close()
  const browser = await open()
  frames = 0
  await client.evaluate(({ BrowserWindow }) =>
    BrowserWindow.getAllWindows()[0]!.webContents.executeJavaScript(
      `document.body.style.background = 'lime'`,
    ),
  )
  await expect.poll(() => frames).toBeGreaterThan(0)
  await client.evaluate(() => 0) // what was sent at the same time has arrived
  expect(frames).toBeLessThan(4)
  browser.close()
})

test("a person's keys reach global shortcuts and the played system, until the browser loses the focus or goes", async () => {
  const client = startScript('', { env, platform: 'win32' })
  await client.evaluate(({ BrowserWindow, globalShortcut }) => {
    let presses = 0
    globalShortcut.register('Control+Shift+V', () => console.log('shortcut', ++presses))
    const slow = '<body onmousedown="for (const end = Date.now() + 500; Date.now() < end; );">'
    return new BrowserWindow({ x: 0, y: 0 }).loadURL(`data:text/html,${slow}`)
  })
  const { browser, inPage } = await openInBrowser(client)
  const isDown = () =>
    client.evaluate(
      (_, file) =>
        process.getBuiltinModule('node:module').createRequire(file)(file).GetAsyncKeyState(0x56),
      KEYBOARD,
    )

  await browser.evaluate(({ webContents }) => {
    const modifiers: ('control' | 'shift')[] = ['control', 'shift']
    webContents.fromId(1)!.sendInputEvent({ type: 'keyDown', keyCode: 'V', modifiers })
  })
  await client.written('shortcut 1')
  expect(await isDown()).not.toBe(0)
  await inPage(`document.querySelector('textarea').blur()`)
  await expect.poll(isDown).toBe(0)

  const other = new WebSocket((await addressOf(client)).replace('http', 'ws'))
  await once(other, 'open')
  const tell = (...message: unknown[]) => other.send(JSON.stringify(message))
  tell('press', { x: 99, y: 99 }, {})
  tell('turnKey', { code: 'KeyV', number: 0x56, accelerator: 'Control+Shift+V' }, true)
  other.close()
  await client.written('shortcut 2')
  await expect.poll(isDown).toBe(0)
})

test('a picture from the clipboard of the browser waits for a busy page, but no text for one that is loading', async () => {
  const silent = net.createServer().listen(0, '127.0.0.1')
  onTestFinished(() => void silent.close())
  const home = createHome()
  const page = path.join(home, 'page.html')
  fs.writeFileSync(page, '<textarea autofocus oninput="document.title = value"></textarea>')
  const client = startScript('', { home, env })
  const pasted = client.evaluate(async ({ BrowserWindow }, page) => {
    const window = new BrowserWindow()
    window.on('page-title-updated', (_, title) => console.log('typed', title))
    await window.loadFile(page)
    window.webContents.focus()
    console.log('ready')
    return window.webContents.executeJavaScript(`new Promise(resolve => {
      addEventListener('paste', ({ clipboardData }) => resolve(clipboardData.files[0].type))
    })`)
  }, page)
  await client.written('ready')
  const { inPage } = await openInBrowser(client)
  const paste = (fill: string) =>
    inPage(`(async () => {
      const clipboardData = new DataTransfer()
      ${fill}
      document.querySelector('textarea').dispatchEvent(new ClipboardEvent('paste', { clipboardData }))
    })()`)

  await client.evaluate(({ BrowserWindow }) =>
    BrowserWindow.getAllWindows()[0]!.webContents.executeJavaScript(
      'void setTimeout(() => { for (const end = Date.now() + 2000; Date.now() < end; ); })',
    ),
  )
  await paste(`const canvas = new OffscreenCanvas(4, 4)
    canvas.getContext('2d')
    clipboardData.items.add(new File([await canvas.convertToBlob()], 'image.png', { type: 'image/png' }))`)
  expect(await pasted).toBe('image/png')

  await client.evaluate(
    ({ BrowserWindow }, { port }) =>
      void BrowserWindow.getAllWindows()[0]!
        .loadURL(`http://127.0.0.1:${port}`)
        .catch(() => {}),
    silent.address() as net.AddressInfo,
  )
  await paste(`clipboardData.setData('text/plain', 'words')`)
  await expect.poll(client.output, { timeout: 10_000 }).toContain('typed words')
})
