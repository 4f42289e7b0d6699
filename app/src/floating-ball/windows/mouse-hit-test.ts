/**
 * Lets the pointer through the transparent parts of a window. The main process decides it from the cursor, since a
 * page learns too late that the pointer has come or gone.
 */
import type { BrowserWindow, Point, Rectangle, Screen } from 'electron'
import { isShown } from './floating-window'

const SAMPLE_INTERVAL_MS = 16

export interface MouseHitTestOptions {
  window: BrowserWindow
  screen: Pick<Screen, 'getCursorScreenPoint'>
  /** In the window's coordinates. Asked anew for each sample. */
  containsPoint(point: Point): boolean
  isDragging?(): boolean
  isInteractive?(): boolean
}

export type MouseHitTest = ReturnType<typeof createMouseHitTest>

/** Samples only while the window is visible, and ends with it. */
export function createMouseHitTest({
  window,
  screen,
  containsPoint,
  isDragging = () => false,
  isInteractive = () => true,
}: MouseHitTestOptions) {
  let timer: NodeJS.Timeout | undefined
  let applied: boolean | undefined

  window.on('show', start).on('hide', stop).on('closed', stop)
  start()
  return { update }

  function update() {
    if (!isShown(window)) return
    const cursor = screen.getCursorScreenPoint()
    const { x, y } = window.getBounds()
    const takesPointer =
      isInteractive() && (isDragging() || containsPoint({ x: cursor.x - x, y: cursor.y - y }))
    if (applied === takesPointer) return
    if (takesPointer) window.setIgnoreMouseEvents(false)
    else window.setIgnoreMouseEvents(true, { forward: true }) // so that the page still sees the pointer leave
    applied = takesPointer
  }

  function start() {
    if (!isShown(window)) return
    update()
    timer ??= setInterval(update, SAMPLE_INTERVAL_MS).unref()
  }

  function stop() {
    clearInterval(timer)
    timer = applied = undefined
  }
}

/** The left and top edges are inside, the right and bottom edges outside. */
export function pointInRects({ x, y }: Point, rects: readonly Rectangle[] | undefined): boolean {
  return !!rects?.some(
    rect => x >= rect.x && x < rect.x + rect.width && y >= rect.y && y < rect.y + rect.height,
  )
}
