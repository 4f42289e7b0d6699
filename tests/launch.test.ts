import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { sampleDevice } from '../sandbox/samples.ts'
import { openWorkspace, quit, until } from './client.ts'

test.for([
  ['darwin', false],
  ['darwin', true],
  ['win32', false],
  ['win32', true],
] as const)(
  'from launch to quit as %s, packaged %s: the launcher opens, and the service hears of it',
  async ([platform, packaged]) => {
    const workspace = await openWorkspace({ platform, packaged })
    workspace.machine.write('registry', {
      'HKCU\\Software\\Orvodesk': { InstallChannel: 'partner01' },
    })
    workspace.machine.write('disk-images', [
      '/Users/a/Downloads/Orvodesk-3.35.0-arm64_partner01.dmg',
    ])
    const client = await workspace.start()
    const page = await client.page()
    expect(await page.text('h1')).toBe('登录欧沃Desk')
    const agent = expect.stringMatching(/\S VELK ORVOCLAW ORVODESK\/3\.35\.0$/)
    expect(await page.run(() => navigator.userAgent)).toEqual(agent)
    const state = await client.evaluate(({ app, mainWindow, session }) => [
      mainWindow().isVisible(),
      session.defaultSession.getUserAgent(),
      app.isPackaged,
    ])
    expect(state).toEqual([true, agent, packaged])

    expect(await quit(client)).toBe(0)
    // Windows gets two seconds to read its registry, which a very busy machine can miss.
    expect(client.log()).toMatch(
      /\[install-channel\] (result=ok channel=partner01|.* reason=registry_query_timeout)/,
    )
    expect(client.log()).not.toContain('not available in devshell')
    const actions = workspace.records.logs.map(record => record.action)
    expect(actions).toContain('desktop_cli')
    expect(actions).toContain('desktop_startup_obs')
  },
)

test('once its parts are released, the client ends: no page can hold it, and no window opens any more', async () => {
  const workspace = await openWorkspace({ platform: 'darwin' })
  const client = await workspace.start()
  const windows = await client.evaluate(async ({ app, BrowserWindow, mainWindow }) => {
    const main = mainWindow()
    const draft = new BrowserWindow()
    await draft.loadURL('about:blank')
    const refuse = `addEventListener('beforeunload', event => event.preventDefault())`
    await draft.webContents.executeJavaScript(refuse, true)
    app.quit() // held while the documents are asked; the next pass begins the release
    return new Promise(resolve =>
      app.once('before-quit', () => {
        main.destroy()
        app.emit('activate')
        resolve(BrowserWindow.getAllWindows().filter(({ id }) => id >= draft.id).length)
      }),
    )
  })
  expect(windows).toBe(1)
  expect(await client.ended).toBe(0)
})

test('a signed-in user starts on the device page, and signing out leads back to the launcher', async () => {
  const workspace = await openWorkspace({ platform: 'win32' })
  const first = await workspace.start()
  const page = await first.page()
  const box_sn = (await page.command('GetDeviceData')).ORVO_SN_SRC
  await page.click('form button')
  await first.devicePage()
  await quit(first)

  const device = sampleDevice({ id: 'ab'.repeat(16), type: 4, box_sn })
  workspace.behaviour.devices = [device]
  workspace.behaviour.answers['/api/vude/my'] = { delayMs: 700 }
  const second = workspace.open()
  await second.written('stage=app-ready duration_ms')
  // If the user clicks the tray icon meanwhile, the launcher must not open.
  await second.evaluate(async ({ Tray: { all } }) => {
    while (!all.size) await new Promise(setImmediate)
    for (const tray of all) tray.emit('double-click')
  })
  await second.written('stage=window-ready')
  const start = await second.page()
  expect(await start.run(() => location.origin)).toBe(device.url)
  await start.run(`void external.AppCmd('', '', 'openHomePage')`)
  await start.waitFor(() => location.origin === 'https://desktop.orvodesk.test')
})

test('an error that nobody caught ends the client, and the service hears of it', async () => {
  const workspace = await openWorkspace({ platform: 'darwin' })
  const client = await workspace.start()
  const fail = (message: string) =>
    client.evaluate((_electron, message) => {
      setImmediate(() => {
        throw new Error(message)
      })
    }, message)
  // This error comes from the network stack, and the client goes on.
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
  const workspace = await openWorkspace({ platform: 'win32' })
  const { code, output } = await workspace.launch('--init-device-identity')
  expect(code).toBe(0)
  const [log] = fs.globSync('logs/**/*.log', { cwd: workspace.stateFolder })
  expect(fs.readFileSync(path.join(workspace.stateFolder, log!), 'utf8')).toContain('entry-to-exit')
  expect(fs.existsSync(path.join(workspace.stateFolder, 'identity', 'device.json'))).toBe(true)
  expect(output).toContain('phase=entry-to-exit')
  expect(output).not.toContain('stage=single-instance')
})

test('a later start hands its arguments over as they were typed and brings the window forward', async () => {
  const workspace = await openWorkspace({ platform: 'darwin' })
  const client = await workspace.start()
  await client.evaluate(({ mainWindow }) => mainWindow().close())
  expect((await workspace.launch('--file-drop-path', 'secret')).code).toBe(0)
  await client.written('[main] show-main-window')
  expect(await client.evaluate(({ mainWindow }) => mainWindow().isVisible())).toBe(true)
  // Found by its source, since a record is sent twice if its confirmation is late.
  const record = await until('the record of the later start', () =>
    workspace.records.logs.find(
      ({ action, ext1 }) => action === 'desktop_cli' && ext1 === 'second-instance',
    ),
  )
  expect(JSON.parse(record.ext!).slice(-2)).toEqual(['--file-drop-path', '[redacted]'])
})

test('without a usable identity the client names the file, ends and replaces nothing', async () => {
  const workspace = await openWorkspace({ platform: 'win32' })
  const file = path.join(workspace.stateFolder, 'identity', 'device.json')
  fs.mkdirSync(path.dirname(file), { recursive: true })
  fs.writeFileSync(file, '{}')
  const client = workspace.open()
  expect(await client.ended).toBe(1)
  expect(client.output()).toContain('[main] bootstrap failed: Error: device_identity_invalid')
  expect(client.output()).toMatch(/\[dialog\] Orvodesk 无法启动\n.*\n.*device\.json\n/)
  expect(fs.readFileSync(file, 'utf8')).toBe('{}')

  fs.rmSync(file)
  await workspace.start() // reports for both
  const results = () =>
    workspace.records.logs
      .filter(({ action }) => action === 'desktop_device_identity_obs')
      .map(({ attr }) => attr)
  await expect.poll(results).toEqual(expect.arrayContaining(['failed', 'created']))
})

test('an installation without its credential library names it and ends', async () => {
  const workspace = await openWorkspace({ platform: 'win32', packaged: true })
  fs.rmSync(path.join(workspace.installation!.coreFolder, 'orvo_credential.dll'))
  const client = workspace.open()
  expect(await client.ended).toBe(1)
  expect(client.output()).toMatch(/\[dialog\] Orvodesk 无法启动\n.*orvo_credential\.dll/)
  expect(fs.readdirSync(workspace.stateFolder)).not.toContain('identity')
})

test('a refused developer option ends the start before there is a window', async () => {
  const workspace = await openWorkspace({ platform: 'darwin' })
  const client = workspace.open({ args: ['--orvodesk-core-addr=example.com:80'] })
  expect(await client.ended).toBe(2)
  expect(client.output().trim()).toBe('--orvodesk-core-addr 必须为本机地址和有效端口')
})

test('a page calls the client, and closing the window it drew leaves the client in the tray, whose menu quits', async () => {
  const workspace = await openWorkspace({ platform: 'win32' })
  const client = await workspace.start()
  const answers = await client.evaluate(async ({ mainWindow }) => {
    const window = mainWindow()
    const ask = (name: string, argument = {}) =>
      window.webContents.executeJavaScript(
        `new Promise(resolve => external.AppCmd('', '', ${JSON.stringify(name)},
          ${JSON.stringify(JSON.stringify(argument))}, '', (status, text) => resolve([status, text])))`,
      )
    return {
      version: await ask('GetVersion'),
      unknown: await ask('constructor'),
      settings: await ask('SetUserConfig', { locale: 'en', theme: 'dark' }),
      stored: await ask('GetUserConfig'),
      closed: await ask('NativeBrowserControl', { cmd: 'window_close' }),
      isVisible: window.isVisible(),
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

  await client.evaluate(({ Tray }) => {
    for (const { menu } of Tray.all) menu!.items.at(-1)!.click()
  })
  expect(await client.ended).toBe(0)
})
