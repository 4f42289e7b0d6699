import { EventEmitter } from 'node:events'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { createNativeSide, type NativeCallbacks } from '../system/native-side'
import { pngOf, sampleClipboard } from './clipboard.fixture'
import { createFloatingImageStore, MAX_IMAGE_BYTES } from './image-store'
import { createMacImageClipboardMonitor } from './mac-clipboard'

const GONE = { ok: false, code: 'SOURCE_GONE' }
const image = (fields: object = {}) => ({ bytes: pngOf(2), width: 2, height: 1, ...fields })

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

describe('the image store', () => {
  function setUp() {
    const reasons: string[] = []
    const store = createFloatingImageStore({ onExpired: reason => reasons.push(reason) })
    const offered = image()
    store.put(offered)
    offered.bytes.fill(0)
    return { store, reasons, handle: store.peek()!.handle }
  }

  test('lets an image expire unless it is claimed', () => {
    const { store, reasons, handle } = setUp()
    vi.advanceTimersByTime(5999)
    expect(store.preview(handle)).toMatchObject({ value: { bytes: pngOf(2) } })
    expect(store.consume(handle)).toEqual(GONE)
    vi.advanceTimersByTime(1)
    store.clear('AGAIN')
    expect([store.claim(handle, 'ask'), reasons]).toEqual([GONE, ['EXPIRED']])
  })

  test('hands a claimed image out once, however late', () => {
    const { store, reasons, handle } = setUp()
    expect(store.claim('wrong', 'constructor')).toMatchObject({ code: 'INVALID_ARGUMENT' })
    expect(store.claim('wrong', 'ask')).toEqual(GONE)
    expect(store.claim(handle, 'ask')).toEqual({
      ok: true,
      value: { type: 'ask', imageHandle: handle },
    })
    vi.runAllTimers()
    store.put(image())
    const later = store.peek()!.handle
    expect([store.claim(handle, 'ask'), store.preview(handle)]).toEqual([GONE, GONE])
    expect(store.consume(handle)).toMatchObject({ value: image() })
    expect([store.consume(handle), reasons]).toEqual([GONE, []])
    expect(store.preview(later)).toHaveProperty('value')
  })

  test.each([
    [MAX_IMAGE_BYTES, {}, undefined],
    [MAX_IMAGE_BYTES + 1, {}, 'TOO_LARGE'],
    [0, {}, 'INVALID_ARGUMENT'],
    [1, { width: 0.5 }, 'INVALID_ARGUMENT'],
    [1, { mimeType: 'image/gif' }, 'INVALID_ARGUMENT'],
  ])('%i bytes with %o give %s, and the image before is gone', (length, fields, code) => {
    const { store, reasons } = setUp()
    const answer = store.put(image({ bytes: Buffer.alloc(length), ...fields }))
    expect([answer.ok ? undefined : answer.code, reasons]).toEqual([code, ['REPLACED']])
  })
})

describe('the monitor of macOS', () => {
  function setUp() {
    const board = sampleClipboard()
    const monitor = createMacImageClipboardMonitor({
      ...board,
      createSequenceReader: () => () => board.sequence,
    })
    monitor.start()
    async function copy(...contents: (Buffer | string)[]) {
      for (const content of contents) {
        board.copy(content)
        await tick()
      }
    }
    return { board, monitor, copy }
  }
  const tick = () => vi.advanceTimersByTimeAsync(500)

  test('reads only after a copy, and hands an image on once until it is stopped', async () => {
    const { board, monitor, copy } = setUp()
    await tick()
    expect(board.reads).toBe(0)
    await copy(pngOf(1), 'a word', pngOf(1))
    monitor.stop()
    monitor.start()
    await copy(pngOf(1))
    expect(board.heard).toEqual(['LISTENING', 1, 'EMPTY', 'DISABLED', 'LISTENING', 1])
    expect(Buffer.concat(board.lent)).toEqual(Buffer.alloc(48))
  })

  test('refuses too many pixels or bytes', async () => {
    const { board, copy } = setUp()
    await copy(pngOf(8192, 8192), pngOf(8193, 8193), pngOf(1, 1, MAX_IMAGE_BYTES + 1))
    expect(board.heard).toEqual(['LISTENING', 8192, 'TOO_LARGE', 'TOO_LARGE'])
  })

  test('drops a read that a copy, a failure or a pause has interrupted', async () => {
    const { board, monitor, copy } = setUp()
    board.duringRead = () => board.copy(pngOf(2))
    await copy(pngOf(1))
    board.duringRead = () => expect.unreachable()
    await tick()
    await tick()
    board.duringRead = () => monitor.setPaused(true)
    await copy(pngOf(3), pngOf(4))
    monitor.setPaused(false)
    await tick()
    expect(board.heard).toEqual(['LISTENING', 'UNAVAILABLE', 2, 'PAUSED', 'LISTENING'])
  })
})

test.each([
  ['win32', null, false, [], false, true],
  ['win32', null, false, ['lock-screen'], false, false],
  ['win32', 'cat', false, ['lock-screen'], true, false],
  ['darwin', null, false, ['lock-screen', 'suspend', 'resume'], true, false],
  ['darwin', 'cat', true, ['suspend', 'resume'], true, false],
])(
  'on %s with the pet %s (collapsed: %s) after %o the ball is suppressed: %s',
  (platform, selectedPetId, petCollapsed, events, isSuppressed, isOffered) => {
    const powerMonitor = new EventEmitter()
    const windows = { setSuppressed: vi.fn(), showPrompt: vi.fn() }
    let callbacks!: NativeCallbacks
    const native = createNativeSide(
      {
        platform,
        powerMonitor,
        createNativeServices(given) {
          callbacks = given
          return { monitor: {} } as never
        },
      },
      {
        state: { clipboardStatus: '', fullscreen: false, powerPauses: new Set() },
        effectiveScreenshotPrompt: () => true,
        isFullscreenSuppressed: () => false,
        pet: () => ({ selectedPetId, petCollapsed }),
        windows: () => windows as never,
        broadcast() {},
        log() {},
      },
    )
    native.ensureNativeServices(() => {})
    native.applySuppression()
    for (const event of events) powerMonitor.emit(event)
    callbacks.onImage(image())
    expect(windows.setSuppressed).toHaveBeenLastCalledWith(isSuppressed)
    expect(windows.showPrompt).toHaveBeenCalledTimes(Number(isOffered))
  },
)
