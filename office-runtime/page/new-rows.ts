/** Adds rows to a table. */
import type { Node } from '@tiptap/pm/model'
import { type EditorState, Selection, type Transaction } from '@tiptap/pm/state'
import { isInTable, selectedRect } from '@tiptap/pm/tables'
import { isGap, slotsOf } from './table-grid'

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

function emptyLike(cell: Node): Node {
  const model = cell.children.find(block => block.isTextblock)!
  const paragraph = model.type.create({ ...model.attrs, source: null, wrapper: null })
  return cell.type.create({ ...cell.attrs, rowspan: 1, wrapper: null }, paragraph)
}
