/** The place of the main window. It exists before any window does, since launches that need the window can come earlier. */
import type { BrowserWindow } from 'electron'

export function createMainWindowSlot() {
  let mainWindow: BrowserWindow | null = null
  let show = () => {}
  const openListeners: ((window: BrowserWindow) => void)[] = []
  const current = () => (mainWindow?.isDestroyed() ? null : mainWindow)

  return {
    current,

    /** Calls back with every main window that opens from now on, before its page has arrived. */
    onOpened: (listener: (window: BrowserWindow) => void) => void openListeners.push(listener),

    /** Calls back with the present main window too, if there is one. */
    follow(listener: (window: BrowserWindow) => void) {
      const window = current()
      if (window) listener(window)
      openListeners.push(listener)
    },

    /** Only the keeper of the main window calls this. */
    fill(opened: BrowserWindow) {
      mainWindow = opened
      for (const listener of openListeners) listener(opened)
    },

    /** Brings the client to the front. Does nothing while it starts: the window then comes by itself, if it is wanted. */
    bringForward: () => show(),
    bringForwardWith(showMainWindow: () => void) {
      show = showMainWindow
    },
  }
}

export type MainWindowSlot = ReturnType<typeof createMainWindowSlot>
