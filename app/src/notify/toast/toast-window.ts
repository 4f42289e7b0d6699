/**
 * The client's own notification card, shown on Windows in place of the system's notification: a window above
 * everything at the bottom right of the primary display. It never takes the focus.
 */
import path from 'node:path'
import type { BrowserWindow, BrowserWindowConstructorOptions, Rectangle } from 'electron'
import type { ResolvePath } from '../../foundation/application'
import { sendToFrame, topFrame } from '../../lib/frames'
import { type MessageHandlers, senderIf } from '../../lib/message-handlers'
import type { PushChannel, Unchecked } from '../../lib/messages'
import { keepPageAtHome } from '../../lib/static-page'
import { watchNavigations } from '../../window/navigation-watcher'
import { attempt } from '../attempt'
import {
  TOAST_ACTION,
  TOAST_CONTENT,
  TOAST_FADEOUT,
  TOAST_FADEOUT_MS,
  TOAST_REPLAY_ENTRANCE,
  TOAST_RESIZE,
  type ToastAction,
  type ToastSize,
} from './toast-channels'
import { createToastTimer } from './toast-timer'

/**
 * The size for a new notice, and the fallback for a side that the page reports as zero or as no
 * number.
 */
const TOAST_WIDTH = 400
const TOAST_HEIGHT = 116
/**
 * Sizes are clamped to these limits, so 500 by 60 becomes 400 by 84.
 */
const TOAST_MAX_WIDTH = 400
const TOAST_MAX_HEIGHT = 184
const TOAST_MIN_WIDTH = 144
const TOAST_MIN_HEIGHT = 84
/** From the window to the edges of the work area; the card itself lies further inside by its transparent margin. */
const TOAST_MARGIN_RIGHT = 4
const TOAST_MARGIN_BOTTOM = 12

const INITIAL_SIZE: ToastSize = { width: TOAST_WIDTH, height: TOAST_HEIGHT }

const BRIDGE_SCRIPT_PATH = path.join(__dirname, 'toast.preload.js')

/**
 * Frameless and transparent, so that nothing but the card drawn by the page can be seen, and
 * nothing at all until the page has loaded.
 */
const WINDOW_OPTIONS: BrowserWindowConstructorOptions = {
  show: false,
  frame: false,
  transparent: true,
  backgroundColor: '#00000000',
  hasShadow: false,
  resizable: false,
  movable: false,
  minimizable: false,
  maximizable: false,
  skipTaskbar: true,
  focusable: false,
}

const PAGE_OPTIONS = { contextIsolation: true, nodeIntegration: false, sandbox: true }

export interface ToastWindowOptions {
  /** Without windows, a screen and messages the toast is not supported. */
  electron?: Partial<Pick<typeof import('electron'), 'BrowserWindow' | 'screen'>>
  messages?: Pick<MessageHandlers, 'listen'>
  durationMs?: number
  log?: (line: string) => void
  htmlPath?: string
  resolvePath: ResolvePath
}

export interface ToastNotice {
  title?: string
  body?: string
  /** Names the notification in the log. */
  cid?: string
  onView?: () => void
}

export type ToastWindow = ReturnType<typeof createToastWindow>

export function createToastWindow({
  electron: { BrowserWindow, screen } = {},
  messages,
  durationMs,
  log = console.log,
  htmlPath = path.join(__dirname, 'toast.html'),
  resolvePath,
}: ToastWindowOptions) {
  // Kept after hiding and reused for the next notice. It may refer to a destroyed window, so read
  // it through `livingWindow()`.
  let window: BrowserWindow | undefined
  // Undefined once the toast is hidden; a page that finishes loading after that gets nothing.
  let notice: ToastNotice | undefined
  // Runs while the card fades out. `show()` has to clear it, or the fade of the old notice would
  // hide the new one.
  let fadeOutTimer: NodeJS.Timeout | undefined

  const timer = createToastTimer({
    durationMs,
    onTimeout() {
      log(`[notify] toast action=timeout cid=${cid()}`)
      fadeOut('timeout')
    },
  })

  const actions: Record<ToastAction, () => void> = {
    pause: timer.pause,
    resume: timer.resume,
    close: hideAtOnce,
    // The callback is taken out first, because `hideAtOnce()` forgets the notice that holds it.
    view() {
      const onView = notice?.onView
      hideAtOnce()
      attempt(() => onView?.())
    },
  }

  return {
    isSupported: () => Boolean(BrowserWindow && screen && messages),

    /** Replaces the notification that is up. */
    show(next: ToastNotice): BrowserWindow {
      // Set before the window is opened, because the log lines and the `loaded` callback read the
      // notice from here.
      notice = next
      clearTimeout(fadeOutTimer)
      const toast = openWindow()
      // A reused window still has the size of the previous card. The page reports the new size
      // once it has laid out the text.
      applySize(INITIAL_SIZE)
      log(`[notify] toast window show cid=${cid()}`)
      if (!sendNotice()) log(`[notify] toast window send failed cid=${cid()}`)
      toast.showInactive()
      log(`[notify] toast window show result=shown cid=${cid()}`)
      timer.start()
      return toast
    },

    hide: () => fadeOut('manual'),

    destroy() {
      log(`[notify] toast window destroy cid=${cid()}`)
      forgetNotice()
      livingWindow()?.destroy()
      window = undefined
    },

    computePosition,
  }

  // Returns the window in use or creates a hidden one, and throws where the toast is not
  // supported.
  function openWindow(): BrowserWindow {
    const existing = livingWindow()
    if (existing && !existing.webContents.isCrashed()) return existing
    existing?.destroy() // without its page it would show nothing
    if (!BrowserWindow || !screen || !messages) {
      log('[notify] toast window unavailable reason=not-supported')
      throw new Error('The toast window is not supported here')
    }
    const { width, height } = INITIAL_SIZE
    const { x, y } = computePosition(screen.getPrimaryDisplay().workArea, INITIAL_SIZE)
    log(`[notify] toast window create x=${x} y=${y} width=${width} height=${height}`)
    const toast = new BrowserWindow({
      ...{ x, y, width, height, ...WINDOW_OPTIONS },
      webPreferences: { ...PAGE_OPTIONS, preload: resolvePath(BRIDGE_SCRIPT_PATH) },
    })
    // At this level Windows shows the toast above the taskbar too.
    toast.setAlwaysOnTop(true, 'screen-saver')
    window = toast

    const { webContents } = toast
    keepPageAtHome(webContents)
    // Compares the sender by identity, so messages from other windows on the same channels are
    // ignored.
    const isToast = senderIf(sender => sender.contents === webContents)
    const stopListening = [
      messages.listen(TOAST_ACTION, isToast, act),
      messages.listen(TOAST_RESIZE, isToast, applySize),
    ]
    // `destroy()` emits 'closed' as well. Without this, each replaced window would leave its two
    // listeners behind.
    toast.once('closed', () => {
      for (const stop of stopListening) stop()
    })
    // What was sent while the page was loading can be lost.
    watchNavigations(webContents, { loaded: sendNotice })
    toast.loadFile(htmlPath).catch(() => {}) // without its page the window stays invisible
    return toast
  }

  function livingWindow() {
    return window?.isDestroyed() ? undefined : window
  }

  // The page may send anything. `Object.hasOwn` refuses names such as "toString", which a plain
  // lookup would find on the prototype.
  function act(action: unknown) {
    if (typeof action !== 'string' || !Object.hasOwn(actions, action)) return
    log(`[notify] toast action=${action} cid=${cid()}`)
    actions[action as ToastAction]()
  }

  // Resizes the card's window and moves it to match. For { width: '250.4', height: null } the
  // width becomes 250 and the height falls back to 116.
  function applySize(wanted: Unchecked<ToastSize>) {
    const toast = livingWindow()
    if (!toast || typeof wanted !== 'object' || !wanted) return
    // NaN and 0 are falsy and lead to the default size, while -5 passes that test and is raised to
    // the minimum.
    const pixels = (value: unknown) => (typeof value === 'object' ? 0 : Math.round(Number(value)))
    const size = {
      width: within(TOAST_MIN_WIDTH, pixels(wanted.width) || TOAST_WIDTH, TOAST_MAX_WIDTH),
      height: within(TOAST_MIN_HEIGHT, pixels(wanted.height) || TOAST_HEIGHT, TOAST_MAX_HEIGHT),
    }
    // The position depends on the size: the bottom right corner stays put and the card grows up
    // and to the left. The screen exists here, since no window is created without one.
    const { workArea } = screen!.getPrimaryDisplay()
    toast.setBounds({ ...computePosition(workArea, size), ...size })
  }

  // Called by `show()` and again when the page has loaded. The entrance is replayed only if the
  // content could be sent.
  function sendNotice(): boolean {
    if (!notice) return false
    const { title = '', body = '' } = notice
    return send(TOAST_CONTENT, { title, body }) && send(TOAST_REPLAY_ENTRANCE, undefined)
  }

  function send<Payload>(channel: PushChannel<Payload>, payload: Payload): boolean {
    return sendToFrame(topFrame(livingWindow()?.webContents), channel, payload)
  }

  // The page plays the fade, but the timer here hides the window, so no answer from the page is
  // needed. The notice is kept meanwhile, and a click during the fade can still open it.
  function fadeOut(reason: 'timeout' | 'manual') {
    if (!livingWindow()) return hideAtOnce()
    log(`[notify] toast window fadeout reason=${reason} cid=${cid()}`)
    send(TOAST_FADEOUT, { reason })
    clearTimeout(fadeOutTimer)
    fadeOutTimer = setTimeout(hideAtOnce, TOAST_FADEOUT_MS)
  }

  function hideAtOnce() {
    // Logged first, because forgetting the notice empties its cid.
    log(`[notify] toast window hide cid=${cid()}`)
    forgetNotice()
    livingWindow()?.hide()
  }

  // Stops both timers along with the notice, so that neither acts on the one that follows.
  function forgetNotice() {
    timer.stop()
    clearTimeout(fadeOutTimer)
    notice = undefined
  }

  function cid(): string {
    return notice?.cid ?? ''
  }
}

/** At the bottom right of the work area. */
export function computePosition(workArea: Rectangle, size: ToastSize) {
  // In a work area of 1920 by 1040 at 0,0, a card of 400 by 116 lands at x = 1920 - 400 - 4 = 1516
  // and y = 1040 - 116 - 12 = 912.
  return {
    x: workArea.x + workArea.width - size.width - TOAST_MARGIN_RIGHT,
    y: workArea.y + workArea.height - size.height - TOAST_MARGIN_BOTTOM,
  }
}

function within(smallest: number, value: number, largest: number): number {
  return Math.min(largest, Math.max(smallest, value))
}
