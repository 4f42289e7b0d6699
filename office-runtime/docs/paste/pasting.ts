/** Puts what is pasted or dropped into the text. */
import { undo } from '@tiptap/pm/history'
import type { Node, Schema, Slice } from '@tiptap/pm/model'
import {
  type EditorState,
  NodeSelection,
  Selection,
  TextSelection,
  type Transaction,
} from '@tiptap/pm/state'
import { WordsAndRows } from '../../page/table-selection'
import { isAtTextStart, placeOfLines } from '../edit/floating'
import type { WordFile } from '../model'
import { allowedAt, blocksOf, openSlice } from './allowed'
import { pasteCells } from './cells'
import { fitIn, type Source } from './fitting'
import { joinList } from './lists'

/** Goes on with `tr`, from which dragged text has been taken. */
export function paste(
  file: WordFile,
  state: EditorState,
  copied: Slice,
  source: Source,
  tr = state.tr,
): Transaction {
  const slice = withLine(copied, state.schema)
  if (staysOut(file, tr.selection, slice)) return tr
  if (tr.selection instanceof WordsAndRows) tr.deleteSelection()
  if (pasteCells(file, tr, slice, source)) return tr
  const deleted = tr.docChanged ? [] : deletedLines(state)
  const blocks = fitIn(file, tr, blocksOf(file, tr.selection, slice), source, deleted)
  const [only, more] = blocks
  if (!only) return tr
  if (!more && only.isTextblock) return tr.replaceSelection(openSlice(blocks))
  // Below a table, there is a line to go on in.
  if (blocks.at(-1)?.type.name === 'table') blocks.push(state.schema.node('paragraph'))
  return pasteLines(file, tr, openSlice(joinList(file, tr, blocks)))
}

/** Such as a chart that must not be there twice. It replaces nothing. */
const staysOut = (file: WordFile, place: Selection, { content }: Slice) =>
  !openSlice(allowedAt(file, place, content.content)).size

/** Around a picture that was selected by itself. */
const withLine = (slice: Slice, { nodes }: Schema) =>
  slice.content.firstChild?.isInline
    ? openSlice([nodes.paragraph!.create(null, slice.content)])
    : slice

/** Pastes at a place, and selects what has come there. Between two lines, it becomes lines of its own. */
export function drop(
  file: WordFile,
  state: EditorState,
  at: number,
  slice: Slice,
  source: Source,
  tr = state.tr,
): Transaction {
  const $at = tr.doc.resolve(at)
  const lines = withLine(slice, state.schema)
  const place = Selection.near($at)
  if (staysOut(file, place, lines)) return tr.setSelection(place)
  const line = lines.content.firstChild
  if (line?.isTextblock && $at.parent.canReplaceWith($at.index(), $at.index(), line.type))
    tr.insert(at, line.type.create({ ...line.attrs, source: null, wrapper: null }))
  const { from } = tr.setSelection(Selection.near(tr.doc.resolve(at))).selection
  const stepsBefore = tr.steps.length
  paste(file, state, slice, source, tr)
  if (tr.steps.length === stepsBefore) return tr
  const $start = tr.doc.resolve(tr.mapping.slice(stepsBefore).map(from, -1))
  // A picture stays selected as such: with Enter, it gets a caption.
  return tr.setSelection(
    slice.content.firstChild?.isInline
      ? new NodeSelection($start)
      : TextSelection.between($start, tr.selection.$to),
  )
}

/**
 * Several paragraphs keep their formats, and so does the text that they come into. ProseMirror alone would make the
 * first heading or list item plain text, and the text behind the last one a part of it.
 */
function pasteLines(file: WordFile, tr: Transaction, slice: Slice): Transaction {
  const { $from, $to } = tr.setSelection(placeOfLines(file.body, tr.selection)).selection
  if (!$from.parent.isTextblock) return tr.replaceSelection(slice)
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
  return tr

  function setFormat(position: number, { attrs: { wrapper, ...attrs } }: Node) {
    for (const [name, value] of Object.entries({ ...attrs, source: null }))
      tr.setNodeAttribute(position, name, value)
  }
}

/** Those of a text that has just been deleted as a whole, the longest first. An undo would bring them back. */
function deletedLines(state: EditorState): Node[] {
  const lines: Node[] = []
  if (!state.doc.textContent && state.doc.childCount === 1)
    undo(state, ({ doc }) => lines.push(...doc.children))
  return lines.sort((one, other) => other.nodeSize - one.nodeSize)
}
