/**
 * Size, place and state of a window, as the system would keep them. A window has no frame here: all of it is content.
 */
import type { EventEmitter } from 'node:events'
import type { BrowserWindow, BrowserWindowConstructorOptions, Rectangle } from 'electron'
import { displayFollowers, screen } from '../desktop/screen.ts'
import { tell } from '../shell-object.ts'

interface ShapeOptions {
  options: BrowserWindowConstructorOptions
  events: EventEmitter
  /** Called before the change's events are emitted. */
  onChange: () => void
}

interface ShapeState {
  isVisible: boolean
  isMinimized: boolean
  isMaximized: boolean
  isFullScreen: boolean
}

/** The events for a flag turning on and off. */
const EVENTS: Record<Exclude<keyof ShapeState, 'isVisible'>, [begins: string, ends: string]> = {
  isMinimized: ['minimize', 'restore'],
  isMaximized: ['maximize', 'unmaximize'],
  isFullScreen: ['enter-full-screen', 'leave-full-screen'],
}

export function createShape({ options, events, onChange }: ShapeOptions) {
  const isMac = process.platform === 'darwin'
  let normalBounds = initialBounds(options)
  let minimumSize: [number, number] = [options.minWidth ?? 0, options.minHeight ?? 0]
  let maximumSize = [options.maxWidth, options.maxHeight]
  const state: ShapeState = {
    isVisible: false,
    isMinimized: false,
    isMaximized: false,
    isFullScreen: options.fullscreen ?? false,
  }
  /** The bounds that the last events have reported. */
  let known = getBounds()
  let isKnownToBeSeen = false
  let isClosed = false
  const followDisplays = () => change({}) // a maximized window always fills its display
  displayFollowers.add(followDisplays)
  events.once('closed', () => {
    displayFollowers.delete(followDisplays)
    isClosed = true
  })

  function getBounds(): Rectangle {
    if (!state.isFullScreen && !state.isMaximized) return { ...normalBounds }
    const display = screen.getDisplayMatching(normalBounds)
    return { ...(state.isFullScreen ? display.bounds : display.workArea) }
  }

  function change(next: Partial<ShapeState>, bounds = normalBounds) {
    const stateBefore = { ...state }
    const before = known
    Object.assign(state, next)
    normalBounds = withinLimits(bounds)
    const now = getBounds()
    known = now
    onChange()
    for (const [name, [begins, ends]] of Object.entries(EVENTS) as [keyof ShapeState, string[]][])
      if (state[name] !== stateBefore[name]) tell(events, state[name] ? begins! : ends!)
    if (isMac) setImmediate(setImmediate, tellWhatIsSeen) // after the focus of a window that is shown
    if (now.x !== before.x || now.y !== before.y) tell(events, 'move')
    if (now.width !== before.width || now.height !== before.height) tell(events, 'resize')
  }

  const isSeen = () => state.isVisible && !state.isMinimized

  /** macOS reports what has come into sight or left it, also by `minimize`. */
  function tellWhatIsSeen() {
    if (isClosed || isSeen() === isKnownToBeSeen) return
    isKnownToBeSeen = isSeen()
    tell(events, isKnownToBeSeen ? 'show' : 'hide')
  }

  /** Elsewhere Electron reports each call that shows or hides the window, even if it changes nothing. */
  function tellCall(name: 'show' | 'hide') {
    if (!isMac) tell(events, name)
  }

  function withinLimits({ width, height, ...position }: Rectangle): Rectangle {
    const [minWidth, minHeight] = minimumSize
    const [maxWidth = width, maxHeight = height] = maximumSize
    return {
      ...position,
      width: Math.max(minWidth, Math.min(width, maxWidth)),
      height: Math.max(minHeight, Math.min(height, maxHeight)),
    }
  }

  function setBounds(bounds: Partial<Rectangle>) {
    const next = { ...normalBounds, ...bounds }
    if (![next.x, next.y, next.width, next.height].every(Number.isFinite))
      throw new TypeError('Error processing argument at index 0, conversion failure')
    change({}, next)
  }

  function getContentBounds(): Rectangle {
    const { width, height, ...position } = getBounds()
    const more = isRoundedUp(options) ? 1 : 0
    return { ...position, width: width + more, height: height + more }
  }

  const setSize = (width: number, height: number) => setBounds({ width, height })
  const getSize = () => [getBounds().width, getBounds().height]

  return {
    getBounds,
    setBounds,
    getNormalBounds: () => ({ ...normalBounds }),
    getSize,
    setSize,
    getContentSize: () => [getContentBounds().width, getContentBounds().height],
    setContentSize: setSize,
    getContentBounds,
    setContentBounds: setBounds,
    getPosition: () => [getBounds().x, getBounds().y],
    setPosition: (x, y) => setBounds({ x, y }),
    center: () => setBounds(initialBounds({ ...normalBounds, x: undefined, y: undefined })),
    getMinimumSize: () => [...minimumSize],
    setMaximumSize(width, height) {
      maximumSize = [width, height]
    },
    setMinimumSize(width, height) {
      minimumSize = [width, height]
    },

    isVisible: isSeen,
    /** Calls back once the window is there, and before its event. */
    showInactive(onShown = () => {}) {
      change({ isVisible: true })
      onShown()
      tellCall('show')
    },
    hide() {
      change({ isVisible: false })
      tellCall('hide')
    },
    isMinimized: () => state.isMinimized,
    minimize: () => change({ isMinimized: true }),
    /** Only undoes `minimize`: a window that was maximized before is maximized again. */
    restore: () => change({ isMinimized: false }),
    isMaximized: () => state.isMaximized,
    maximize() {
      const wasSeen = isSeen()
      change({ isVisible: true, isMinimized: false, isMaximized: true })
      if (!wasSeen) tellCall('show')
    },
    unmaximize: () => change({ isMaximized: false }),
    isFullScreen: () => state.isFullScreen,
    setFullScreen: isFullScreen => change({ isFullScreen }),
  } satisfies Partial<BrowserWindow>
}

/**
 * In the middle of the primary display, unless the client has chosen a place. Windows cuts a window that is too large to
 * the free area, and elsewhere its title bar stays in sight.
 */
function initialBounds({ x, y, width = 800, height = 600 }: Partial<Rectangle>): Rectangle {
  const { workArea } = screen.getPrimaryDisplay()
  if (process.platform === 'win32') {
    width = Math.min(width, workArea.width)
    height = Math.min(height, workArea.height)
  }
  return {
    x: x ?? workArea.x + Math.max(0, Math.round((workArea.width - width) / 2)),
    y: y ?? workArea.y + Math.max(0, Math.round((workArea.height - height) / 2)),
    width,
    height,
  }
}

/** At 125 and 175 % Windows rounds the inside of a frameless window up to whole pixels. */
function isRoundedUp({ frame }: BrowserWindowConstructorOptions): boolean {
  const { scaleFactor } = screen.getPrimaryDisplay()
  return process.platform === 'win32' && frame === false && !Number.isInteger(scaleFactor * 2)
}
