import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { openWorkspace } from './client.ts'

test('from launch to quit: the launcher opens, and the service hears of it', async () => {
  const workspace = await openWorkspace()
  const client = workspace.open()
  await client.written('stage=window-ready')
  const page = await client.evaluate(async ({ BrowserWindow }) => {
    const [window] = BrowserWindow.getAllWindows()
    const heading = window!.webContents.executeJavaScript(
      'document.querySelector("h1").textContent',
    )
    return { isVisible: window!.isVisible(), heading: await heading }
  })
  expect(page).toEqual({ isVisible: true, heading: '登录欧沃Desk' })

  await client.evaluate(({ app }) => app.quit())
  expect(await client.ended).toBe(0)
  const actions = workspace.records.logs.map(record => record.action)
  expect(actions).toContain('desktop_cli')
  expect(actions).toContain('desktop_startup_obs')
})

test('a later start hands its arguments over as they were typed and brings the window forward', async () => {
  const workspace = await openWorkspace()
  const client = workspace.open()
  await client.written('stage=window-ready')
  await client.evaluate(({ BrowserWindow }) => BrowserWindow.getAllWindows()[0]!.close())
  const later = workspace.open({ args: ['--import-qt', 'c2VjcmV0'] })
  expect(await later.ended).toBe(0)
  await client.written('[main] show-main-window')
  expect(
    await client.evaluate(({ BrowserWindow }) => BrowserWindow.getAllWindows()[0]!.isVisible()),
  ).toBe(true)
  await expect.poll(() => launchRecords(workspace.records.logs)).toHaveLength(2)
  const [, record] = launchRecords(workspace.records.logs)
  expect(JSON.parse(record!.ext!).slice(-2)).toEqual(['--import-qt', '[redacted]'])
})

const launchRecords = (logs: Record<string, string>[]) =>
  logs.filter(({ action }) => action === 'desktop_cli')

test('without a usable identity the client ends with one clear line and replaces nothing', async () => {
  const workspace = await openWorkspace()
  const file = path.join(workspace.stateFolder, 'identity', 'device.json')
  fs.mkdirSync(path.dirname(file), { recursive: true })
  fs.writeFileSync(file, '{}')
  const client = workspace.open()
  expect(await client.ended).toBe(1)
  expect(client.output()).toContain('[main] bootstrap failed: Error: device_identity_invalid')
  expect(fs.readFileSync(file, 'utf8')).toBe('{}')
})

test('a refused developer option ends the start before there is a window', async () => {
  const workspace = await openWorkspace()
  const client = workspace.open({ args: ['--orvodesk-core-addr=example.com:80'] })
  expect(await client.ended).toBe(2)
  expect(client.output().trim()).toBe('--orvodesk-core-addr 必须为本机地址和有效端口')
})

test('a page calls the client, and closing the window it drew leaves the client in the tray', async () => {
  const workspace = await openWorkspace()
  const client = workspace.open()
  await client.written('stage=window-ready')
  const answers = await client.evaluate(async ({ BrowserWindow }) => {
    const [window] = BrowserWindow.getAllWindows()
    const ask = (name: string, argument = {}) =>
      window!.webContents.executeJavaScript(
        `new Promise(resolve => external.AppCmd('', '', ${JSON.stringify(name)},
          ${JSON.stringify(JSON.stringify(argument))}, '', (status, text) => resolve([status, text])))`,
      )
    return {
      version: await ask('GetVersion'),
      unknown: await ask('constructor'),
      settings: await ask('SetUserConfig', { locale: 'en', theme: 'dark' }),
      stored: await ask('GetUserConfig'),
      closed: await ask('NativeBrowserControl', { cmd: 'window_close' }),
      isVisible: window!.isVisible(),
    }
  })
  expect(answers).toEqual({
    version: [0, '3.35.0.0'],
    unknown: [0, ''],
    settings: [0, '{"succ":true}'],
    stored: [0, '{"succ":true,"config":{"locale":"en"}}'],
    closed: [0, '{"succ":true}'],
    isVisible: false,
  })
})
