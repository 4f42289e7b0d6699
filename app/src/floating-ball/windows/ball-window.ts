/** The ball's window: where it stands, how it is dragged, and how it follows the displays. */
import type { BrowserWindow } from 'electron'
import { quietly } from '../../lib/quietly'
import type { WindowDragOptions } from '../../window/movement/window-drag'
import { CHANNELS } from '../channels'
import type { Log } from '../contracts'
import type { BallPosition } from '../records'
import { ballFigure } from './ball-figure'
import type { FloatingServices } from './floating-window'
import {
  type BallPlacement,
  constrainBallBounds,
  MOVED_DEBOUNCE_MS,
  positionForBallBounds,
  resolveBallPlacement,
} from './geometry'
import type { LocalWindows } from './local-windows'
import { createMouseHitTest, type MouseHitTest } from './mouse-hit-test'
import { pushToPage } from './page-records'

const BALL_DISPLAY_SETTLE_MS = 120

export interface BallServices extends FloatingServices {
  applyWindowCommand(
    window: BrowserWindow,
    command: string,
    phase: string,
    options?: WindowDragOptions,
  ): unknown
  stopWindowDrag(window: BrowserWindow): void
}

export interface BallEvents {
  onFirstPaint(): void
  onContextMenu(): void
  onClosed(): void
  /** The window has another place or size. */
  onMoved(): void
  /** True from a change of the displays until the windows have been placed anew. */
  areDisplaysChanging(): boolean
}

export function createBallWindow(
  services: BallServices,
  localWindows: LocalWindows,
  events: BallEvents,
) {
  const { screen } = services.electron
  const isMac = services.platform === 'darwin'
  const slot = localWindows.slot('ball')
  const figure = () => ballFigure(services.getState().pets)
  const drag = { isActive: false, hasMoved: false }
  let position: BallPosition | null = null
  let shapeKey: string | undefined
  /** Kept from the last broadcast: the hit test asks sixty times a second. */
  let hitFigure = figure()
  let hitTest: MouseHitTest | undefined
  let storeTimer: NodeJS.Timeout | undefined
  let repairTimer: NodeJS.Timeout | undefined

  return {
    placement,
    record: slot.record,
    window: () => slot.record()?.window,

    updateHitTest() {
      hitFigure = figure()
      hitTest?.update()
    },

    /** Makes the window, hidden, unless there is one whose page works. */
    ensure(wanted: BallPosition | null, trace?: Log) {
      position = wanted ?? position
      if (!slot.working()) open(trace)
    },

    /** Puts the ball at its ratios again, with the size and shape of what it shows now. */
    place() {
      const window = slot.record()?.window
      if (!window) return
      const placed = resolveBallPlacement(position, screen, figure().size)
      position = placed.position // first, so that the move isn't taken for a change of display
      window.setBounds(placed.bounds)
      if (figure().shapeKey !== shapeKey) applyShape(window)
      void storePosition(position)
      events.onMoved()
    },

    drag(phase: 'down' | 'up') {
      const window = slot.record()?.window
      if (!window) return
      drag.isActive = phase === 'down'
      if (drag.isActive) drag.hasMoved = false
      services.applyWindowCommand(window, 'window_move', phase, {
        isPointerCaptured: true,
        keepOnCursorDisplay: true,
        constrainBounds: (bounds, cursor) => constrainBallBounds(bounds, cursor, screen),
        onDragStarted() {
          drag.hasMoved = true
        },
      })
      hitTest?.update()
      if (phase === 'up') repairSoon()
    },

    takeDragMoved(): boolean {
      const { hasMoved } = drag
      drag.hasMoved = false
      return hasMoved
    },

    destroy() {
      clearTimeout(storeTimer)
      clearTimeout(repairTimer)
      slot.destroy()
    },
  }

  /** Where the window is now. */
  function placement(): BallPlacement | undefined {
    const bounds = slot.record()?.window.getBounds()
    return bounds && positionForBallBounds(bounds, screen.getDisplayMatching(bounds))
  }

  function open(trace?: Log) {
    const placed = resolveBallPlacement(position, screen, figure().size)
    const record = slot.open(placed.bounds, trace)
    const { window, page } = record
    const whileCurrent = (act: () => void) => () => slot.record() === record && act()
    position = placed.position
    shapeKey = undefined
    drag.isActive = drag.hasMoved = false
    // Windows has window shapes for this.
    if (isMac)
      hitTest = createMouseHitTest({
        window,
        screen,
        containsPoint: point => hitFigure.containsPoint(point),
        isDragging: () => drag.isActive,
      })
    window.once('ready-to-show', whileCurrent(events.onFirstPaint))
    window.on('move', whileCurrent(followMove))
    page.on('context-menu', whileCurrent(events.onContextMenu))
    // A page that has crashed can't report the release of the mouse button.
    page.on('render-process-gone', () => services.stopWindowDrag(window))
    window.once('closed', () => {
      services.stopWindowDrag(window)
      events.onClosed()
    })
  }

  function followMove() {
    if (drag.isActive) drag.hasMoved = true
    // The system pushes windows off a display that goes. That is not where the user wants the ball.
    else if (events.areDisplaysChanging()) return
    const previous = position
    position = placement()!.position
    if (previous && previous.displayId !== position.displayId) repairSoon()
    events.onMoved()
    clearTimeout(storeTimer)
    storeTimer = setTimeout(() => position && storePosition(position), MOVED_DEBOUNCE_MS)
  }

  async function storePosition(stored: BallPosition) {
    try {
      await services.onPositionChanged(stored)
    } catch {
      // The ball's next move stores its place then.
    }
  }

  function repairSoon() {
    clearTimeout(repairTimer)
    repairTimer = setTimeout(repairSize, BALL_DISPLAY_SETTLE_MS)
  }

  /** A display's scale can arrive after the last step of a drag. The window then keeps its old physical size and shape. */
  function repairSize() {
    const record = slot.record()
    if (!record) return
    const bounds = record.window.getBounds()
    const repaired = positionForBallBounds(
      { ...bounds, ...figure().size },
      screen.getDisplayMatching(bounds),
    )
    record.window.setBounds(repaired.bounds)
    applyShape(record.window)
    position = repaired.position
    pushToPage(record, CHANNELS.STATE_CHANGED, services.getState())
    events.onMoved()
  }

  function applyShape(window: BrowserWindow) {
    const shown = figure()
    if (!isMac) quietly(() => window.setShape(shown.shape))
    shapeKey = shown.shapeKey
  }
}
