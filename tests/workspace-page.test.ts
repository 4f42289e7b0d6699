/** What workspace pages can do in the client but not in a browser. */
import { once } from 'node:events'
import type { AddressInfo } from 'node:net'
import { expect, test } from 'vitest'
import { WebSocketServer } from 'ws'
import { sampleDevice } from '../sandbox/samples.ts'
import { hurry, shareClient } from './client.ts'

const WORK_SITE = 'https://work.orvodesk.test'

const { client } = await shareClient({
  platform: 'darwin',
  // So that Chromium takes the workspace for a site of the internet, which the real one is.
  prepare: ({ args, port }) => args.push(`--ip-address-space-overrides=127.0.0.1:${port}=public`),
})
await client.show(WORK_SITE) // the entry site has no tasks

test('a finished task calls the user once, unless the user is there, and a click opens it', async () => {
  const seen = await client.evaluate(async ({ mainWindow, Notification: { shown } }) => {
    const window = mainWindow()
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
    const titles = [...shown].map(notification => Reflect.get(notification, 'title'))
    // As while the page still loads. The newer of two clicks counts.
    await page.executeJavaScript('openUrlCallback = undefined')
    for (const notification of shown) notification.emit('click')
    const link = page.executeJavaScript('new Promise(resolve => { openUrlCallback = resolve })')
    return { titles, link: await link, isFocused: window.isFocused() }
  })
  expect(seen).toEqual({
    titles: ['missed'],
    link: 'orvodesk://router/vude/history?sessionId=missed',
    isFocused: true,
  })
})

test('a new task replaces an older choice that could not be shown yet', async () => {
  const links = await client.evaluate(async ({ mainWindow, Notification: { shown }, Tray }) => {
    const page = mainWindow().webContents
    await page.executeJavaScript('openUrlCallback = undefined')
    for (const notification of shown) notification.emit('click')
    const [tray] = Tray.all
    tray!.emit('right-click')
    const { items } = (tray!.menu ?? tray!.shownMenu)!
    items.find(({ label }) => label === '新建任务')!.click()
    return page.executeJavaScript(`new Promise(resolve => {
      const links = []
      openUrlCallback = link => links.push(link)
      setTimeout(resolve, 1000, links)
    })`)
  })
  expect(links).toEqual([])
})

test('pages and their cross-origin frames reach a server on this computer', async () => {
  const core = new WebSocketServer({ host: '127.0.0.1', port: 0 })
  core.on('connection', (socket, { headers }) => socket.send(headers.origin!))
  await once(core, 'listening')
  const device = sampleDevice({ id: 'ab'.repeat(16), type: 4 })
  const answers = await client.evaluate(
    async ({ mainWindow }, { port, url }) => {
      const page = mainWindow().webContents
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
  expect(answers).toEqual([device.url, WORK_SITE])
})

test('the client reads the remote settings of the workspace', async () => {
  const settings = await client.evaluate(async ({ load, net }) => {
    const { createCloudConfig } = load<typeof import('../app/src/foundation/cloud-config.ts')>(
      'src/foundation/cloud-config',
    )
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

test('a workspace whose inner page stays silent gives way to the recovery page', async () => {
  await hurry(client, { CHILD_HANDSHAKE_TIMEOUT_MS: 100 })
  await client.evaluate(({ mainWindow }) => {
    mainWindow()
      .loadURL('https://work.orvodesk.test/vude?vm_id=1')
      .catch(() => {})
  })
  await client.written('[main] recovery page shown succ=true')
})
