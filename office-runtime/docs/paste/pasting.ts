/** Puts what is pasted or dropped into the text. */
import { Fragment, type Node, type ResolvedPos, Slice } from '@tiptap/pm/model'
import { type EditorState, Selection, TextSelection, type Transaction } from '@tiptap/pm/state'
import { isAtTextStart, placeOfLines } from '../edit/floating'
import type { WordFile } from '../model'
import { pasteCells } from './cells'
import { fitIn, type Source } from './fitting'

export function paste(
  file: WordFile,
  state: EditorState,
  slice: Slice,
  source: Source,
): Transaction {
  const { tr } = state
  if (pasteCells(file, tr, slice, source)) return tr
  const fitted = fitIn(file, state, slice, source)
  return pasteParagraphs(file, tr, fitted) ? tr : tr.replaceSelection(fitted)
}

/** Points that are pasted into a list go on with it, unless they bring other signs from a Word file. */
function joinList({ numbering }: WordFile, $place: ResolvedPos, slice: Slice): Slice {
  const { content } = slice
  const { attrs } = $place.parent
  const here = numbering.itemOf(attrs)
  const first = content.content.find(node => node.childCount)
  const item = first && numbering.itemOf(first.attrs)
  if (!here || !item || item.list === here.list) return slice
  const isCommon = /^(bullet|ordered)-/.test(item.list)
  // A whole clause goes in behind the last point of another one.
  const point = isCommon ? here : numbering.itemOf({ ...attrs, level: item.level })
  if (point?.kind !== item.kind || !(isCommon || numbering.isAlike(item, point))) return slice
  const join = (node: Node) => {
    const own = node.isTextblock && numbering.itemOf(node.attrs)
    if (!own || own.list !== item.list) return node
    const level = Math.max(point.level + own.level - item.level, 0)
    const joined = { ...node.attrs, list: here.list, level }
    // Scripts write lists with a single level.
    return numbering.itemOf(joined) ? node.type.create(joined, node.content) : node
  }
  return new Slice(Fragment.from(content.content.map(join)), slice.openStart, slice.openEnd)
}

/**
 * Several paragraphs keep their formats, and so does the text that they come into. ProseMirror alone would make the
 * first heading or list item plain text, and the text behind the last one a part of it. False for any other paste.
 */
export function pasteParagraphs(file: WordFile, tr: Transaction, copied: Slice): boolean {
  if (!(tr.selection instanceof TextSelection) || copied.content.childCount < 2) return false
  const { $from, $to } = tr.setSelection(placeOfLines(file.body, tr.selection)).selection
  const slice = joinList(file, $from, copied)
  const stepsBefore = tr.steps.length
  tr.replaceSelection(slice)
  if (slice.openStart && isAtTextStart(file.body, $from))
    setFormat($from.before(), slice.content.firstChild!)
  const endsLine = !slice.content.lastChild!.childCount
  if (slice.openEnd && (endsLine || $to.parentOffset < $to.parent.content.size)) {
    const $end = tr.doc.resolve(tr.mapping.slice(stepsBefore).map($to.pos))
    // A blank line is replaced as a whole, which leaves `$end` behind the last paragraph.
    setFormat(Selection.near($end, -1).$to.before(), $to.parent)
  }
  return true

  function setFormat(position: number, { attrs: { wrapper, ...attrs } }: Node) {
    for (const [name, value] of Object.entries({ ...attrs, source: null }))
      tr.setNodeAttribute(position, name, value)
  }
}
