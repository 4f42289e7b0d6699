/*
 * Checks the poller and both systems' fullscreen probes without touching a real desktop. The
 * poller gets a scripted list of answers, and each probe gets replaced system readers. The rows
 * start from a desktop on which one window fills the display and change a detail or two. Expected
 * values are true, false or null, where null stands for the UNAVAILABLE refusal.
 */
import { describe, expect, test } from 'vitest'
import { createFullscreenPoller } from './fullscreen-poller'
import { createMacFullscreenProbe } from './mac-fullscreen'
import { createWindowsFullscreenProbe } from './windows-fullscreen'

const answerOf = (value: boolean | null) =>
  value === null ? ({ ok: false, code: 'UNAVAILABLE' } as const) : ({ ok: true, value } as const)

/**
 * Returning never lets it stand in for a reader of any result type.
 */
const fail = (): never => {
  throw new Error('the system refuses')
}

test('the poller reports changes only, takes a refusal for no news, and starts afresh', () => {
  // The four starts take true, true, null and false, and report true and false. Stopping forgets
  // the last value, so the fifth answer, false, is reported again.
  const answers = [true, true, null, false, false]
  const changes: boolean[] = []
  const poller = createFullscreenPoller({
    probe: { isAnyFullscreenWindow: () => answerOf(answers.shift() ?? null) },
    onChange: value => changes.push(value),
  })
  // Each start samples at once, even when the timer runs already. The loop is synchronous, so no
  // timed poll can take an answer in between.
  for (let round = 0; round < 4; round++) poller.start()
  poller.stop()
  poller.start()
  poller.stop()
  expect(changes).toEqual([true, false, false])
})

describe('on Windows', () => {
  // Window handles. BALL is the window whose monitor matters, and is not among those enumerated.
  const [SHELL, BROKEN, PLAYER, BALL] = [1n, 2n, 3n, 4n]
  // With 1, the rectangle runs from 1 to 1919 and from 1 to 1079, which still counts as covering
  // the monitor; with 2 it no longer does.
  const inset = (by: number) => ({ left: by, top: by, right: 1920 - by, bottom: 1080 - by })

  // In the monitor row each window's own handle serves as its monitor, so PLAYER is on 3 and BALL
  // on 4.
  test.each<[string, object, boolean | null]>([
    ['a borderless window', {}, true],
    ['one pixel of slack', { rect: () => inset(1) }, true],
    ['two pixels of slack', { rect: () => inset(2) }, false],
    [
      'a maximized window with a caption bit',
      { isZoomed: () => true, style: () => 0x400000 },
      false,
    ],
    ["a browser's F11", { isZoomed: () => true }, true],
    ['a hidden window', { isVisible: () => false }, false],
    ['a minimized window', { isIconic: () => true }, false],
    ['a cloaked window', { isCloaked: () => true }, false],
    ['a disabled overlay', { style: () => 0x8000000 }, false],
    ['a tool window', { extendedStyle: () => 0x80 }, false],
    ['a tool window of the taskbar', { extendedStyle: () => 0x40080 }, true],
    ['a window that takes no focus', { extendedStyle: () => 0x8000000 }, false],
    ['the snipping tool', { executablePath: () => 'C:\\Apps\\SnippingTool.EXE' }, false],
    ["a window of the shell's process", { processId: () => 8 }, false],
    [
      'a window of our own',
      { processId: (hwnd: bigint) => (hwnd === PLAYER ? process.pid : -1) },
      false,
    ],
    ['the focus on another monitor', { nearestMonitor: (hwnd: bigint) => hwnd }, false],
    ['no foreground window', { foregroundWindow: () => 0n }, null],
    ['a failing enumeration', { someWindow: fail }, null],
  ])('%s gives $2', (_name, changes, value) => {
    const desktop = {
      shellWindow: () => SHELL,
      desktopWindow: () => 0n,
      foregroundWindow: () => PLAYER,
      // Visits the windows in this order and stops at the first match, so BROKEN comes before
      // PLAYER.
      someWindow: (matches: (hwnd: bigint) => boolean) => [SHELL, BROKEN, PLAYER].some(matches),
      // Throws for BROKEN alone. The first row still expects true, so one unreadable window must
      // not end the search, whereas a failure of the enumeration itself gives null.
      isVisible: (hwnd: bigint) => hwnd !== BROKEN || fail(),
      isIconic: () => false,
      isCloaked: () => false,
      isZoomed: () => false,
      style: () => 0,
      extendedStyle: () => 0,
      // Negative ids differ for each window and cannot equal process.pid. The shell row returns 8
      // for all of them, which puts PLAYER in the shell's process.
      processId: (hwnd: bigint) => -Number(hwnd),
      executablePath: () => 'C:\\Apps\\player.exe',
      rect: () => inset(0),
      nearestMonitor: () => 1n,
      monitorRect: () => inset(0),
      ...changes,
    }
    // Packs the handle into 8 bytes in the machine's byte order.
    const getTargetWindowHandle = () => Buffer.from(BigInt64Array.of(BALL).buffer)
    const probe = createWindowsFullscreenProbe({ desktop, getTargetWindowHandle })
    expect(probe.isAnyFullscreenWindow()).toEqual(answerOf(value))
  })
})

describe('on macOS', () => {
  // A negative x puts the display left of the origin, so the comparison cannot assume that bounds
  // start at 0.
  const display = { id: 1, bounds: { x: -1440, y: 0, width: 1440, height: 900 } }
  // front equals the ownerPid of the listed window, so that window belongs to the front
  // application. Our own window reports fullscreen but sits on display 2, and so does not count
  // for display 1.
  const USUAL = {
    space: (): (() => number) => () => 0,
    front: -7,
    entry: {},
    own: { display: 2, isOnActiveSpace: true },
  }

  // With front at 0 the answer is a refusal, unless the Space reader already settles it. A front
  // of -8 takes the listed window out of play, which leaves only our own window to decide.
  test.each<[string, Partial<typeof USUAL>, boolean | null]>([
    ["the front application's window over the display", {}, true],
    ['that window without SkyLight', { space: fail }, true],
    ['that window below the menu bar', { entry: { bounds: { ...display.bounds, y: 25 } } }, false],
    ['that window at another layer', { entry: { layer: 25 } }, false],
    ["another application's window", { front: -8 }, false],
    ['no front application', { front: 0 }, null],
    ['a fullscreen Space', { front: 0, space: () => () => 4 }, true],
    ['our own fullscreen window', { front: -8, own: { display: 1, isOnActiveSpace: true } }, true],
    ['ours on another Space', { front: -8, own: { display: 1, isOnActiveSpace: false } }, false],
  ])('%s gives $2', (_name, changes, value) => {
    const { space, front, entry, own } = { ...USUAL, ...changes }
    const window = {
      isDestroyed: () => false,
      isFullScreen: () => true,
      getNativeWindowHandle() {},
    }
    const probe = createMacFullscreenProbe({
      getTargetDisplay: () => display,
      // The stub has only three methods, hence the cast.
      getOwnWindows: () => [window as never],
      getWindowDisplay: () => ({ ...display, id: own.display }),
      readers: {
        createActiveSpaceTypeReader: space,
        createFrontmostPidReader: () => () => front,
        createWindowListReader: () => ({
          // The row's entry is spread last, so it can replace the layer or the bounds. A y of 25
          // leaves the top of the display uncovered.
          read: () => [{ ownerPid: -7, layer: 0, bounds: display.bounds, ...entry }],
          dispose() {},
        }),
        isOnActiveSpace: () => own.isOnActiveSpace,
      },
    })
    expect(probe.isAnyFullscreenWindow()).toEqual(answerOf(value))
  })
})
