/**
 * Windows sends clipboard and session changes only to a window. This is a hidden one for that purpose, made on demand;
 * the bindings that it hands out go stale the moment it goes.
 */
import { pathToFileURL } from 'node:url'
import type { BrowserWindow, BrowserWindowConstructorOptions } from 'electron'
import type { ResolvePath } from '../../foundation/application'
import { quietly } from '../../lib/quietly'
import type { Log } from '../contracts'
import { OK, type Result, refusal } from '../records'
import { LOCAL_PARTITION } from '../windows/local-session'
import {
  decodeHwnd,
  decodeNativeWord,
  type WindowsNativeAbi,
  WM_WTSSESSION_CHANGE,
} from './windows-abi'

/**
 * Keeps at most one adopted hidden window and passes its session messages on to subscribers. A
 * start waits for a running stop, joins a creation that is under way, and otherwise loads the page
 * and adopts the window, which gives it a generation number and a binding. A stop, an unexpected
 * close or a failed adoption retires the record: the binding's signal aborts, its hooks come off
 * and the counter moves on. Whoever holds a binding across a wait has to ask again whether it is
 * current.
 */
const WINDOW_OPTIONS: BrowserWindowConstructorOptions = {
  show: false,
  frame: false,
  transparent: false,
  backgroundColor: '#00000000',
  skipTaskbar: true,
  closable: false,
  resizable: false,
  maximizable: false,
  minimizable: false,
  fullscreenable: false,
  webPreferences: {
    partition: LOCAL_PARTITION,
    sandbox: true,
    contextIsolation: true,
    nodeIntegration: false,
    nodeIntegrationInSubFrames: false,
    webviewTag: false,
    devTools: false,
  },
}

/**
 * Belongs to one window. Once that window is retired, `signal` is aborted, `isCurrent` returns
 * false and new hooks are refused, and none of this is ever reversed.
 */
export interface HostBinding {
  readonly hostGeneration: number
  readonly hwnd: bigint
  readonly signal: AbortSignal
  hookWindowMessage(message: number, callback: (wParam: Buffer) => void): Result
  unhookWindowMessage(message: number): void
  isCurrent(): boolean
}

export interface SessionChangeEvent {
  eventCode: number
  hostGeneration: number
  host: HostBinding
}

export interface HostClosedEvent {
  reason: 'HWND_CLOSED'
  hostGeneration: number
}

export interface LifetimeHostOptions {
  BrowserWindow: new (options: BrowserWindowConstructorOptions) => BrowserWindow
  abi: WindowsNativeAbi
  lifecyclePath: string
  resolvePath: ResolvePath
  /** A window that is made now could not be closed any more. */
  isQuitting: () => boolean
  log: Log
}

interface HostRecord {
  window: BrowserWindow
  binding: HostBinding
  abort: AbortController
  hooks: Set<number>
}

export function createWindowsLifetimeHost(options: LifetimeHostOptions) {
  const { abi, log } = options
  const pageUrl = pathToFileURL(options.resolvePath(options.lifecyclePath)).href
  const sessionListeners = createListeners<SessionChangeEvent>()
  const closedListeners = createListeners<HostClosedEvent>()
  // Goes up at adoption and again at retirement: a first window gets 1, its retirement makes 2,
  // and the next window gets 3. An event from an old window therefore cannot match a later one.
  let hostGeneration = 0
  let current: HostRecord | undefined
  let creation: Promise<Result<HostBinding>> | undefined
  /** The window that is being loaded. A stop clears this, and the window then never becomes the current one. */
  let loading: BrowserWindow | undefined
  let stopping: Promise<void> | undefined
  let isDisposed = false

  return {
    async start(): Promise<Result<HostBinding>> {
      // A loop, because another stop may have begun by the time this caller continues.
      while (stopping) await stopping
      if (isDisposed || options.isQuitting()) return refusal('DISABLED')
      if (current) return getCurrent()
      // Callers that arrive during the load share one window. The promise is dropped when it
      // settles, so a start after a failure tries again.
      creation ??= create().finally(() => {
        creation = undefined
      })
      return creation
    },

    getCurrent,
    subscribeSession: sessionListeners.add,
    subscribeClosed: closedListeners.add,
    stop,

    async dispose() {
      // Set before the stop, so that a start waiting for that stop finds the host disposed when it
      // wakes.
      isDisposed = true
      await stop()
      sessionListeners.clear()
      closedListeners.clear()
    },
  }

  function getCurrent(): Result<HostBinding> {
    return current ? { ok: true, value: current.binding } : refusal('UNAVAILABLE')
  }

  async function create(): Promise<Result<HostBinding>> {
    let window: BrowserWindow | undefined
    try {
      window = new options.BrowserWindow(WINDOW_OPTIONS)
      loading = window
      // The handlers must be in place before the load, since they also deal with a failure of this
      // first load.
      seal(window)
      await window.loadURL(pageUrl)
      // A stop during the load has cleared `loading`, and a crashed page has destroyed the window.
      // Neither may be adopted.
      if (loading !== window || window.isDestroyed()) return refusal('DISABLED')
      return { ok: true, value: adopt(window) }
    } catch {
      // Destroying the window in a stop can make the load reject. That is an ordinary end and not
      // a fault, so it is neither logged nor reported as UNAVAILABLE.
      if (window && loading !== window) return refusal('DISABLED')
      // `adopt` makes the record current before it hooks and registers, so a failure there leaves
      // a current record behind. Retiring it before the window is destroyed keeps the `closed`
      // handler silent.
      if (current) retire(current, 'HOST_START_FAILED')
      destroy(window)
      log('lifetime host unavailable code=UNAVAILABLE')
      return refusal('UNAVAILABLE')
    } finally {
      loading = undefined
    }
  }

  function adopt(window: BrowserWindow): HostBinding {
    const hwnd = decodeHwnd(window.getNativeWindowHandle())
    if (!hwnd.ok) throw new Error('no window handle')
    const record = recordOf(window, hwnd.value, ++hostGeneration)
    const { binding } = record
    current = record
    window.once('closed', () => {
      // A stop or a failed start has already retired the record, so subscribers hear just of a
      // close that nobody here asked for.
      if (current !== record) return
      retire(record, 'HWND_CLOSED')
      // The number comes from the binding because `retire` has already moved the shared counter
      // on: for window 1 the counter now says 2.
      closedListeners.tell({ reason: 'HWND_CLOSED', hostGeneration: binding.hostGeneration })
    })
    // The hook comes before the registration, so that no notice can arrive without a callback.
    const hook = binding.hookWindowMessage(WM_WTSSESSION_CHANGE, word => onSession(binding, word))
    if (!hook.ok || !abi.registerSessionNotification(binding.hwnd).ok)
      throw new Error('no session notifications')
    return binding
  }

  /** Runs inside the window procedure, and `wParam` is only lent for that long. */
  function onSession(host: HostBinding, wParam: Buffer) {
    const word = Buffer.from(wParam)
    // Listeners run after the window procedure has returned. The host may be retired in between,
    // hence the check inside.
    setImmediate(() => {
      if (!host.isCurrent()) return
      const { hostGeneration } = host
      quietly(() =>
        sessionListeners.tell({ eventCode: decodeNativeWord(word), hostGeneration, host }),
      )
    })
  }

  // `current` is cleared before the abort, so that code reacting to the signal no longer gets this
  // binding from `getCurrent`. The hooks are removed on the window itself, because the binding's
  // own method does nothing once the signal is aborted.
  function retire({ abort, hooks, window }: HostRecord, reason: string) {
    current = undefined
    hostGeneration++
    abort.abort(reason)
    for (const message of hooks) quietly(() => window.unhookWindowMessage(message))
  }

  function stop(): Promise<void> {
    stopping ??= takeDown().finally(() => {
      stopping = undefined
    })
    return stopping
  }

  async function takeDown() {
    // Clearing `loading` first is what tells `create` that it was stopped. Waiting for `creation`
    // then makes sure that no window is adopted after this point unnoticed.
    const unfinished = loading
    loading = undefined
    destroy(unfinished)
    await creation
    if (!current) return
    const { binding, window } = current
    // Retired before the window is destroyed, or the `closed` handler would report HWND_CLOSED.
    // The notification is unregistered while the handle still exists.
    retire(current, 'HOST_DISPOSED')
    quietly(() => abi.unregisterSessionNotification(binding.hwnd))
    destroy(window)
  }
}

export type LifetimeHost = ReturnType<typeof createWindowsLifetimeHost>

function recordOf(window: BrowserWindow, hwnd: bigint, hostGeneration: number): HostRecord {
  const abort = new AbortController()
  const hooks = new Set<number>()
  // The abort signal is the one record of validity, so `isCurrent` and `signal` cannot disagree.
  const isCurrent = () => !abort.signal.aborted
  const binding: HostBinding = {
    hostGeneration,
    hwnd,
    signal: abort.signal,
    isCurrent,

    hookWindowMessage(message, callback) {
      if (!isCurrent()) return refusal('UNAVAILABLE')
      try {
        window.hookWindowMessage(message, callback)
      } catch {
        return refusal('UNAVAILABLE')
      }
      // Noted after the hook has succeeded, so `retire` removes just what was really hooked.
      hooks.add(message)
      return OK
    },

    unhookWindowMessage(message) {
      // `delete` is true once per noted message, so a repeated call or a message that was not
      // hooked through this binding does nothing.
      if (isCurrent() && hooks.delete(message)) quietly(() => window.unhookWindowMessage(message))
    },
  }
  return { window, binding: Object.freeze(binding), abort, hooks }
}

/**
 * Holds the window to its one page: no popups, navigation or webviews. When the page's process
 * dies, the window is destroyed; if it was already adopted, its `closed` event then retires the
 * record and tells the subscribers.
 */
function seal(window: BrowserWindow) {
  const page = window.webContents
  page.setWindowOpenHandler(() => ({ action: 'deny' }))
  page.on('will-navigate', event => event.preventDefault())
  page.on('will-attach-webview', event => event.preventDefault())
  page.on('render-process-gone', () => destroy(window))
  page.on('did-fail-load', (_event, _code, _text, _url, isMainFrame) => {
    if (isMainFrame) destroy(window)
  })
}

function destroy(window: BrowserWindow | undefined) {
  if (window && !window.isDestroyed()) quietly(() => window.destroy())
}

/** A listener that throws keeps neither the other listeners nor the caller from going on. */
export function createListeners<Event>() {
  // A set holds the same function once, however often it is added, and the first removal takes it
  // out.
  const listeners = new Set<(event: Event) => void>()
  return {
    add(listener: (event: Event) => void) {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
    tell(event: Event) {
      // Goes through a copy: a listener added during the round waits for the next event, and one
      // removed during it still gets this one.
      for (const listener of [...listeners]) quietly(() => listener(event))
    },
    clear: () => listeners.clear(),
  }
}
