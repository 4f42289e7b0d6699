/** Picking, dragging and the keys of the page. */
import { hitVideoNode, isVideoBackgroundNode } from 'video-nodes'
import { historyKeyOf } from '../../shared/historyKey'
import type { VideoPreviewReports, VideoPreviewRequests } from '../../shared/videoPreviewMessages'
import { send } from './host'
import { isShifted, nearestLetter } from './nearest-letter'
import type { Readiness } from './readiness'
import { isText } from './report'
import type { Selection } from './selection'
import { pointIn, type View } from './view'

/** Less than this is a click with a trembling hand. */
const DRAG_PIXELS = 3
/** The clicks of a double click lie closer together. */
const DOUBLE_CLICK_PIXELS = 10

interface TextDrag {
  node: Element
  pointerId: number
  x: number
  y: number
  /** On the screen, where the film may be smaller than here. */
  screenX: number
  screenY: number
  requestId: string
  started: boolean
}

export type Pointer = ReturnType<typeof createPointer>

export function createPointer(view: View, readiness: Readiness, selection: Selection) {
  const { region, player } = view
  let annotation = false
  let cursor = false
  let drag: TextDrag | undefined
  let swallowsClick = false
  /** What the last click has met, and where on the screen. */
  let clicked: { node: Element | null; x: number; y: number } | undefined
  /** What the press has met that ends the typing. An emptied text then gives up its line, which moves others. */
  let met: Element | null | undefined
  /** What a press in the typed text has selected, a place or a word, once the mouse moves. */
  let pressed: Range | undefined

  const at = ({ clientX, clientY }: MouseEvent) => pointIn(view.currentSurface(), clientX, clientY)

  function hit({ clientX, clientY }: Pick<MouseEvent, 'clientX' | 'clientY'>) {
    const surface = view.currentSurface()
    region.removeAttribute('data-video-typed-into')
    return surface ? hitVideoNode(surface, clientX, clientY) : null
  }

  /** With annotations on, a layer that fills the picture is blank canvas. */
  function isBlank(node: Element | null): boolean {
    const surface = view.currentSurface()
    return !!surface && isVideoBackgroundNode(surface, node)
  }

  function sendDrag(
    own: TextDrag,
    phase: VideoPreviewReports['text-drag']['phase'],
    event?: PointerEvent,
  ) {
    const point = event && at(event)
    send('text-drag', { phase, requestId: own.requestId, point, frame: player.frame })
  }

  /** Ends the drag. Returns it if it had begun; the click that follows is then ignored. */
  function endDrag(): TextDrag | undefined {
    const own = drag
    drag = undefined
    region.removeAttribute('data-video-dragging')
    if (!own?.started) return
    swallowsClick = true
    return own
  }

  function cancelNativeDrag() {
    const own = endDrag()
    if (own) sendDrag(own, 'cancel')
  }

  function showCursor() {
    region.removeAttribute('data-video-annotation-cursor')
  }

  function onPointerDown(event: PointerEvent) {
    swallowsClick = false // the click that was to be ignored never came
    pressed = undefined
    met = selection.inlineNode && reachText(event)
    const isFree = !selection.inlineNode && !player.isPlaying && readiness.visualReady()
    if (event.button !== 0 || !annotation || !isFree) return
    region.focus({ preventScroll: true })
    const node = hit(event)
    if (!node || !isText(node, selection.node)) return
    event.preventDefault()
    region.setPointerCapture(event.pointerId)
    drag = {
      node,
      pointerId: event.pointerId,
      x: event.clientX,
      y: event.clientY,
      screenX: event.screenX,
      screenY: event.screenY,
      requestId: crypto.randomUUID(),
      started: false,
    }
  }

  function onPointerMove(event: PointerEvent) {
    if (drag && !drag.started && drag.pointerId === event.pointerId) startDrag(drag, event)
    if (drag?.started) {
      event.preventDefault()
      if (drag.pointerId === event.pointerId) sendDrag(drag, 'move', event)
      return
    }
    if (player.isPlaying) return
    const text = selection.inlineNode
    if (text) return event.buttons ? select(event, text) : reachText(event)
    const node = hit(event)
    const blank = cursor && isBlank(node)
    region.toggleAttribute('data-video-annotation-cursor', blank)
    selection.report('hover', blank ? null : node, { point: blank ? at(event) : undefined })
  }

  /** Chromium puts the caret only into what lies on top, while the editor finds texts through layers. */
  function reachText(event: MouseEvent) {
    const node = hit(event)
    region.toggleAttribute('data-video-typed-into', node === selection.inlineNode)
    return node
  }

  /** Beside the text, Chromium looks for the nearest letter as if the film had no transforms. */
  function select(event: MouseEvent, text: Element) {
    const selected = getSelection()!
    const surface = view.currentSurface()
    if (!surface || !selected.rangeCount) return
    pressed ??= selected.getRangeAt(0).cloneRange()
    const from = pressed
    if (text.contains(event.target as Node) || !isShifted(surface, text)) return
    requestAnimationFrame(() => {
      if (String(selected) === String(from)) return // as when a selected word is dragged
      const letter = nearestLetter(text, event)
      if (!letter) return
      const { offsetNode, offset } = letter
      const isBackwards = from.comparePoint(offsetNode, offset) < 0
      const { startContainer, startOffset, endContainer, endOffset } = from
      if (isBackwards) selected.setBaseAndExtent(endContainer, endOffset, offsetNode, offset)
      else selected.setBaseAndExtent(startContainer, startOffset, offsetNode, offset)
    })
  }

  function startDrag(own: TextDrag, event: PointerEvent) {
    const way = Math.hypot(event.screenX - own.screenX, event.screenY - own.screenY)
    if (way < DRAG_PIXELS) return
    own.started = true
    region.setAttribute('data-video-dragging', '')
    const point = pointIn(view.currentSurface(), own.x, own.y)
    const { requestId } = own
    send('text-drag', { phase: 'start', requestId, point, frame: player.frame })
    selection.report('select', own.node, { requestId })
  }

  function onPointerUp(event: PointerEvent) {
    if (drag?.pointerId !== event.pointerId) return
    const own = endDrag()
    if (own) sendDrag(own, 'end', event)
  }

  function onPointerLeave() {
    showCursor()
    selection.report('hover')
  }

  function onClick(event: MouseEvent) {
    if (event.detail === 1) clicked = undefined
    if (!swallowsClick && isTypedInto()) return // places the caret, or ends a selection
    event.stopPropagation()
    event.preventDefault()
    if (!swallowsClick) pick(event, false)
    swallowsClick = false
  }

  function onDoubleClick(event: MouseEvent) {
    if (isTypedInto()) return
    event.stopPropagation()
    event.preventDefault()
    pick(event, true)
    reachText(event) // the next click may come before the mouse moves
  }

  /** A press beside the text takes the keyboard from it. One in the text doesn't, wherever the button is released. */
  const isTypedInto = () =>
    selection.inlineNode !== undefined && selection.inlineNode === document.activeElement

  function pick(event: MouseEvent, inline: boolean) {
    const under = hit(event)
    const node = clickedBefore(event) ?? (met?.isConnected ? met : under)
    clicked = { node, x: event.screenX, y: event.screenY }
    const chosen = annotation && isBlank(node) ? null : node
    selection.report('select', chosen, { point: at(event), inline })
  }

  /**
   * What the first of several quick clicks has selected. That can bring back a longer wording, which moves other texts
   * under the pointer. But the first click may never have come here, as when it only brings the window to the front.
   */
  function clickedBefore({ detail, screenX, screenY }: MouseEvent) {
    if (detail < 2 || !clicked?.node?.isConnected || clicked.node !== selection.node) return
    const way = Math.hypot(screenX - clicked.x, screenY - clicked.y)
    return way < DOUBLE_CLICK_PIXELS ? clicked.node : undefined
  }

  function onKeyDown(event: KeyboardEvent) {
    const isComposing = event.isComposing || event.keyCode === 229
    if (selection.inlineNode || isComposing) return
    const direction = historyKeyOf(event)
    if (direction && !event.defaultPrevented) {
      event.preventDefault()
      sendAfterWords('history', { direction, frame: player.frame })
    } else if (event.key === 'Escape') {
      event.preventDefault()
      event.stopPropagation()
      if (drag?.started) return cancelNativeDrag()
      getSelection()?.removeAllRanges()
      sendAfterWords('escape-selection', { frame: player.frame })
    }
  }

  function sendAfterWords(...report: Parameters<typeof send>) {
    selection.told().then(() => send(...report))
  }

  return {
    hit,

    setMode(message: VideoPreviewRequests['interaction-mode']) {
      annotation = message.annotation === true
      cursor = annotation && message.cursor === true
      const { dataset } = document.documentElement
      dataset.videoInteractionReady = 'true'
      dataset.videoCursorEnabled = String(cursor)
      if (!cursor) showCursor()
    },

    /** The editor has given up the drag while the button is still pressed. */
    forgetDrag() {
      endDrag()
      swallowsClick = true
    },

    /** Returns how to stop listening. */
    start() {
      const stop = new AbortController()
      const { signal } = stop
      const inCapture = { signal, capture: true }
      region.addEventListener('pointerdown', onPointerDown, { signal })
      region.addEventListener('pointermove', onPointerMove, { signal })
      region.addEventListener('pointerup', onPointerUp, { signal })
      region.addEventListener('pointercancel', cancelNativeDrag, { signal })
      region.addEventListener('pointerleave', onPointerLeave, { signal })
      region.addEventListener('click', onClick, inCapture)
      region.addEventListener('dblclick', onDoubleClick, inCapture)
      window.addEventListener('blur', cancelNativeDrag, { signal })
      window.addEventListener('resize', cancelNativeDrag, { signal })
      window.addEventListener('keydown', onKeyDown, inCapture)
      return () => stop.abort()
    },
  }
}
