/** Lays eight invisible resize handles over a page whose window has no system frame, out of the page's reach. */
import { EDGES, type Edge, type Insets } from './frame-arguments'

/** How far a handle reaches beyond the visible panel. */
const OVERHANG = 5
const EDGE_THICKNESS = 10
const CORNER_SIZE = 22
/** Not quite transparent: Windows passes clicks on fully transparent pixels to the window below. */
const HANDLE_STYLE =
  'position:absolute;pointer-events:auto;app-region:no-drag;touch-action:none;user-select:none;background:rgba(0,0,0,0.004)'
/**
 * The layer spans the whole page but takes no pointer events itself, so clicks between the handles
 * still reach the page. Each handle switches them on again for its own strip.
 */
const LAYER_STYLE = 'position:fixed;inset:0;z-index:2147483647;pointer-events:none'
const CURSORS: Record<Edge, string> = {
  n: 'ns',
  s: 'ns',
  e: 'ew',
  w: 'ew',
  ne: 'nesw',
  sw: 'nesw',
  nw: 'nwse',
  se: 'nwse',
}

export interface ResizeHandleOptions {
  insets: Insets
  isRounded: boolean
  report(phase: 'start' | 'move' | 'end', edge: Edge): void
}

export function installResizeHandles({ insets, isRounded, report }: ResizeHandleOptions) {
  let gesture: { handle: HTMLElement; edge: Edge; pointerId: number } | undefined
  let scheduledMove: number | undefined

  // A preload script can run before the page has a root element, and `addLayer` needs one to
  // append to.
  if (document.readyState === 'loading')
    document.addEventListener('DOMContentLoaded', addLayer, { once: true })
  else addLayer()

  function addLayer() {
    const layer = document.createElement('div')
    layer.id = 'orvo-floating-entry-resize'
    layer.style.cssText = `${LAYER_STYLE}${isRounded ? ';clip-path:inset(0 round 20px)' : ''}`
    layer.attachShadow({ mode: 'closed' }).append(...EDGES.map(createHandle))
    document.documentElement.append(layer)
    window.addEventListener('blur', () => stop())
    window.addEventListener('pagehide', () => stop())
    document.addEventListener('visibilitychange', () => document.hidden && stop())
  }

  function createHandle(edge: Edge): HTMLElement {
    const handle = document.createElement('div')
    handle.style.cssText = `${HANDLE_STYLE};cursor:${CURSORS[edge]}-resize;${placement(edge, insets)}`
    // Looks up `gesture` when the event fires, not when the listener is made. Without a gesture no
    // pointer id matches, so mere hovering reports nothing.
    const duringGesture = (act: (event: PointerEvent) => void) => (event: PointerEvent) => {
      if (event.isTrusted && event.pointerId === gesture?.pointerId) act(event)
    }
    handle.addEventListener('pointerdown', event => start(event, handle, edge))
    handle.addEventListener('pointermove', duringGesture(move))
    handle.addEventListener(
      'pointerup',
      duringGesture(() => stop({ withFinalMove: true })),
    )
    // After a normal release `stop` has already cleared `gesture` when the capture ends, so the
    // `lostpointercapture` that follows doesn't report a second end.
    for (const type of ['pointercancel', 'lostpointercapture'] as const)
      handle.addEventListener(
        type,
        duringGesture(() => stop()),
      )
    return handle
  }

  function start(event: PointerEvent, handle: HTMLElement, edge: Edge) {
    if (!event.isTrusted || event.button !== 0 || gesture) return
    event.preventDefault()
    event.stopPropagation()
    // Capture keeps events coming to this handle once the cursor has left its narrow strip. If the
    // call throws, no gesture has been set or reported yet.
    handle.setPointerCapture(event.pointerId)
    gesture = { handle, edge, pointerId: event.pointerId }
    report('start', edge)
  }

  function move({ buttons }: PointerEvent) {
    // The main button is up although no `pointerup` came, so the gesture ends here, without a last
    // move.
    if (!(buttons & 1)) return stop()
    // While one frame request waits, further pointer moves add none, so at most one move is
    // reported per frame.
    scheduledMove ??= requestAnimationFrame(() => {
      scheduledMove = undefined
      if (gesture) report('move', gesture.edge)
    })
  }

  function stop({ withFinalMove = false } = {}) {
    if (!gesture) return
    const { handle, edge, pointerId } = gesture
    // The cancelled frame may have stood for the last stretch of the pull. After a `pointerup`
    // that move is reported at once instead, ahead of the end.
    if (scheduledMove !== undefined) cancelAnimationFrame(scheduledMove)
    gesture = scheduledMove = undefined
    if (withFinalMove) report('move', edge)
    report('end', edge)
    if (handle.hasPointerCapture(pointerId)) handle.releasePointerCapture(pointerId)
  }
}

/** Corner handles cover the panel's corners, and edge handles run between them. */
function placement(edge: Edge, { side, top, bottom }: Insets): string {
  const sides = {
    n: ['top', top],
    s: ['bottom', bottom],
    e: ['right', side],
    w: ['left', side],
  } as const
  // A corner gets two anchors, an edge one. With the insets side 25 and top 17, 'ne' gives
  // top:12px and right:20px. An inset smaller than the overhang gives 0, since a handle can't lie
  // outside the window.
  const anchors = [...edge].map(letter => {
    const [name, inset] = sides[letter as keyof typeof sides]
    return `${name}:${Math.max(0, inset - OVERHANG)}px`
  })
  // Where an edge handle starts, measured from the window's side. For an inset of 25 the corner
  // covers 20 to 42, and the edge begins at 42.
  const pastCorner = (inset: number) => `${inset + CORNER_SIZE - OVERHANG}px`
  if (edge.length === 2)
    return `${anchors.join(';')};width:${CORNER_SIZE}px;height:${CORNER_SIZE}px`
  if (edge === 'n' || edge === 's')
    return `${anchors[0]};left:${pastCorner(side)};right:${pastCorner(side)};height:${EDGE_THICKNESS}px`
  return `${anchors[0]};top:${pastCorner(top)};bottom:${pastCorner(bottom)};width:${EDGE_THICKNESS}px`
}
