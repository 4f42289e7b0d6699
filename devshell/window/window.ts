/** The client's windows. Chromium draws their pages; the rest of a window is kept here. */
import { EventEmitter } from 'node:events'
import type {
  BrowserWindowConstructorOptions,
  BrowserWindow as ShellWindow,
  WebContents,
} from 'electron'
import { app, windowAllClosed } from '../app/app.ts'
import { createContents } from '../page/contents.ts'
import { controlOf, focusContents, webContents } from '../page/web-contents.ts'
import { hostPlatform } from '../platform/machine.ts'
import { nativeHandleOf } from '../platform/native-handle.ts'
import { readOtherWindows } from '../platform/other-windows.ts'
import { messageHooksOf } from '../platform/window-messages.ts'
import { nameGaps, shellObject, tell } from '../shell-object.ts'
import { areaOf, arrange, createView, holds, visiblePages } from './view.ts'
import { stackedWindows, windows } from './window-list.ts'
import { createShape } from './window-shape.ts'
import { createTraits } from './window-traits.ts'

let focused: ShellWindow | null = null
/** During its `focus` event on macOS a window isn't focused yet. */
let becomingKey: ShellWindow | null = null
let lastId = 0
let lastRaise = 0

const statics = {
  getAllWindows: () => [...windows.keys()],
  getFocusedWindow: () => focused,
  fromId: (wanted: number) => statics.getAllWindows().find(({ id }) => id === wanted) ?? null,
  /** Finds the window also for the page of one of its views. */
  fromWebContents: (contents: WebContents) =>
    statics.getAllWindows().find(window => holds(areaOf(window.contentView), contents)) ?? null,
}

export const BrowserWindow = nameGaps(
  'BrowserWindow',
  Object.assign(function BrowserWindow(options?: BrowserWindowConstructorOptions) {
    return createWindow(options)
  }, statics),
) as unknown as typeof import('electron').BrowserWindow

/** For a popup, the options contain the page that Chromium has already made. */
export function createWindow(
  options: BrowserWindowConstructorOptions & { webContents?: WebContents } = {},
): ShellWindow {
  if (!app.isReady()) throw new Error('Cannot create BrowserWindow before app is ready')
  const events = new EventEmitter()
  const contents = options.webContents ?? createContents(options.webPreferences)
  const contentView = createView(contents)
  const shape = createShape({ options, events, onChange: followShape })
  const control = {
    requestClose,
    raisedAt: 0,
    ignoresMouse: false,
    skipsTaskbar: options.skipTaskbar ?? false,
    outline: [] as Electron.Rectangle[],
    isPanel: process.platform === 'darwin' && options.type === 'panel',
    activatedAfter: null as ShellWindow | null,
    lastPage: null as WebContents | null,
    hasSheet: false,
  }
  let parent = (options.parent as ShellWindow | undefined) ?? null
  let isClosed = false
  let wasShown = false

  const members = {
    id: ++lastId,
    ...messageHooksOf(lastId),
    contentView,
    webContents: contents,
    ...shape,
    ...createTraits(options),

    show() {
      members.moveTop()
      shape.showInactive(members.focus)
    },
    showInactive() {
      members.moveTop()
      shape.showInactive()
    },
    moveTop() {
      control.raisedAt = ++lastRaise
    },
    getMediaSourceId: (): string => `window:${window.id}:0`,
    moveAbove(mediaSourceId: string): void {
      const other = statics.getAllWindows().find(one => one.getMediaSourceId() === mediaSourceId)
      if (!other) throw new Error('Invalid media source id')
      control.raisedAt = windows.get(other)!.raisedAt + 0.5
    },
    focus() {
      if (!shape.isVisible() || !members.isFocusable()) return
      members.moveTop()
      activate(window)
    },
    /** On Windows the next lower window becomes active, which is another program's unless this one is always on top. */
    blur() {
      if (focused !== window) return
      const isAbovePrograms = process.platform === 'win32' && members.isAlwaysOnTop()
      const lower = stackedWindows().slice(0, stackedWindows().indexOf(window))
      const next = isAbovePrograms && lower.findLast(other => other.isAlwaysOnTop())
      activate(next || null)
    },
    isFocused: () => focused === window && becomingKey !== window && !control.hasSheet,
    setShape(rectangles: Electron.Rectangle[]) {
      control.outline = rectangles
    },
    setIgnoreMouseEvents(ignore: boolean) {
      control.ignoresMouse = ignore
    },
    setSkipTaskbar(skip: boolean) {
      control.skipsTaskbar = skip
    },

    getParentWindow: () => parent,
    setParentWindow(next: ShellWindow | null) {
      parent = next
    },
    getChildWindows: (): ShellWindow[] =>
      statics.getAllWindows().filter(other => other.getParentWindow() === window),
    setBackgroundColor: contentView.setBackgroundColor,
    getNativeWindowHandle: (): Buffer => nativeHandleOf(window),

    loadURL: contents.loadURL,
    loadFile: contents.loadFile,
    reload: contents.reload,
    capturePage: contents.capturePage,

    close: () => void requestClose(),
    destroy: () => controlOf(contents).destroy(),
    isDestroyed: () => isClosed,
  } satisfies Partial<ShellWindow>

  const window: ShellWindow = shellObject<ShellWindow>('BrowserWindow', members, {
    events,
    life: { isGone: () => isClosed, outliving: ['id', 'isDestroyed', 'destroy'] },
  })

  function followShape() {
    const { x, y, width, height } = shape.getContentBounds()
    const area = areaOf(contentView)
    area.origin = { x, y }
    area.bounds = { x: 0, y: 0, width, height }
    wasShown ||= shape.isVisible()
    area.isWindowHidden = wasShown && !shape.isVisible()
    arrange(area)
    if (focused !== window || shape.isVisible()) return
    // When a window is hidden, Windows makes no other window active, so keys reach nobody.
    if (process.platform === 'win32' && !shape.isMinimized()) focusContents(undefined)
    else activate(successor())
  }

  /** macOS activates the client's next window, unless another program was below. Windows activates that program. */
  function successor(): ShellWindow | null {
    const isAboveProgram = control.isPanel && !control.activatedAfter
    if (process.platform === 'win32' || isAboveProgram) return null
    return stackedWindows().findLast(other => other !== window && other.isFocusable()) ?? null
  }

  async function requestClose(): Promise<boolean> {
    if (options.closable === false || !tell(events, 'close')) return false // either cancels a quit
    return isClosed || controlOf(contents).requestClose()
  }

  /** Called when the window's page is destroyed, since the window then closes too. */
  function leave() {
    const children = members.getChildWindows()
    if (focused === window) activate(successor())
    isClosed = true
    windows.delete(window)
    for (const child of children) child.destroy()
    tell(events, 'closed')
    if (windows.size === 0) windowAllClosed()
  }

  const background = options.transparent ? 'transparent' : (options.backgroundColor ?? '#FFFFFF')
  contentView.setBackgroundColor(background)
  contents.once('destroyed', leave)
  contents.on('page-title-updated', (_event, title) => {
    if (tell(events, 'page-title-updated', title, true)) members.setTitle(title)
  })
  contents.once('ready-to-show' as 'did-finish-load', () => tell(events, 'ready-to-show'))
  windows.set(window, control)
  followShape()
  tell(app, 'browser-window-created', window)
  if (options.show ?? true) members.show()
  return window
}

/**
 * Makes a window active, or another program. As in Electron, the keyboard goes to the window's own page, whichever view had
 * it before, and the events come a little later. On Windows that view gets it for a moment first.
 */
export function activate(next: ShellWindow | null) {
  const before = focused
  if (before && before !== next) windows.get(before)!.lastPage = webContents.getFocusedWebContents()
  focused = next
  if (next && process.platform !== hostPlatform)
    windows.get(next)!.activatedAbove = readOtherWindows().at(-1)?.id
  if (before !== next) {
    if (next) windows.get(next)!.activatedAfter = before
    if (before && (next || !windows.get(before)?.isPanel)) tellSoon(before, 'blur')
    if (next) tellSoon(next, 'focus')
    if (next && process.platform === 'win32') focusLastPage(next)
    focusContents(next?.webContents)
  } else if (next && !windows.get(next)!.hasSheet && !webContents.getFocusedWebContents())
    focusContents(next.webContents)
}

function focusLastPage(window: ShellWindow) {
  const { lastPage } = windows.get(window)!
  if (lastPage && isInSight(window, lastPage)) focusContents(lastPage)
}

const isInSight = (window: ShellWindow, page: WebContents) =>
  visiblePages(areaOf(window.contentView)).some(({ contents }) => contents === page)

/**
 * For system dialogs. Windows disables the dialog's window and deactivates it, and its own page then gets the keyboard. On
 * macOS the dialog is a sheet of the window, which stays active without being focused. The page that had the keyboard gets
 * it back, if it is still there.
 */
export async function duringDialog<Value>(answer: () => Value | Promise<Value>): Promise<Value> {
  const window = focused
  const page = webContents.getFocusedWebContents()
  const isWindows = process.platform === 'win32'
  if (isWindows) {
    window?.setEnabled(false)
    activate(null)
  } else {
    if (window) beginSheet(window)
    focusContents(undefined)
  }
  try {
    return await answer()
  } finally {
    if (window && !window.isDestroyed()) {
      if (isWindows) window.setEnabled(true)
      else endSheet(window)
    }
    if (window && !window.isDestroyed() && [window, null].includes(focused)) {
      if (isWindows) activate(window)
      else if (page && isInSight(window, page)) focusContents(page)
    }
  }
}

function beginSheet(window: ShellWindow) {
  tell(window, 'sheet-begin')
  windows.get(window)!.hasSheet = true
  window.setEnabled(false)
}

/** As with `focus`, the window is focused only after the event. */
function endSheet(window: ShellWindow) {
  tell(window, 'sheet-end')
  const control = windows.get(window)
  if (!control) return
  control.hasSheet = false
  window.setEnabled(true)
}

function tellSoon(window: ShellWindow, name: 'focus' | 'blur') {
  setImmediate(() => {
    if (window.isDestroyed()) return
    if (process.platform === 'darwin' && name === 'focus') becomingKey = window
    tell(window, name)
    becomingKey = null
    tell(app, `browser-window-${name}`, window)
  })
}
