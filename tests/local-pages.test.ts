/** The client's own start-up pages in real windows, with their bridge scripts and the main process behind them. */
import fs from 'node:fs'
import http from 'node:http'
import type { AddressInfo } from 'node:net'
import os from 'node:os'
import path from 'node:path'
import type { BrowserWindow } from 'electron'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { StartupLoading } from '../app/src/window/startup-loading/startup-loading-window.ts'
import { type Client, startClient } from '../devshell/driver.ts'
import { removeHome } from '../devshell/fixture.ts'
import { BUILD_FOLDER } from '../scripts/build-folder.ts'

/** The objects that the client's main script keeps for the tests' functions. */
declare const calls: unknown[]
declare const startupLoading: StartupLoading
declare function openWindow(): BrowserWindow
/** Waits until the window's page has loaded and the expression has a value, and returns that. */
declare function read(window: BrowserWindow, title: string, expression: string): Promise<unknown>

const MAIN_SCRIPT = `
const application = ${JSON.stringify(BUILD_FOLDER)}
const { app, BrowserWindow, ipcMain } = require('electron')
const { CHILD_PAGE_ALIVE } = require(application + '/src/bridge/channels')
const { createMessageHandlers } = require(application + '/src/lib/message-handlers')
const { answerFailurePages } = require(application + '/src/offline-page/recovery')
const { createStartupLoading } = require(application + '/src/window/startup-loading/startup-loading-window')
const { registerOfflineErrorPage } = require(application + '/src/window/policies/offline-error-page')

app.on('window-all-closed', () => {})
app.whenReady().then(() => {
  const calls = []
  const handlers = createMessageHandlers(ipcMain)
  handlers.listen(CHILD_PAGE_ALIVE, () => true, ({ origin }) => calls.push('alive ' + origin))
  answerFailurePages({
    handlers,
    BrowserWindow,
    requestRestart: () => calls.push('restart'),
    log: ({ action }) => calls.push(action),
  })
  Object.assign(globalThis, {
    calls,
    startupLoading: createStartupLoading({ BrowserWindow, resolvePath: file => file }),
    openWindow() {
      const preload = application + '/src/preload/main-window.preload.js'
      const window = new BrowserWindow({
        webPreferences: { preload, nodeIntegrationInSubFrames: true, sandbox: false },
      })
      registerOfflineErrorPage(window)
      return window
    },
    async read({ webContents }, title, expression) {
      while (webContents.isLoading() || webContents.getTitle() !== title)
        await new Promise(resolve => {
          webContents.once('did-stop-loading', resolve)
          webContents.once('page-title-updated', resolve)
        })
      return webContents.executeJavaScript(expression)
    },
  })
})`

let folder: string
let client: Client

beforeAll(async () => {
  folder = fs.realpathSync(fs.mkdtempSync(path.join(os.tmpdir(), 'windows-')))
  const script = path.join(folder, 'main.js')
  fs.writeFileSync(script, MAIN_SCRIPT)
  client = startClient(script, { home: folder, platform: 'darwin' })
})
afterAll(async () => {
  await client.stop()
  await removeHome(folder)
})

test('a page that did not load is tried again from the network-error page', async () => {
  const server = http.createServer((_request, response) => {
    response.setHeader('content-type', 'text/html')
    response.end('<title>Workspace</title>')
  })
  const listen = (port: number) =>
    new Promise<number>(resolve =>
      server.listen(port, '127.0.0.1', () => resolve((server.address() as AddressInfo).port)),
    )
  const port = await listen(0)
  await new Promise(resolve => server.close(resolve))

  const offered = await client.evaluate(async (_electron, port) => {
    const window = openWindow()
    window.loadURL(`http://127.0.0.1:${port}/`).catch(() => {})
    return read(window, '网络连接异常', '[typeof neterrorPage.retry, typeof recoveryPage]')
  }, port)
  expect(offered).toEqual(['function', 'undefined'])

  await listen(port)
  const left = await client.evaluate(async ({ BrowserWindow }) => {
    const window = BrowserWindow.getAllWindows()[0]!
    await window.webContents.executeJavaScript('document.querySelector("button").click()')
    const left = await read(window!, 'Workspace', 'typeof neterrorPage')
    window.destroy()
    return left
  })
  expect(left).toBe('undefined')
  expect(await takeCalls()).toEqual(['neterror_page_view', 'neterror_refresh_click'])
  server.close()
  server.closeAllConnections()
})

test('each failure page is answered alone', async () => {
  const own = path.join(BUILD_FOLDER, 'src', 'offline-page')
  const copy = path.join(folder, 'recovery.html')
  fs.cpSync(path.join(own, 'recovery.html'), copy)
  const preload = path.join(folder, 'ask.js')
  fs.writeFileSync(
    preload,
    `const { contextBridge, ipcRenderer } = require('electron')
    contextBridge.exposeInMainWorld('ask', name => ipcRenderer.invoke(name, { url: 'http://a.test/' }))`,
  )
  const ask = (page: string, ...channels: string[]) =>
    client.evaluate(
      async ({ BrowserWindow }, { preload, page, channels }) => {
        const window = new BrowserWindow({ webPreferences: { preload } })
        await window.loadFile(page)
        window.webContents.on('did-start-navigation', ({ url }) => calls.push(url))
        const answers = await window.webContents.executeJavaScript(
          `Promise.all(${JSON.stringify(channels)}.map(ask))`,
        )
        window.destroy()
        return answers.map(({ succ }: { succ: boolean }) => succ)
      },
      { preload, page, channels },
    )

  const [retry, reconnect, restart] = ['neterror:retry', 'recovery:reconnect', 'recovery:restart']
  expect(await ask(copy, retry, reconnect, restart)).toEqual([false, false, false])
  expect(await ask(path.join(own, 'neterror.html'), reconnect, restart)).toEqual([false, false])
  expect(await ask(path.join(own, 'recovery.html'), retry)).toEqual([false])
  expect(await takeCalls()).toEqual([])
  expect(await ask(path.join(own, 'recovery.html'), restart)).toEqual([true])
  expect(await takeCalls()).toEqual(['restart'])
})

test('a trusted page tells that its workspace came up, and shows the zoom', async () => {
  const seen = await client.evaluate(async ({ ipcMain, session }) => {
    const alive = new Promise(resolve => ipcMain.once('whitescreen:child-page-alive', resolve))
    const pages: Record<string, string> = {
      'work.orvodesk.test': '<title>Shell</title><iframe src="https://child.test/"></iframe>',
      'elsewhere.test': '<title>Elsewhere</title><iframe src="https://child.test/"></iframe>',
      'child.test': `<script>
        parent.postMessage({ action: 'other' }, '*')
        parent.postMessage({ action: 'dizevozo_alive' }, '*')
      </script>`,
    }
    const headers = { 'content-type': 'text/html' }
    session.defaultSession.protocol.handle(
      'https',
      ({ url }) => new Response(pages[new URL(url).hostname], { headers }),
    )
    const window = openWindow()
    const seen: unknown[] = []
    for (const [host, title] of [
      ['elsewhere.test', 'Elsewhere'],
      ['work.orvodesk.test', 'Shell'],
    ]) {
      await window.loadURL(`https://${host}/vude?vm_id=1`)
      const hasZoom = 'document.querySelector("#orvodesk-zoom-hud-host") !== null'
      seen.push(await read(window, title!, hasZoom))
    }
    await alive
    session.defaultSession.protocol.unhandle('https')
    window.destroy()
    return seen
  })
  expect(seen).toEqual([false, true])
  expect(await takeCalls()).toEqual(['alive https://child.test'])
})

test('the loading window neither leaves its page nor opens another', async () => {
  const seen = await client.evaluate(async ({ BrowserWindow }) => {
    const window = startupLoading.createStartupLoadingWindow()
    await read(window, '资源准备中', '0')
    const before = window.webContents.getURL()
    const refused = new Promise(resolve => window.webContents.once('will-navigate', resolve))
    await window.webContents.executeJavaScript(
      `open('about:blank'); location = 'https://elsewhere.test/'; 0`,
    )
    await refused
    const seen = [BrowserWindow.getAllWindows().length, window.webContents.getURL() === before]
    window.destroy()
    return seen
  })
  expect(seen).toEqual([1, true])
})

test('the loading window shows the latest report, also after a reload', async () => {
  const seen = await client.evaluate(async () => {
    const { createStartupLoadingWindow, sendStartupProgress } = startupLoading
    const window = createStartupLoadingWindow()
    const seen: unknown[] = []
    const look = async () =>
      seen.push(
        await read(window, '资源准备中', 'document.getElementById("message").textContent'),
        await read(window, '资源准备中', 'document.documentElement.dataset.platform'),
      )
    sendStartupProgress(window, { phase: 'extracting', progress: 40 })
    const shown = new Promise<void>(resolve => window.once('show', () => resolve()))
    await look()
    await shown
    window.reload()
    await new Promise<void>(resolve => window.webContents.once('did-finish-load', () => resolve()))
    await look()
    window.destroy()
    seen.push(sendStartupProgress(window, {}), sendStartupProgress(null, {}))
    return seen
  })
  const extracting = '正在准备运行环境，设备性能不同，等待时长会略有差异'
  expect(seen).toEqual([extracting, 'darwin', extracting, 'darwin', false, false])
})

const takeCalls = () => client.evaluate(() => calls.splice(0))
