/** The floating ball's calls into Windows, against the real clipboard and real windows. */
import { once } from 'node:events'
import { expect, onTestFinished, test } from 'vitest'
import { shareWindows } from '../devshell/wine/fixture.ts'

type Abi = typeof import('../app/src/floating-ball/system/windows-abi.ts')
type Host = typeof import('../app/src/floating-ball/system/lifetime-host.ts')
type Guard = typeof import('../app/src/floating-ball/system/session-guard.ts')
type Monitor = typeof import('../app/src/floating-ball/screenshot/windows-clipboard.ts')
type Probe = typeof import('../app/src/floating-ball/system/windows-fullscreen.ts')
type Desktop = typeof import('../app/src/floating-ball/system/windows-desktop.ts')

const CREATE_WINDOW =
  'intptr_t CreateWindowExW(uint32_t, str16, str16, uint32_t, int, int, int, int, intptr_t, intptr_t, intptr_t, void *)'

const windows = await shareWindows()

test.skipIf(!windows.isWine)(
  'the hidden window hears of copies, except while the session is locked',
  async () => {
    const seen = await windows.run(async ({ load, require }, createWindow) => {
      const { EventEmitter }: typeof import('node:events') = require('node:events')
      const user32 = require('koffi').load('user32.dll')
      const [WM_WTSSESSION_CHANGE, SESSION_LOCK, SESSION_UNLOCK, PM_REMOVE] = [0x2b1, 7, 8, 1]
      const hwnd = BigInt(user32.func(createWindow)(0, 'STATIC', '', 0, 0, 0, 1, 1, 0, 0, 0, null))
      const hooks = new Map<number, (wParam: Buffer) => void>()
      const window = Object.assign(new EventEmitter(), {
        webContents: Object.assign(new EventEmitter(), { setWindowOpenHandler() {} }),
        async loadURL() {},
        getNativeWindowHandle: () => Buffer.from(BigInt64Array.of(hwnd).buffer),
        hookWindowMessage: hooks.set.bind(hooks),
        unhookWindowMessage: hooks.delete.bind(hooks),
        isDestroyed: () => false,
        destroy: () => user32.func('int DestroyWindow(intptr_t)')(hwnd),
      })
      const statuses: string[] = []
      const abi = load<Abi>('src/floating-ball/system/windows-abi').createWindowsNativeAbi()
      const lifetimeHost = load<Host>(
        'src/floating-ball/system/lifetime-host',
      ).createWindowsLifetimeHost({
        BrowserWindow: new Proxy(Object, { construct: () => window }) as never,
        abi,
        lifecyclePath: 'page.html',
        resolvePath: file => file,
        isQuitting: () => false,
        log() {},
      })
      const guard = load<Guard>(
        'src/floating-ball/system/session-guard',
      ).createWindowsSensitiveSessionGuard({
        lifetimeHost,
        abi,
        powerMonitor: new EventEmitter(),
        log() {},
      })
      const monitor = load<Monitor>(
        'src/floating-ball/screenshot/windows-clipboard',
      ).createWindowsImageClipboardMonitor({
        abi,
        guard,
        clipboard: { read: async () => [] },
        onImage() {},
        onStatus: status => statuses.push(status),
      })

      /** Passes the window's messages from the queue to its hooks, as Electron does. */
      async function pumpUntil(status: string) {
        const peek = user32.func('int PeekMessageW(void *, intptr_t, uint32_t, uint32_t, uint32_t)')
        const message = Buffer.alloc(48)
        while (statuses.at(-1) !== status) {
          while (peek(message, hwnd, 0, 0, PM_REMOVE))
            hooks.get(message.readUInt32LE(8))?.(message.subarray(16, 24))
          await new Promise(resolve => setTimeout(resolve, 5))
        }
      }
      function copy() {
        user32.func('int OpenClipboard(intptr_t)')(hwnd)
        user32.func('int EmptyClipboard()')()
        user32.func('int CloseClipboard()')()
      }
      const post = user32.func('int PostMessageW(intptr_t, uint32_t, uintptr_t, intptr_t)')

      await monitor.start()
      const before = abi.getClipboardSequenceNumber()
      copy()
      await pumpUntil('EMPTY')
      post(hwnd, WM_WTSSESSION_CHANGE, SESSION_LOCK, 0)
      await pumpUntil('PAUSED_SESSION')
      const whileLocked = abi.removeClipboardFormatListener(hwnd)
      copy()
      post(hwnd, WM_WTSSESSION_CHANGE, SESSION_UNLOCK, 0)
      await pumpUntil('LISTENING')
      await monitor.dispose()
      const hasCounted = abi.getClipboardSequenceNumber() > before
      return { statuses, whileLocked, hasCounted, afterwards: abi.addClipboardFormatListener(hwnd) }
    }, CREATE_WINDOW)

    expect(seen).toEqual({
      statuses: ['LISTENING', 'LISTENING', 'EMPTY', 'PAUSED_SESSION', 'LISTENING', 'DISPOSED'],
      whileLocked: { ok: false, code: 'UNAVAILABLE', osCode: 87 }, // no longer registered
      hasCounted: true,
      afterwards: { ok: false, code: 'UNAVAILABLE', osCode: 1400 }, // no such window
    })
  },
)

test.skipIf(!windows.isWine)(
  "another program's window over the monitor is fullscreen, unless it is a tool window",
  async () => {
    const player = windows.spawn(windows.node, [
      '-e',
      `const user32 = require(process.argv[1]).load('user32.dll')
    const [width, height] = [0, 1].map(axis => user32.func('int GetSystemMetrics(int)')(axis))
    const hwnd = user32.func('${CREATE_WINDOW}')(0, 'STATIC', 'player', 0x90000000, 0, 0, width, height, 0, 0, 0, null)
    user32.func('int SetForegroundWindow(intptr_t)')(hwnd)
    console.log('shown')
    const get = user32.func('int GetMessageW(void *, intptr_t, uint32_t, uint32_t)')
    while (get(Buffer.alloc(48), 0, 0, 0) > 0);`,
      await windows.run(({ require }) => require.resolve('koffi')),
    ])
    onTestFinished(() => void player.kill())
    await once(player.stdout!, 'data')

    const seen = await windows.run(({ load, require }, createWindow) => {
      const user32 = require('koffi').load('user32.dll')
      const [GWL_EXSTYLE, WS_EX_TOOLWINDOW] = [-20, 0x80]
      const ball = BigInt(
        user32.func(createWindow)(0, 'STATIC', '', 0, 9, 9, 64, 64, 0, 0, 0, null),
      )
      const desktop = load<Desktop>(
        'src/floating-ball/system/windows-desktop',
      ).createWindowsDesktop()
      const probe = load<Probe>(
        'src/floating-ball/system/windows-fullscreen',
      ).createWindowsFullscreenProbe({
        getTargetWindowHandle: () => Buffer.from(BigInt64Array.of(ball).buffer),
      })
      const player = desktop.foregroundWindow()
      // More rounds than koffi has slots for callbacks, so unreleased ones would fail here.
      for (let round = 0; round < 9000; round++) desktop.someWindow(() => true)
      const plain = probe.isAnyFullscreenWindow()
      user32.func('int SetWindowLongW(intptr_t, int, int)')(player, GWL_EXSTYLE, WS_EX_TOOLWINDOW)
      const executable = desktop.executablePath(desktop.processId(player))
      return {
        plain,
        asTool: probe.isAnyFullscreenWindow(),
        isNode: executable === process.execPath,
      }
    }, CREATE_WINDOW)

    expect(seen).toEqual({
      plain: { ok: true, value: true },
      asTool: { ok: true, value: false },
      isNode: true,
    })
  },
)
