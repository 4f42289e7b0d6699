/** Closing a window only hides it, unless quitting has been allowed: this gate keeps that flag. */
import type { App, Event } from 'electron'

export function createAppQuitGate(app: Pick<App, 'on' | 'quit'>) {
  if (typeof app?.on !== 'function' || typeof app.quit !== 'function')
    throw new TypeError('app must provide on() and quit()')
  let quitAllowed = false

  return {
    isQuitAllowed: () => quitAllowed,

    cancelQuit() {
      quitAllowed = false
    },

    requestQuit() {
      quitAllowed = true
      app.quit()
    },

    /** The Dock, the application menu and the system quit without asking here first, so every quit opens the gate. */
    onBeforeQuit(handler: (event: Event) => void) {
      if (typeof handler !== 'function')
        throw new TypeError('before-quit handler must be a function')
      app.on('before-quit', event => {
        quitAllowed = true
        handler(event)
      })
    },
  }
}

export type QuitGate = ReturnType<typeof createAppQuitGate>
