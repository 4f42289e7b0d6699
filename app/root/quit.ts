/** Connects the quit to Electron, while the main script loads: a start can be quit at any moment. */
import { app, dialog, globalShortcut, session } from 'electron'
import { nativeFunction } from '../src/lib/native-function'
import { quietly } from '../src/lib/quietly'
import { createQuit } from '../src/quit/quit'
import { revealForQuestion } from '../src/window/appearance'
import type { MainWindowSlot } from '../src/window/main-window-slot'
import { windowHandle } from '../src/window/system/windows-native'

/** Windows shows it to the user while it waits for the client. */
const UNSAVED_DOCUMENTS = '有文档尚未保存。'

const giveReason = nativeFunction<[bigint, string], number>(
  'int ShutdownBlockReasonCreate(intptr_t, str16)',
)

export function wireQuit({ mainWindow }: { mainWindow: MainWindowSlot }) {
  const flushCookies = async () => app.isReady() && session.defaultSession.cookies.flushStore()
  const quit = createQuit({
    app,
    /** The tray's quit has just hidden the window. */
    ask(question) {
      const window = mainWindow.current()
      if (!window) return dialog.showMessageBox(question)
      revealForQuestion(window)
      return dialog.showMessageBox(window, question)
    },
    flushCookies,
    awaitsFiles: () => process.getActiveResourcesInfo().some(name => name.startsWith('FSReq')),
    killProcess: () => process.kill(process.pid, 'SIGKILL'),
  })
  app.on('before-quit', quit.onBeforeQuit)
  app.on('browser-window-created', (_event, window) => {
    if (process.platform !== 'win32') return
    window.on('query-session-end', event => {
      quit.onQuerySessionEnd(event)
      // Windows ends a client without visible windows although it refuses, unless it gives a reason.
      if (event.defaultPrevented)
        quietly(() => giveReason('user32.dll', windowHandle(window), UNSAVED_DOCUMENTS))
    })
    // There is no quit then, and Electron writes them only every half minute: a new login would be lost.
    window.on('query-session-end', () => void flushCookies().catch(() => {}))
  })
  // A page that refused to go now would keep alive a client without tray and services.
  app.on('web-contents-created', (_event, contents) => {
    contents.on('will-prevent-unload', event => {
      if (quit.isQuitting()) event.preventDefault()
    })
  })
  // Without this listener Electron quits by itself; closing the last window must not end the client.
  app.on('window-all-closed', () => {})
  quit.releases.add('shortcuts', () => app.isReady() && globalShortcut.unregisterAll())
  return quit
}
