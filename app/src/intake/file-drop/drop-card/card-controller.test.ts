import { afterEach, expect, test, vi } from 'vitest'
import type { MessageHandlers } from '../../../lib/message-handlers'
import { createFileDropReceiverController, type ReceiverOptions } from './card-controller'
import { EXPAND, SUBMIT } from './channels'

const card = vi.hoisted(() => ({
  isReady: () => true,
  place() {},
  reveal() {},
  expand() {},
  fadeOut: vi.fn(),
}))
vi.mock('./card-window', () => ({ createCardWindow: () => card }))
vi.mock('../dropped-paths', () => ({
  validateFileDropPaths: async (paths: string[]) => ({ succ: true, paths }),
}))
afterEach(() => void vi.useRealTimers())

function setUp(onAccepted = async () => {}) {
  const routes = new Map<unknown, (payload: object) => unknown>()
  const route = (channel: unknown, ...rest: never[]) => routes.set(channel, rest.at(-1)!)
  const receiver = createFileDropReceiverController({
    handlers: { answer: route, listen: route } as unknown as MessageHandlers,
    electron: { screen: { getCursorScreenPoint() {} } },
    getCloudConfig: () => ({ enabled: true, allowedExtensions: ['pdf'] }),
    onAccepted,
    reportDragOverlayShow() {},
    log() {},
  } as unknown as ReceiverOptions)
  card.fadeOut.mockClear()
  return {
    ...receiver,
    enter(dragSession: string) {
      receiver.show({ dragSession, extensions: ['pdf'] })
      routes.get(EXPAND)!({})
    },
    drop: () => routes.get(SUBMIT)!({ paths: ['C:\\a.pdf'] }),
  }
}

const TAKEN = { succ: true, count: 1 }
const INACTIVE = { succ: false, error: { code: 'DROP_ZONE_INACTIVE' } }

test.each([
  [300, TAKEN],
  [600, INACTIVE],
])('a drop %i ms after the end of its drag', async (delay, answer) => {
  vi.useFakeTimers()
  const { enter, hide, drop } = setUp()
  enter('A')
  hide('A')
  vi.advanceTimersByTime(delay)
  expect(await drop()).toEqual(answer)
})

test("a slow delivery takes no second drop, and leaves the next drag's card alone", async () => {
  const delivery = Promise.withResolvers<void>()
  const { enter, drop } = setUp(() => delivery.promise)
  enter('A')
  const first = drop()
  expect(await drop()).toEqual(INACTIVE)
  enter('B')
  delivery.resolve()
  expect(await first).toEqual(TAKEN)
  expect(card.fadeOut).not.toHaveBeenCalled()
  expect(await drop()).toEqual(TAKEN)
  expect(card.fadeOut).toHaveBeenCalledOnce()
})

test('a failed delivery is told, and ends the showing', async () => {
  const { enter, drop } = setUp(() => Promise.reject(new Error('gone')))
  enter('A')
  expect(await drop()).toEqual({ succ: false, error: { code: 'DELIVERY_FAILED' } })
  expect(await drop()).toEqual(INACTIVE)
})
