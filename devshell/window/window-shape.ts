/**
 * Size, place and state of a window, as the system would keep them. A window has no frame here: all
 * of it is content.
 */
import type { BrowserWindow, BrowserWindowConstructorOptions, Rectangle } from 'electron'
import { screen } from '../desktop/screen.ts'

interface ShapeOptions {
  options: BrowserWindowConstructorOptions
  tell: (name: string) => void
  /** Before the events that tell of it. */
  onChange: () => void
}

interface ShapeState {
  isVisible: boolean
  isMinimized: boolean
  isMaximized: boolean
  isFullScreen: boolean
}

/** What is told when a part of the state begins, and when it ends. */
const EVENTS: Record<keyof ShapeState, [begins: string, ends: string]> = {
  isVisible: ['show', 'hide'],
  isMinimized: ['minimize', 'restore'],
  isMaximized: ['maximize', 'unmaximize'],
  isFullScreen: ['enter-full-screen', 'leave-full-screen'],
}

export function createShape({ options, tell, onChange }: ShapeOptions) {
  let normalBounds = initialBounds(options)
  let smallest = [options.minWidth ?? 0, options.minHeight ?? 0]
  let largest = [options.maxWidth ?? 0, options.maxHeight ?? 0] // 0 is no limit
  const state: ShapeState = {
    isVisible: false,
    isMinimized: false,
    isMaximized: false,
    isFullScreen: options.fullscreen ?? false,
  }

  function getBounds(): Rectangle {
    if (!state.isFullScreen && !state.isMaximized) return { ...normalBounds }
    const display = screen.getDisplayMatching(normalBounds)
    return { ...(state.isFullScreen ? display.bounds : display.workArea) }
  }

  function change(next: Partial<ShapeState>, bounds = normalBounds) {
    const stateBefore = { ...state }
    const before = getBounds()
    Object.assign(state, next)
    normalBounds = withinLimits(bounds)
    const now = getBounds()
    onChange()
    for (const [name, [begins, ends]] of Object.entries(EVENTS) as [keyof ShapeState, string[]][])
      if (state[name] !== stateBefore[name]) tell(state[name] ? begins! : ends!)
    if (now.x !== before.x || now.y !== before.y) tell('move')
    if (now.width !== before.width || now.height !== before.height) tell('resize')
  }

  function withinLimits({ width, height, ...position }: Rectangle): Rectangle {
    const limit = (size: number, axis: number) =>
      Math.max(smallest[axis]!, Math.min(size, largest[axis] || size))
    return { ...position, width: limit(width, 0), height: limit(height, 1) }
  }

  const setBounds = (bounds: Partial<Rectangle>) => change({}, { ...normalBounds, ...bounds })
  const setSize = (width: number, height: number) => setBounds({ width, height })
  const getSize = () => [getBounds().width, getBounds().height]

  const members = {
    getBounds,
    setBounds,
    getNormalBounds: () => ({ ...normalBounds }),
    getContentBounds: getBounds,
    setContentBounds: setBounds,
    getSize,
    setSize,
    getContentSize: getSize,
    setContentSize: setSize,
    getPosition: () => [getBounds().x, getBounds().y],
    setPosition: (x, y) => setBounds({ x, y }),
    center: () => setBounds(centered(normalBounds)),
    getMinimumSize: () => smallest,
    setMinimumSize(width, height) {
      smallest = [width, height]
    },
    getMaximumSize: () => largest,
    setMaximumSize(width, height) {
      largest = [width, height]
    },

    isVisible: () => state.isVisible,
    showInactive: () => change({ isVisible: true }),
    hide: () => change({ isVisible: false }),
    isMinimized: () => state.isMinimized,
    minimize: () => change({ isMinimized: true }),
    /** Only from the taskbar; what was maximized is so again. */
    restore: () => change({ isMinimized: false }),
    isMaximized: () => state.isMaximized,
    maximize: () => change({ isVisible: true, isMinimized: false, isMaximized: true }),
    unmaximize: () => change({ isMaximized: false }),
    isFullScreen: () => state.isFullScreen,
    setFullScreen: isFullScreen => change({ isFullScreen }),
    isNormal: () => !state.isMinimized && !state.isMaximized && !state.isFullScreen,
  } satisfies Partial<BrowserWindow>
  return members
}

function initialBounds({ x, y, width = 800, height = 600 }: Partial<Rectangle>): Rectangle {
  const middle = centered({ x: 0, y: 0, width, height })
  return { ...middle, x: x ?? middle.x, y: y ?? middle.y }
}

function centered({ width, height }: Rectangle): Rectangle {
  const { workArea } = screen.getPrimaryDisplay()
  return {
    x: Math.round(workArea.x + (workArea.width - width) / 2),
    y: Math.round(workArea.y + (workArea.height - height) / 2),
    width,
    height,
  }
}
