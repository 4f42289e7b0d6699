/** Carries out the commands of a title bar and window buttons that a page draws. */
import type { BrowserWindow } from 'electron'
import {
  createWindowDrags,
  type DraggedWindow,
  type WindowDragOptions,
  type WindowDragServices,
} from './window-drag'

type CommandedWindow = DraggedWindow & Pick<BrowserWindow, 'close' | 'maximize' | 'minimize'>
type Command = (window: CommandedWindow, action: string, options?: WindowDragOptions) => unknown

export function createWindowCommands(services: WindowDragServices) {
  const { startWindowDrag, stopWindowDrag, isDragging } = createWindowDrags(services)

  /** A command has succeeded unless it returns false. */
  const commands: Record<string, Command> = {
    window_minimize: window => window.minimize(),
    window_maximize: window => window.maximize(),
    window_restore: window => window.unmaximize(),
    window_close: window => window.close(),
    window_is_maximized: window => window.isMaximized(),
    window_move(window, action, options) {
      if (action === 'down') startWindowDrag(window, options)
      if (action === 'up') stopWindowDrag(window)
    },
  }

  return {
    /** The action matters only to "window_move": "down" for the press, "up" for the release. */
    applyWindowCommand(
      window: CommandedWindow | null | undefined,
      cmd: string,
      action = '',
      options?: WindowDragOptions,
    ): { succ: boolean } {
      const command = Object.hasOwn(commands, cmd) ? commands[cmd] : undefined
      if (!command || !window || window.isDestroyed()) return { succ: false }
      return { succ: command(window, action, options) !== false }
    },

    stopWindowDrag,
    isDragging,
  }
}
