/** Adds paragraphs, and removes table rows. */
import { type EditorState, NodeSelection, TextSelection, type Transaction } from '@tiptap/pm/state'
import { deleteRow, deleteTable } from '@tiptap/pm/tables'
import { val } from '../format/values'
import type { WordFile } from '../model'
import { changeListLevel, leaveList, selectedRun } from './formatting'
import { runBehindLink } from './new-text'

/** What Enter does. */
export function splitParagraph(file: WordFile, tr: Transaction): boolean {
  const { selection } = tr
  // Such as a picture, which gets a caption below it.
  const isObject = selection instanceof NodeSelection && selection.node.isInline
  if (isObject) tr.setSelection(TextSelection.create(tr.doc, selection.to))
  const wasEmpty = tr.selection.empty
  const run =
    (wasEmpty && !tr.storedMarks && runBehindLink(file.body, tr.selection.$from)) ||
    tr.doc.type.schema.mark('run', selectedRun(file, tr))
  if (!tr.selection.$from.parent.isTextblock) return addParagraphBeside(tr)
  tr.deleteSelection()
  const { $from } = tr.selection
  const { parent, parentOffset } = $from
  if (!parent.isTextblock) return true
  const item = wasEmpty && !parent.childCount && file.numbering.itemOf(parent.attrs)
  // Up a level first, unless the level belongs to a heading's style.
  if (item)
    return item.level && parent.attrs.list ? changeListLevel(file, tr, -1) : leaveList(file, tr)

  const attrs = { ...parent.attrs, source: null }
  if (parentOffset === 0 && parent.childCount) {
    // The paragraph itself moves down unchanged, with its bookmarks.
    tr.insert($from.before(), parent.type.create(attrs))
    return true
  }
  const style = file.styles.find('paragraph', parent.attrs.style)
  const next = file.styles.all.get(val(style?.node, 'w:next') ?? '')
  const changesStyle =
    parentOffset === parent.content.size && next?.type === 'paragraph' && next !== style
  const isDefault = next === file.styles.find('paragraph', null)
  const following = { wrapper: parent.attrs.wrapper, style: isDefault ? null : next?.id }
  tr.split($from.pos, 1, [{ type: parent.type, attrs: changesStyle ? following : attrs }])
  if (!changesStyle && !isObject) tr.setStoredMarks([run])
  return true
}

/** For a caret between two tables, or a selected frame. */
function addParagraphBeside(tr: Transaction): boolean {
  const { $to } = tr.selection
  const paragraph = tr.doc.type.schema.node('paragraph')
  if (!$to.parent.canReplaceWith($to.index(), $to.index(), paragraph.type)) return false
  tr.insert($to.pos, paragraph).setSelection(TextSelection.create(tr.doc, $to.pos + 1))
  return true
}

/** With its last row the table goes. `state` is that of a Tiptap command, whose `tr` is the command's own. */
export function deleteRows(state: EditorState): boolean {
  const dispatch = () => {}
  return deleteRow(state, dispatch) || deleteTable(state, dispatch)
}
