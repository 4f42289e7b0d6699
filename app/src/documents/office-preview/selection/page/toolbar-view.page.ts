/** The toolbar's elements, drawn from its state. It has no words of its own. */
import { MAX_INSTRUCTION, type SelectionConfig } from '../records'
import type { Point, SelectionCandidate } from './editors.page'
import { MARGIN, placeBeside, rectAt } from './geometry.page'
import { clearPaint, paintSelection } from './paint.page'
import { TOOLBAR_STYLE } from './toolbar-style.page'

const ONE_LINE_HEIGHT = 24
const MAX_FIELD_HEIGHT = 100
const SVG = 'http://www.w3.org/2000/svg'

export interface ToolbarState {
  config: SelectionConfig
  selection?: SelectionCandidate & { selectionId: string }
  /** The toolbar stays hidden for the selection with this key. */
  dismissedKey?: string
  /** For the selection with this key the owner page has answered "busy". */
  blockedKey?: string
  /** The submission in flight; the host's id for it arrives later. */
  submission?: { requestId: string }
  isFieldOpen: boolean
  /** The wish could not be sent, because the selected content had changed. It waits in the field for a new selection. */
  isWishReturned: boolean
  /** Whether an input method composes, in the toolbar's field or in the editor. */
  readonly isComposing: boolean
  /** The last position of the pointer or the caret. */
  lastPoint: Point
  /** The press of the primary button in progress. */
  press?: Point & { isInEditor: boolean; closedToolbar: boolean }
}

export type ToolbarView = ReturnType<typeof createToolbarView>

export function createToolbarView(state: ToolbarState) {
  const first = part('button', 'first', { type: 'button' })
  const shortcuts = part('div', 'actions')
  const row = part('div', 'row')
  const field = part('textarea', 'input', { rows: 1, maxLength: MAX_INSTRUCTION })
  const submit = part('button', 'submit', { type: 'submit' })
  const form = part('form', 'form')
  const notice = part('div', 'notice', { role: 'status' })
  const root = document.createElement('section')
  const layer = document.createElement('div')
  Object.assign(root, { className: 'file-selection', hidden: true })
  root.ariaLabel = state.config.labels.toolbar ?? ''
  root.dataset.keepEdit = ''
  submit.append(checkMark())
  row.append(first, shortcuts)
  form.append(field, submit)
  root.append(row, form, notice)
  document.body.append(root, layer)

  // Unlike a style element, a constructed sheet passes the editors' content security policies.
  const sheet = new CSSStyleSheet()
  sheet.replaceSync(TOOLBAR_STYLE)
  document.adoptedStyleSheets.push(sheet)

  return {
    elements: { row, first, shortcuts, form, field },
    render,
    isShown: () => !root.hidden,
    contains: (target: EventTarget | null) => target instanceof Node && root.contains(target),
    paint: () => state.selection && paintSelection(layer, state.selection),
    dispose() {
      clearPaint(layer)
      root.remove()
      layer.remove()
      document.adoptedStyleSheets = document.adoptedStyleSheets.filter(other => other !== sheet)
    },
  }

  function render() {
    const { config, selection, isFieldOpen } = state
    const { labels, actions } = config
    const isBusy = !!state.submission
    const noticeText = noticeFor(state)
    root.dataset.theme = config.theme
    root.classList.toggle('is-editing', isFieldOpen)
    renderButtons(isBusy)
    row.hidden = isFieldOpen || isBusy || noticeText !== undefined
    // The user types on in the document. This also ends an input method's composition, while the page can tell of it.
    if (isBusy || !isFieldOpen) field.blur()
    // All fields of a page share one undo history, which forgets what was typed in a field that leaves the page.
    if (!isFieldOpen && !form.hidden) form.before(form)
    form.hidden = !isFieldOpen
    field.placeholder = field.ariaLabel = labels.placeholder ?? ''
    field.disabled = isBusy
    submit.title = submit.ariaLabel = labels.submit ?? ''
    submit.disabled = isBusy || state.isComposing || !field.value.trim()
    submit.hidden = isBusy
    notice.textContent = noticeText ?? ''
    notice.hidden = noticeText === undefined

    const isOffered = !!selection && selection.key !== state.dismissedKey
    const isEmpty = actions.length === 0 || noticeText === ''
    root.hidden = isBusy || !isOffered || isEmpty || !config.active
    if (root.hidden || !isFieldOpen) clearPaint(layer)
    if (root.hidden) return
    if (isFieldOpen) sizeField()
    position()
  }

  /** A button that was replaced between press and release would lose its click, so equal ones are left alone. */
  function renderButtons(isBusy: boolean) {
    const [firstLabel = '', ...others] = state.config.actions.map(({ label }) => label)
    const drawn = Array.from(shortcuts.children, button => button.textContent)
    if (first.textContent !== firstLabel) first.textContent = firstLabel
    if (JSON.stringify(drawn) !== JSON.stringify(others))
      shortcuts.replaceChildren(...others.map(shortcut))
    for (const button of row.querySelectorAll('button')) button.disabled = isBusy
  }

  /** With several lines the field gets wider, so it is measured once more. */
  function sizeField() {
    root.classList.remove('is-multiline')
    field.style.height = `${ONE_LINE_HEIGHT}px`
    if (field.scrollHeight > ONE_LINE_HEIGHT) root.classList.add('is-multiline')
    field.style.height = `${Math.min(MAX_FIELD_HEIGHT, field.scrollHeight)}px`
  }

  function position() {
    const moveTo = ({ left, top }: { left: number; top: number }) =>
      Object.assign(root.style, { left: `${left}px`, top: `${top}px` })
    const anchor = state.selection?.rect ?? rectAt(state.lastPoint)
    moveTo({ left: MARGIN, top: MARGIN })
    moveTo(placeBeside(anchor, root.getBoundingClientRect(), state.isFieldOpen))
  }
}

/** The text that the toolbar shows instead of its buttons. Undefined when it shows the buttons. */
function noticeFor(state: ToolbarState) {
  const { selection, blockedKey, isFieldOpen, isWishReturned } = state
  const { labels } = state.config
  if (selection?.issue) return labels[selection.issue] ?? labels.unsupported ?? ''
  if (isFieldOpen && isWishReturned) return labels.stale
  return selection && selection.key === blockedKey ? labels.busy : undefined
}

function part<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  name: string,
  properties: Partial<HTMLElementTagNameMap[Tag]> = {},
): HTMLElementTagNameMap[Tag] {
  const className = `file-selection__${name}`
  return Object.assign(document.createElement(tag), { className }, properties)
}

function shortcut(textContent: string) {
  return Object.assign(document.createElement('button'), { type: 'button', textContent })
}

function checkMark() {
  const icon = document.createElementNS(SVG, 'svg')
  const line = document.createElementNS(SVG, 'polyline')
  icon.setAttribute('viewBox', '0 0 16 16')
  line.setAttribute('points', '3,7.5 6,10.5 12,4.5')
  icon.append(line)
  return icon
}
