import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { sampleDevice } from '../sandbox/samples.ts'
import { hurry, openWorkspace } from './client.ts'

test('from launch to quit: the launcher opens, and the service hears of it', async () => {
  const workspace = await openWorkspace()
  const client = workspace.open()
  await client.written('stage=window-ready')
  const page = await client.evaluate(async ({ BrowserWindow, session }) => {
    const [window] = BrowserWindow.getAllWindows()
    const heading = window!.webContents.executeJavaScript(
      'document.querySelector("h1").textContent',
    )
    const agent = await window!.webContents.executeJavaScript('navigator.userAgent')
    const agents = [agent, session.defaultSession.getUserAgent()]
    return { isVisible: window!.isVisible(), heading: await heading, agents }
  })
  const agent = expect.stringMatching(/\S VELK ORVOCLAW ORVODESK\/3\.35\.0$/)
  expect(page).toEqual({ isVisible: true, heading: '登录欧沃Desk', agents: [agent, agent] })

  await client.evaluate(({ app }) => app.quit())
  expect(await client.ended).toBe(0)
  const actions = workspace.records.logs.map(record => record.action)
  expect(actions).toContain('desktop_cli')
  expect(actions).toContain('desktop_startup_obs')
})

test('once released, the client ends: no page holds it, and nothing opens any more', async () => {
  const workspace = await openWorkspace()
  const client = workspace.open()
  await client.written('stage=window-ready')
  const windows = await client.evaluate(async ({ app, BrowserWindow }) => {
    const [main] = BrowserWindow.getAllWindows()
    const draft = new BrowserWindow()
    await draft.loadURL('about:blank')
    const refuse = `addEventListener('beforeunload', event => event.preventDefault())`
    await draft.webContents.executeJavaScript(refuse, true)
    app.quit()
    main!.destroy()
    app.emit('activate')
    return BrowserWindow.getAllWindows().length
  })
  expect(windows).toBe(1)
  expect(await client.ended).toBe(0)
})

test('a signed-in user starts on the device page, and signing out leads back to the launcher', async () => {
  const workspace = await openWorkspace()
  const first = workspace.open()
  await first.written('stage=window-ready')
  const box_sn = await first.evaluate(async ({ BrowserWindow }) => {
    const page = BrowserWindow.getAllWindows()[0]!.webContents
    const device = await page.executeJavaScript(
      `new Promise(resolve =>
        external.AppCmd('', '', 'GetDeviceData', '', '', (_status, text) => resolve(text)))`,
    )
    const isLoggedIn = new Promise<void>(resolve => page.once('did-finish-load', () => resolve()))
    void page.executeJavaScript('document.querySelector("form button").click()')
    await isLoggedIn
    return JSON.parse(device).ORVO_SN_SRC
  })
  await first.evaluate(({ app }) => app.quit())
  await first.ended

  const device = sampleDevice({ id: 'ab'.repeat(16), type: 4, box_sn })
  workspace.behaviour.devices = [device]
  workspace.behaviour.answers['/api/vude/my'] = { delayMs: 700 }
  const second = workspace.open()
  await second.written('stage=app-ready')
  // An impatient click on the tray icon must not open the launcher meanwhile.
  await second.evaluate(async ({ Tray }) => {
    const { all } = Tray as unknown as { all: Set<{ emit(name: 'double-click'): void }> }
    while (!all.size) await new Promise(setImmediate)
    for (const tray of all) tray.emit('double-click')
  })
  await second.written('stage=window-ready')
  const places = await second.evaluate(async ({ BrowserWindow }) => {
    const page = BrowserWindow.getAllWindows()[0]!.webContents
    const start = page.getURL()
    const isHome = new Promise<void>(resolve => page.once('did-finish-load', () => resolve()))
    void page.executeJavaScript(`void external.AppCmd('', '', 'openHomePage')`)
    await isHome
    return [start, page.getURL()].map(url => new URL(url).origin)
  })
  expect(places).toEqual([device.url, 'https://desktop.orvodesk.test'])
})

test('a workspace whose inner page stays silent gives way to the recovery page', async () => {
  const workspace = await openWorkspace()
  const client = workspace.open()
  await client.written('stage=window-ready')
  await hurry(client, 20_000)
  await client.evaluate(({ BrowserWindow }) => {
    const [window] = BrowserWindow.getAllWindows()
    window!.loadURL('https://work.orvodesk.test/vude?vm_id=1').catch(() => {})
  })
  await client.written('[main] recovery page shown succ=true')
})

test('an error that nobody caught ends the client, and the service hears of it', async () => {
  const workspace = await openWorkspace()
  const client = workspace.open()
  await client.written('stage=window-ready')
  const fail = (message: string) =>
    client.evaluate((_shell, message) => {
      setImmediate(() => {
        throw new Error(message)
      })
    }, message)
  // This one comes from the network stack, and the client lives on.
  await fail('Cannot convert argument to a ByteString')
  await client.written('[uncaughtException]')
  await fail('x'.repeat(600))
  expect(await client.ended).toBe(1)

  workspace.open() // brings what the first one had no time for
  const errors = () =>
    workspace.records.logs
      .filter(({ action }) => action === 'uncaught_exception')
      .map(({ attr, ext }) => `${attr} ${ext!.length}`)
  const expected = expect.arrayContaining(['bytestring 39', 'other 500'])
  await expect.poll(errors).toEqual(expected)
})

test('a command of the installer is answered before there is a client', async () => {
  const workspace = await openWorkspace()
  const client = workspace.open({ args: ['--init-device-identity'] })
  expect(await client.ended).toBe(process.platform === 'win32' ? 0 : 20)
  expect(client.output()).toContain('phase=entry-to-exit')
  expect(client.output()).not.toContain('stage=single-instance')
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
  expect(workspace.records.logs.map(record => record.action)).toContain('desktop_cli')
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
