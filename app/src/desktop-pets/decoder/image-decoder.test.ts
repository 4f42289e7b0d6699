/*
 * Runs the decoder and its window code against a fake Electron on fake timers, so that limits of
 * up to a minute pass at once. Each test scripts how successive windows load and decode, then
 * compares the outcome with the list of windows that were opened and are still open. The fake
 * nativeImage reads no buffer directly, which sends each valid sheet through the page.
 */
import { EventEmitter } from 'node:events'
import { expect, onTestFinished, test, vi } from 'vitest'
import { codedError } from '../../lib/coded-error'
import { pngSheet } from '../package/pet.fixture'
import { createPetImageDecoder } from './image-decoder'

type Page = { load?: () => unknown; decode?: (page: EventEmitter) => unknown }

const never = () => new Promise(() => {})
/**
 * Resolves to 'png', the one URL that the fake nativeImage accepts as a picture.
 */
const after = (ms: number) => () => new Promise(resolve => setTimeout(resolve, ms, 'png'))
const failLoad = () => {
  throw codedError('ERR_FAILED')
}
/**
 * emit returns true because the decoder window listens for the event, so the script then hangs, as
 * it would in a dead page.
 */
const crash = (page: EventEmitter) => page.emit('render-process-gone') && never()

/** Each window that opens behaves as the next of `pages`; further ones work. */
function setUp(pages: Page[]) {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  // One entry for each window in order of opening, true until it is destroyed.
  const isOpen: boolean[] = []
  function BrowserWindow() {
    // push returns the new length, so the first window gets index 0.
    const index = isOpen.push(true) - 1
    const { load = () => {}, decode = () => 'png' } = pages[index] ?? {}
    const webContents: EventEmitter = Object.assign(new EventEmitter(), {
      setWindowOpenHandler() {},
      session: { setPermissionRequestHandler() {}, setPermissionCheckHandler() {} },
      executeJavaScript: async () => decode(webContents),
    })
    return Object.assign(new EventEmitter(), {
      webContents,
      loadFile: load,
      isDestroyed: () => !isOpen[index],
      destroy: () => isOpen.fill(false, index, index + 1),
    })
  }
  const nativeImage = {
    createFromBuffer: () => ({ isEmpty: () => true }),
    createFromDataURL: (url: string) => ({ isEmpty: () => url !== 'png' }),
  }
  const decoder = createPetImageDecoder({ electron: { BrowserWindow, nativeImage } as never })
  const decode = (bytes = pngSheet()) =>
    decoder.decode(bytes).then(
      () => 'decoded',
      error => error.message,
    )
  return { decoder, decode, isOpen }
}

// The last column lists the windows. A 6000 ms image exceeds the 5000 ms limit, so window one is
// destroyed and a second succeeds: [false, true]. The slow start passes with 59,000 and 4900 ms,
// since each stage has its own limit.
test.each<[string, Page[], string, boolean[]]>([
  ['a slow start', [{ load: after(59_000), decode: after(4900) }], 'decoded', [true]],
  ['a slow image, once', [{ decode: after(6000) }], 'decoded', [false, true]],
  ['a crash, once', [{ decode: crash }], 'decoded', [false, true]],
  ['two hanging images', [{ decode: never }, { decode: never }], 'DECODE_TIMEOUT', [false, false]],
  [
    'two failed loads',
    [{ load: failLoad }, { load: never }],
    'DECODE_INIT_TIMEOUT',
    [false, false],
  ],
  ['a bad image', [{ decode: () => Promise.reject(new Error('bad')) }], 'bad', [false]],
  ['an empty result', [{ decode: () => '' }], 'INVALID_IMAGE', [false]],
])('%s', async (_what, pages, outcome, windows) => {
  const { decode, isOpen } = setUp(pages)
  const decoding = decode()
  await vi.runAllTimersAsync()
  expect([await decoding, isOpen]).toEqual([outcome, windows])
})

test('a reset ends running and queued decodes at once; only disposal ends later ones', async () => {
  const { decoder, decode, isOpen } = setUp([{ decode: never }])
  const both = Promise.all([decode(), decode()])
  // Long enough for the first decode to reach its page while the second still waits in the queue.
  await vi.advanceTimersByTimeAsync(1)
  decoder.reset()
  expect(await both).toEqual(['DISABLED', 'DISABLED'])
  // Refused by its header before any window opens, which is why the final list has two entries,
  // not three.
  expect(await decode(pngSheet({ width: 9000 }))).toBe('INVALID_IMAGE_SIZE')
  expect(await decode()).toBe('decoded')
  decoder.dispose()
  expect([await decode(), isOpen]).toEqual(['DISABLED', [false, false]])
})
