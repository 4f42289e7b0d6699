/**
 * Moves a window with the cursor while the user drags the title bar that its page draws.
 *
 * The page tells only of the press and the release, and may miss the release. So the cursor is
 * asked for its place at every tick, and a drag has other ends too: the window loses the focus or
 * sees the mouse button go up, or the cursor stays still.
 */
import type { BrowserWindow, InputEvent, Point, Rectangle, Screen } from 'electron'
import { restoreWindowsWindow as restoreNatively } from '../system/windows-window'
import {
  captureDragAnchor,
  computeUnmaximizedBounds,
  type DragScreen,
  resolveDragBounds,
} from './drag-geometry'

const TICK_MS = 16
/** A click must not move the window: with mixed scales, even a move by 0 pixels can enlarge it. */
const DRAG_START_THRESHOLD = 4
const IDLE_STOP_TICKS = 30
const UNMAXIMIZE_FALLBACK_MS = 150

export type DraggedWindow = Pick<
  BrowserWindow,
  | 'getBounds'
  | 'getNativeWindowHandle'
  | 'getNormalBounds'
  | 'isDestroyed'
  | 'isMaximized'
  | 'off'
  | 'on'
  | 'setBounds'
  | 'unmaximize'
  | 'webContents'
>

export interface WindowDragServices {
  screen: Pick<Screen, 'getCursorScreenPoint'> & DragScreen
  /** Returns false if the caller must restore the window itself. */
  restoreWindowsWindow?: (window: DraggedWindow) => boolean
}

export interface WindowDragOptions {
  /** Called once, when the press becomes a drag. */
  onDragStarted?: () => void
  /** Returns other bounds for the window, or nothing to accept the target. */
  constrainBounds?: (target: Rectangle, cursor: Point) => Rectangle | null | undefined
  /** Set if the page is sure to notice the release, so that the user may pause with the button pressed. */
  isPointerCaptured?: boolean
  /** Set if `constrainBounds` keeps the window on the cursor's display. */
  keepOnCursorDisplay?: boolean
}

export function createWindowDrags({
  screen,
  restoreWindowsWindow = restoreNatively,
}: WindowDragServices) {
  /** How to end the drag of each window. */
  const drags = new Map<DraggedWindow, () => void>()

  return {
    /** Does nothing if the window is already being dragged. */
    startWindowDrag(window: DraggedWindow, options: WindowDragOptions = {}) {
      if (!drags.has(window)) drags.set(window, followCursor(window, options))
    },

    stopWindowDrag,

    /** From the press on, also before the window moves. */
    isDragging: (window: DraggedWindow | null | undefined) => Boolean(window && drags.has(window)),
  }

  function stopWindowDrag(window: DraggedWindow) {
    const end = drags.get(window)
    drags.delete(window)
    end?.()
  }

  function followCursor(window: DraggedWindow, options: WindowDragOptions): () => void {
    const page = window.webContents
    const start = screen.getCursorScreenPoint()
    let anchor = captureDragAnchor({ cursor: start, bounds: window.getBounds(), screen })
    let lastCursor = start
    let idleTicks = 0
    let hasStarted = false
    /** Set until the maximized window has shrunk. Until then, other bounds could be undone. */
    let restore: { cursor: Point; bounds: Rectangle; fallback: NodeJS.Timeout } | undefined

    page.on('input-event', stopAtMouseUp)
    window.on('blur', stopAtBlur)
    window.on('unmaximize', finishRestore)
    const timer = setInterval(tick, TICK_MS)

    return () => {
      clearInterval(timer)
      clearTimeout(restore?.fallback)
      restore = undefined
      if (window.isDestroyed()) return
      page.off('input-event', stopAtMouseUp)
      window.off('blur', stopAtBlur)
      window.off('unmaximize', finishRestore)
    }

    function stopAtMouseUp(_event: unknown, input: InputEvent) {
      if (input.type === 'mouseUp') stopWindowDrag(window)
    }

    function stopAtBlur() {
      // Windows may take the focus away for a moment while it restores the window.
      if (!restore) stopWindowDrag(window)
    }

    function tick() {
      if (window.isDestroyed()) return stopWindowDrag(window)
      const cursor = screen.getCursorScreenPoint()
      idleTicks = distance(cursor, lastCursor) === 0 ? idleTicks + 1 : 0
      lastCursor = cursor
      if (idleTicks === IDLE_STOP_TICKS && !options.isPointerCaptured) return stopWindowDrag(window)
      if (restore) return
      if (hasStarted) return moveTo(cursor)
      if (distance(cursor, start) < DRAG_START_THRESHOLD) return
      hasStarted = true
      const isMaximized = window.isMaximized()
      if (isMaximized) startRestore(cursor)
      options.onDragStarted?.()
      if (!isMaximized) moveTo(cursor)
    }

    function moveTo(cursor: Point) {
      const target = resolveDragBounds(anchor, cursor, screen, options)
      window.setBounds(options.constrainBounds?.(target, cursor) ?? target)
    }

    function startRestore(cursor: Point) {
      const bounds = computeUnmaximizedBounds({
        cursor,
        maximizedBounds: window.getBounds(),
        restoredSize: window.getNormalBounds(),
      })
      // The event may come at once, or never.
      const fallback = setTimeout(() => {
        if (!window.isDestroyed() && !window.isMaximized()) finishRestore()
      }, UNMAXIMIZE_FALLBACK_MS)
      restore = { cursor, bounds, fallback }
      if (!restoreWindowsWindow(window)) window.unmaximize()
    }

    function finishRestore() {
      if (!restore) return
      const { cursor, bounds, fallback } = restore
      clearTimeout(fallback)
      restore = undefined
      if (window.isDestroyed()) return stopWindowDrag(window)
      window.setBounds(bounds)
      anchor = captureDragAnchor({ cursor, bounds, screen })
    }
  }
}

/** The distance along the axis where it is greater. */
function distance(one: Point, other: Point): number {
  return Math.max(Math.abs(one.x - other.x), Math.abs(one.y - other.y))
}
