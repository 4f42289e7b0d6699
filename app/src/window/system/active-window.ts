/** Which window of the whole desktop has the keyboard, where Electron and Windows would leave it with the wrong one. */
import type { BrowserWindow } from 'electron'
import { nativeFunction } from '../../lib/native-function'
import { quietly } from '../../lib/quietly'
import { windowHandle } from './windows-native'

type Handle = number | bigint

const getForeground = nativeFunction<[], Handle>('intptr_t GetForegroundWindow()')
const setForeground = nativeFunction<[bigint], number>('int SetForegroundWindow(intptr_t)')
const foreground = () => BigInt(getForeground('user32.dll'))

/**
 * Windows makes no other window active when one is hidden, and what the user types reaches nobody. So a window that appears
 * over other programs gives the keyboard back to the one that had it. The result is to be called with each such window when
 * it is made; the window has to appear before it becomes active.
 */
export function createKeyboardReturn(platform: NodeJS.Platform = process.platform) {
  const handles = new Set<bigint>()
  let program = 0n
  const note = () => {
    const active = foreground() // none for a moment while the keyboard goes from one window to the next
    if (active && !handles.has(active)) program = active
  }

  return function returnKeyboardOf(window: BrowserWindow) {
    if (platform !== 'win32') return
    const handle = windowHandle(window)
    handles.add(handle)
    window.on('closed', () => handles.delete(handle))
    window.on('show', () => quietly(note)).on('blur', () => quietly(note))
    // Deferred, since another window of the client may be shown next.
    window.on('hide', () => setImmediate(quietly, giveBack))

    function giveBack() {
      if ([handle, 0n].includes(foreground())) setForeground('user32.dll', program)
    }
  }
}

/** Runs work that may activate one of the client's windows, and then activates the one that was active before. */
export async function keepActiveWindow<Value>(
  getActive: () => BrowserWindow | null,
  work: () => Promise<Value>,
): Promise<Value> {
  const before = getActive()
  const program = process.platform === 'win32' && !before ? foreground() : undefined
  try {
    return await work()
  } finally {
    if (getActive() !== before) {
      if (before && !before.isDestroyed()) before.focus()
      else if (program) setForeground('user32.dll', program)
    }
  }
}
