/** Adds and removes paragraphs and table rows. */
import type { Node } from '@tiptap/pm/model'
import {
  type EditorState,
  NodeSelection,
  Selection,
  TextSelection,
  type Transaction,
} from '@tiptap/pm/state'
import { deleteRow, deleteTable, isInTable, selectedRect } from '@tiptap/pm/tables'
import { isGap, slotsOf } from '../../page/table-grid'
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

/** The new row is modelled on the selected one. */
export function addRow(state: EditorState, tr: Transaction, side: 'above' | 'below'): boolean {
  if (!isInTable(state)) return false
  const { tableStart, top, bottom } = selectedRect(state)
  const [place, model] = side === 'above' ? [top, top] : [bottom, bottom - 1]
  insertRows(tr, tableStart, place, model)
  return true
}

/** Empty rows like that at `model`, with the caret in the first one. A merged cell that crosses the place grows. */
export function insertRows(
  tr: Transaction,
  tableStart: number,
  place: number,
  model: number,
  count = 1,
) {
  const table = tr.doc.nodeAt(tableStart - 1)!
  const slots = slotsOf(table)
  const cells: Node[] = []
  for (const { cell, offset } of slots[model]!) {
    const crosses = slots[place]?.some(slot => slot.offset === offset && slot.isContinued)
    if (crosses) tr.setNodeAttribute(tableStart + offset, 'rowspan', cell.attrs.rowspan + count)
    else cells.push(emptyLike(cell))
  }
  const row = table.child(model)
  const position = table.children
    .slice(0, place)
    .reduce((sum, one) => sum + one.nodeSize, tableStart)
  const [above, below] = [place - 1, place].map(at => table.maybeChild(at)?.attrs.wrapper)
  const wrapper = above === below ? below : null
  const added = row.type.create({ ...row.attrs, source: null, wrapper }, cells)
  tr.insert(position, Array<Node>(count).fill(added))
  const first = cells.findIndex(cell => !isGap(cell))
  const before = cells.slice(0, Math.max(first, 0)).reduce((sum, one) => sum + one.nodeSize, 0)
  tr.setSelection(Selection.near(tr.doc.resolve(position + 1 + before)))
}

/** With its last row the table goes. `state` is that of a Tiptap command, whose `tr` is the command's own. */
export function deleteRows(state: EditorState): boolean {
  const dispatch = () => {}
  return deleteRow(state, dispatch) || deleteTable(state, dispatch)
}

function emptyLike(cell: Node): Node {
  const model = cell.children.find(block => block.isTextblock)!
  const paragraph = model.type.create({ ...model.attrs, source: null, wrapper: null })
  return cell.type.create({ ...cell.attrs, rowspan: 1, wrapper: null }, paragraph)
}
