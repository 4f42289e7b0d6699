/** The client's windows. Chromium draws their pages; the rest of a window is kept here. */
import type {
  BrowserWindowConstructorOptions,
  BrowserWindow as ShellWindow,
  WebContents,
} from 'electron'
import { app, windowAllClosed } from '../app/app.ts'
import { createAppEvent } from '../app/app-event.ts'
import { emit } from '../emit.ts'
import { mortal } from '../mortal.ts'
import { createContents } from '../page/contents.ts'
import type { Popup } from '../page/page.ts'
import { controlOf, focusContents } from '../page/web-contents.ts'
import { withClearGaps } from '../unavailable.ts'
import { areaOf, arrange, createView, type ViewArea } from './view.ts'
import { createRecords } from './window-records.ts'
import { createShape } from './window-shape.ts'

export { View, WebContentsView } from './view.ts'

/** With the way to ask each whether it closes. */
const windows = new Map<ShellWindow, () => Promise<boolean>>()
let focused: ShellWindow | null = null
let lastId = 0

const statics = {
  getAllWindows: () => [...windows.keys()],
  getFocusedWindow: () => focused,
  fromId: (id: number) => statics.getAllWindows().find(window => window.id === id) ?? null,
  /** Also of a view in the window. */
  fromWebContents: (contents: WebContents) =>
    statics.getAllWindows().find(window => holds(areaOf(window.contentView), contents)) ?? null,
}

export const BrowserWindow = withClearGaps(
  'BrowserWindow',
  Object.assign(function BrowserWindow(options?: BrowserWindowConstructorOptions) {
    return createWindow(options)
  }, statics),
) as unknown as typeof import('electron').BrowserWindow

/**
 * Asks every window, as a quit does. Whether all have closed: the others do even when one refuses.
 */
export async function closeAllWindows(): Promise<boolean> {
  const answers = await Promise.all([...windows.values()].map(requestClose => requestClose()))
  return answers.every(Boolean)
}

export function createWindow(
  options: BrowserWindowConstructorOptions = {},
  popup?: Popup,
): ShellWindow {
  if (!app.isReady()) throw new Error('Cannot create BrowserWindow before app is ready')
  const { records, members: recorded } = createRecords({ title: app.name, ...options })
  const contents = createContents(options.webPreferences, popup)
  const contentView = createView(contents)
  let isClosed = false

  const tell = (name: string, ...args: unknown[]) => emit(window, name, ...args)
  const shape = createShape({ options, tell, onChange: followShape })
  const id = ++lastId

  const members = {
    id,
    contentView,
    webContents: contents,
    ...recorded,
    ...shape,
    /** Beyond the shell's own members: what the system was told, for tests. */
    records,

    show() {
      shape.showInactive()
      members.focus()
    },
    focus() {
      const canFocus = shape.isVisible() && !shape.isMinimized() && recorded.isFocusable()
      if (canFocus) moveFocus(window)
    },
    blur() {
      if (focused === window) moveFocus(null)
    },
    isFocused: () => focused === window,
    moveTop() {},
    setBackgroundColor(color) {
      recorded.setBackgroundColor(color)
      contentView.setBackgroundColor(color)
    },
    flashFrame(flag) {
      records.FlashFrame = flag
    },
    getChildWindows: () =>
      statics.getAllWindows().filter(other => other.getParentWindow() === window),

    loadURL: contents.loadURL,
    loadFile: contents.loadFile,
    reload: contents.reload,
    capturePage: contents.capturePage,

    close: () => void requestClose(),
    destroy() {
      controlOf(contents).destroy()
    },
    isDestroyed: () => isClosed,
  } satisfies Partial<ShellWindow> & { records: object }

  const life = {
    isGone: () => isClosed,
    complaint: 'Object has been destroyed',
    outliving: ['id', 'isDestroyed', 'destroy'],
  }
  const window = withClearGaps('BrowserWindow', mortal(members, life)) as unknown as ShellWindow

  function followShape() {
    const isSeen = shape.isVisible() && !shape.isMinimized()
    const { x, y, width, height } = shape.getBounds()
    const area = areaOf(contentView)
    area.origin = { x, y }
    area.bounds = { x: 0, y: 0, width, height }
    area.isVisible = isSeen
    arrange(area)
    if (!isSeen) members.blur()
  }

  async function requestClose(): Promise<boolean> {
    const event = createAppEvent()
    tell('close', event)
    if (event.defaultPrevented) return false
    return isClosed || controlOf(contents).requestClose()
  }

  /** However the page went: the window cannot be without it. */
  function leave() {
    const children = members.getChildWindows()
    members.blur()
    isClosed = true
    windows.delete(window)
    for (const child of children) child.destroy()
    tell('closed')
    if (windows.size === 0) windowAllClosed()
  }

  const background = options.transparent ? 'transparent' : recorded.getBackgroundColor()
  members.setBackgroundColor(background)
  contents.once('destroyed', leave)
  contents.once('ready-to-show' as 'did-finish-load', () => tell('ready-to-show'))
  contents.on('page-title-updated', (event, title, isExplicit) => {
    tell('page-title-updated', event, title, isExplicit)
    if (!event.defaultPrevented) recorded.setTitle(title)
  })
  windows.set(window, requestClose)
  followShape()
  emit(app, 'browser-window-created', createAppEvent(), window)
  if (options.show ?? true) members.show()
  return window
}

function moveFocus(next: ShellWindow | null) {
  if (focused === next) return
  const before = focused
  focused = next
  for (const [window, name] of [
    [before, 'blur'],
    [next, 'focus'],
  ] as const) {
    if (!window) continue
    emit(window, name, createAppEvent())
    emit(app, `browser-window-${name}`, createAppEvent(), window)
  }
  focusContents(next?.webContents)
}

function holds({ contents, children }: ViewArea, wanted: WebContents): boolean {
  return contents === wanted || children.some(child => holds(child, wanted))
}
