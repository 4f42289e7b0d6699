/** Fills cells with what is pasted into them. */
import { type Attrs, Fragment, type Node, type ResolvedPos, Slice } from '@tiptap/pm/model'
import { Selection, type Transaction } from '@tiptap/pm/state'
import { CellSelection, cellAround, findTable, TableMap } from '@tiptap/pm/tables'
import { child, childrenNamed, outerXml, parseXml, type XmlNode } from '../../package/xml'
import { rewrite } from '../../package/xml-edit'
import { insertRows } from '../edit/structure'
import { cellProperties } from '../format/properties'
import { isGap } from '../grid'
import type { Story, WordFile } from '../model'
import { fromForeign } from './foreign-content'
import type { ForeignParagraph } from './foreign-paragraph'
import { flatten, fromOwn } from './pasting'

interface Filling {
  /** What a cell gets in place of its text, which lies between these places. */
  write($from: ResolvedPos, $to: ResolvedPos): Fragment
  /** Takes and returns the index of the cell's properties. */
  shade?(properties: number): number
}

const isSingle = ({ colspan, rowspan }: Attrs) => colspan === 1 && rowspan === 1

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
    if (nodes.some(row => row.children.some(cell => !isSingle(cell.attrs) || isGap(cell))))
      return []
    const fill = (cell: Node, row: Node): Filling => ({
      write: $from => fromOwn(file, $from, new Slice(cell.content, 0, 0), false).content,
      shade: properties => shadeLike(file.body, properties, cell, row),
    })
    return [nodes.map(row => row.children.map(cell => fill(cell, row)))]
  }
  if (!selected || !nodes.every(node => node.isTextblock)) return []
  return fillingsOfLines(nodes, selected, lines => ({
    write: $from =>
      inLineOf($from, fromOwn(file, $from, new Slice(Fragment.from(lines), 1, 1), false)),
  }))
}

/**
 * A cell's colour may say as much as its words, so it comes along. That of a stripe or a total, which all cells behind the
 * row's label have, only does with the whole row. Returns the index of the cell's properties with the shading of the copied
 * one, which may be none.
 */
function shadeLike({ cells, rows }: Story, properties: number, copied: Node, row: Node): number {
  const cell = cells[properties]!
  const shading = shadingOf(cells[copied.attrs.properties]!.node)
  const { node, layout } = rows[row.attrs.properties]!
  const [, ...others] = childrenNamed(node, 'w:tc')
  const isOfRow = others.every(one => shadingOf(one) === shading)
  const staysBehind = isOfRow && row.childCount < layout.length
  if (staysBehind || shading === shadingOf(cell.node)) return properties
  const xml = rewrite(cell.node, { content: cellProperties(cell.node, { 'w:shd': shading }) })
  return cells.push({ ...cell, node: parseXml(xml, cell.node.scope) }) - 1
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
    return rows.flat().every(isSingle)
      ? [rows.map(row => row.map(() => fill(left.next().value!)))]
      : []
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

/** Cells keep their own look: only what a part of the new text has comes along, such as a raised number. */
function withoutLook(paragraphs: ForeignParagraph[]): ForeignParagraph[] {
  const all = paragraphs.flatMap(({ runs }) => runs)
  const isPartial = ([name, value]: [string, unknown]) =>
    all.some(({ formats }) => formats[name] !== value)
  return paragraphs.map(({ align, ...paragraph }) => ({
    ...paragraph,
    runs: paragraph.runs.map(run => ({
      ...run,
      formats: Object.fromEntries(Object.entries(run.formats).filter(isPartial)),
    })),
  }))
}

/**
 * Fills selected or empty cells, from the first on. Where an empty row has too few below it, the table gets new ones, but not
 * for a single column, whose lines may belong into one cell. False if there isn't a cell for each.
 */
export function pasteCells(tr: Transaction, rows: Filling[][]): boolean {
  const { selection, doc: before } = tr
  const table = findTable(selection.$from)
  const $cell = cellAround(selection.$from)
  const isSelected = selection instanceof CellSelection
  if (!table || !$cell || !(isSelected || selection.empty)) return false
  const chosen = isSelected ? selection.ranges.map(({ $from }) => $from.before()) : [$cell.pos]
  const grid = TableMap.get(table.node)
  const { left, top } = grid.findCell(Math.min(...chosen) - table.start)
  const placeIn = ({ map, width }: TableMap, down: number, across: number) =>
    table.start + map[(top + down) * width + left + across]!
  const isOne = rows.flat().length === 1
  const isEmpty = ({ childCount, firstChild }: Node) =>
    childCount === 1 && firstChild!.isTextblock && !firstChild!.childCount
  const canFill = (down: number, across: number) => {
    if (top + down >= grid.height || left + across >= grid.width) return false
    const at = placeIn(grid, down, across)
    const cell = before.nodeAt(at)!
    if (isGap(cell) || !(isOne || isSingle(cell.attrs))) return false
    return isEmpty(cell) || (isSelected && chosen.includes(at))
  }
  const fitting = rows.findIndex((row, down) => !row.every((_, across) => canFill(down, across)))
  if (fitting >= 0) {
    const isBlank = (across: number) => isEmpty(before.nodeAt(placeIn(grid, 0, across))!)
    const columns = [...rows[0]!.keys()]
    // What was selected in a browser can begin or end within a row.
    const isGrid = rows.every(row => row.length === columns.length)
    if (fitting === 0 || columns.length === 1 || !isGrid || !columns.every(isBlank)) return false
    insertRows(tr, table.start, top + fitting, top + fitting - 1, rows.length - fitting)
  }

  const { doc } = tr
  const stepsBefore = tr.steps.length
  const map = TableMap.get(doc.nodeAt(table.pos)!)
  const places = rows.flatMap((row, down) =>
    row.map((fill, across) => ({ at: placeIn(map, down, across), fill })),
  )
  if (places.length < (isSelected ? 1 : 2)) return false
  for (const { at, fill } of places.toReversed()) {
    const cell = doc.nodeAt(at)!
    const [start, end] = [at + 1, at + cell.nodeSize - 1]
    const { $from } = Selection.near(doc.resolve(start))
    const { $to } = Selection.near(doc.resolve(end), -1)
    tr.replaceWith(start, end, fill.write($from, $to))
    const properties = fill.shade?.(cell.attrs.properties) ?? cell.attrs.properties
    if (properties !== cell.attrs.properties) tr.setNodeAttribute(at, 'properties', properties)
  }
  const last = tr.mapping.slice(stepsBefore).map(places.at(-1)!.at, -1)
  tr.setSelection(Selection.near(tr.doc.resolve(last + tr.doc.nodeAt(last)!.nodeSize - 1), -1))
  return true
}
