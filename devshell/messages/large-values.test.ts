import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { createHome, startScript, startServer } from '../fixture.ts'

const PRELOAD = `
  const { contextBridge, ipcRenderer } = require('electron')
  const heard = []
  ipcRenderer.on('news', (event, news) => heard.push(news))
  contextBridge.exposeInMainWorld('shell', {
    heard: () => heard,
    swap: value => ipcRenderer.invoke('swap', value),
    tellAll(bytes) {
      ipcRenderer.send('tell', bytes)
      bytes.fill(0)
      ipcRenderer.send('tell', 'second')
      return ipcRenderer.sendSync('tell', 'third')
    },
  })`

test('large values cross as they are and in their order, whatever the page may load', async () => {
  const { switches } = await startServer((_request, response) =>
    response
      .setHeader('content-security-policy', "default-src 'none'; sandbox allow-scripts")
      .end(),
  )
  const home = createHome()
  const preload = path.join(home, 'preload.js')
  fs.writeFileSync(preload, PRELOAD)
  const client = startScript('', { home, args: switches })

  const seen = await client.evaluate(async ({ app, BrowserWindow, ipcMain }, preload) => {
    const { webContents: page } = new BrowserWindow({ webPreferences: { preload } })
    await page.loadURL('https://top.example/')
    const told: unknown[] = []
    ipcMain.on('tell', (event, news) => {
      told.push(news.at(-1))
      event.returnValue = told.length
    })
    ipcMain.handle('swap', (_event, { bytes, numbers, text }) => {
      const news = Buffer.alloc(2 ** 20, 'x')
      page.send('news', news)
      news.fill('y')
      page.send('news', 'second')
      return { numbers: bytes, bytes: numbers, text: `${text}ß` }
    })
    const answers = await page.executeJavaScript(`(async () => {
      const numbers = Float64Array.from({ length: 1e5 }, (_, index) => index / 3)
      const bytes = new Uint8Array(1e6).map((_, index) => index * 7)
      const text = '\\ud800"ü'.repeat(1e5)
      const answer = await shell.swap({ numbers, bytes: bytes.buffer, text })
      const [first, second] = shell.heard()
      return {
        numbers: answer.bytes instanceof Float64Array && answer.bytes.every((one, index) => one === numbers[index]),
        bytes: answer.numbers instanceof ArrayBuffer && new Uint8Array(answer.numbers).every((one, index) => one === bytes[index]),
        text: answer.text === text + 'ß',
        heard: [first.length, first.at(-1), second],
        count: shell.tellAll(new Uint8Array(1e6).fill(5)),
      }
    })()`)
    while (told.length < 3) await new Promise(resolve => setTimeout(resolve, 10))
    const left = process
      .getBuiltinModule('node:fs')
      .readdirSync(`${app.getPath('userData')}/Messages`)
    return { answers, told, left }
  }, preload)
  expect(seen).toEqual({
    answers: {
      numbers: true,
      bytes: true,
      text: true,
      heard: [2 ** 20, 'x'.charCodeAt(0), 'second'],
      count: 1,
    },
    told: ['d', 5, 'd'], // only a synchronous message overtakes
    left: [],
  })
})

test('letters arrive while large values go both ways', async () => {
  const home = createHome()
  const preload = path.join(home, 'preload.js')
  fs.writeFileSync(preload, PRELOAD)
  const client = startScript('', { home })
  const seen = await client.evaluate(async ({ BrowserWindow, ipcMain }, preload) => {
    const { webContents: page } = new BrowserWindow({ webPreferences: { preload } })
    await page.loadURL('about:blank')
    ipcMain.handle('swap', (_event, value) => value)
    page.focus()
    await page.executeJavaScript(`
      document.body.append(document.createElement('textarea'))
      document.querySelector('textarea').focus()`)
    const swapped = page.executeJavaScript(`
      Promise.all(Array.from({ length: 40 }, (_, index) =>
        new Promise(done => setTimeout(done, 10 * index)).then(() => shell.swap(new Uint8Array(2e5))))).then(all => all.length)`)
    for (let count = 0; count < 40; count++) {
      page.sendInputEvent({ type: 'char', keyCode: 'a' })
      await new Promise(resolve => setTimeout(resolve, 10))
    }
    return [await swapped, await page.executeJavaScript(`document.querySelector('textarea').value`)]
  }, preload)
  expect(seen).toEqual([40, 'a'.repeat(40)])
})
