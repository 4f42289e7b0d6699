/** The one window that shows the client's traffic with the local core. Frames are recorded only while it is open. */
import path from 'node:path'
import { fileURLToPath } from 'node:url'
import type Electron from 'electron'
import type { BrowserWindow } from 'electron'
import type { ResolvePath } from '../../foundation/application'
import { isSameFrame, topFrame } from '../../lib/frames'
import { type MessageHandlers, type Sender, senderIf } from '../../lib/message-handlers'
import { createInspectorActions } from './actions'
import { INSPECTOR } from './channels'
import type { WsInspectorStore } from './store'

/**
 * Both the page to load and the one page that trusted accepts.
 */
const PAGE_FILE = path.join(__dirname, 'page', 'inspector.html')
const PRELOAD_FILE = path.join(__dirname, 'inspector.preload.js')

export interface InspectorWindowOptions {
  electron: Pick<typeof Electron, 'BrowserWindow' | 'clipboard' | 'dialog'>
  handlers: MessageHandlers
  resolvePath: ResolvePath
  store: WsInspectorStore
}

export function createInspectorWindow({
  electron,
  handlers,
  resolvePath,
  store,
}: InspectorWindowOptions) {
  // Set while the window exists; the closed handler empties it, so the next call opens a new one.
  let current: BrowserWindow | undefined

  return { openInspector }

  function openInspector(): BrowserWindow {
    if (!current) {
      current = open()
      return current
    }
    if (current.isMinimized()) current.restore()
    current.show()
    current.focus()
    return current
  }

  function open(): BrowserWindow {
    const window = new electron.BrowserWindow({
      width: 1180,
      height: 760,
      minWidth: 820,
      minHeight: 520,
      title: '本地连接调试',
      autoHideMenuBar: true,
      webPreferences: {
        preload: resolvePath(PRELOAD_FILE),
        sandbox: true,
        contextIsolation: true,
        nodeIntegration: false,
      },
    })
    // Switched on before the page loads, so its requests meet a store that is already recording.
    store.setEnabled(true)
    window.webContents.setWindowOpenHandler(() => ({ action: 'deny' }))
    // Stops navigations that the page itself starts; loadFile below doesn't raise this event.
    window.webContents.on('will-navigate', event => event.preventDefault())

    const { clipboard, dialog } = electron
    const run = createInspectorActions({ store, window, clipboard, dialog })
    const stopAnswering = handlers.answer(
      INSPECTOR,
      senderIf(sender => trusted(sender, window)),
      { error: '调试窗口访问被拒绝' },
      ({ action, input }) => run(action, input),
    )
    // Undoes what open set up. Switching the store off also clears its frames, so the next window
    // starts without them.
    window.once('closed', () => {
      stopAnswering()
      store.setEnabled(false)
      current = undefined
    })

    // A page that can't load leaves nothing to show, so the window closes and the handler above
    // cleans up. Loading can also fail because the window was closed, hence the check.
    window.loadFile(PAGE_FILE).catch(() => window.isDestroyed() || window.close())
    return window
  }
}

/** Only the window's own top frame, and only while it shows the inspector page. */
export function trusted(sender: Sender, window: BrowserWindow): boolean {
  // The destroyed check comes first, since webContents can't be read from a destroyed window.
  if (window.isDestroyed() || sender.contents !== window.webContents) return false
  return isSameFrame(sender, topFrame(sender.contents)) && isInspectorPage(sender.url)
}

/** Compared as paths: Chromium and Node.js escape some characters of a file URL differently. */
function isInspectorPage(url: string): boolean {
  try {
    // fileURLToPath drops a query or hash, so an address with either is refused beforehand. An
    // empty relative path means that both name the same file.
    return !/[?#]/.test(url) && path.relative(fileURLToPath(url), PAGE_FILE) === ''
  } catch {
    return false // no file URL
  }
}
