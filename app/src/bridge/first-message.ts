/** Keeps the message that the user wrote on the entry page until the device's page, next in the same window, takes it. */
import type { BrowserWindow } from 'electron'
import { textOf } from '../lib/values'
import { type AppCommands, failure, INVALID_ARGUMENT, onlyFor, readObject } from './app-commands'
import { isEntryTop, isWorkVmTop, PERMISSION_DENIED } from './command-callers'

const MAX_MESSAGE_LENGTH = 32 * 1024
const NO_WINDOW = failure('NO_WINDOW')

export function createFirstMessages() {
  const pending = new WeakMap<BrowserWindow, { message: string; savedAt: number }>()
  let forgottenUntil = -Infinity

  const commands: AppCommands = {
    SaveDesktopBootstrapPendingSend: onlyFor(isEntryTop, PERMISSION_DENIED, ({ window, text }) => {
      if (!window) return NO_WINDOW
      const message = textOf(readObject(text)?.message)
      if (!message.trim() || message.length > MAX_MESSAGE_LENGTH) return INVALID_ARGUMENT
      pending.set(window, { message, savedAt: performance.now() })
      return { succ: true }
    }),

    ConsumeDesktopBootstrapPendingSend: onlyFor(isWorkVmTop, PERMISSION_DENIED, ({ window }) => {
      if (!window) return NO_WINDOW
      const { message = '', savedAt = -Infinity } = pending.get(window) ?? {}
      pending.delete(window)
      return { succ: true, data: savedAt > forgottenUntil ? { message } : null }
    }),
  }

  return {
    commands,
    /** Messages that were saved no later than `time` are never sent: their account has gone. */
    forgetUntil(time: number) {
      forgottenUntil = time
    },
  }
}
