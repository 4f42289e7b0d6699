import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { createHome, startScript, startServer } from '../fixture.ts'

const PRELOAD = `
  const { contextBridge, ipcRenderer } = require('electron')
  globalThis.secret = 'for preload scripts only'
  contextBridge.exposeInMainWorld('shell', {
    nested: { list: [1] },
    ask: question => ipcRenderer.invoke('ask', question),
    askNow: question => ipcRenderer.sendSync('ask now', question),
    tell: news => ipcRenderer.send('tell', news),
    onAnswer: listener => { ipcRenderer.on('answer', (event, ...args) => listener(...args)) },
    each: (items, callback) => items.map(item => callback(item)),
    later: promise => promise.then(value => value * 2),
    fail: () => { throw new Error('on purpose') },
  })
  const made = contextBridge.executeInMainWorld({
    func: (name, greet) => {
      window.early = greet(name)
      return { readTitle: () => document.title }
    },
    args: ['page', name => 'hello ' + name],
  })
  ipcRenderer.on('read title', () => ipcRenderer.send('title', made.readTitle()))
`

/** The page runs nothing but its own script, and no text may become code. */
const POLICY = "default-src 'none'; script-src 'nonce-ours'; frame-src https:"

/** What the client's script leaves for the functions that run in it. */
declare const page: import('electron').WebContents
declare const loaded: Promise<void>

async function startClient() {
  const { switches } = await startServer((request, response) => {
    response.setHeader('content-security-policy', POLICY).setHeader('content-type', 'text/html')
    const child = request.url === '/' ? '<iframe src="https://child.example/inner"></iframe>' : ''
    response.end(`<title>Fixture</title>${child}
      <script nonce="ours">var first = [typeof shell, early, typeof secret, typeof require]</script>`)
  })
  const home = createHome()
  const preload = path.join(home, 'preload.js')
  fs.writeFileSync(preload, PRELOAD)
  return startScript(
    `app.whenReady().then(() => {
      const webPreferences = { preload: ${JSON.stringify(preload)}, nodeIntegrationInSubFrames: true }
      globalThis.page = new electron.BrowserWindow({ show: false, webPreferences }).webContents
      globalThis.loaded = page.loadURL('https://top.example/')
    })`,
    { home, args: switches },
  )
}

test('a page gets what a preload script exposes, in time and nothing else', async () => {
  const client = await startClient()
  const seen = await client.evaluate(async () => {
    await loaded
    return page.executeJavaScript(`(async () => {
      const attempt = run => { try { return run() } catch (error) { return error.message } }
      const own = Object.getOwnPropertyNames(window)
      return {
        first,
        each: shell.each([1, 2], item => item + 1),
        later: await shell.later(Promise.resolve(2)),
        failure: attempt(() => shell.fail()),
        frozen: attempt(() => { 'use strict'; shell.nested.list[0] = 2 }),
        evaluation: attempt(() => eval('1')),
        inBlankFrame: typeof document.body.appendChild(document.createElement('iframe')).contentWindow.shell,
        leftBehind: own.filter(name => /devshell|made|electron/i.test(name)),
      }
    })()`)
  })
  expect(seen).toEqual({
    first: ['object', 'hello page', 'undefined', 'undefined'],
    each: [2, 3],
    later: 4,
    failure: 'on purpose',
    frozen: expect.stringContaining('read only'),
    evaluation: expect.stringContaining('Content Security Policy'),
    inBlankFrame: 'undefined',
    leftBehind: [],
  })
})

test('messages carry the frame that sends them, and values arrive as they were', async () => {
  const client = await startClient()
  const seen = await client.evaluate(async ({ ipcMain }) => {
    const senders: unknown[] = []
    const note = (event: Electron.IpcMainEvent | Electron.IpcMainInvokeEvent) => {
      const child = page.mainFrame.frames[0]!
      const { senderFrame, frameId } = event
      senders.push([senderFrame === child, frameId === child.routingId, senderFrame?.origin])
    }
    ipcMain.handle('ask', (event, question) => {
      note(event)
      if (question === 'why') throw new TypeError('no answer')
      return new Map([[question, new Date(0)]])
    })
    ipcMain.on('ask now', (event, question) => {
      note(event)
      // The page waits, however long it takes.
      setImmediate(() => {
        event.returnValue = { [question]: new Uint8Array([1, 2]) }
      })
    })
    ipcMain.on('tell', (event, news) => {
      note(event)
      event.reply('answer', news, undefined, 1n)
    })
    await loaded
    const answers = await page.mainFrame.frames[0]!.executeJavaScript(`(async () => {
      const answer = new Promise(resolve => shell.onAnswer((...args) => resolve(args)))
      shell.tell('news')
      const bytes = shell.askNow('now')
      const map = await shell.ask('when')
      return [
        [...bytes.now],
        map.get('when').getTime(),
        await shell.ask('why').catch(error => error.message),
        (await answer).map(String),
      ]
    })()`)
    return { answers, senders }
  })
  expect(seen.answers).toEqual([
    [1, 2],
    0,
    "Error invoking remote method 'ask': TypeError: no answer",
    ['news', 'undefined', '1'],
  ])
  expect(seen.senders).toEqual(Array(4).fill([true, true, 'https://child.example']))
})

test('a page that crashed in a blocking message is answered again once it is back', async () => {
  const client = await startClient()
  const answer = await client.evaluate(async ({ ipcMain }) => {
    await loaded
    ipcMain.once('ask now', event => {
      page.forcefullyCrashRenderer()
      event.returnValue = 'too late'
    })
    const isGone = new Promise(resolve => page.once('render-process-gone', resolve))
    page.executeJavaScript(`shell.askNow('a')`).catch(() => {})
    await isGone
    const isBack = new Promise<void>(resolve => page.once('did-finish-load', resolve))
    page.reload()
    await isBack
    ipcMain.once('ask now', (event, question) => {
      event.returnValue = `${question} answered`
    })
    return page.executeJavaScript(`shell.askNow('b')`)
  })
  expect(answer).toBe('b answered')
})

test('the client decides whether a page may read the clipboard, and without its word every page may', async () => {
  const client = await startClient()
  const seen = await client.evaluate(async () => {
    await loaded
    const read = () =>
      page.executeJavaScript(`navigator.clipboard.writeText('a word')
        .then(() => navigator.clipboard.readText()).catch(error => error.name)`)
    const asked: unknown[] = []
    const outcomes = [await read()]
    for (const isAllowed of [false, true]) {
      page.session.setPermissionRequestHandler((contents, permission, answer, details) => {
        asked.push([contents === page, permission, details.requestingUrl, details.isMainFrame])
        answer(isAllowed)
      })
      outcomes.push(await read())
    }
    return { asked, outcomes }
  })
  expect(seen.outcomes).toEqual(['a word', 'NotAllowedError', 'a word'])
  expect(seen.asked).toEqual(Array(2).fill([true, 'clipboard-read', 'https://top.example/', true]))
})
