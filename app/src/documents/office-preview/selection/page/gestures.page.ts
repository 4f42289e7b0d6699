/** The events that show, use and dismiss the toolbar. */
import { type Capture, editsText } from './capture.page'
import { isInEditor, SLIDE_SELECTION_EVENT } from './editors.page'
import type { Toolbar } from './toolbar.page'
import type { ToolbarState, ToolbarView } from './toolbar-view.page'

interface Parts {
  state: ToolbarState
  view: ToolbarView
  toolbar: Toolbar
  capture: Capture
}

/** Returns how to stop listening. */
export function followGestures({ state, view, toolbar, capture }: Parts): () => void {
  const listening = new AbortController()
  const bubbling = { signal: listening.signal }
  const capturing = { ...bubbling, capture: true }
  const { row, first, shortcuts, form, field } = view.elements
  const isInside = ({ target }: Event) => isInEditor(state.config.kind, target)
  const isEngaged = () => view.isShown() || !!state.submission
  /** The Enter that has submitted is released after the field has gone. */
  let isSubmittingEnterDown = false

  document.addEventListener('pointerdown', onPress, capturing)
  document.addEventListener('pointerup', onReleaseAnywhere, capturing)
  document.addEventListener('pointerup', onRelease, bubbling)
  document.addEventListener('click', onClick, capturing)
  document.addEventListener('keyup', onKeyUp, bubbling)
  document.addEventListener('contextmenu', onLeave, capturing)
  document.addEventListener('scroll', onScroll, capturing)
  document.addEventListener('wheel', onWheel, { ...capturing, passive: true })
  document.addEventListener('beforeinput', onBeforeInput, capturing)
  document.addEventListener('compositionstart', onComposition, bubbling)
  document.addEventListener('compositionend', onComposition, bubbling)
  window.addEventListener('blur', onLeave, bubbling)
  window.addEventListener('resize', onResize, bubbling)
  window.addEventListener(SLIDE_SELECTION_EVENT, onSlideSelection, bubbling)

  // The editor keeps its focus and its selection.
  row.addEventListener('mousedown', event => event.preventDefault())
  first.addEventListener('click', toolbar.openField)
  shortcuts.addEventListener('click', ({ target }) => {
    const position = [...shortcuts.children].indexOf(target as Element)
    if (position >= 0) toolbar.choose(position + 1)
  })
  field.addEventListener('input', toolbar.render)
  field.addEventListener('keydown', onFieldKey)
  form.addEventListener('submit', event => {
    event.preventDefault()
    toolbar.choose(0)
  })
  return () => listening.abort()

  function onPress(event: PointerEvent) {
    const isOutside = !view.contains(event.target)
    const isPrimary = event.button === 0
    const closedToolbar = isEngaged()
    if (isOutside) capture.notePress(isInside(event))
    capture.stopTimer()
    const press = { x: event.clientX, y: event.clientY, isInEditor: isInside(event), closedToolbar }
    state.press = isOutside && isPrimary ? press : undefined
    if (closedToolbar && (isOutside || !isPrimary)) toolbar.dismiss()
  }

  /** Some of the editors' containers keep a release from bubbling. */
  function onReleaseAnywhere(event: PointerEvent) {
    if (hasLeftEditor(event)) capture.soon(event)
  }

  function onRelease(event: PointerEvent) {
    if (!hasLeftEditor(event)) capture.now(event)
  }

  function hasLeftEditor(release: PointerEvent): boolean {
    return release.button === 0 && !!state.press?.isInEditor && !isInside(release)
  }

  /** The document editor updates its model only after a double click, or a click on a picture. */
  function onClick(event: MouseEvent) {
    const isOnPicture = state.config.kind === 'docx' && event.target instanceof HTMLImageElement
    if (!editsText(state) || !isInside(event) || view.contains(event.target)) return
    if (event.detail >= 2 || isOnPicture) capture.soon(event)
  }

  function onKeyUp(event: KeyboardEvent) {
    const isDismissible = state.config.kind === 'xlsx' || capture.isPending() || isEngaged()
    if (event.key === 'Enter' && isSubmittingEnterDown) isSubmittingEnterDown = false
    else if (event.key === 'Escape' && isDismissible) toolbar.dismiss()
    else capture.now(event)
  }

  function onFieldKey(event: KeyboardEvent) {
    if (event.key !== 'Enter' || event.shiftKey || event.isComposing || state.isComposing) return
    event.preventDefault()
    isSubmittingEnterDown = true
    toolbar.choose(0)
  }

  /** All fields of a page share one undo history, whose next step may be an edit of the document. */
  function onBeforeInput(event: InputEvent) {
    if (document.activeElement === field && event.target !== field) event.preventDefault()
  }

  function onComposition(event: CompositionEvent) {
    if (view.contains(event.target)) toolbar.render()
    else if (!state.isComposing) capture.now(event)
  }

  function onLeave() {
    state.press = undefined
    interrupt()
  }

  /** An edit by an agent may scroll too, and must not take the field from the user. */
  function onScroll({ target }: Event) {
    if (view.contains(target)) return
    if (state.isFieldOpen) onResize()
    else interrupt()
  }

  function interrupt() {
    capture.forgetPreparation()
    if (capture.isPending() || isEngaged()) toolbar.dismiss()
  }

  /** The sheets editor scrolls a canvas, which raises no scroll event. */
  function onWheel({ target }: WheelEvent) {
    const isScroll = state.config.kind === 'xlsx' || state.isFieldOpen
    if (isScroll && !view.contains(target)) interrupt()
  }

  function onResize() {
    if (!view.isShown()) return
    view.render()
    if (state.isFieldOpen) view.paint()
  }

  function onSlideSelection() {
    if (state.config.kind === 'pptx' && !state.press && !state.isFieldOpen) capture.now()
  }
}
