/** The commands with which a page controls the window that shows it, and opens addresses elsewhere. */
import type { BrowserWindow } from 'electron'
import { type AppCommands, failure, readObject } from '../bridge/app-commands'
import type { Outcome } from '../bridge/channels'
import { errorMessage } from '../lib/coded-error'
import { textOf } from '../lib/values'
import { applyZoomCommand, isZoomCommand } from './zoom/zoom'

export interface WindowCommandsOptions {
  applyWindowCommand: (window: BrowserWindow | null, cmd: string, action: string) => Outcome
  openExternal: (url: string) => Outcome
  createWindow: (url: string) => unknown
  /** Where a user without a login begins. */
  buildLauncherUrl: () => string
}

export function windowCommands({
  applyWindowCommand,
  openExternal,
  createWindow,
  buildLauncherUrl,
}: WindowCommandsOptions): AppCommands {
  return {
    NativeBrowserControl({ window, text }) {
      const { cmd, action, url } = readObject(text) ?? {}
      if (cmd === 'open_url') return openExternal(textOf(url))
      if (isZoomCommand(cmd)) return applyZoomCommand(window, cmd)
      return applyWindowCommand(window, textOf(cmd), textOf(action))
    },

    open_orvo_url: ({ text }) => openExternal(text),

    /** An address is required: without one the window would stay blank, without a title bar to close it. */
    openUrlByNewWindow({ text }) {
      if (!URL.canParse(text)) return { succ: false }
      createWindow(text)
      return { succ: true }
    },

    /** The client has neither an address bar nor a title bar of its own. */
    hasLocateVude: () => '0',

    /** The client opens device pages without the launcher around them, and leads back when the user signs out. */
    GetSupportStandaloneVude: () => ({ succ: true, supported: true }),

    openHomePage({ window }) {
      if (!window || window.isDestroyed()) return failure('NO_WINDOW')
      try {
        // Not awaited: this load replaces the page that is asking.
        window.loadURL(buildLauncherUrl()).catch(() => {})
        return { succ: true }
      } catch (error) {
        return failure('OPEN_HOME_FAILED', errorMessage(error))
      }
    },
  }
}
