/** Files dragged anywhere on the played Windows reach the workspace through the drop card. */
import fs from 'node:fs'
import path from 'node:path'
import { afterEach, expect, test } from 'vitest'
import { loginOf, SAMPLE_DEVICES, SAMPLE_USER } from '../sandbox/samples.ts'
import { openWorkspace, quit, shareClient } from './client.ts'
import { floatingWindowsOf, QUICK_ANSWER } from './floating-windows.ts'

type Events = typeof import('../devshell/platform/win32/libraries/kernel32.events.ts')
type MessageWindows =
  typeof import('../devshell/platform/win32/libraries/user32.message-windows.ts')

const CARD = /drop-card/
const [START, END] = [0x200, 0x201]

const { workspace, client } = await shareClient({
  platform: 'win32',
  packaged: true,
  signedIn: true,
  devices: SAMPLE_DEVICES.slice(1),
})
const { hidden, shown, windowOf } = floatingWindowsOf(client)
const page = await client.devicePage()
await client.written('cloud config enabled=true')
const [report, program] = ['报告.PDF', 'setup.exe'].map(name =>
  path.join(workspace.home, name),
) as [string, string]
for (const file of [report, program]) fs.writeFileSync(file, 'four')
let drag = ''

const encode = (message: object) => Buffer.from(JSON.stringify(message)).toString('base64')
const startOf = (stateEvent: string, exts = ['pdf']) => encode({ type: 'start', stateEvent, exts })
const send = (kind: number, text: string) =>
  client.evaluate(
    ({ standIn }, { kind, text }) =>
      standIn<MessageWindows>('user32.message-windows').sendCopyData(
        'TarnOrvoDeskFileDropMessageClass',
        kind,
        text,
      ),
    { kind, text },
  )
const openEvent = (name: string) =>
  client.evaluate(
    ({ standIn }, name) => void standIn<Events>('kernel32.events').namedEvents.add(name),
    name,
  )

async function startDrag(name: string, exts?: string[]) {
  drag = name
  await openEvent(name)
  expect(await send(START, startOf(name, exts))).toBe(1)
}

const endDrag = (stateEvent = drag) => send(END, encode({ type: 'end', stateEvent }))

/** The drag passes over the hint, which opens the panel. */
async function enterCard(times: number) {
  await client.written('receiver visible')
  await shown(CARD)
  const card = await client.page(CARD)
  await card.waitFor(() => document.querySelector('main')!.dataset.state === 'hint')
  await card.run(() =>
    document.querySelector('#hint')!.dispatchEvent(new DragEvent('dragenter', { bubbles: true })),
  )
  await client.written('receiver expanded', times)
  return card
}

const drop = (files: string[]) =>
  client.evaluate(
    async ({ findFrame, user }, { files, card }) =>
      user.dropFiles(await user.find(findFrame(card)!, '#drop-zone'), files),
    { files, card: CARD },
  )

afterEach(() => drag && endDrag())

test('what is malformed, over or of another type brings no card', async () => {
  expect([
    await send(7, startOf('A')),
    await send(START, '{}'),
    await send(END, startOf('A')),
    await send(START, 'A'.repeat(65_537)),
  ]).toEqual([0, 0, 0, 0])
  await send(START, startOf('over'))
  await client.written('ignore ended drag session=over')
  await startDrag('mixed', ['pdf', 'exe'])
  await client.written('receiver suppressed reason=unsupported-or-config-unavailable')
  expect(await windowOf(CARD)).toBeNull()
})

test('the card appears in the corner, refuses a wrong file, and hands the right one to the main page once', async () => {
  await startDrag('first')
  const { x, y, width, height } = await client.evaluate(
    ({ screen }) => screen.getPrimaryDisplay().workArea,
  )
  expect(await shown(CARD)).toMatchObject({
    x: x + width - 396,
    y: y + height - 204,
    width: 384,
    height: 192,
  })
  const card = await enterCard(1)
  await drop([report, program])
  await expect.poll(() => card.text('#drop-status')).toBe('无法接收这些文件')

  // Quick chat is the configured target, but has no account yet.
  await drop([report])
  await expect.poll(() => card.text('#drop-status')).toBe('已接收 1 个文件')
  await client.written('accepted target=main_window')
  await client.written('[file-drop] delivery acknowledged')
  expect(await page.text('#inbox-files')).toBe('报告.PDF（4 字节）')
  await hidden(CARD)
  const isExposure = (beacon: Record<string, string>) => beacon.block === 'drag_overlay'
  await expect.poll(() => workspace.records.beacons.filter(isExposure)).toHaveLength(1)
})

test('the user is told of dropped files that cannot be read, and the others arrive', async () => {
  const tooLarge = path.join(workspace.home, 'large.pdf')
  fs.writeFileSync(tooLarge, '')
  fs.truncateSync(tooLarge, 2 ** 31)
  await startDrag('unreadable')
  await enterCard(2)
  await drop([tooLarge, report])
  await expect
    .poll(() => client.evaluate(({ user }) => user.dialogs.map(({ title }) => title)))
    .toEqual(['附件接收失败'])
  expect(await page.text('#inbox-files')).toBe('报告.PDF（4 字节）')
  await hidden(CARD)
})

test("a closed card stays away for that drag, and the drag's late end does not close the next card", async () => {
  await startDrag('closed')
  const card = await enterCard(3)
  await card.click('#close-button')
  await hidden(CARD)
  await startDrag('closed')
  await client.written('receiver suppressed dismissed session=closed')

  // The next one is reported by a launch.
  await openEvent('next')
  drag = 'next'
  await workspace.launch('/mdsp', startOf('next'))
  await shown(CARD)
  await endDrag('closed')
  await client.written('receiver ignore stale end session=closed')
  await endDrag()
  await hidden(CARD)
})

test('files that the page has not taken when their account leaves are dropped, and the user is told', async () => {
  await client.evaluate(async ({ session }, login) => {
    const place = { url: 'https://work.orvodesk.test', domain: '.orvodesk.test', secure: true }
    for (const [name, value] of Object.entries(login))
      await session.defaultSession.cookies.set({ ...place, name, value, httpOnly: true })
  }, loginOf(SAMPLE_USER))
  await client.written('[cookie-bridge] started')
  await page.run('void (window.onDesktopFilesDrop = () => new Promise(() => {}))')
  await startDrag('left behind')
  await enterCard(4)
  await drop([report])
  await client.written('stage=callback-start', 3)
  await client.evaluate(async ({ session }) => {
    for (const name of ['Q', 'T'])
      await session.defaultSession.cookies.remove('https://work.orvodesk.test', name)
  })
  await expect
    .poll(() => client.evaluate(({ user }) => user.dialogs.map(({ title }) => title)))
    .toContain('内容未送达')
})

test('with an account the files go to quick chat', async () => {
  await page.click('#ball-context')
  await page.waitFor(() => document.querySelector('#ball-state')!.textContent === '已开启')
  await startDrag('chat')
  await enterCard(5)
  await drop([report])
  const chat = await client.page(QUICK_ANSWER)
  await expect.poll(() => chat.text('#chat-files')).toBe('报告.PDF 4')
  expect(await quit(client)).toBe(0)
  expect(client.output()).toContain('message window disposed')
  drag = ''
})

test('a drag that starts the client shows nothing, and its end starts no client', async () => {
  const cold = await openWorkspace({ platform: 'win32', packaged: true })
  const ended = await cold.launch('/mdep', encode({ type: 'end', stateEvent: 'A' }))
  expect(ended.output).not.toContain('stage=app-ready duration_ms')
  const started = await cold.start({
    args: ['--launch-intent', 'file-drop', '--file-drop-path', report],
  })
  await started.written('receiver suppressed reason=unsupported-or-config-unavailable')
  expect(await started.evaluate(({ mainWindow }) => mainWindow().isVisible())).toBe(false)
})
