/** What `getNativeWindowHandle` returns: a played handle, or on a real Windows that of a real, empty window. */
import { createRequire } from 'node:module'
import type { BrowserWindow } from 'electron'
import { hostPlatform } from './machine.ts'
import { handleOf } from './window-handles.ts'

const WS_POPUP = 0x80000000

const realHandles = new WeakMap<BrowserWindow, bigint>()

export function nativeHandleOf(window: BrowserWindow): Buffer {
  const bytes = Buffer.alloc(8)
  bytes.writeBigInt64LE(hostPlatform === 'win32' ? realHandleOf(window) : handleOf(window))
  return bytes
}

/** The window has the bounds of this moment and does not follow later changes. */
function realHandleOf(window: BrowserWindow): bigint {
  if (!realHandles.has(window)) {
    const koffi: typeof import('koffi') = createRequire(import.meta.url)('koffi')
    const user32 = koffi.load('user32.dll')
    const create = user32.func(
      'intptr_t CreateWindowExW(uint32_t, str16, str16, uint32_t, int, int, int, int, intptr_t, intptr_t, intptr_t, void *)',
    )
    const { x, y, width, height } = window.getBounds()
    const handle = create(0, 'STATIC', '', WS_POPUP, x, y, width, height, 0, 0, 0, null)
    window.once('closed', () => user32.func('int DestroyWindow(intptr_t)')(handle))
    realHandles.set(window, BigInt(handle))
  }
  return realHandles.get(window)!
}
