/** Translates between places in a drawn text box and offsets of its text. Each paragraph is a child of the box. */
import { locate, type Span } from './text-changes'

/** Returns nothing for a range outside the box. */
export function spanOf(box: Element, range: AbstractRange | undefined): Span | undefined {
  if (!range || !box.contains(range.startContainer) || !box.contains(range.endContainer)) return
  return {
    from: offsetOf(box, range.startContainer, range.startOffset),
    to: offsetOf(box, range.endContainer, range.endOffset),
  }
}

export function selectedSpan(box: Element): Span | undefined {
  const selection = getSelection()
  return spanOf(box, selection?.rangeCount ? selection.getRangeAt(0) : undefined)
}

export function selectSpan(box: Element, { from, to }: Span) {
  getSelection()?.setBaseAndExtent(...placeOf(box, from), ...placeOf(box, to))
}

const lengthsOf = (box: Element) => [...box.children].map(child => child.textContent.length)

export function offsetOf(box: Element, node: Node, offset: number): number {
  const lengths = lengthsOf(box)
  const index = node === box ? offset : [...box.children].findIndex(child => child.contains(node))
  const before = new Range()
  before.setStart(box, 0)
  before.setEnd(node, offset)
  return before.toString().length + Math.min(index, lengths.length - 1)
}

/** Between two runs it is the end of the first, whose look typing gets; but after a line break it is on the new line. */
function placeOf(box: Element, wanted: number): [Node, number] {
  let { index, offset } = locate(lengthsOf(box), wanted)
  const paragraph = box.children[index]!
  const texts = document.createTreeWalker(paragraph, NodeFilter.SHOW_TEXT)
  while (texts.nextNode()) {
    const { data } = texts.currentNode as Text
    if (offset <= data.length - Number(data.endsWith('\n'))) return [texts.currentNode, offset]
    offset -= data.length
  }
  const last = paragraph.lastChild!
  return [last, last.childNodes.length - 1] // before the `br` that holds an empty line open
}
