/** The hooks of a window for the messages of the played Windows. Those of a real Windows do not reach them. */
import type { BrowserWindow } from 'electron'
import { guarded } from '../shell-object.ts'
import { handleOf } from './window-handles.ts'

type Hook = (wParam: Buffer, lParam: Buffer) => void

const hooksByHandle = new Map<bigint, Map<number, Hook>>()

/** The members of a window that exist only on Windows. */
export function messageHooksOf(id: number): Partial<BrowserWindow> {
  if (process.platform !== 'win32') return {}
  const hooks = new Map<number, Hook>()
  hooksByHandle.set(handleOf({ id }), hooks)
  return {
    hookWindowMessage: (message, hook) => void hooks.set(message, hook),
    unhookWindowMessage: message => void hooks.delete(message),
    isWindowMessageHooked: message => hooks.has(message),
  }
}

export function postWindowMessage(handle: bigint, message: number, wParam = 0, lParam = 0) {
  setImmediate(() => {
    const word = (value: number) => Buffer.from(BigUint64Array.of(BigInt(value)).buffer)
    guarded(() => hooksByHandle.get(handle)?.get(message)?.(word(wParam), word(lParam)))
  })
}
