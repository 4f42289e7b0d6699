/** Fills the cells of a table with those that are pasted into it. */
import type { Node, Slice } from '@tiptap/pm/model'
import { EditorState, Selection, TextSelection, type Transaction } from '@tiptap/pm/state'
import { CellSelection, cellAround, findTable, TableMap } from '@tiptap/pm/tables'
import { isGap } from '../../page/table-grid'
import { insertRows } from '../edit/structure'
import type { WordFile } from '../model'
import { linesOf, openSlice } from './allowed'
import { fitIn, type Source } from './fitting'

const isEmpty = ({ childCount, firstChild }: Node) =>
  childCount === 1 && firstChild!.isTextblock && !firstChild!.childCount

/**
 * Cells go into selected or empty ones, from the first selected one or that of the caret on, and the table gets rows for those that
 * find no place. Rows as wide as the table can go in above a filled one. False where cells would take the place of other text.
 */
export function pasteCells(file: WordFile, tr: Transaction, slice: Slice, source: Source): boolean {
  const { selection, doc } = tr
  const table = findTable(selection.$from)
  const $cell = cellAround(selection.$from)
  if (!table || !$cell) return false
  const isSelected = selection instanceof CellSelection
  const { schema } = doc.type
  const { content, openStart } = slice
  const [only, more] = content.content
  const isGrid = only?.type.name === 'table' && !more && openStart < 2
  // Whatever else is pasted is one cell.
  const cell = schema.nodes.tableCell!.create({ properties: 0 }, content)
  const copied = isGrid ? only : schema.node('table', null, schema.node('tableRow', null, cell))
  const from = TableMap.get(copied)
  // A single cell is its words.
  if (!isSelected && (from.map.length === 1 || !selection.empty)) return false

  const chosen = isSelected ? selection.ranges.map(({ $from }) => $from.before()) : [$cell.pos]
  const grid = TableMap.get(table.node)
  const first = grid.findCell(Math.min(...chosen) - table.start)
  const { top } = first
  const isOfRows = !isSelected && from.width === grid.width
  const left = isOfRows ? 0 : first.left
  const columns = Array.from({ length: from.width }, (_, at) => left + at)
  /** A row with merged cells can have too few. */
  const isFree = (row: number) => {
    const cells = columns.map(column => freeCellAt(doc, top + row, column))
    return !cells.includes(undefined) && new Set(cells).size >= copied.child(row).childCount
  }
  let free = 0
  while (free < from.height && isFree(free)) free++

  const grown = EditorState.create({ doc }).tr
  const missing = from.height - free
  const canGrow = !isSelected && (free ? from.width > 1 : isOfRows)
  if (missing && canGrow) {
    const { attrs, childCount } = copied.firstChild!
    const beside = free ? top + free - 1 : top
    const rows = table.node.children
    const same = rows.findIndex(one => one.attrs.properties === attrs.properties)
    const alike = rows.findLastIndex((one, at) => at <= beside && one.childCount === childCount)
    const model = [same, alike].find(at => at >= 0) ?? beside
    insertRows(grown, table.start, top + free, model, missing)
  }
  const targets = findTargets(grown.doc)
  // In the first of the selected cells, they are lines.
  if (!targets)
    return isSelected && isGrid && pasteCells(file, tr, openSlice(linesOf(copied)), source)
  const stepsBefore = grown.steps.length
  for (const [at, cell] of targets.reverse()) fill(grown, at, cell)
  for (const step of grown.steps) tr.step(step)
  const last = grown.mapping.slice(stepsBefore).map(targets[0]![0], -1)
  const $end = tr.doc.resolve(last + tr.doc.nodeAt(last)!.nodeSize - 1)
  // Otherwise the caret stays below the new rows, where the next ones belong.
  if (free) tr.setSelection(Selection.near($end, -1))
  return true

  /** Its position, if it is there and can be filled. */
  function freeCellAt(doc: Node, row: number, column: number): number | undefined {
    const { map, width, height } = TableMap.get(doc.nodeAt(table!.pos)!)
    if (row >= height || column >= width) return
    const at = table!.start + map[row * width + column]!
    const cell = doc.nodeAt(at)!
    const isFree = isEmpty(cell) || (isSelected && chosen.includes(at))
    return isFree && !isGap(cell) ? at : undefined
  }

  /** The place of each copied cell, in their order. */
  function findTargets(doc: Node): [number, Node][] | undefined {
    const targets = new Map<number, Node>()
    for (const offset of new Set(from.map)) {
      const cell = copied.nodeAt(offset)!
      if (isGap(cell)) continue
      const place = from.findCell(offset)
      const at = freeCellAt(doc, top + place.top, left + place.left)
      if (at === undefined || targets.has(at)) return
      targets.set(at, cell)
    }
    return [...targets].sort(([one], [other]) => one - other)
  }

  function fill(grown: Transaction, at: number, { content }: Node) {
    const [start, end] = [at + 1, at + grown.doc.nodeAt(at)!.nodeSize - 1]
    const [$start, $end] = [start, end].map(place => grown.doc.resolve(place))
    const here = TextSelection.between($start!, $end!)
    const place = { doc: grown.doc, selection: here, storedMarks: null }
    const lines = fitIn(file, place, content.content.flatMap(linesOf), source)
    const [line, more] = lines
    grown.replaceWith(start, end, more ? lines : here.$from.parent.copy(line!.content))
  }
}
