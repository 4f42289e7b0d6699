/** Hold-to-talk as macOS. */
import { expect, test } from 'vitest'
import { deviceShell } from '../sandbox/pages.ts'
import { html } from '../sandbox/routes.ts'
import { LOCAL_CARD, SPOKEN, shareVoiceClient } from './voice.ts'

type IoKit = typeof import('../devshell/platform/darwin/libraries/iokit.ts')
type Carbon = typeof import('../devshell/platform/darwin/libraries/carbon.ts')
type CoreFoundation = typeof import('../devshell/platform/darwin/libraries/corefoundation.ts')
const [C, RIGHT_OPTION] = [0x06, 0xe6]

const voice = await shareVoiceClient('darwin')
const { workspace, client, page, speak, closed, shown, lines } = voice
const setKey = (key: number | 'Fn', isDown: boolean) =>
  client.evaluate(({ standIn }, { key, isDown }) => standIn<IoKit>('iokit').setKey(key, isDown), {
    key,
    isDown,
  })
const choose = (shortcut: string) => page.command('SetVoiceShortcut', { shortcut })
const isEscapeTaken = () =>
  client.evaluate(({ globalShortcut }) => globalShortcut.isRegistered('Escape'))
const countHeld = () =>
  client.evaluate(({ standIn }) => ({
    objects: standIn<CoreFoundation>('corefoundation').countRetained(),
    callbacks: standIn<IoKit>('iokit').countCallbacks(),
  }))

test('holding Fn records, its release sends the text, and Escape is taken only meanwhile', async () => {
  const id = await speak(() => setKey('Fn', true))
  expect(await isEscapeTaken()).toBe(true)
  await setKey('Fn', false)
  await closed(id)
  expect([await voice.sentMessages(), await isEscapeTaken()]).toEqual([[SPOKEN], false])
})

test('a press before a page is warm shows the preparing card, and Escape closes it', async () => {
  const { hostname, pathname } = new URL(await page.run(() => location.href))
  let isPageHeld = true
  await voice.warmPage()
  workspace.route(`GET ${hostname}${pathname}`, () =>
    isPageHeld ? undefined : html(deviceShell(workspace.behaviour)),
  )
  await client.evaluate(({ powerMonitor, standIn }) => {
    powerMonitor.emit('suspend') // closes the page that waits for the next press
    powerMonitor.emit('resume')
    standIn<IoKit>('iokit').setKey('Fn', true)
  })
  const { id } = await shown(LOCAL_CARD)
  const card = await client.page(LOCAL_CARD)
  await expect.poll(() => card.text('#status')).toBe('准备麦克风')
  isPageHeld = false
  await voice.pressShortcut('Escape')
  await closed(id)
  await setKey('Fn', false)
})

test('a keyboard that goes interrupts the hold, and one without Fn is tried again without a leak', async () => {
  const before = await countHeld()
  const id = await speak(() => setKey('Fn', true))
  await client.evaluate(({ standIn }) => {
    standIn<IoKit>('iokit').unplugAll()
    standIn<IoKit>('iokit').plugIn({ hasFn: false })
  })
  await shown(LOCAL_CARD)
  expect(lines('failed').at(-1)).toContain('code=INTERRUPTED')
  expect(await isEscapeTaken()).toBe(false)
  await client.evaluate(({ BrowserWindow }, id) => {
    const card = BrowserWindow.fromId(id)!
    card.focus()
    card.webContents.sendInputEvent({ type: 'keyDown', keyCode: 'Escape' })
  }, id)
  await closed(id)

  await client.evaluate(({ powerMonitor }) => {
    powerMonitor.emit('suspend')
    for (let round = 0; round < 5; round++) powerMonitor.emit('resume')
  })
  expect(lines('Fn input unavailable')).toEqual([expect.stringContaining('FN_DEVICE_UNAVAILABLE')])
  expect(await voice.lastNotice()).toContain('请连接 Apple 键盘')
  expect(await countHeld()).toEqual({
    objects: before.objects - 1,
    callbacks: before.callbacks - 3,
  })
})

test('the settings capture a modifier, whose hold a chord cancels', async () => {
  await client.evaluate(({ mainWindow }) => mainWindow().focus())
  await page.click('#voice-capture')
  await expect.poll(() => page.text('#voice-shortcut')).toContain('请按一下')
  await setKey(RIGHT_OPTION, true)
  await setKey(RIGHT_OPTION, false)
  await expect.poll(() => page.text('#voice-shortcut')).toBe('Alt')
  await page.click('#ball-context')

  const id = await speak(() => setKey(RIGHT_OPTION, true))
  await setKey(C, true)
  await closed(id)
  for (const key of [C, RIGHT_OPTION]) await setKey(key, false)
  expect(lines('submit')).toHaveLength(1)
})

test("a combination's release comes through Carbon, and that of another hot key is passed on", async () => {
  const setHotKey = (keys: string, isDown: boolean) =>
    client.evaluate(
      ({ standIn }, { keys, isDown }) => standIn<Carbon>('carbon').setHotKey(keys, isDown),
      { keys, isDown },
    )
  await choose('Control+V')
  const id = await speak(() => setHotKey('Control+V', true))
  expect([await setHotKey('Control+X', false), await setHotKey('Control+V', false)]).toEqual([
    false,
    true,
  ])
  await closed(id)
  expect(await voice.sentMessages()).toHaveLength(2)
})

test('the permission is asked for only after a click on its notice', async () => {
  workspace.machine.write('input-monitoring', false)
  expect(await choose('Fn')).toMatchObject({ error: { code: 'SHORTCUT_UNAVAILABLE' } })
  expect(workspace.machine.calls('permission-prompt')).toEqual([])
  const seen = await client.evaluate(({ Notification, shell }) => {
    const notice = [...Notification.shown].at(-1)!
    notice.emit('click')
    notice.emit('failed', {}, 'turned off')
    return shell.opened.at(-1)
  })
  expect(seen).toContain('Privacy_ListenEvent')
  const lastDialog = () => client.evaluate(({ user }) => user.dialogs.at(-1))
  await expect
    .poll(lastDialog)
    .toMatchObject({ title: '开启单键语音快捷键', windowId: expect.any(Number) })
  expect(workspace.machine.calls('permission-prompt')).toEqual([['input-monitoring']])
})
