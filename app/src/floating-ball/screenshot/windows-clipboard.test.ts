/** The clipboard monitor of Windows, on its real session guard and lifetime host. */
import { EventEmitter } from 'node:events'
import { expect, test } from 'vitest'
import { createWindowsLifetimeHost } from '../system/lifetime-host'
import { createWindowsSensitiveSessionGuard } from '../system/session-guard'
import { WM_CLIPBOARDUPDATE, WM_WTSSESSION_CHANGE, WTS_SESSION_EVENTS } from '../system/windows-abi'
import { pngOf, sampleClipboard } from './clipboard.fixture'
import { createWindowsImageClipboardMonitor } from './windows-clipboard'

type Notice =
  keyof typeof WTS_SESSION_EVENTS | 'lock-screen' | 'unlock-screen' | 'suspend' | 'resume'

const wordOf = (value: number) => Buffer.from(BigUint64Array.of(BigInt(value)).buffer)

/** Lets a message pass through the hook, the deferred read and one read after it. */
async function settle() {
  for (let turn = 0; turn < 3; turn++) await new Promise(setImmediate)
}

function setUp() {
  const board = sampleClipboard()
  const powerMonitor = new EventEmitter()
  const windows: ReturnType<typeof openWindow>[] = []
  const failing = new Set<string>()
  const logged: string[] = []
  const log = (line: string) => void logged.push(line)
  const call = (name: string) => () => ({ ok: !failing.has(name) }) as never
  const abi = {
    addClipboardFormatListener: call('listener'),
    removeClipboardFormatListener: call('remove'),
    registerSessionNotification: call('session'),
    unregisterSessionNotification: call('unregister'),
    getClipboardSequenceNumber: () => board.sequence,
  }
  function BrowserWindow() {
    windows.push(openWindow())
    return windows.at(-1)
  }
  const lifetimeHost = createWindowsLifetimeHost({
    BrowserWindow: BrowserWindow as never,
    abi,
    lifecyclePath: 'page.html',
    resolvePath: file => file,
    isQuitting: () => false,
    log,
  })
  const guard = createWindowsSensitiveSessionGuard({ lifetimeHost, abi, powerMonitor, log })
  const monitor = createWindowsImageClipboardMonitor({ ...board, abi, guard })
  const post = (message: number, word = 0) => windows.at(-1)!.hooks.get(message)?.(wordOf(word))

  return {
    ...{ board, failing, guard, lifetimeHost, logged, monitor, post, powerMonitor, windows },
    async copy(...contents: (Buffer | string)[]) {
      for (const content of contents) {
        board.copy(content)
        post(WM_CLIPBOARDUPDATE)
        await settle()
      }
    },
    async notify(...notices: Notice[]) {
      for (const notice of notices) {
        const code = WTS_SESSION_EVENTS[notice as 'SESSION_LOCK']
        if (code) post(WM_WTSSESSION_CHANGE, code)
        else powerMonitor.emit(notice)
        await settle()
      }
    },
  }
}

function openWindow() {
  const hooks = new Map<number, (word: Buffer) => void>()
  let isDestroyed = false
  const events = new EventEmitter()
  return Object.assign(events, {
    hooks,
    webContents: Object.assign(new EventEmitter(), { setWindowOpenHandler() {} }),
    loadURL: settle,
    getNativeWindowHandle: () => wordOf(0x100),
    hookWindowMessage: hooks.set.bind(hooks),
    unhookWindowMessage: hooks.delete.bind(hooks),
    isDestroyed: () => isDestroyed,
    destroy() {
      isDestroyed = true
      events.emit('closed')
    },
  })
}

test('an image is handed on once, also across text and a restart, and what was there before never', async () => {
  const { board, monitor, copy, post, windows, powerMonitor } = setUp()
  await monitor.start()
  post(WM_CLIPBOARDUPDATE)
  await settle()
  await copy(pngOf(1), 'a word')
  await monitor.stop('CONTEXT_CHANGED')
  expect([windows[0]!.isDestroyed(), powerMonitor.eventNames()]).toEqual([true, []])
  await monitor.start()
  await copy(pngOf(1), pngOf(2))
  expect(board.heard.filter(each => each !== 'LISTENING')).toEqual([
    1,
    'IMAGE',
    'EMPTY',
    'CONTEXT_CHANGED',
    2,
    'IMAGE',
  ])
  expect(Buffer.concat(board.lent)).toEqual(Buffer.alloc(48))
})

test('a burst costs one read, an unstable one is repeated, and one that a lock interrupts is dropped', async () => {
  const { board, monitor, copy, post, powerMonitor } = setUp()
  await monitor.start()
  board.duringRead = () => board.copy(pngOf(2))
  for (let update = 0; update < 5; update++) post(WM_CLIPBOARDUPDATE)
  await copy(pngOf(1))
  expect(board.reads).toBe(2)
  board.duringRead = () => powerMonitor.emit('lock-screen') && powerMonitor.emit('unlock-screen')
  await copy(pngOf(3))
  expect(board.heard.slice(2)).toEqual([2, 'IMAGE', 'PAUSED_SESSION', 'LISTENING'])
})

test.each<[Notice[], Notice]>([
  [['SESSION_LOCK', 'lock-screen', 'SESSION_UNLOCK'], 'unlock-screen'],
  [['suspend', 'SESSION_LOCK', 'resume', 'SESSION_LOGON'], 'SESSION_UNLOCK'],
  [['REMOTE_DISCONNECT', 'SESSION_UNLOCK'], 'CONSOLE_CONNECT'],
  [['SESSION_LOGOFF', 'REMOTE_CONNECT'], 'SESSION_LOGON'],
])(
  'after %o listening resumes only with %s, and without what was copied meanwhile',
  async (notices, last) => {
    const { board, monitor, copy, notify, post } = setUp()
    await monitor.start()
    await notify(...notices)
    await copy(pngOf(1))
    expect(board.heard.at(-1)).toBe('PAUSED_SESSION')
    await notify(last)
    post(WM_CLIPBOARDUPDATE)
    await settle()
    await copy(pngOf(2))
    expect(board.heard.slice(-4)).toEqual(['PAUSED_SESSION', 'LISTENING', 2, 'IMAGE'])
  },
)

test('a crashed window is replaced, and listened on from the next resume', async () => {
  const { board, monitor, guard, copy, notify, windows } = setUp()
  await monitor.start()
  windows[0]!.webContents.emit('render-process-gone')
  await expect
    .poll(guard.getState)
    .toMatchObject({ pauseReason: 'HWND_RECREATED', host: { hostGeneration: 3 } })
  await notify('resume')
  await copy(pngOf(1))
  expect(board.heard.slice(-2)).toEqual([1, 'IMAGE'])
})

test('a listener that cannot be registered again stays paused until the monitor starts anew', async () => {
  const { monitor, guard, notify, failing } = setUp()
  await monitor.start()
  failing.add('listener')
  await notify('suspend', 'resume')
  failing.clear()
  await notify('SESSION_UNLOCK')
  expect(guard.getState().pauseReason).toBe('CLIPBOARD_LISTENER_UNAVAILABLE')
  await monitor.stop()
  await monitor.start()
  expect(guard.getState().active).toBe(true)
})

test.each(['session', 'listener'])(
  'a start that fails at the %s leaves nothing behind',
  async call => {
    const { monitor, failing, windows, powerMonitor, logged } = setUp()
    failing.add(call)
    expect(await monitor.start()).toEqual({ ok: false, code: 'UNAVAILABLE' })
    expect([windows[0]!.isDestroyed(), windows[0]!.hooks.size, powerMonitor.eventNames()]).toEqual([
      true,
      0,
      [],
    ])
    expect(logged).toEqual(call === 'session' ? ['lifetime host unavailable code=UNAVAILABLE'] : [])
    failing.clear()
    expect(await monitor.start()).toMatchObject({ ok: true })
  },
)

test('simultaneous starts of the host share one window, which a stop takes from both', async () => {
  const { lifetimeHost, windows } = setUp()
  const starts = [lifetimeHost.start(), lifetimeHost.start()]
  await lifetimeHost.stop()
  expect(await Promise.all(starts)).toMatchObject([{ code: 'DISABLED' }, { code: 'DISABLED' }])
  expect([windows.map(window => window.isDestroyed()), lifetimeHost.getCurrent().ok]).toEqual([
    [true],
    false,
  ])
})
