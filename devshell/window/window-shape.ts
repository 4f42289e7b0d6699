/**
 * Size, place and state of a window, as the system would keep them. A window has no frame here: all of it is content.
 */
import type { EventEmitter } from 'node:events'
import type { BrowserWindow, BrowserWindowConstructorOptions, Rectangle } from 'electron'
import { screen } from '../desktop/screen.ts'
import { tell } from '../shell-object.ts'

interface ShapeOptions {
  options: BrowserWindowConstructorOptions
  events: EventEmitter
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

export function createShape({ options, events, onChange }: ShapeOptions) {
  let normalBounds = initialBounds(options)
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
      if (state[name] !== stateBefore[name]) tell(events, state[name] ? begins! : ends!)
    if (now.x !== before.x || now.y !== before.y) tell(events, 'move')
    if (now.width !== before.width || now.height !== before.height) tell(events, 'resize')
  }

  function withinLimits({ width, height, ...position }: Rectangle): Rectangle {
    const { minWidth = 0, minHeight = 0, maxWidth = width, maxHeight = height } = options
    return {
      ...position,
      width: Math.max(minWidth, Math.min(width, maxWidth)),
      height: Math.max(minHeight, Math.min(height, maxHeight)),
    }
  }

  const setBounds = (bounds: Partial<Rectangle>) => change({}, { ...normalBounds, ...bounds })
  const setSize = (width: number, height: number) => setBounds({ width, height })
  const getSize = () => [getBounds().width, getBounds().height]

  return {
    getBounds,
    setBounds,
    getNormalBounds: () => ({ ...normalBounds }),
    getSize,
    setSize,
    getContentSize: getSize,
    setContentSize: setSize,
    setPosition: (x, y) => setBounds({ x, y }),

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
  } satisfies Partial<BrowserWindow>
}

/** In the middle of the primary display, unless the client has chosen a place. */
function initialBounds({ x, y, width = 800, height = 600 }: Partial<Rectangle>): Rectangle {
  const { workArea } = screen.getPrimaryDisplay()
  return {
    x: x ?? Math.round(workArea.x + (workArea.width - width) / 2),
    y: y ?? Math.round(workArea.y + (workArea.height - height) / 2),
    width,
    height,
  }
}
