/** What the client gives to workspace pages beyond a browser. */
import { once } from 'node:events'
import type { AddressInfo } from 'node:net'
import { expect, test } from 'vitest'
import { WebSocketServer } from 'ws'
import { sampleDevice } from '../sandbox/samples.ts'
import { openWorkspace } from './client.ts'

/** What stands for the user's desktop can be looked at and clicked. */
interface Notice {
  title: string
  emit(name: 'click'): void
}
interface TrayIcon {
  menu: { items: { click(): void }[] }
}

test('a finished task calls the user once, unless the user is there, and a click opens it', async () => {
  const workspace = await openWorkspace()
  const client = workspace.open()
  await client.written('stage=window-ready')
  const seen = await client.evaluate(async electron => {
    const window = electron.BrowserWindow.getAllWindows()[0]!
    const { shown } = electron.Notification as unknown as { shown: Set<Notice> }
    const page = window.webContents
    const finish = async (title: string) => {
      const task = JSON.stringify({ title, sessionId: title })
      await page.executeJavaScript(`new Promise(resolve =>
        external.AppCmd('', '', 'NotifyTaskDone', ${JSON.stringify(task)}, '', resolve))`)
    }
    await finish('seen')
    window.close()
    await finish('missed')
    await finish('missed')
    const titles = [...shown].map(({ title }) => title)
    const link = page.executeJavaScript('new Promise(resolve => { openUrlCallback = resolve })')
    for (const notification of shown) notification.emit('click')
    return { titles, link: await link, isFocused: window.isFocused() }
  })
  expect(seen).toEqual({
    titles: ['missed'],
    link: 'orvodesk://router/vude/history?sessionId=missed',
    isFocused: true,
  })
})

test('the tray menu quits a client whose window is hidden', async () => {
  const workspace = await openWorkspace()
  const client = workspace.open()
  await client.written('stage=window-ready')
  await client.evaluate(electron => {
    electron.BrowserWindow.getAllWindows()[0]!.close()
    const { all } = electron.Tray as unknown as { all: Set<TrayIcon> }
    for (const { menu } of all) menu.items.at(-1)!.click()
  })
  expect(await client.ended).toBe(0)
})

test('pages and their cross-origin frames reach a server on this computer', async () => {
  const core = new WebSocketServer({ host: '127.0.0.1', port: 0 })
  core.on('connection', (socket, { headers }) => socket.send(headers.origin!))
  await once(core, 'listening')
  const workspace = await openWorkspace()
  // For Chromium the workspace then lies in the internet, as the real one does.
  const elsewhere = `--ip-address-space-overrides=127.0.0.1:${workspace.port}=public`
  const client = workspace.open({ args: [elsewhere] })
  await client.written('stage=window-ready')
  const device = sampleDevice({ id: 'ab'.repeat(16), type: 4 })
  const answers = await client.evaluate(
    async ({ BrowserWindow }, { port, url }) => {
      const page = BrowserWindow.getAllWindows()[0]!.webContents
      await page.executeJavaScript(`new Promise(resolve => {
        const frame = Object.assign(document.createElement('iframe'), { src: '${url}', onload: resolve })
        document.body.append(frame)
      }).then(() => {})`)
      const connect = `new Promise(resolve => {
        const socket = new WebSocket('ws://127.0.0.1:${port}')
        socket.onmessage = ({ data }) => resolve(data)
        socket.onerror = () => resolve('refused')
      })`
      return Promise.all(
        page.mainFrame.frames.concat(page.mainFrame).map(frame => frame.executeJavaScript(connect)),
      )
    },
    { port: (core.address() as AddressInfo).port, url: device.url },
  )
  core.close()
  expect(answers).toEqual([device.url, 'https://desktop.orvodesk.test'])
})

test('the client reads the remote settings of the workspace', async () => {
  const workspace = await openWorkspace()
  const client = workspace.open()
  await client.written('stage=window-ready')
  const settings = await client.evaluate(async ({ app, net }) => {
    const { createRequire } = process.getBuiltinModule('node:module')
    const load = createRequire(`${app.getAppPath()}/index.js`)
    const { createCloudConfig } = load(
      './src/foundation/cloud-config',
    ) as typeof import('../app/src/foundation/cloud-config.ts')
    const cloud = createCloudConfig({
      fetch: (url, init) => net.fetch(url, init),
      shareEntries: [{ key: 'send' }],
      getSharePrompt: (_key, cloudValue) => cloudValue ?? 'built in',
    })
    return {
      tarn: await cloud.resolveWindowsTarnEntryConfig(),
      inspector: await cloud.resolveWsInspectorAllowlist(),
      prompts: await cloud.resolveSystemSharePrompts(),
    }
  })
  expect(settings).toMatchObject({
    tarn: {
      allowedExtensions: expect.arrayContaining(['pdf', 'txt']),
      quickIssues: [{ title: '总结要点' }],
    },
    inspector: { restricted: false },
    prompts: { send: '请整理这些内容。' },
  })
})
