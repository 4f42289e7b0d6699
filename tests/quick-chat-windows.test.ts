import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import type { WindowManager } from '../app/src/floating-ball/contracts.ts'
import type { LaunchContext } from '../app/src/floating-ball/records.ts'
import { SAMPLE_DEVICES } from '../sandbox/samples.ts'
import { shareClient } from './client.ts'
import { BALL, floatingWindowsOf, QUICK_ANSWER, WORK_CHAT } from './floating-windows.ts'

const { workspace, client } = await shareClient({
  platform: 'win32',
  signedIn: true,
  devices: SAMPLE_DEVICES.slice(1),
})
const { hidden, shown, windowOf } = floatingWindowsOf(client)
const devicePage = await client.devicePage()
const origin = await devicePage.run<string>('location.origin')
const dropped = path.join(workspace.home, '报告.txt')
fs.writeFileSync(dropped, 'dropped')

// The tests play the controller: a window manager of their own, as on Windows 10, takes over the pages' messages.
await client.evaluate(({ ipcMain, load }, origin) => {
  const handle = (name: string, handler: never) => {
    ipcMain.removeHandler(name)
    ipcMain.handle(name, handler)
  }
  const on = (name: string, listener: never) => ipcMain.removeAllListeners(name).on(name, listener)
  type Loaded = Record<string, (...args: unknown[]) => WindowManager>
  const handlers = load<Loaded>('src/lib/message-handlers').createMessageHandlers!({ handle, on })
  const givePageArguments = load<Loaded>('src/window/page-arguments').createPageArguments!(handlers)
  const ignore = () => {}
  process.getBuiltinModule('node:os').release = () => '10.0.19045'
  const manager = load<Loaded>('root/floating/floating-windows').makeFloatingWindows!(
    {
      givePageArguments,
      handlers,
      resolvePath: (file: string) => file,
      noteOpening: () => () => true,
    },
    {
      quickChatUrl: () => `${origin}/?orvodesk_surface=floating_qa`,
      onGetLaunchContext: () => ({ type: 'open' }),
      getState: () => ({}),
      onVoiceCommand: () => ({ ok: true }),
      onWindowUnavailable: ignore,
      reportProductEvent: ignore,
      log: console.log,
    },
  )
  manager.start()

  /** The service's side writes to the output what it receives. */
  function handOver(requestId: string, key = 'binding') {
    const context = { type: 'image_handoff', requestId, fileToken: 'provisional' } as const
    return manager.openImageHandoff(
      context,
      { key, url: `${origin}/`, isValid: () => true },
      {
        onPrepareImageHandoff: async () => ({
          ok: true,
          context: { ...context, fileToken: `token of ${requestId}` },
        }),
        onConsumeImageHandoff: () => ({ ok: true, bytes: Buffer.from([1, 2, 3]) }),
        onReportImageHandoffReceipt() {},
        onContextInvalidated: (id, reason) => console.log(`handoff ${id} ended by ${reason}`),
      },
    )
  }
  Object.assign(globalThis, { manager, handOver })
}, origin)

const call = (name: keyof WindowManager, ...args: unknown[]) =>
  client.evaluate(
    (_electron, { name, args }) => Reflect.get(globalThis, 'manager')[name](...args),
    { name, args },
  )

const handOver = (...handoff: [requestId: string, key?: string]) =>
  client.evaluate((_electron, handoff) => Reflect.get(globalThis, 'handOver')(...handoff), handoff)

async function listenTo(address: RegExp) {
  await shown(address)
  const chat = await client.page(address)
  await chat.waitFor(() => document.querySelector('#chat-context')?.textContent)
  await chat.run(
    'window.heard = []; void orvoFloatingEntry.onLaunchContextChanged(context => heard.push(context))',
  )
  return chat
}

test('before Windows 11 the edges of the page resize the window, within its limits', async () => {
  await call('openQuickChat')
  const { x, y } = await shown(QUICK_ANSWER)
  const chat = await client.page(QUICK_ANSWER)
  expect([x, y, await chat.run('orvoFloatingEntry.windowFrame')]).toEqual([
    780,
    250,
    'transparent-compact',
  ])
  await client.evaluate(({ user }, point) => user.press(point), { x: x + 12, y: y + 528 })
  await chat.run('orvoFloatingEntry.getVisibilityState()') // returns only after the press has arrived
  await client.evaluate(({ user }, point) => user.moveTo(point), { x: 20, y: y + 100 })
  await client.evaluate(({ user }) => user.release())
  await expect
    .poll(() => windowOf(QUICK_ANSWER))
    .toMatchObject({ x: x - 500, y, width: 860, height: 540 })
})

test('dropped files reach the quick-chat page once', async () => {
  const chat = await client.page(QUICK_ANSWER)
  await call('enqueueFiles', { paths: [dropped, `${dropped}.gone`] })
  await expect.poll(() => chat.text('#chat-files')).toBe('报告.txt 7')
})

test('a plain shortcut tells the page nothing new, and its window outlasts a suppressed ball', async () => {
  const chat = await listenTo(QUICK_ANSWER)
  await call('setSuppressed', true)
  await hidden(QUICK_ANSWER)
  expect(await call('openQuickChat')).toEqual({ ok: false, code: 'DISABLED' })
  await call('openQuickChat', { fromShortcut: true })
  await call('setSuppressed', true)
  await shown(QUICK_ANSWER)
  await call('setSuppressed', false)
  await call('openQuickChat', { fromScreenshot: true, launchContextOverride: { type: 'ask' } })
  await expect.poll(() => chat.run('heard')).toEqual([{ type: 'ask' }])
})

test('an image is handed to the work window, and a second one to the same page', async () => {
  expect(await handOver('first')).toEqual({ ok: true, value: 'first' })
  const chat = await listenTo(WORK_CHAT)
  await hidden(QUICK_ANSWER)
  expect(await chat.run('typeof orvoDesktopBridge')).toBe('object')
  const consume = (token: string) =>
    chat.run(
      `orvoFloatingEntry.consumeImageHandoff("${token}").then(({ code, bytes }) => code ?? (bytes instanceof Uint8Array && [...bytes]))`,
    )
  expect([await consume('provisional'), await consume('token of first')]).toEqual([
    'SOURCE_GONE',
    [1, 2, 3],
  ])

  await chat.run('history.pushState(null, "", location.href + "&sid=7")')
  await handOver('second')
  await expect
    .poll(() => chat.run('heard'))
    .toEqual([
      { type: 'image_handoff_cancel', requestId: 'first', reason: 'SOURCE_GONE' },
      { type: 'image_handoff', requestId: 'second', fileToken: 'token of second' },
    ])
  expect(await call('clearImageHandoff', 'second', { collapse: true })).toBe(true)
  await hidden(WORK_CHAT)
  expect([await consume('token of second'), await chat.run('heard.length')]).toEqual([
    'SOURCE_GONE',
    2,
  ])
})

const WORDS: LaunchContext = {
  type: 'voice',
  requestId: 'words',
  voiceRequestId: 'spoken',
  text: '这是什么',
}
const PICTURE: LaunchContext = { type: 'ask', requestId: 'picture', imageHandle: 'copied' }
const OTHER_PICTURE: LaunchContext = { ...PICTURE, type: 'translate', requestId: 'other' }
const VIEWED: LaunchContext = {
  type: 'image_handoff',
  requestId: 'viewed',
  fileToken: 'token of viewed',
}
const CLICK: LaunchContext = { type: 'open', requestId: 'click' }

test.each<[string, (LaunchContext | 'other' | 'hide')[], LaunchContext[]]>([
  ['words and a copied picture', [WORDS, PICTURE], [WORDS, PICTURE]],
  ['two pictures and words', [PICTURE, VIEWED, WORDS], [PICTURE, VIEWED, WORDS]],
  ["a viewer's picture and a copied one", [VIEWED, PICTURE], [VIEWED, PICTURE]],
  ['a picture between two clicks', [CLICK, PICTURE, CLICK], [PICTURE]],
  ['another copied picture', [PICTURE, WORDS, OTHER_PICTURE], [WORDS, OTHER_PICTURE]],
  ['words, though the other quick chat was shown', [PICTURE, 'other', WORDS], [PICTURE, WORDS]],
  ['a picture after it was closed', [WORDS, 'hide', PICTURE], [PICTURE]],
])('a page that loads is then told in order of %s', async (_name, steps, told) => {
  await client.evaluate((_electron, steps) => {
    const manager: WindowManager = Reflect.get(globalThis, 'manager')
    manager.destroyWindows()
    for (const step of steps)
      if (step === 'hide') manager.hideQuickChat()
      else if (step === 'other') manager.openQuickChat()
      else if (step.type === 'image_handoff') Reflect.get(globalThis, 'handOver')(step.requestId)
      else manager.openQuickChat({ surfaceOverride: 'work', launchContextOverride: step })
  }, steps)
  await shown(WORK_CHAT)
  const chat = await client.page(WORK_CHAT)
  await expect.poll(() => chat.run('sample.contexts')).toEqual(told)
  // Nothing that was told has ended what came before.
  if (told.includes(WORDS)) await expect.poll(() => chat.text('#chat-spoken')).toBe(WORDS.text)
  if (told.includes(VIEWED)) await expect.poll(() => chat.text('#chat-image')).toContain(' 3')
})

test.each([
  ['moves', 'history.pushState(null, "", location.href + "&other=1")'],
  ['reloads', 'location.reload()'],
])('a page that %s loses its image, and its window is replaced', async (name, script) => {
  await handOver(name)
  const { id } = await shown(WORK_CHAT)
  await (await client.page(WORK_CHAT)).run(script)
  await client.written(`handoff ${name} ended by CONTEXT_INVALIDATED`)
  await handOver('next')
  expect((await shown(WORK_CHAT)).id).not.toBe(id)
})

test('the work window goes with the binding that claimed it', async () => {
  const { id } = await shown(WORK_CHAT)
  await handOver('foreign', 'other binding')
  expect((await shown(WORK_CHAT)).id).not.toBe(id)
  expect([
    await call('revokeImageBinding', ''),
    await call('revokeImageBinding', 'other binding'),
  ]).toEqual([false, true])
  expect([await windowOf(WORK_CHAT), await call('isQuickChatOpen')]).toEqual([null, false])
})

test("an anonymous work window outlasts its account, but not that account's files", async () => {
  await client.evaluate(({ load }, file) => {
    const manager: WindowManager = Reflect.get(globalThis, 'manager')
    const { ANONYMOUS_WORK_URL: url } = load<{ ANONYMOUS_WORK_URL: string }>(
      'src/floating-ball/settings/anonymous-work',
    )
    manager.openQuickChat({ workPage: { key: 'anonymous', url, isValid: () => true } })
    manager.enqueueFiles({ paths: [file, file] })
    manager.destroyWindows({ preserveAnonymousWork: true, preserveCompletedBootstrap: false })
    manager.enqueueFiles({ paths: [file] })
  }, dropped)
  await shown(WORK_CHAT)
  const chat = await client.page(WORK_CHAT)
  await expect.poll(() => chat.text('#chat-files')).toBe('报告.txt 7')
})

test('quick chat that is shown again moves out from under the ball, but not for one beside it', async () => {
  await call('hideQuickChat')
  const { x, y } = (await windowOf(WORK_CHAT))!
  const place = async (at: { x: number; y: number }) => {
    await call('showBall', {
      displayId: '1',
      edge: 'left',
      xRatio: at.x / 1856,
      yRatio: at.y / 1016,
    })
    await call('openQuickChat', { surfaceOverride: 'work', fromShortcut: true })
    const chat = await shown(WORK_CHAT)
    await call('hideQuickChat')
    return chat
  }
  expect(await place({ x: x - 100, y })).toMatchObject({ x, y })
  const [chat, ball] = [await place({ x: x + 10, y: y + 100 }), (await windowOf(BALL))!]
  expect(chat.x >= ball.x + ball.width || chat.x + chat.width <= ball.x).toBe(true)
})

test('files for the main window reach its page once, with their paths', async () => {
  await client.evaluate(({ ipcMain, load, mainWindow }, file) => {
    const { createFileDropDeliveryQueue } = load<
      typeof import('../app/src/intake/file-drop/delivery-queue.ts')
    >('src/intake/file-drop/delivery-queue')
    const messages = load<typeof import('../app/src/intake/file-drop/main-window-messages.ts')>(
      'src/intake/file-drop/main-window-messages',
    )
    const { createMessageHandlers } = load<typeof import('../app/src/lib/message-handlers.ts')>(
      'src/lib/message-handlers',
    )
    const queue = createFileDropDeliveryQueue({ broadcast: messages.broadcastDesktopFilesDrop })
    messages.listenForFileDrop({
      handlers: createMessageHandlers(ipcMain),
      getMainWindow: mainWindow,
      acknowledge: queue.acknowledge,
      onFileUnavailable() {},
    })
    queue.attachWindow(mainWindow())
    queue.enqueue({ paths: [file], forceHome: true })
  }, dropped)
  await client.written('[file-drop] delivery acknowledged id=file-drop-')
  expect(await devicePage.run('sample.received')).toMatchObject([
    {
      forceHome: true,
      source: 'os-drag-drop',
      files: [{ name: '报告.txt', size: 7, path: dropped }],
    },
  ])
})
