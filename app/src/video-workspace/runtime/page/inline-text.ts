/**
 * Lets the user type into a text of the standing picture, in the node itself, so that size, transforms and typeface
 * are those of the film. The project is not touched; all is undone when editing ends.
 */
import {
  canEditVideoTextContent,
  designVideoNode,
  readVideoTextContent,
  replaceVideoTextContent,
  trackVideoTextMutation,
} from 'video-nodes'
import { historyKeyOf } from '../../shared/historyKey'
import { isLostSpace } from './guard'

const MAX_LENGTH = 2000
const MAX_HISTORY = 100

const EDITING_BOX = {
  contenteditable: 'plaintext-only',
  role: 'textbox',
  'aria-label': '在画面中编辑文字',
  'aria-multiline': 'true',
  tabindex: '0',
}

type HistoryAction = 'undo' | 'redo'

export interface VideoInlineText {
  node: HTMLElement
  /** Ends the editing as the user would, with a last report. */
  finish(): void
  /** Ends the editing without a report. */
  cancel(): void
  /** Reports also what an input method still holds open. */
  tell(): void
}

/** Returns undefined for a node that holds more than text. */
export function beginVideoInlineText(
  root: Element,
  node: Element,
  callbacks: {
    onChange(text: string, history?: HistoryAction): void
    /** `isDrawing`: React draws the scene anew just now, so that no node may be touched. */
    onFinish(isDrawing: boolean): void
    /** Whether editing goes on when the window loses the focus and gets it back. */
    outlastsWindow?(): boolean
  },
): VideoInlineText | undefined {
  if (!(node instanceof HTMLElement) || !canEditVideoTextContent(node)) return
  const { onChange, onFinish } = callbacks
  const children = [...node.childNodes]
  const attributes = Object.keys(EDITING_BOX).map(name => [name, node.getAttribute(name)] as const)
  const places = scrollPlaces(node)
  const unfreeze = designVideoNode(root, node, {})
  const initial = readWrittenText(node)
  const history = [initial]
  let index = 0
  /** An input method may still change what was put in last. */
  let isComposing = false
  let isClosed = false

  const forget = trackVideoTextMutation(node, () => {
    close()
    onFinish(true)
  })
  write(node, initial)
  for (const [name, value] of Object.entries(EDITING_BOX)) node.setAttribute(name, value)
  const listeners: [string, (event: never) => void][] = [
    ['input', onInput],
    ['beforeinput', onBeforeInput],
    ['compositionend', onCompositionEnd],
    ['keydown', onKeyDown],
    ['keypress', onKeyPress],
    ['mousedown', onMouseDown],
    ['blur', onBlur],
  ]
  for (const [name, listener] of listeners) node.addEventListener(name, listener as EventListener)
  node.focus({ preventScroll: true })
  getSelection()!.selectAllChildren(node)

  return { node, finish, cancel: close, tell: () => isComposing && tellComposed() }

  function publish(text: string, caret: number, action?: HistoryAction) {
    write(node as HTMLElement, text)
    if (document.activeElement === node) placeCaret(node, Math.min(caret, text.length))
    if (!action && text !== history[index]) {
      history.splice(index + 1, history.length, text)
      if (history.length > MAX_HISTORY) history.shift()
      index = history.length - 1
    }
    onChange(text, action)
  }

  function normalise() {
    markPlaceholder(node)
    publish(editedText(node), selectionIn(node).end)
  }

  function onInput(event: InputEvent) {
    isComposing = event.isComposing
    if (!isComposing) normalise()
  }

  /** Chromium may drop a composition without ending it. What stands here then is what the user has typed. */
  function tellComposed() {
    markPlaceholder(node)
    onChange(editedText(node))
  }

  /**
   * If the whole window loses the focus, Chromium ends the composition in this same task, and the user may go on later. It
   * never does if only the editor takes the focus.
   */
  function onBlur() {
    if (isComposing) {
      tellComposed()
      setTimeout(endDroppedComposition)
    } else if (document.activeElement !== node || !callbacks.outlastsWindow?.()) finish()
  }

  function endDroppedComposition() {
    if (!isComposing || document.hasFocus()) return
    isComposing = false
    onBlur()
  }

  function insert(put: string) {
    const text = editedText(node)
    const { start, end } = selectionIn(node)
    const next = `${text.slice(0, start)}${put}${text.slice(end)}`.slice(0, MAX_LENGTH)
    publish(next, start + put.length)
  }

  function onBeforeInput(event: InputEvent) {
    const put = /^insert(Paragraph|LineBreak)$/.test(event.inputType) ? '\n' : pastedText(event)
    if (!put || isComposing || event.isComposing || !event.cancelable) return
    event.preventDefault()
    insert(put)
  }

  function onCompositionEnd() {
    isComposing = false
    normalise()
    if (document.activeElement !== node) finish()
  }

  function onMouseDown(event: MouseEvent) {
    if (isComposing) tellComposed()
    isComposing = false
    selectAnew(event)
  }

  /** The text is selected whole when it opens. Who then drags over a part of it means to select that, not to move the whole. */
  function selectAnew({ button, detail, shiftKey }: MouseEvent) {
    const { start, end } = selectionIn(node)
    if (!button && detail === 1 && !shiftKey && !start && end === editedText(node).length)
      getSelection()!.removeAllRanges()
  }

  function onKeyDown(event: KeyboardEvent) {
    if (isComposing || event.isComposing || event.keyCode === 229) return
    const isCommand = event.ctrlKey || event.metaKey
    const key = event.key.toLowerCase()
    const action = historyKeyOf(event)
    if (action) goThroughHistory(action)
    else if (key === 'escape' || (key === 'enter' && isCommand)) finish()
    else if (key === 'enter') insert('\n')
    else return
    event.preventDefault()
    event.stopPropagation()
  }

  function onKeyPress(event: KeyboardEvent) {
    if (!isLostSpace(event)) return
    event.preventDefault()
    insert(' ')
  }

  function goThroughHistory(action: HistoryAction) {
    const next = action === 'undo' ? index - 1 : index + 1
    if (history[next] === undefined) return
    index = next
    publish(history[index]!, history[index]!.length, action)
  }

  function finish() {
    if (isComposing || isClosed) return
    normalise()
    close()
    onFinish(false)
  }

  function close() {
    if (isClosed) return
    isClosed = true
    forget()
    for (const [name, listener] of listeners)
      node.removeEventListener(name, listener as EventListener)
    node.replaceChildren(...children)
    for (const [name, value] of attributes)
      if (value === null) node.removeAttribute(name)
      else node.setAttribute(name, value)
    unfreeze()
    for (const [box, left, top] of places) box.scrollTo({ left, top, behavior: 'instant' })
  }
}

/** Excel ends a copied cell with a line break, for which Chromium would add two empty lines. */
function pastedText({ inputType, data }: InputEvent) {
  if (inputType !== 'insertFromPaste') return
  return data?.replace(/\r\n?/g, '\n').replace(/\n$/, '')
}

/** Where everything around the node stands. Chromium moves the film when the caret reaches its edge. */
function scrollPlaces(node: Element) {
  const places: [Element, left: number, top: number][] = []
  for (let box = node.parentElement; box; box = box.parentElement)
    places.push([box, box.scrollLeft, box.scrollTop])
  return places
}

/** The text in the letters of the project, which a style may show as capitals. */
export function readWrittenText(node: Element): string {
  if (!(node instanceof HTMLElement)) return readVideoTextContent(node)
  const { style } = node
  const name = 'text-transform'
  const own = [style.getPropertyValue(name), style.getPropertyPriority(name)] as const
  style.setProperty(name, 'none', 'important')
  const text = readVideoTextContent(node)
  style.setProperty(name, ...own)
  return text
}

const editedText = (node: Node) => readVideoTextContent(node, true).slice(0, MAX_LENGTH)

function write(node: HTMLElement, text: string) {
  replaceVideoTextContent(node, text)
  if (text && !text.endsWith('\n')) return
  // Without this line break the caret couldn't stand on an empty last line.
  node.append(document.createElement('br'))
  markPlaceholder(node)
}

/** Marks a line break at the very end, which is no part of the text. Chromium too adds one to an empty last line. */
function markPlaceholder(node: Node) {
  const last = [...node.childNodes].findLast(child => !(child instanceof Text && !child.data))
  if (last instanceof HTMLBRElement) last.setAttribute('data-video-inline-placeholder', '')
}

/** Where the selection starts and ends, counted in the text. */
function selectionIn(node: Node): { start: number; end: number } {
  const selection = getSelection()
  const range = selection?.rangeCount ? selection.getRangeAt(0) : undefined
  if (!range || !node.contains(range.startContainer) || !node.contains(range.endContainer)) {
    const { length } = editedText(node)
    return { start: length, end: length }
  }
  const offsetOf = (container: Node, offset: number) => {
    const before = document.createRange()
    before.selectNodeContents(node)
    before.setEnd(container, offset)
    return readVideoTextContent(before.cloneContents(), true).length
  }
  return {
    start: offsetOf(range.startContainer, range.startOffset),
    end: offsetOf(range.endContainer, range.endOffset),
  }
}

function placeCaret(node: Node, offset: number) {
  const selection = getSelection()!
  let rest = offset
  for (const child of node.childNodes) {
    if (child instanceof Text) {
      if (rest <= child.length) return selection.collapse(child, rest)
      rest -= child.length
    } else rest -= 1
  }
  selection.selectAllChildren(node)
  selection.collapseToEnd()
}
