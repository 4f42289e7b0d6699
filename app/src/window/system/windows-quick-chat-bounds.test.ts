/*
 * Runs the quick-chat bounds against a simulated window and compares the calls of `SetWindowPos`
 * with the expected corrections. The simulated functions write their rectangles into the caller's
 * buffers as Windows does, and a move changes the rectangle that later measurements return. So a
 * second `apply` sees what the first one achieved.
 */
import type { Rectangle } from 'electron'
import { expect, test, vi } from 'vitest'
import type { WindowsNative } from './windows-native'
import { createWindowsQuickChatBounds } from './windows-quick-chat-bounds'

const MAX_WIDTH = 600
const WORK_AREA = { x: 0, y: 0, width: 1920, height: 1032 }
const LEFT_WORK_AREA = { x: -1920, y: 40, width: 1920, height: 1000 }

const box = (x: number, y: number, width: number, height: number) => ({ x, y, width, height })

// At 144 dpi the limit of 600 is 600 * 144 / 96 = 900 physical pixels, or 914 with both side
// borders. Positions are corrected for the visible frame too: at the right edge it must start at
// 1920 - 900 = 1020, so the outer x is 1013. Flags 0x15 keep the size, which is why width and
// height are 0 there; 0x14 sets both.
test.each([
  ['inside', box(93, 100, 914, 707), WORK_AREA, undefined],
  [
    'wider than its limit at this scale',
    box(93, 100, 1014, 707),
    WORK_AREA,
    [93, 100, 914, 707, 0x14],
  ],
  ['over the right edge', box(1493, 100, 914, 707), WORK_AREA, [1013, 100, 0, 0, 0x15]],
  ['over the bottom edge', box(93, 900, 914, 707), WORK_AREA, [93, 332, 0, 0, 0x15]],
  [
    'before a display to the left',
    box(-2007, 10, 914, 707),
    LEFT_WORK_AREA,
    [-1927, 40, 0, 0, 0x15],
  ],
  ['higher than its display', box(93, 100, 914, 1207), WORK_AREA, [93, 0, 914, 1039, 0x14]],
])('a window %s', (_case, outer, workArea, expected) => {
  const { native, window } = createQuickChatWindow({ outer, workArea })
  createWindowsQuickChatBounds(window, { native }).apply(MAX_WIDTH)
  expect(native.SetWindowPos.mock.calls).toEqual(expected ? [[0x1234n, 0, ...expected]] : [])
})

test('a window that stays too large is not corrected again by its own notifications', () => {
  const { native, window } = createQuickChatWindow({ workArea: box(0, 0, 500, 400), minWidth: 700 })
  const bounds = createWindowsQuickChatBounds(window, { native })
  // Asks for an outer width of 514, but the window stays 700 wide. That result is remembered, so
  // the second call finds the same measurement and does nothing.
  bounds.apply(MAX_WIDTH)
  bounds.apply(MAX_WIDTH)
  expect(native.SetWindowPos).toHaveBeenCalledTimes(1)

  bounds.reset()
  bounds.apply(MAX_WIDTH)
  expect(native.SetWindowPos).toHaveBeenCalledTimes(2)
  // Another limit doesn't match what is remembered, so the window is corrected without a reset.
  bounds.apply(MAX_WIDTH - 300)
  expect(native.SetWindowPos).toHaveBeenCalledTimes(3)
})

// In the `INVALID_RECT` row the call reports success but writes nothing, so the visible rectangle
// stays all zeros and has no width.
test.each<[string, Partial<WindowsNative>]>([
  ['MEASURE_FAILED', { MonitorFromWindow: () => 0 }],
  ['MEASURE_FAILED', { GetDpiForWindow: () => 0 }],
  ['MEASURE_FAILED', { GetWindowRect: () => 0 }],
  ['MEASURE_FAILED', { GetMonitorInfoW: () => 0 }],
  ['MEASURE_FAILED', { DwmGetWindowAttribute: () => -2147024809 }],
  ['INVALID_RECT', { DwmGetWindowAttribute: () => 0 }],
  ['POSITION_FAILED', { SetWindowPos: () => 0 }],
])('%s tells the caller to set no bounds: %o', (code, failing) => {
  // The default window is 1000 pixels wide inside its borders, over the limit of 900, so the last
  // row gets as far as moving it.
  const { native, window } = createQuickChatWindow({})
  const bounds = createWindowsQuickChatBounds(window, { native: { ...native, ...failing } })
  expect(() => bounds.apply(MAX_WIDTH)).toThrow(code)
  expect(native.SetWindowPos).not.toHaveBeenCalled()
})

// Eight zero bytes give the handle 0. The other two buffers are not 8 bytes long and count as 0 as
// well.
test.each([Buffer.alloc(8), Buffer.alloc(4, 1), Buffer.alloc(0)])('no handle: %o', handle => {
  const { native, window } = createQuickChatWindow({})
  const bounds = createWindowsQuickChatBounds(
    { ...window, getNativeWindowHandle: () => handle },
    { native },
  )
  expect(() => bounds.apply(MAX_WIDTH)).toThrow('INVALID_HWND')
})

/** A window at 150 % scale that has invisible borders of 7 pixels left, right and below. */
function createQuickChatWindow({
  outer = box(93, 100, 1014, 707),
  workArea = WORK_AREA,
  minWidth = 0,
}: {
  outer?: Rectangle
  workArea?: Rectangle
  minWidth?: number
}) {
  const write = (bytes: Buffer, { x, y, width, height }: Rectangle, offset = 0) => {
    const edges = [x, y, x + width, y + height]
    for (const [index, edge] of edges.entries()) bytes.writeInt32LE(edge, offset + index * 4)
    return 1
  }
  const native = {
    MonitorFromWindow: () => 77n,
    GetDpiForWindow: () => 144,
    GetWindowRect: (_hwnd, rect) => write(rect, outer),
    // Fails unless the first field holds the structure's size, which the caller must fill in
    // beforehand.
    GetMonitorInfoW: (_monitor, info) =>
      info.readUInt32LE() === info.length ? write(info, workArea, 20) : 0,
    DwmGetWindowAttribute(_hwnd, _attribute, rect) {
      const { x, y, width, height } = outer
      write(rect, box(x + 7, y, width - 14, height - 7))
      return 0
    },
    SetWindowPos: vi.fn((_hwnd, _after, x, y, width, height, flags) => {
      // Flag 1 keeps the present size. Otherwise the window refuses to become narrower than
      // `minWidth`, as one with a minimum size would.
      const size = flags & 1 ? outer : { width: Math.max(width, minWidth), height }
      outer = { ...size, x, y }
      return 1
    }),
    ShowWindow: () => 0,
    DwmSetWindowAttribute: () => 0,
  } satisfies WindowsNative
  const handle = Buffer.alloc(8)
  handle.writeUInt32LE(0x1234)
  return { native, window: { isDestroyed: () => false, getNativeWindowHandle: () => handle } }
}
