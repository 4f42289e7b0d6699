/** Fills cells with what is pasted into them. */
import { Fragment, type Node, type ResolvedPos, Slice } from '@tiptap/pm/model'
import { EditorState, Selection, type Transaction } from '@tiptap/pm/state'
import { CellSelection, cellAround, findTable, type Rect, TableMap } from '@tiptap/pm/tables'
import { child, outerXml, type XmlNode } from '../../package/xml'
import { insertRows } from '../edit/structure'
import { isGap, slotsOf } from '../grid'
import type { Story, WordFile } from '../model'
import { fromForeign } from './foreign-content'
import { REDS } from './foreign-looks'
import type { ForeignParagraph } from './foreign-paragraph'
import { changeCell, liesWithin, mergeCells, placesOf, rowsFor, type Spans } from './merged-cells'
import { flatten, fromOwn } from './pasting'

/** What says something about words, such as "sold out". Fonts, sizes and other colours are the design of their table. */
const MARKS = ['bold', 'underline', 'strike', 'highlight']

interface Filling extends Partial<Spans> {
  /** What a cell gets in place of its text, which lies between these places. */
  write($from: ResolvedPos, $to: ResolvedPos): Fragment
  /** Takes and returns the index of the cell's properties. */
  shade?(properties: number): number
  /** If whole rows are copied, the index of the first one's properties. */
  row?: number
}

/** The ways in which a piece of this document can go into cells, the best one first. Text only goes into selected ones. */
export function fillingsOfOwn(
  file: WordFile,
  { content, openStart }: Slice,
  selected: number,
): Filling[][][] {
  const [only, more] = content.content
  const copied = only?.type.name === 'table' && !more ? only.children : content.content
  // What is copied within a cell comes with its table.
  const nodes = openStart > 2 ? copied.flatMap(flatten) : copied
  if (nodes.every(node => node.type.name === 'tableRow')) {
    if (nodes.some(row => row.children.some(isGap))) return []
    const [first] = nodes
    const columns = file.body.rows[first!.attrs.properties]!.layout
    const sum = (widths: number[]) => widths.reduce((all, width) => all + Math.abs(width), 0)
    const isWholeRow = sum(first!.children.map(cell => cell.attrs.colspan)) === sum(columns)
    const fill = (cell: Node): Filling => ({
      write: $from => fromOwn(file, $from, new Slice(cell.content, 0, 0), false).content,
      // Other cells would tear the stripes of their new place, or the colours of its columns.
      ...(isWholeRow && {
        shade: properties => shadeLike(file.body, properties, cell),
        row: first!.attrs.properties,
      }),
      colspan: cell.attrs.colspan,
      rowspan: cell.attrs.rowspan,
    })
    return [nodes.map(row => row.children.map(fill))]
  }
  if (!selected || !nodes.every(node => node.isTextblock)) return []
  return fillingsOfLines(nodes, selected, lines => ({
    write: $from =>
      inLineOf($from, fromOwn(file, $from, new Slice(Fragment.from(lines), 1, 1), false)),
  }))
}

/** Returns the index of the cell's properties with the shading of the copied one, which may be none. */
function shadeLike(story: Story, properties: number, { attrs }: Node): number {
  const [shading, old] = [attrs.properties, properties].map(one =>
    shadingOf(story.cells[one]!.node),
  )
  if (shading === old) return properties
  return changeCell(story, properties, { 'w:shd': shading! })
}

function shadingOf(cell: XmlNode): string | null {
  const shading = child(cell, 'w:tcPr', 'w:shd')
  return shading ? outerXml(shading) : null
}

/** The same for text and cells from elsewhere. */
export function fillingsOfForeign(
  file: WordFile,
  paragraphs: ForeignParagraph[],
  selected: number,
): Filling[][][] {
  const fill = (content: ForeignParagraph[]): Filling => ({
    write: ($from, $to) => inLineOf($from, fromForeign(file, $from, withoutLook(content), $to)),
  })
  const [first, more] = paragraphs.filter(({ table, runs }) => table || runs.length)
  if (first?.table && !more) {
    const { rows, cells } = first.table
    const left = cells.values()
    return [rows.map(row => row.map(spans => ({ ...fill(left.next().value!), ...spans })))]
  }
  return selected ? fillingsOfLines(paragraphs, selected, fill) : []
}

/** One for each cell of a column if so many are selected, or all into the first: an address stays together. */
const fillingsOfLines = <Line>(
  lines: readonly Line[],
  selected: number,
  fill: (lines: Line[]) => Filling,
) => [
  ...(lines.length <= selected ? [lines.map(line => [fill([line])])] : []),
  [[fill([...lines])]],
]

/** A single line is words, which take the place of those in the cell's own line. */
const inLineOf = ({ parent }: ResolvedPos, { content }: Slice) =>
  parent.isTextblock && content.childCount === 1
    ? Fragment.from(parent.copy(content.firstChild!.content))
    : content

/** Cells keep their own look: only marks come along, and what a part of the new text has, such as a raised number. */
function withoutLook(paragraphs: ForeignParagraph[]): ForeignParagraph[] {
  const all = paragraphs.flatMap(({ runs }) => runs)
  const isPartial = (name: string, value: unknown) =>
    all.some(({ formats }) => formats[name] !== value)
  return paragraphs.map(({ align, ...paragraph }) => ({
    ...paragraph,
    runs: paragraph.runs.map(run => {
      const formats = Object.entries(run.formats).filter(
        ([name, value]) => isPartial(name, value) || (!run.address && isMark(name, value)),
      )
      return { ...run, formats: Object.fromEntries(formats) }
    }),
  }))
}

const isMark = (name: string, value: unknown) =>
  name === 'color'
    ? Object.values(REDS).includes(String(value))
    : MARKS.includes(name) && !!value && value !== '#FFFFFF'

/**
 * Fills selected or empty cells. Whole rows of a table with as many columns otherwise go in above the row of the caret. False if
 * there isn't a cell for each.
 */
export function pasteCells({ body }: WordFile, tr: Transaction, rows: Filling[][]): boolean {
  const { selection, doc } = tr
  const table = findTable(selection.$from)
  const [first] = rows.flat()
  if (!table || !first || !(selection instanceof CellSelection || selection.empty)) return false
  const columns = rows[0]!.reduce((sum, { colspan }) => sum + (colspan ?? 1), 0)
  const isOfRows =
    first.row !== undefined && selection.empty && columns === TableMap.get(table.node).width
  if (fillCells(body, tr, rows, isOfRows)) return true
  if (!isOfRows) return false
  // Merged cells stay whole.
  const place = slotsOf(table.node).findLastIndex(
    (slots, row) =>
      row <= selection.$from.index(table.depth) && !slots.some(({ isContinued }) => isContinued),
  )
  const copied = table.node.children.findIndex(({ attrs }) => attrs.properties === first.row)
  const grown = EditorState.create({ doc }).tr
  insertRows(grown, table.start, place, copied < 0 ? place : copied)
  if (!fillCells(body, grown, rows, isOfRows)) return false
  // The caret stays below them, where the next ones belong.
  for (const step of grown.steps) tr.step(step)
  return true
}

/**
 * Begins with the first selected cell, that of the caret or, for whole rows, the first one of its row. Empty cells are merged as
 * the copied ones are. Where an empty row has too few below it, the table gets new ones, but not for a single column, whose
 * lines may belong into one cell.
 */
function fillCells(body: Story, tr: Transaction, rows: Filling[][], isOfRows: boolean): boolean {
  const { selection, doc: before } = tr
  const table = findTable(selection.$from)!
  const $cell = cellAround(selection.$from)
  const isSelected = selection instanceof CellSelection
  const [only, more] = rows.flat()
  if (!$cell || !only || !(more || isSelected)) return false
  const chosen = isSelected ? selection.ranges.map(({ $from }) => $from.before()) : [$cell.pos]
  const first = TableMap.get(table.node).findCell(Math.min(...chosen) - table.start)
  const { top } = first
  const left = isOfRows ? 0 : first.left
  // One alone goes into any cell.
  const places = placesOf(more ? rows : [[{ ...only, colspan: 1, rowspan: 1 }]], left, top)
  const gridOf = (doc: Node) => TableMap.get(doc.nodeAt(table.pos)!)
  const cellAt = ({ map, width }: TableMap, row: number, column: number) =>
    table.start + map[row * width + column]!
  const isEmpty = ({ childCount, firstChild }: Node) =>
    childCount === 1 && firstChild!.isTextblock && !firstChild!.childCount
  /** Returns the first row that finds no place, or -1. */
  const findMisfit = (doc: Node) => {
    const grid = gridOf(doc)
    const canFill = (place: Rect, row: number, column: number) => {
      if (row >= grid.height || column >= grid.width) return false
      const at = cellAt(grid, row, column)
      const cell = doc.nodeAt(at)!
      const isChosen = isSelected && chosen.includes(at)
      if (isGap(cell) || !(isChosen || isEmpty(cell))) return false
      const { colspan, rowspan } = cell.attrs
      const isAlike = colspan === place.right - place.left && rowspan === place.bottom - place.top
      if (!more || (isAlike && colspan * rowspan === 1)) return true
      return (isAlike || isEmpty(cell)) && liesWithin(grid.findCell(at - table.start), place)
    }
    return places.findIndex(
      (line, down) => !line.every((place, across) => canFill(place, top + down, left + across)),
    )
  }
  const fitting = findMisfit(before)
  if (fitting >= 0) {
    const grid = gridOf(before)
    const isBlank = (across: number) => isEmpty(before.nodeAt(cellAt(grid, top, left + across))!)
    const columns = [...places[0]!.keys()]
    // What was selected in a browser can begin or end within a row.
    const isGrid = places.every(line => line.length === columns.length)
    if (columns.length === 1 || !isGrid) return false
    /** Only if all fits then. */
    const changeRows = (change: (grown: Transaction) => void) => {
      const grown = EditorState.create({ doc: before }).tr
      change(grown)
      // A merged cell that crosses the new rows has grown.
      const isFitting = findMisfit(grown.doc) < 0
      if (isFitting) for (const step of grown.steps) tr.step(step)
      return isFitting
    }
    const canGrow = fitting > 0 && columns.every(isBlank)
    const addRows = (grown: Transaction) =>
      insertRows(grown, table.start, top + fitting, top + fitting - 1, rows.length - fitting)
    if (!(canGrow && changeRows(addRows))) {
      // A new row has the merged cells of the one beside it only by chance: it gives way to rows with the right ones.
      const { parent: row } = $cell
      const isNew = row.attrs.source === null && row.children.every(isEmpty)
      const others = !isSelected && isNew && rowsFor(table.node, top, left, places)
      if (!others || !changeRows(grown => grown.replaceWith($cell.before(), $cell.after(), others)))
        return false
    }
  }

  const all = [...new Set(places.flat())]
  mergeCells(body, tr, table.start, all)
  const { doc } = tr
  const stepsBefore = tr.steps.length
  const grid = gridOf(doc)
  const filled = all.map(place => ({ ...place, at: cellAt(grid, place.top, place.left) }))
  for (const { at, cell: fill } of filled.toReversed()) {
    const cell = doc.nodeAt(at)!
    const [start, end] = [at + 1, at + cell.nodeSize - 1]
    const { $from } = Selection.near(doc.resolve(start))
    const { $to } = Selection.near(doc.resolve(end), -1)
    tr.replaceWith(start, end, fill.write($from, $to))
    const properties = fill.shade?.(cell.attrs.properties) ?? cell.attrs.properties
    if (properties !== cell.attrs.properties) tr.setNodeAttribute(at, 'properties', properties)
  }
  const last = tr.mapping.slice(stepsBefore).map(filled.at(-1)!.at, -1)
  tr.setSelection(Selection.near(tr.doc.resolve(last + tr.doc.nodeAt(last)!.nodeSize - 1), -1))
  return true
}
