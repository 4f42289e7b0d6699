import { EventEmitter } from 'node:events'
import type { WebContents } from 'electron'
import { expect, test, vi } from 'vitest'
import { OFFICE_PREVIEW_RENDERER_STATUS_CHANNEL } from '../../app/src/documents/office-preview/editor-channels'
import { createPageCalls } from './page-calls'

const PRESS: [string, ...unknown[]] = [
  'before-mouse-event',
  { preventDefault() {} },
  { type: 'mouseDown', button: 'left' },
]
const openAgain = (page: EventEmitter) =>
  page.emit('ipc-message', {}, OFFICE_PREVIEW_RENDERER_STATUS_CHANNEL.name, { state: 'ready' })

function createCalls(hasRows: boolean, answer?: Promise<unknown>) {
  const page = Object.assign(new EventEmitter(), {
    isDestroyed: () => false,
    isCrashed: () => false,
    setBackgroundThrottling() {},
    reload() {},
    executeJavaScript: vi.fn(async (_script: string) => answer),
    sendInputEvent: vi.fn(),
  })
  const options = { isInSight: () => false, hasRows }
  return { page, ...createPageCalls(page as unknown as WebContents, options) }
}

test('a hidden page that is loaded again must draw its document only for a click that came before', async () => {
  const drawing = Promise.withResolvers()
  const { page, reload } = createCalls(false, drawing.promise)
  const first = reload()
  openAgain(page)
  await first

  const second = reload()
  page.emit(...PRESS)
  openAgain(page)
  await vi.waitFor(() => expect(page.executeJavaScript).toHaveBeenCalled())
  expect(page.sendInputEvent).not.toHaveBeenCalled()
  drawing.resolve(undefined)
  await second
  expect(page.sendInputEvent).toHaveBeenCalledOnce()
})

test.each([
  ['opened again', openAgain, { told: 1, repeated: 0 }],
  [
    'kept by its page',
    (page: EventEmitter) => page.emit('will-prevent-unload'),
    { told: 0, repeated: 1 },
  ],
])('a click in a workbook that is %s', async (_, end, expected) => {
  const { page, reload } = createCalls(true)
  const reloading = reload()
  page.emit(...PRESS)
  end(page)
  await reloading
  const told = page.executeJavaScript.mock.calls.filter(([script]) => /tellOfMissed/.test(script))
  const repeated = page.sendInputEvent.mock.calls
  expect({ told: told.length, repeated: repeated.length }).toEqual(expected)
})
