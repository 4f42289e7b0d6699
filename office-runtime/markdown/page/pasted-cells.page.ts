/** Puts pasted cells into the table where the caret is. */
import { Fragment, type Node, type Slice } from '@tiptap/pm/model'
import { EditorState, Selection, TextSelection, type Transaction } from '@tiptap/pm/state'
import {
  __clipCells,
  __insertCells,
  __pastedCells,
  addRow,
  CellSelection,
  isInTable,
  selectedRect,
} from '@tiptap/pm/tables'
import type { EditorView } from '@tiptap/pm/view'
import { WordsAndRows } from '../../page/table-selection'

/**
 * As in a workbook, cells take the selected places, or those from the caret on, and the table grows for them. Whole rows replace
 * only selected or empty ones, and otherwise go in above, or below the heading.
 */
export function pasteCells({ state, dispatch }: EditorView, _: unknown, slice: Slice): boolean {
  const { selection, tr } = state
  const isSelected = selection instanceof CellSelection
  if (!isInTable(state) || selection instanceof WordsAndRows) return false
  if (!slice.size) return isSelected // such as a picture, which replaces nothing
  const cells = __pastedCells(slice) ?? (isSelected && cellOf(state, slice))
  if (!cells) return false

  const chosen = selectedRect(state)
  const { map, table, tableStart, bottom } = chosen
  const [width, height] = [chosen.right - chosen.left, bottom - chosen.top]
  const areRows = cells.width >= map.width && (!isSelected || width === map.width)
  const left = areRows ? 0 : chosen.left
  const isFree = (row: number) =>
    (isSelected && row < bottom) ||
    row >= map.height ||
    table.child(row).children.every(({ firstChild }) => !firstChild!.childCount)
  const isHeading = areRows && !chosen.top && !isFree(0)
  const top = isHeading ? 1 : chosen.top
  let free = 0
  while (areRows && free < cells.height && isFree(top + free)) free++
  for (let row = free; areRows && row < cells.height; row++) addRow(tr, chosen, top + free)

  const filled = areRows ? [cells.width, Math.max(cells.height, height)] : [width, height]
  const area = isSelected ? __clipCells(cells, filled[0]!, filled[1]!) : cells
  const insert = (change: Transaction) => {
    for (const step of change.steps) tr.step(step)
    const { pos, nodeAfter } = (change.selection as CellSelection).$headCell
    const $end = tr.doc.resolve(pos + nodeAfter!.nodeSize - 1)
    // Below rows that went in above, the caret stays where the next ones belong.
    const isAbove = areRows && !free && !isHeading
    tr.setSelection(isAbove ? new TextSelection(tr.selection.$to) : Selection.near($end, -1))
  }
  __insertCells(
    EditorState.create({ doc: tr.doc }),
    insert,
    tableStart,
    { ...chosen, top, left },
    area,
  )
  dispatch(tr.scrollIntoView())
  return true
}

/** A word that was copied in a cell comes with what is left of its table around it. */
function cellOf({ schema }: EditorState, { content }: Slice) {
  const words: Node[] = []
  content.descendants(node => {
    if (node.isInline) words.push(node)
    return !node.isInline
  })
  const cell = schema.node('tableCell', null, schema.node('paragraph', null, words))
  return { width: 1, height: 1, rows: [Fragment.from(cell)] }
}
