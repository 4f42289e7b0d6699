/*
 * Takes one manager from running through closing to disposed. The fake ipcMain keeps the handlers
 * in a map, so the test can call them as a page's request would and see them go.
 */
import { expect, test, vi } from 'vitest'
import { createMessageHandlers } from '../../lib/message-handlers'
import { OVERLAY_LAYOUT } from './channels'
import { createGlobalOverlayManager } from './manager'

const SITE = 'https://work.orvodesk.test'

test('during a quit pages get orderly answers and no overlay, until the windows have closed', () => {
  const channels = new Map<string, (event: object) => unknown>()
  const ipcMain = {
    handle: channels.set.bind(channels),
    removeHandler: channels.delete.bind(channels),
  }
  // An empty electron is enough, because adopt and layOut return before they use it once the
  // manager has left the running state.
  const manager = createGlobalOverlayManager({
    electron: {} as never,
    handlers: createMessageHandlers(ipcMain as never),
    resolvePath: file => file,
  })
  const details = {
    frameName: 'orvo-global-overlay:a',
    url: `${SITE}/desktop-overlay.html`,
    referrer: { url: SITE },
  }
  const open = () => manager.windowOpenResponse({} as never, details as never)
  // Allowed while still running, but its createWindow is called after the shutdown has begun:
  // adopt must then close the page and still return it.
  const allowedBefore = open()!

  manager.beginShutdown()
  const webContents = { close: vi.fn() }
  expect(allowedBefore.createWindow!({ webContents } as never)).toBe(webContents)
  expect(webContents.close).toHaveBeenCalledOnce()
  expect(open()).toEqual({ action: 'deny' })
  const senderFrame = { url: SITE, isDestroyed: () => false }
  expect(channels.get(OVERLAY_LAYOUT.name)!({ senderFrame })).toEqual({
    active: false,
    status: 'closing',
  })

  manager.dispose()
  // Null leaves the decision to the window's own rules, unlike the denial while closing.
  expect([open(), channels.size]).toEqual([null, 0])
})
