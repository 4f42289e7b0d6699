/** Pages that don't load, stay blank or die: each trouble ends somewhere, and never in an endless reload. */
import { expect, test } from 'vitest'
import type { Client } from '../devshell/driver.ts'
import { hurry, openWorkspace, quit } from './client.ts'

const WORKSPACE = '欧沃Desk 示例工作区'

/** Waits until the main window shows the page with this title. */
const shown = (client: Client, title: string) =>
  client.evaluate(async ({ BrowserWindow }, title) => {
    const { webContents } = BrowserWindow.getAllWindows()[0]!
    while (webContents.getTitle() !== title)
      await new Promise(resolve => webContents.once('page-title-updated', resolve))
  }, title)

const click = (client: Client, button: string) =>
  client.evaluate(({ BrowserWindow }, button) => {
    const { webContents } = BrowserWindow.getAllWindows()[0]!
    void webContents.executeJavaScript(`document.querySelector('${button}').click()`)
  }, button)

test('a start without network waits on the network-error page until the network is back', async () => {
  const workspace = await openWorkspace({ offline: true })
  const client = workspace.open()
  await client.written('createWindow')
  await shown(client, '网络连接异常')
  workspace.behaviour.offline = false
  await click(client, 'button')
  await shown(client, WORKSPACE)
})

test('a first page that never arrives gives way to the recovery page', async () => {
  const workspace = await openWorkspace({ answers: { '/': { hang: true } } })
  const client = workspace.open()
  await hurry(client, 20_000, 2500)
  await client.written('showing recovery page')
  await shown(client, '页面加载失败')
})

test('a blank page is loaded once more, then gives way to the recovery page, which can restart the client', async () => {
  const workspace = await openWorkspace({ pages: 'blank' })
  const client = workspace.open()
  await client.written('stage=window-ready')
  await hurry(client, 20_000)
  const loads = client.evaluate(async ({ BrowserWindow }) => {
    const { webContents } = BrowserWindow.getAllWindows()[0]!
    const loads: string[] = []
    webContents.on('did-navigate', (_event, url) => loads.push(new URL(url).protocol))
    webContents.reload()
    while (loads.at(-1) !== 'file:')
      await new Promise<void>(resolve => webContents.once('did-stop-loading', resolve))
    return loads
  })
  expect(await loads).toEqual(['https:', 'https:', 'file:'])
  const records = workspace.records.logs.filter(({ action }) => action === 'startup_whitescreen')
  expect(records.map(({ attr }) => attr)).toEqual(['blank'])

  workspace.behaviour.pages = 'normal'
  await click(client, '#button_restart')
  const starts = () => client.output().split('stage=window-ready').length - 1
  await expect.poll(starts).toBe(2)
  await shown(client, WORKSPACE)
})

test('a page whose process dies again and again is loaded three times more, then gives way to the recovery page', async () => {
  const workspace = await openWorkspace()
  const client = workspace.open()
  await client.written('stage=window-ready')
  await client.evaluate(async ({ BrowserWindow }) => {
    const { webContents } = BrowserWindow.getAllWindows()[0]!
    for (let reloads = 0; reloads < 3; reloads++) {
      const loaded = new Promise<void>(resolve => webContents.once('did-finish-load', resolve))
      webContents.forcefullyCrashRenderer()
      await loaded
    }
    webContents.forcefullyCrashRenderer()
  })
  await client.written('giving up after repeated crashes')
  await shown(client, '页面加载失败')
  expect(await quit(client)).toBe(0)
})
