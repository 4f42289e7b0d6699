/** A started voice service whose windows and key are played, on fake timers. */
import { EventEmitter } from 'node:events'
import path from 'node:path'
import { onTestFinished, vi } from 'vitest'
import { createUserShortcut } from '../floating-ball/quick-chat/user-shortcut'
import { OK, type Result } from '../floating-ball/records'
import { createMessageHandlers } from '../lib/message-handlers'
import { scratchFolder } from '../lib/scratch-folder.fixture'
import type { VoiceReply, VoiceSnapshot } from './channels'
import { createDesktopVoice, type DesktopVoiceOptions } from './desktop-voice'
import type { KeyEvent, VoiceKeyAdapter } from './keys/key-adapter'

const DISPLAY = { id: 1, workArea: { x: 0, y: 0, width: 1920, height: 1040 } }
/**
 * Window methods that do nothing on a played window, so tests can't observe them.
 */
const IGNORED_CALLS = [
  'setIgnoreMouseEvents',
  'setFocusable',
  'setSkipTaskbar',
  'setAlwaysOnTop',
  'setResizable',
  'moveTop',
]

type Handler = (event: object, payload: object) => Promise<VoiceReply>
export type PlayedWindow = ReturnType<typeof playWindow>

/**
 * Both kinds of overrides are spread last and win over the defaults, even with the value
 * `undefined`, which is how a test takes a service away. The fake clock has to be in place before
 * `voice.start()`, which already sets the warm-up timer.
 */
export function startVoice(
  overrides: Partial<DesktopVoiceOptions> = {},
  nativeOverrides: Partial<VoiceKeyAdapter> = {},
) {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  // Receives the handlers under their channel names as the service registers them. `ask` calls
  // them from here, in place of real messages between processes.
  const handlers = new Map<string, Handler>()
  const windows: PlayedWindow[] = []
  const powerMonitor = new EventEmitter()
  const account = { context: { userId: 'ann', cloudAvailable: true } }
  // `press` and `tell` are placeholders until the service hands over its own callbacks through
  // `registerAlt` and `createNative`.
  const key = { isDown: false, press() {}, tell(_event: KeyEvent) {} }
  const host = {
    openVoiceEntry: vi.fn(async (): Promise<Result> => OK),
    onVoiceFailure: vi.fn(),
    onUnavailable: vi.fn(),
  }
  // A plain function, because an arrow function can't be called with `new`. As it returns an
  // object, `new` yields the played window.
  function BrowserWindow(options: Electron.BrowserWindowConstructorOptions) {
    windows.push(playWindow(windows.length + 1, options, handlers))
    return windows.at(-1)
  }
  const screen = Object.assign(new EventEmitter(), { getPrimaryDisplay: () => DISPLAY })

  const voice = createDesktopVoice({
    ...host,
    platform: 'win32',
    electron: { BrowserWindow, powerMonitor, screen } as never,
    handlers: createMessageHandlers({ handle: handlers.set.bind(handlers) } as never),
    resolvePath: file => file,
    // Keeps the id that a real page would get among its process arguments: the part after `=`.
    // `ask` sends it with each command.
    givePageArguments(window, [request]) {
      Object.assign(window, { requestId: request!.split('=')[1] })
    },
    shortcutSettingsPath: path.join(scratchFolder(), 'voice-shortcut.json'),
    globalShortcut: { register: () => false, unregister() {} },
    createShortcut: createUserShortcut,
    createNative(onKey) {
      key.tell = onKey
      return {
        // Stores the callback for `press()` and returns true, so the shortcut counts as
        // registered.
        registerAlt: (_side, press) => !!Object.assign(key, { press }),
        registerFn: () => false,
        unregisterFn() {},
        shortcutPressed: () => true,
        isShortcutDown: () => key.isDown,
        display: () => DISPLAY,
        suspend() {},
        dispose() {},
        ...nativeOverrides,
      }
    },
    // Looked up at each call, so a test can change the user by replacing `account.context` and
    // then calling `voice.contextChanged()`.
    getContext: () => account.context,
    getEntryUrl: () => 'https://work.orvodesk.test/?sid=1',
    openMain: async () => OK,
    returnKeyboardOf() {},
    noteOpening: () => () => true,
    isQuitAllowed: () => false,
    log() {},
    ...overrides,
  })
  voice.start()

  // The state changes before the callback runs, so a service that asks `isShortcutDown` from
  // inside it finds the key held.
  function press() {
    key.isDown = true
    key.press()
  }

  function release() {
    key.isDown = false
    key.tell('release')
  }

  /** Holds the key over a warm window, whose page then records. */
  async function record() {
    // Exactly the warm-up delay, after which the newest window is the one being warmed.
    await vi.advanceTimersByTimeAsync(750)
    const page = windows.at(-1)!
    await page.ask('claim')
    press()
    await page.ask('listening')
    return page
  }

  async function speak(text: string) {
    const page = await record()
    // The order is binding: a `final` that arrives while the key is still held is refused as
    // stale.
    release()
    await page.ask('final', { text })
    return page
  }

  return { ...host, voice, windows, powerMonitor, account, key, press, release, record, speak }
}

function playWindow(
  id: number,
  { x, y, width, height }: Electron.BrowserWindowConstructorOptions,
  handlers: Map<string, Handler>,
) {
  // What tests inspect. The methods below change this one object in place, so a reference taken
  // early stays current.
  const state = { visible: false, destroyed: false, bounds: { x, y, width, height } }
  const isDestroyed = () => state.destroyed
  // `loadURL` writes its address here, so later commands come from the page loaded last.
  const frame = { url: '', processId: id, routingId: 1, isDestroyed, send() {} }
  const sender = Object.assign(new EventEmitter(), {
    id,
    isDestroyed,
    mainFrame: { framesInSubtree: [frame] },
    setWindowOpenHandler() {},
    getZoomFactor: () => 1,
  })
  const show = () => Object.assign(state, { visible: true })
  // Sends a command as the page would. `fields` can replace the type's usual request id, and
  // `from` can alter the sending frame, to pose as another page or frame.
  const ask = (type: string, fields: object = {}, from: object = {}) =>
    handlers.get('desktop-voice:command')!(
      { sender, senderFrame: { ...frame, ...from } },
      { type, requestId: window.requestId, ...fields },
    )

  const members = {
    webContents: sender,
    isDestroyed,
    isVisible: () => state.visible,
    show,
    showInactive: show,
    hide: () => Object.assign(state, { visible: false }),
    // Only marks the window and emits no event. Commands can still be sent from it afterwards.
    destroy: () => Object.assign(state, { destroyed: true }),
    getBounds: () => state.bounds,
    setBounds: (bounds: object) => Object.assign(state, { bounds }),
    loadURL: async (url: string) => Object.assign(frame, { url }),

    state,
    requestId: '',
    ask,
    pressKey: (key: string) => sender.emit('before-input-event', {}, { type: 'keyDown', key }),
    // Goes through the service's own `get` command, so it returns the page's view of the request,
    // and `undefined` once that command is refused.
    read: async () => ((await ask('get')) as { value: VoiceSnapshot }).value,
    showsLocalCard: () => frame.url.startsWith('file:'),
  }
  const ignored = Object.fromEntries(IGNORED_CALLS.map(name => [name, () => {}]))
  // `requestId` is copied onto this object and later set on it, which is why `ask` reads it from
  // `window` and not from `members`.
  const window = Object.assign(new EventEmitter(), ignored as object, members)
  return window
}
