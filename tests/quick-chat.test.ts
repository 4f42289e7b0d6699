import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { SAMPLE_DEVICES } from '../sandbox/samples.ts'
import { shareClient } from './client.ts'
import { BALL, floatingWindowsOf, pointAt, QUICK_ANSWER } from './floating-windows.ts'

const { workspace, client } = await shareClient({
  platform: 'darwin',
  signedIn: true,
  devices: SAMPLE_DEVICES.slice(1),
})
const { click, hidden, pressShortcut, shown, windowOf } = floatingWindowsOf(client)
const page = await client.devicePage()
await page.click('#ball-context')
await page.waitFor(() => document.querySelector('#ball-state')!.textContent === '已开启')

test("a click on the ball's transparent margin reaches the window below", async () => {
  const ball = await shown(BALL)
  const corner = { x: ball.x + 8, y: ball.y + 8 }
  await client.evaluate(({ mainWindow }, { x, y }) => {
    mainWindow().setPosition(x - 400, y - 300)
    mainWindow().blur()
  }, corner)
  await pointAt(client, corner)
  const reachesMainWindow = await client.evaluate(async ({ user, mainWindow }, point) => {
    await user.click(point)
    return mainWindow().isFocused()
  }, corner)
  expect(reachesMainWindow).toBe(true)
  expect(await windowOf(QUICK_ANSWER)).toBeNull()
})

test('a click on the ball opens quick chat beside it, and the shortcut brings the same page back', async () => {
  await click(BALL, '#ball')
  const ball = await shown(BALL)
  const opened = await shown(QUICK_ANSWER)
  expect(opened).toMatchObject({ x: ball.x - 370, y: ball.y - 238, width: 360, height: 540 })
  const chat = await client.page(QUICK_ANSWER)
  await expect.poll(() => chat.text('#chat-source')).toBe('floating_ball')
  expect(
    await chat.run(
      '[orvoFloatingEntry.windowFrame, Object.isFrozen(orvoFloatingEntry), typeof orvoDesktopBridge]',
    ),
  ).toEqual(['native', true, 'undefined'])

  await chat.run('draft.value = "半句话"')
  await click(QUICK_ANSWER, '#chat-collapse')
  await hidden(QUICK_ANSWER)
  await pressShortcut()
  expect(await shown(QUICK_ANSWER)).toEqual(opened)
  await chat.waitFor('orvoFloatingEntry.currentEntrySource === "shortcut"')
  expect(await chat.run('draft.value')).toBe('半句话')
})

test('the system resizes the window within its limits, and it returns into the work area', async () => {
  const { id } = await shown(QUICK_ANSWER)
  const resize = (bounds: object) =>
    client.evaluate(
      ({ BrowserWindow }, { id, bounds }) => BrowserWindow.fromId(id)!.setBounds(bounds),
      { id, bounds },
    )
  await resize({ width: 2000, height: 100 })
  await expect
    .poll(() => windowOf(QUICK_ANSWER))
    .toMatchObject({ x: 1060, width: 860, height: 426 })
  await resize({ width: 100, height: 540 })
  expect(await windowOf(QUICK_ANSWER)).toMatchObject({ width: 360 })
})

test('quick chat hands its conversation to the main window', async () => {
  await client.evaluate(({ mainWindow }) => mainWindow().hide())
  await click(QUICK_ANSWER, '#chat-open-main')
  await hidden(QUICK_ANSWER)
  expect(await (await client.page()).waitFor('window.__orvoFloatingOpenMainTarget')).toEqual({
    sessionId: 'quick-chat',
    sessionKey: 'sample-session',
  })
  expect(await client.evaluate(({ mainWindow }) => mainWindow().isVisible())).toBe(true)
})

test('the page records another shortcut, which is stored and alone opens quick chat', async () => {
  await client.evaluate(({ mainWindow }) => mainWindow().focus())
  expect(await page.command('BeginEntryShortcutCapture', { token: 'one' })).toMatchObject({
    succ: true,
    registered: false,
  })
  expect(await page.command('SetEntryShortcut', { shortcut: 'Shift+Control+K' })).toEqual({
    succ: true,
    supported: true,
    shortcut: 'Control+Shift+K',
    registered: true,
  })
  const file = path.join(workspace.stateFolder, 'desktop', 'entry-shortcut.json')
  expect(fs.readFileSync(file, 'utf8')).toBe('{"version":1,"shortcut":"Control+Shift+K"}\n')
  expect(
    await client.evaluate(({ globalShortcut }) => globalShortcut.isRegistered('Alt+Space')),
  ).toBe(false)
  await pressShortcut('Control+Shift+K')
  await shown(QUICK_ANSWER)
  await page.command('SetEntryShortcut', { shortcut: 'Alt+Space' })
})

test('the page cannot take its window to a foreign host, nor open another', async () => {
  const chat = await client.page(QUICK_ANSWER)
  const stopped = client.evaluate(
    ({ BrowserWindow }, id) => {
      const { webContents } = BrowserWindow.fromId(id)!
      return new Promise(resolve =>
        webContents.once('will-navigate', event => resolve(event.defaultPrevented)),
      )
    },
    (await shown(QUICK_ANSWER)).id,
  )
  expect(await chat.run('window.open("/") === null')).toBe(true)
  await chat.run('void (location.href = "https://elsewhere.test/")')
  expect(await stopped).toBe(true)
})

test("after a crash, a load that failed offline and an error's page, the next press that opens it brings a new window", async () => {
  const { id } = await shown(QUICK_ANSWER)
  await client.evaluate(
    ({ BrowserWindow }, id) => BrowserWindow.fromId(id)!.webContents.forcefullyCrashRenderer(),
    id,
  )
  await client.written('surface=entry stage=render-process-gone')

  workspace.behaviour.offline = true
  await client.evaluate(({ app }) => {
    const fs = process.getBuiltinModule('node:fs')
    fs.rmSync(`${app.getPath('userData')}/offline-cache`, { recursive: true, force: true })
  })
  await pressShortcut()
  await client.written('surface=entry stage=load-url')
  workspace.behaviour.offline = false

  workspace.behaviour.answers = { '/': { status: 500, body: 'Internal Server Error' } }
  await pressShortcut()
  const { id: idWithError } = await shown(QUICK_ANSWER)
  expect(idWithError).not.toBe(id)
  await pressShortcut()
  await hidden(QUICK_ANSWER)
  workspace.behaviour.answers = {}

  await pressShortcut()
  expect((await shown(QUICK_ANSWER)).id).not.toBe(idWithError)
  await (await client.page(QUICK_ANSWER)).waitFor(
    () => document.querySelector('#chat-context')?.textContent,
  )
})
