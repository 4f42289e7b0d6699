/*
 * Runs the toast window against a fake BrowserWindow, a plain emitter as ipcMain and a fake clock.
 * Each test shows a notice, plays the page by emitting its messages, and then looks at the
 * window's bounds, visibility and received messages. The sender of a message matters, so the fake
 * windows carry their own frame and web contents.
 */
import { EventEmitter } from 'node:events'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createMessageHandlers } from '../../lib/message-handlers'
import { createToastWindow } from './toast-window'

/**
 * Starts at x 100, so that a position which ignores the work area's origin fails. Its right edge
 * is at 2020 and its bottom at 1040.
 */
const WORK_AREA = { x: 100, y: 0, width: 1920, height: 1040 }

/** A window whose page remembers what it was sent. */
class FakeWindow extends EventEmitter {
  /**
   * Gathers the windows in the order of their creation. The last one is the default sender in
   * `say`.
   */
  static opened: FakeWindow[] = []
  sent: [string, unknown][] = []
  bounds = {}
  isVisible = false
  isGone = false
  isCrashed = false
  /**
   * Must be declared before webContents, which takes it as its main frame.
   */
  frame = {
    isDestroyed: () => this.isGone,
    send: (channel: string, payload: unknown) => this.sent.push([channel, payload]),
  }
  webContents = Object.assign(new EventEmitter(), {
    setWindowOpenHandler() {},
    isDestroyed: () => this.isGone,
    isCrashed: () => this.isCrashed,
    mainFrame: this.frame,
  })

  constructor() {
    super()
    FakeWindow.opened.push(this)
  }

  setAlwaysOnTop() {}
  /**
   * Resolves without emitting 'did-finish-load'. A test that needs the event emits it itself.
   */
  async loadFile() {}
  isDestroyed = () => this.isGone
  setBounds = (bounds: object) => {
    this.bounds = bounds
  }
  showInactive = () => {
    this.isVisible = true
  }
  hide = () => {
    this.isVisible = false
  }
  destroy = () => {
    this.isGone = true
    this.emit('closed')
  }
}

const ipcMain = new EventEmitter()

function openToast() {
  const toast = createToastWindow({
    resolvePath: file => file,
    electron: {
      BrowserWindow: FakeWindow as never,
      screen: { getPrimaryDisplay: () => ({ workArea: WORK_AREA }) } as never,
    },
    messages: createMessageHandlers(ipcMain as never),
    log: () => {},
  })
  const show = (title: string, onView?: () => void) =>
    toast.show({ title, cid: title, onView }) as never as FakeWindow
  return { toast, show }
}

/** Plays the page, or another one. */
function say(
  channel: string,
  payload: unknown,
  { webContents, frame } = FakeWindow.opened.at(-1)!,
) {
  ipcMain.emit(channel, { sender: webContents, senderFrame: frame }, payload)
}
const act = (action: string) => say('toast:action', action)

// The emitter is shared by all tests, so listeners of an earlier toast would answer the messages
// of the next one.
beforeEach(() => {
  vi.useFakeTimers()
  FakeWindow.opened = []
  ipcMain.removeAllListeners()
})
afterEach(() => {
  vi.useRealTimers()
})

test('a notice stays eight seconds, fades and is hidden; the next one has the same window', () => {
  const { show } = openToast()
  const window = show('First')
  vi.advanceTimersByTime(7999)
  expect(window.sent.map(([channel]) => channel)).toEqual([
    'toast:content',
    'toast:replay-entrance',
  ])
  // At 8000 ms the fade begins, and 220 ms later, at 8220, the window is hidden.
  vi.advanceTimersByTime(1)
  expect(window.sent.at(-1)).toEqual(['toast:fadeout', { reason: 'timeout' }])
  vi.advanceTimersByTime(219)
  expect(window.isVisible).toBe(true)
  vi.advanceTimersByTime(1)
  expect(window.isVisible).toBe(false)
  expect(show('Second')).toBe(window)
})

test('the pointer holds the notice, and leaving it starts the whole time again', () => {
  const { show } = openToast()
  const window = show('First')
  vi.advanceTimersByTime(7000)
  act('pause')
  vi.advanceTimersByTime(60_000)
  act('resume')
  // Only 1000 ms were left at the pause. Still being visible 8219 ms after the resume shows that
  // the countdown began anew.
  vi.advanceTimersByTime(8000 + 219)
  expect(window.isVisible).toBe(true)
  // The card is already fading, and a pause no longer stops it from being hidden 1 ms later.
  act('pause') // too late
  vi.advanceTimersByTime(1)
  expect(window.isVisible).toBe(false)
})

test('a notice that comes while another fades has its own full time', () => {
  const { toast, show } = openToast()
  const window = show('First')
  toast.hide()
  // The first notice would be hidden 20 ms from here. That pending step must be dropped, or it
  // would take the second one with it.
  vi.advanceTimersByTime(200)
  show('Second')
  vi.advanceTimersByTime(8000 + 219)
  expect(window.isVisible).toBe(true)
})

test('a first page that was still loading gets its notice when it is ready', () => {
  const { show } = openToast()
  const window = show('First')
  // Forgets what was sent before the page had loaded, so that only the repetition after loading is
  // compared. The missing body arrives as an empty string.
  window.sent = []
  window.webContents.emit('did-finish-load')
  expect(window.sent).toEqual([
    ['toast:content', { title: 'First', body: '' }],
    ['toast:replay-entrance', undefined],
  ])
})

test('a card whose page has crashed gives way to a new one', () => {
  const { show } = openToast()
  const onView = vi.fn()
  const crashed = show('First')
  // The window itself is not destroyed yet, so checking for that alone would keep the dead page in
  // use.
  crashed.isCrashed = true
  const window = show('Second', onView)
  expect([window === crashed, crashed.isGone, window.isVisible]).toEqual([false, true, true])
  act('view')
  expect(onView).toHaveBeenCalledOnce()
})

test('viewing hides the card and opens the task once, also while it fades', () => {
  const { toast, show } = openToast()
  // A callback that throws must neither keep the card on the screen nor be called again by a
  // second 'view'.
  const onView = vi.fn(() => {
    throw new Error('no window')
  })
  const window = show('First', onView)
  toast.hide()
  act('view')
  expect([window.isVisible, onView.mock.calls.length]).toEqual([false, 1])
  act('view')
  expect(onView).toHaveBeenCalledOnce()
})

test('only the card itself can answer', () => {
  const { show } = openToast()
  const onView = vi.fn()
  const window = show('First', onView)
  const { bounds } = window
  const stranger = new FakeWindow()
  // The channel and the action are valid here; only the sender is wrong.
  say('toast:action', 'view', stranger)
  say('toast:resize', { width: 200, height: 90 }, stranger)
  // The right sender with an unknown action. Plain objects inherit a property of this name, so
  // looking the action up without care would find something.
  say('toast:action', 'constructor', window)
  expect([window.isVisible, onView.mock.calls.length, window.bounds]).toEqual([true, 0, bounds])
})

// The window's right edge stays at 2016 and its bottom at 1028, as in 1716 + 300 and 933 + 95.
// Fractions are rounded, the width is held between 144 and 400 and the height between 84 and 184.
// A size without a height changes nothing, which leaves the initial 400 by 116.
test.each([
  [
    { width: 300.4, height: 95 },
    { x: 1716, y: 933, width: 300, height: 95 },
  ],
  [
    { width: 1000, height: 1000 },
    { x: 1616, y: 844, width: 400, height: 184 },
  ],
  [
    { width: 10, height: 10 },
    { x: 1872, y: 944, width: 144, height: 84 },
  ],
  [{ width: 0 }, { x: 1616, y: 912, width: 400, height: 116 }],
])('a card that needs %j keeps its distance from the corner', (wanted, bounds) => {
  const window = openToast().show('First')
  say('toast:resize', wanted)
  expect(window.bounds).toEqual(bounds)
})

test('after a quit nothing is left, and without the shell nothing is offered', () => {
  const { toast, show } = openToast()
  show('First')
  toast.destroy()
  // The countdown of the notice still on show has to end with the window, and so do the message
  // listeners.
  expect([FakeWindow.opened[0]!.isGone, vi.getTimerCount()]).toEqual([true, 0])
  expect(ipcMain.eventNames()).toEqual([])
  const unsupported = createToastWindow({ resolvePath: file => file, log: () => {} })
  expect(unsupported.isSupported()).toBe(false)
  expect(() => unsupported.show({})).toThrow('not supported')
})
