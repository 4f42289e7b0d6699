/*
 * Drives the floating ball with clicks, drags and keys, and checks which chat, menu or main window
 * reacts. The helpers look windows up by page address in the main process, wait until they are
 * visible and then act inside them. Nearly all tests share one client, and with it the account
 * context, the open chats and the ball's settings file. They therefore depend on their order: the
 * context that one test sets decides which chat a click opens in a later one. The last test starts
 * a client of its own, as macOS.
 */
import { execFileSync } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { sampleAction, sampleContext } from '../app/src/floating-ball/settings/samples.fixture.ts'
import { SAMPLE_DEVICES } from '../sandbox/samples.ts'
import { type Client, openWorkspace, quit, shareClient, until } from './client.ts'
import { ENTRY } from './login.ts'

const BALL = /ball\.html$/
const MENU = /menu\.html$/
const ANONYMOUS_CHAT = /^https:\/\/desktop\..*floating_work/
const ACCOUNT_CHAT = /\.work\.orvodesk\.test.*floating_/

// Quick chat opens only on a desktop device's page.
const { workspace, client } = await shareClient({
  platform: 'win32',
  signedIn: true,
  devices: SAMPLE_DEVICES.slice(1),
})
const page = await client.devicePage()

/** The window whose own page has this address, or null. */
const windowOf = (address: RegExp, of: Client = client) =>
  of.evaluate(({ BrowserWindow }, address) => {
    const found = BrowserWindow.getAllWindows().find(({ webContents }) =>
      address.test(webContents.getURL()),
    )
    // A window that is still loading counts as absent. So null can mean either, and a result
    // always describes a page that has finished loading.
    return found?.webContents.isLoading() === false
      ? { id: found.id, isVisible: found.isVisible(), ...found.getBounds() }
      : null
  }, address)

const shown = (address: RegExp, of: Client = client) =>
  until(`a window on ${address}`, async () => {
    // A hidden window gives undefined, which keeps until waiting; callers get the bounds of a
    // window that can be seen.
    const window = await windowOf(address, of)
    return window?.isVisible ? window : undefined
  })

async function click(address: RegExp, selector: string, button: 'left' | 'right' = 'left') {
  // Without this wait the frame might not exist yet, and the lookup below relies on finding it.
  await shown(address)
  await client.evaluate(
    async ({ user, findFrame }, { address, selector, button }) =>
      user.click(await user.find(findFrame(address)!, selector), { button }),
    { address, selector, button },
  )
}

async function chooseFromMenu(action: string) {
  // The menu is a window of its own with its own address, so the second click waits for it to
  // appear.
  await click(BALL, '#ball', 'right')
  await click(MENU, `[data-action=${action}]`)
}

async function dragBallTo(to: { x: number; y: number }) {
  // The pointer goes down 32 pixels inside the window's corner and moves to the same offset from
  // the target, so the corner itself lands on the target. For 464, 244 the pointer ends at 496,
  // 276.
  const { x, y } = await shown(BALL)
  await client.evaluate(({ user }, point) => user.press(point), { x: x + 32, y: y + 32 })
  await (await client.page(BALL)).run('floatingBall.getState()') // returns only after the press has arrived
  await client.evaluate(({ user }, point) => user.moveTo(point), { x: to.x + 32, y: to.y + 32 })
  // The button is released only once the window has arrived, so that the drop is made at the final
  // place.
  await expect.poll(() => windowOf(BALL)).toMatchObject(to)
  await client.evaluate(({ user }) => user.release())
}

/**
 * Sends the account context as the page does, without a real login, and returns the command's
 * answer. Extra fields replace those of the sample.
 */
const signIn = (userId: string, fields: object = {}) =>
  page.command('SetFloatingBallContext', sampleContext({ userId, ...fields }))
const settingsText = () =>
  fs.readFileSync(path.join(workspace.stateFolder, 'desktop', 'floating-ball.json'), 'utf8')

test('before any context the ball opens the anonymous work page, and a second click hides it', async () => {
  expect(await page.run('orvoFloatingBallHost')).toEqual({ apiVersion: 1, platform: 'win32' })
  await click(BALL, '#ball')
  await shown(ANONYMOUS_CHAT)
  await expect
    .poll(async () => (await client.page(ANONYMOUS_CHAT)).text('#chat-context'))
    .toBe('open')
  await click(BALL, '#ball')
  await expect.poll(() => windowOf(ANONYMOUS_CHAT)).toMatchObject({ isVisible: false })
})

test('a double click opens quick chat, and its second click does not close it', async () => {
  // Both clicks are sent from one call, so no round trip between test and client can stretch the
  // pause between them. If the second counted as a separate click, it would hide the chat and the
  // wait for it below would fail.
  await client.evaluate(async ({ user, findFrame }, ball) => {
    const point = await user.find(findFrame(ball)!, '#ball')
    await user.click(point)
    await user.click(point, { clickCount: 2 })
  }, BALL)
  await (await client.page(BALL)).run('floatingBall.getState()') // returns only after both clicks have arrived
  await shown(ANONYMOUS_CHAT)
  await click(BALL, '#ball')
  await expect.poll(() => windowOf(ANONYMOUS_CHAT)).toMatchObject({ isVisible: false })
})

test("with the page's context the menu opens quick chat on the device, for the configured action", async () => {
  await workspace.launch('--launch-intent=invoke_client_big') // waits for the account
  await page.click('#ball-context')
  await expect.poll(() => page.text('#ball-state')).toBe('已开启')
  await expect.poll(() => page.text('#ball-action')).toBe('open invoke_client_big')
  await chooseFromMenu('open_entry')
  await shown(ACCOUNT_CHAT)
  await expect
    .poll(async () => (await client.page(ACCOUNT_CHAT)).text('#chat-context'))
    .toBe('open invoke_client_small')
  expect(await windowOf(MENU)).toBeNull()
  // Both patterns are tested on the same request, so the event has to carry this account's id.
  await until('the product event', () =>
    workspace.requests.some(({ url }) => /open_chat/.test(`${url}`) && /10001/.test(`${url}`)),
  )
})

test("the menu takes a menu's keys, and Escape closes it", async () => {
  await click(BALL, '#ball', 'right')
  await shown(MENU)
  const menu = await client.page(MENU)
  // The key goes to whichever window has the focus, so this also requires that the menu took it
  // when it opened.
  const press = (keyCode: string) =>
    client.evaluate(
      ({ BrowserWindow }, keyCode) =>
        BrowserWindow.getFocusedWindow()!.webContents.sendInputEvent({ type: 'keyDown', keyCode }),
      keyCode,
    )
  const focused = () => menu.run('document.activeElement.dataset.action')
  await expect.poll(focused).toBe('open_main')
  // Each step starts from the entry that the previous one focused. Up on the first entry wraps to
  // the last, and Down on the last wraps back to the first.
  for (const [key, action] of [
    ['Up', 'disable'],
    ['Down', 'open_main'],
    ['Down', 'open_entry'],
    ['End', 'disable'],
    ['Home', 'open_main'],
  ] as const) {
    await press(key)
    await expect.poll(focused).toBe(action)
  }
  await press('Escape')
  await expect.poll(() => windowOf(MENU)).toBeNull()
})

test('a large-window launch and a large-window click reach the main window as actions', async () => {
  // An earlier test left the same text here. Unless it is cleared, the poll below would pass
  // before the launch has had any effect.
  await page.run("document.querySelector('#ball-action').textContent = ''")
  await workspace.launch('--launch-intent=invoke_client_big')
  await expect.poll(() => page.text('#ball-action')).toBe('open invoke_client_big')
  expect(await windowOf(ACCOUNT_CHAT)).toMatchObject({ isVisible: false })

  // Gives the small action a large window, so the click on the ball has to end in the main window
  // instead of a chat.
  await signIn('10001', {
    importActions: [sampleAction('invoke_client_small', { windowMode: 'large' })],
  })
  await click(BALL, '#ball')
  await expect.poll(() => page.text('#ball-action')).toBe('open invoke_client_small')
  expect(await page.run('orvoDesktopImport.getLaunchContext()')).toEqual({
    ok: true,
    value: { type: 'open' },
  })
  // The same question from the anonymous chat is refused: the launch context is for the main
  // window's page, not for this one.
  expect(
    await (await client.page(ANONYMOUS_CHAT)).run('orvoDesktopImport.getLaunchContext()'),
  ).toEqual({
    ok: false,
    code: 'PERMISSION_DENIED',
  })
})

test("another account drops the last one's chat, and each finds the ball where it dropped it", async () => {
  await signIn('ann')
  expect(await windowOf(ACCOUNT_CHAT)).toBeNull()
  expect(await windowOf(ANONYMOUS_CHAT)).not.toBeNull()
  const annsPlace = { x: 464, y: 244 }
  await dragBallTo(annsPlace)
  // The place is stored as a share of the free room, not in pixels. With 64 pixels taken off for
  // the ball, (1920 - 64) × 0.25 = 464.
  await until("ann's place in the file", () => settingsText().includes('"xRatio": 0.25'))
  expect(await windowOf(ACCOUNT_CHAT)).toBeNull() // the drag didn't count as a click

  await signIn('10001')
  expect(await shown(BALL)).not.toMatchObject(annsPlace)
  await signIn('ann')
  expect(await shown(BALL)).toMatchObject(annsPlace)
  // The account's id must not appear in the file as plain text, although its place is kept there
  // per account.
  expect(settingsText()).not.toContain('"ann"')
})

test('the ball stays on screen when its display goes', async () => {
  await client.evaluate(({ screen }) =>
    screen.setDisplays([{ id: 2, bounds: { x: 4000, y: 0, width: 1264, height: 904 } }]),
  )
  // The stored share is applied to the new display: 4000 + (1264 - 64) × 0.25 = 4300.
  await expect.poll(() => windowOf(BALL)).toMatchObject({ x: 4300, y: 200 })
  // Brings the first display back, both to see the ball return to 464 and because later tests use
  // the same client.
  await client.evaluate(({ screen }) =>
    screen.setDisplays([{ id: 1, bounds: { x: 0, y: 0, width: 1920, height: 1080 } }]),
  )
  await expect.poll(() => windowOf(BALL)).toMatchObject({ x: 464 })
})

test('a crashed ball is reported, and replaced at the next reconcile', async () => {
  // A replacement has the same address, so only the window's id can show that it is a new one.
  const { id } = await shown(BALL)
  await client.evaluate(
    ({ BrowserWindow }, id) => BrowserWindow.fromId(id)!.webContents.forcefullyCrashRenderer(),
    id,
  )
  await expect
    .poll(() => page.command('GetFloatingBallSettings'))
    .toMatchObject({ state: { runtimeStatus: 'failed', errorCode: 'UNAVAILABLE' } })
  expect(await signIn('ann')).toMatchObject({ succ: true, state: { runtimeStatus: 'ready' } })
  expect((await shown(BALL)).id).not.toBe(id)
  expect(await (await client.page(BALL)).run('floatingBall.getState()')).toMatchObject({ ok: true })
})

// Hiding leaves the ball enabled and only sets a flag until the restart, while disabling turns the
// setting itself off. Enabling from the page undoes either, which also gives the next test its
// ball back.
test.each([
  ['hide', { hiddenUntilRestart: true, ballEnabled: true }],
  ['disable', { hiddenUntilRestart: false, ballEnabled: false }],
])("the menu's %s takes the ball away until the page turns it on", async (action, state) => {
  await chooseFromMenu(action)
  await expect.poll(() => windowOf(BALL)).toBeNull()
  expect(await page.command('GetFloatingBallSettings')).toMatchObject({ state })
  expect(await page.command('SetFloatingBallSettings', { enabled: true })).toMatchObject({
    succ: true,
    saved: true,
  })
  await shown(BALL)
})

// The cases are JSON that breaks off, a number where a boolean belongs, and an array in place of
// an object. Each has to come back as an ordinary answer with the same code.
test.each([
  ['SetFloatingBallContext', '{'],
  ['SetFloatingBallSettings', '{"enabled":1}'],
  ['SetEntryShortcut', '[]'],
])('%s refuses %s', async (command, text) => {
  expect(await page.command(command, text)).toEqual({
    succ: false,
    error: { code: 'INVALID_ARGUMENT' },
  })
})

test("a sign-out drops the account's chat, and the anonymous one is still there", async () => {
  // Remembered to prove at the end that the very same window survived the sign-out, and was not
  // closed and opened again.
  const anonymous = await windowOf(ANONYMOUS_CHAT)
  await click(BALL, '#ball')
  await shown(ACCOUNT_CHAT)
  await (await client.show(ENTRY)).command('ClearOrvoDeskAuthCookies')
  await expect.poll(() => windowOf(ACCOUNT_CHAT)).toBeNull()
  await expect
    .poll(async () => (await client.page()).command('GetFloatingBallSettings'))
    .toMatchObject({
      state: { available: true, imageHandoffAvailable: false, runtimeStatus: 'ready' },
    })
  await click(BALL, '#ball')
  expect((await shown(ANONYMOUS_CHAT)).id).toBe(anonymous?.id)
})

test('as macOS, the ball with its slow and damaged settings file holds up neither the window nor the quit', async () => {
  const mac = await openWorkspace({ platform: 'darwin' })
  const settingsFile = path.join(mac.stateFolder, 'desktop', 'floating-ball.json')
  fs.mkdirSync(path.dirname(settingsFile), { recursive: true })
  execFileSync('mkfifo', [settingsFile]) // whoever reads it waits until something is written
  const started = await mac.start()
  const page = await started.page()
  // Not awaited here: the settings cannot be read until the write below, so waiting for this
  // answer first would block the test for good.
  const early = page.command('GetFloatingBallSettings')
  await page.command('GetOvcoreLifecycleStatus') // by then both commands have arrived in the main process
  // Opening a pipe for writing waits for a reader, so this returns only if the client is reading
  // the file. The text breaks off in the middle, which makes the slow file a damaged one too.
  fs.writeFileSync(settingsFile, '{"version":4,"prof')
  expect(await early).toMatchObject({ state: { available: true, runtimeStatus: 'ready' } })
  await shown(BALL, started)
  await (await started.page(BALL)).click('#ball')
  await shown(ANONYMOUS_CHAT, started)
  expect(await quit(started)).toBe(0)
})
