/** The client's windows. Chromium draws their pages; the rest of a window is kept here. */
import { EventEmitter } from 'node:events'
import type {
  BrowserWindowConstructorOptions,
  BrowserWindow as ShellWindow,
  WebContents,
} from 'electron'
import { app, windowAllClosed } from '../app/app.ts'
import { createContents } from '../page/contents.ts'
import type { Popup } from '../page/page.ts'
import { controlOf, focusContents } from '../page/web-contents.ts'
import { nameGaps, shellObject, tell } from '../shell-object.ts'
import { areaOf, arrange, createView, type ViewArea } from './view.ts'
import { windows } from './window-list.ts'
import { createShape } from './window-shape.ts'

let focused: ShellWindow | null = null
let lastId = 0

const statics = {
  getAllWindows: () => [...windows.keys()],
  /** Also of a view in the window. */
  fromWebContents: (contents: WebContents) =>
    statics.getAllWindows().find(window => holds(areaOf(window.contentView), contents)) ?? null,
}

export const BrowserWindow = nameGaps(
  'BrowserWindow',
  Object.assign(function BrowserWindow(options?: BrowserWindowConstructorOptions) {
    return createWindow(options)
  }, statics),
) as unknown as typeof import('electron').BrowserWindow

export function createWindow(
  options: BrowserWindowConstructorOptions = {},
  popup?: Popup,
): ShellWindow {
  if (!app.isReady()) throw new Error('Cannot create BrowserWindow before app is ready')
  const events = new EventEmitter()
  const contents = createContents(options.webPreferences, popup)
  const contentView = createView(contents)
  const shape = createShape({ options, events, onChange: followShape })
  let isClosed = false

  const members = {
    id: ++lastId,
    contentView,
    webContents: contents,
    ...shape,

    show() {
      shape.showInactive()
      members.focus()
    },
    focus() {
      if (isSeen() && members.isFocusable()) moveFocus(window)
    },
    blur() {
      if (focused === window) moveFocus(null)
    },
    isFocused: () => focused === window,
    isFocusable: () => options.focusable ?? true,

    getParentWindow: () => (options.parent as ShellWindow) ?? null,
    setBackgroundColor: contentView.setBackgroundColor,
    // Nothing of these can be seen here.
    setAlwaysOnTop() {},
    setSkipTaskbar() {},
    flashFrame() {},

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

  function isSeen(): boolean {
    return shape.isVisible() && !shape.isMinimized()
  }

  function followShape() {
    const { x, y, width, height } = shape.getBounds()
    const area = areaOf(contentView)
    area.origin = { x, y }
    area.bounds = { x: 0, y: 0, width, height }
    area.isVisible = isSeen()
    arrange(area)
    if (!isSeen()) members.blur()
  }

  async function requestClose(): Promise<boolean> {
    if (!tell(events, 'close')) return false
    return isClosed || controlOf(contents).requestClose()
  }

  /** However the page went: the window cannot be without it. */
  function leave() {
    const children = statics.getAllWindows().filter(other => other.getParentWindow() === window)
    members.blur()
    isClosed = true
    windows.delete(window)
    for (const child of children) child.destroy()
    tell(events, 'closed')
    if (windows.size === 0) windowAllClosed()
  }

  const background = options.transparent ? 'transparent' : (options.backgroundColor ?? '#FFFFFF')
  contentView.setBackgroundColor(background)
  contents.once('destroyed', leave)
  contents.once('ready-to-show' as 'did-finish-load', () => tell(events, 'ready-to-show'))
  windows.set(window, requestClose)
  followShape()
  tell(app, 'browser-window-created', window)
  if (options.show ?? true) members.show()
  return window
}

function moveFocus(next: ShellWindow | null) {
  const before = focused
  if (before === next) return
  focused = next
  if (before) {
    tell(before, 'blur')
    tell(app, 'browser-window-blur', before)
  }
  if (next) {
    tell(next, 'focus')
    tell(app, 'browser-window-focus', next)
  }
  focusContents(next?.webContents)
}

function holds({ contents, children }: ViewArea, wanted: WebContents): boolean {
  return contents === wanted || children.some(child => holds(child, wanted))
}
