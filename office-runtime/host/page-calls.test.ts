import { EventEmitter } from 'node:events'
import type { WebContents } from 'electron'
import { expect, test, vi } from 'vitest'
import { OFFICE_PREVIEW_RENDERER_STATUS_CHANNEL } from '../../app/src/documents/office-preview/editor-channels'
import { createPageCalls } from './page-calls'

test('a hidden page that is loaded again must draw its document only for a click that came before', async () => {
  const drawing = Promise.withResolvers()
  const page = Object.assign(new EventEmitter(), {
    isDestroyed: () => false,
    isCrashed: () => false,
    setBackgroundThrottling() {},
    reload() {},
    executeJavaScript: vi.fn(() => drawing.promise),
    sendInputEvent: vi.fn(),
  })
  const { reload } = createPageCalls(page as unknown as WebContents, { isInSight: () => false })
  const open = () =>
    page.emit('ipc-message', {}, OFFICE_PREVIEW_RENDERER_STATUS_CHANNEL.name, { state: 'ready' })
  const first = reload()
  open()
  await first

  const second = reload()
  page.emit('before-mouse-event', { preventDefault() {} }, { type: 'mouseDown', button: 'left' })
  open()
  await vi.waitFor(() => expect(page.executeJavaScript).toHaveBeenCalled())
  expect(page.sendInputEvent).not.toHaveBeenCalled()
  drawing.resolve(undefined)
  await second
  expect(page.sendInputEvent).toHaveBeenCalledOnce()
})
