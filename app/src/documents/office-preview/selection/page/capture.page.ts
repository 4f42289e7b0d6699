/** Decides whether a gesture may have changed the editor's selection, and reads it once the editor is ready. */
import { editors, isInEditor, type Point } from './editors.page'
import type { Toolbar } from './toolbar.page'
import type { ToolbarState, ToolbarView } from './toolbar-view.page'

/** Lets an editor's model catch up with the gesture. */
const SETTLE_MS = 75
const DRAG_DISTANCE = 3
const RICH_TEXT_EDITORS = ['docx', 'markdown']
const TEXT_EDITORS = ['text', 'pdf', ...RICH_TEXT_EDITORS]

export type Capture = ReturnType<typeof createCapture>

export const editsText = ({ config }: ToolbarState) => TEXT_EDITORS.includes(config.kind ?? '')

export function createCapture(state: ToolbarState, view: ToolbarView, toolbar: Toolbar) {
  let timer: ReturnType<typeof setTimeout> | undefined
  /** Counts the readings of a sheet's selection, so that a slow one is ignored once a newer one has begun. */
  let sheetTicket = 0
  /** A gesture that began on the ribbon never captures the selection that the editor has kept. */
  let isPressedOutside = false

  return {
    now,
    isPending: () => timer !== undefined,
    stopTimer,
    forgetPreparation: () => void sheetTicket++,

    soon(event: Event) {
      stopTimer()
      timer = setTimeout(() => {
        timer = undefined
        now(event)
      }, SETTLE_MS)
    },

    notePress(isInside: boolean) {
      sheetTicket++
      isPressedOutside = !isInside
    },
  }

  function stopTimer() {
    clearTimeout(timer)
    timer = undefined
  }

  /** Called for the user's gestures, and without an event when an editor reports that its selection is ready. */
  function now(event?: Event) {
    const release = event?.type === 'pointerup' ? (event as PointerEvent) : undefined
    const { press } = state
    // Also for a release on the toolbar: a press that lasts would stop the freshness watch.
    if (release) state.press = undefined
    if (!state.config.active || (event && view.contains(event.target))) return
    const isDrag = release?.button === 0 && !!press?.isInEditor && hasMoved(press, release)
    const isElsewhere = event ? !isInEditor(state.config.kind, event.target) : isPressedOutside
    if (isElsewhere && !isDrag) return
    if (release && (release.button !== 0 || isPressedOutside)) return
    isPressedOutside = false

    // The click that has closed the toolbar must not open it again.
    const isPlainClick = release && !isDrag && !release.shiftKey
    if (isPlainClick && press?.closedToolbar && editsText(state)) return
    if (event?.type === 'click') state.dismissedKey = undefined
    state.lastPoint = pointOf(event) ?? state.lastPoint
    // A rich-text model follows the page's selection on this event, which a quick release overtakes on a busy page.
    if (RICH_TEXT_EDITORS.includes(state.config.kind ?? ''))
      document.dispatchEvent(new Event('selectionchange'))
    const preparation = state.config.kind === 'xlsx' && editors.orvoOfficePrepareSelection?.()
    if (preparation) captureWhenPrepared(preparation)
    else toolbar.adoptSelection(isDrag)
  }

  async function captureWhenPrepared(preparation: unknown) {
    toolbar.drop()
    const ticket = ++sheetTicket
    const isReady = await Promise.resolve(preparation).catch(() => false)
    if (isReady && ticket === sheetTicket && !state.press) now()
  }
}

function hasMoved(from: Point, { clientX, clientY }: PointerEvent): boolean {
  return Math.hypot(clientX - from.x, clientY - from.y) > DRAG_DISTANCE
}

function pointOf(event?: Event): Point | undefined {
  if (event instanceof MouseEvent) return { x: event.clientX, y: event.clientY }
  const selection = getSelection()
  if (event?.type !== 'keyup' || !selection?.focusNode || selection.isCollapsed) return
  const caret = new Range()
  caret.setStart(selection.focusNode, selection.focusOffset)
  const { x, y, height } = caret.getBoundingClientRect()
  return height > 0 ? { x, y } : undefined
}
