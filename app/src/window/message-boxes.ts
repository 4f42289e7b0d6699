/**
 * Message boxes of the running client. They belong to the main window: on macOS a box without a window stops the whole
 * client until the user has answered it, and one on a hidden window can't be answered.
 */
import type { BrowserWindow, Dialog, MessageBoxOptions } from 'electron'
import { onAppeared } from './appearance'
import { watchNavigations } from './navigation-watcher'

interface MessageBoxesOptions {
  dialog: Pick<Dialog, 'showMessageBox'>
  platform?: NodeJS.Platform
}

export type MessageBoxes = ReturnType<typeof createMessageBoxes>

export function createMessageBoxes({ dialog, platform = process.platform }: MessageBoxesOptions) {
  let attached: { window: BrowserWindow; isReady: boolean } | undefined
  let change = Promise.withResolvers<void>()
  let isDisposed = false

  return {
    attachWindow(window: BrowserWindow) {
      const mine = { window, isReady: false }
      attached = mine
      const onReady = () => {
        mine.isReady = true
        lookAgain()
      }
      window.once('ready-to-show', onReady)
      onAppeared(window, lookAgain)
      watchNavigations(window.webContents, { loaded: onReady })
    },

    show,

    /** Resolves when the user has closed the box. */
    tell: (message: string) => show(plainBox(message)),

    /** Windows can show it without a window, and nothing stops for it. */
    async tellAtOnce(message: string) {
      if (platform !== 'win32' || windowInSight()) await show(plainBox(message))
      else await dialog.showMessageBox(plainBox(message))
    },

    dispose() {
      isDisposed = true
      lookAgain()
    },
  }

  /** Waits for a main window in sight. Undefined when the client quits before. */
  async function show(box: MessageBoxOptions) {
    while (!isDisposed && !windowInSight()) await change.promise
    const window = windowInSight()
    if (!isDisposed && window) return dialog.showMessageBox(window, box)
  }

  function windowInSight() {
    const { window, isReady } = attached ?? {}
    return isReady && window && !window.isDestroyed() && window.isVisible() ? window : undefined
  }

  function lookAgain() {
    change.resolve()
    change = Promise.withResolvers()
  }
}

const plainBox = (message: string): MessageBoxOptions => ({
  type: 'none',
  title: 'OrvoDesk',
  buttons: ['确定'],
  message,
})
