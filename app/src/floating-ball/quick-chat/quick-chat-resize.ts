/** Resizes a window without a system frame. Its page names only the phase and the edge; the cursor decides the rest. */
import type { BrowserWindow, Point, Rectangle, Screen } from 'electron'
import { watchNavigations } from '../../window/navigation-watcher'
import { OK, type Result, refusal } from '../records'
import { EDGES, type Edge } from './page/frame-arguments'
import { resizeFromEdge, type SizeLimits } from './quick-chat-geometry'

const PHASES: unknown[] = ['start', 'move', 'end']

export type QuickChatResize = ReturnType<typeof createQuickChatResize>

/** Its listeners end with the window. */
export function createQuickChatResize(window: BrowserWindow, screen: Screen, limits: SizeLimits) {
  // Bounds, cursor and work area are those at the start. Each move is reckoned from them and not
  // from the last result, so rounding and clamping don't add up, and pulling back returns the
  // window to its old size.
  let gesture: { bounds: Rectangle; cursor: Point; edge: Edge; area: Rectangle } | undefined

  window.on('blur', stop).on('hide', stop)
  window.webContents.on('render-process-gone', stop)
  watchNavigations(window.webContents, { started: ({ isMainFrame }) => isMainFrame && stop() })

  return {
    stop,

    // Both arguments come from the page, hence `unknown`; the edge used further on is the one
    // found in `EDGES`. An 'end' is answered with OK even if nothing was running or the window is
    // hidden, so it may be repeated.
    handle(phase: unknown, namedEdge: unknown): Result {
      const edge = EDGES.find(known => known === namedEdge)
      if (!PHASES.includes(phase) || !edge) return refusal('INVALID_ARGUMENT')
      if (phase === 'end' || window.isDestroyed() || !window.isVisible()) {
        stop()
        return phase === 'end' ? OK : refusal('NOT_READY')
      }
      return phase === 'start' ? start(edge) : move(edge)
    },
  }

  function start(edge: Edge): Result {
    const bounds = window.getBounds()
    const area = screen.getDisplayMatching(bounds).workArea
    gesture = { bounds, cursor: screen.getCursorScreenPoint(), edge, area }
    return OK
  }

  function move(edge: Edge): Result {
    // Also refuses a move that comes after `stop`, as there is no gesture left to compare with.
    // The page has to begin again with 'start'.
    if (gesture?.edge !== edge) return refusal('STALE')
    const { x, y } = screen.getCursorScreenPoint()
    const delta = { x: x - gesture.cursor.x, y: y - gesture.cursor.y }
    window.setBounds(resizeFromEdge(gesture.bounds, delta, edge, gesture.area, limits))
    return OK
  }

  function stop() {
    gesture = undefined
  }
}
