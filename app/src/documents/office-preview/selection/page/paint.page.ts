/** Keeps a selection visible while the instruction field has taken the focus, and with it the editor's own paint. */
import type { SelectionCandidate } from './editors.page'

const HIGHLIGHT = 'orvo-file-selection'
/** Whatever decides where a text area breaks its lines. */
const LAYOUT_STYLES = [
  'font-family',
  'font-size',
  'font-style',
  'font-weight',
  'font-stretch',
  'font-variant',
  'line-height',
  'letter-spacing',
  'word-spacing',
  'text-align',
  'text-indent',
  'text-transform',
  'tab-size',
  'direction',
  'padding',
  'border-width',
  'border-style',
]

export function clearPaint(layer: Element) {
  CSS.highlights.delete(HIGHLIGHT)
  layer.replaceChildren()
}

/** The sheets and slides editors keep painting their cells and objects themselves. */
export function paintSelection(layer: Element, selection: SelectionCandidate) {
  clearPaint(layer)
  if (!selection.isFresh()) return
  const { ranges, sourceToken, anchor } = selection
  if (ranges?.length) CSS.highlights.set(HIGHLIGHT, new Highlight(...ranges))
  else if (sourceToken instanceof HTMLTextAreaElement)
    layer.append(...markLines(sourceToken, anchor as { start: number; end: number }))
}

function markLines(area: HTMLTextAreaElement, { start, end }: { start: number; end: number }) {
  const { x, y } = area.getBoundingClientRect()
  const box = new DOMRect(
    x + area.clientLeft,
    y + area.clientTop,
    area.clientWidth,
    area.clientHeight,
  )
  return measureLines(area, start, end).flatMap(line => {
    const left = Math.max(line.left, box.left)
    const top = Math.max(line.top, box.top)
    const width = Math.min(line.right, box.right) - left
    const height = Math.min(line.bottom, box.bottom) - top
    if (width <= 0 || height <= 0) return []
    const mark = document.createElement('div')
    mark.className = 'file-selection-highlight'
    mark.style.cssText = `left: ${left}px; top: ${top}px; width: ${width}px; height: ${height}px`
    return [mark]
  })
}

/** A text area tells nobody where its text lies, so an invisible copy is laid out in its place. */
function measureLines(area: HTMLTextAreaElement, start: number, end: number): DOMRect[] {
  const style = getComputedStyle(area)
  const { x, y } = area.getBoundingClientRect()
  const width = `calc(${area.clientWidth}px + ${style.borderLeftWidth} + ${style.borderRightWidth})`
  const mirror = document.createElement('div')
  mirror.style.cssText = `position: fixed; visibility: hidden; pointer-events: none;
    box-sizing: border-box; white-space: pre-wrap; overflow-wrap: break-word;
    left: ${x - area.scrollLeft}px; top: ${y - area.scrollTop}px; width: ${width}`
  for (const name of LAYOUT_STYLES) mirror.style.setProperty(name, style.getPropertyValue(name))

  const { value } = area
  const selected = document.createElement('span')
  selected.textContent = value.slice(start, end)
  // Text after the selection's last line can't move it, and may be megabytes to lay out.
  const lineEnd = value.indexOf('\n', end)
  mirror.append(
    value.slice(0, start),
    selected,
    value.slice(end, lineEnd < 0 ? undefined : lineEnd),
  )
  document.body.append(mirror)
  const lines = [...selected.getClientRects()]
  mirror.remove()
  return lines
}
