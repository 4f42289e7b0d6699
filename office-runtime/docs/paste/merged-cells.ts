/** Merges cells of a table as copied ones are. */
import type { Node } from '@tiptap/pm/model'
import type { Transaction } from '@tiptap/pm/state'
import { type Rect, TableMap } from '@tiptap/pm/tables'
import { child, parseXml } from '../../package/xml'
import { element, rewrite } from '../../package/xml-edit'
import { emptyRowLike } from '../edit/structure'
import { cellProperties } from '../format/properties'
import { isGap, layoutOf, type Slot, slotsOf } from '../grid'
import type { Story } from '../model'

/** How many columns and rows a cell takes. */
export interface Spans {
  colspan: number
  rowspan: number
}

/** Where a copied cell goes in a table. */
export interface Place<Cell> extends Rect {
  cell: Cell
}

/** For each row, the place that crosses each column. The first one begins at `left` and `top`. */
export function placesOf<Cell extends Partial<Spans>>(
  rows: Cell[][],
  left: number,
  top: number,
): Place<Cell>[][] {
  const places: Place<Cell>[][] = rows.map(() => [])
  rows.forEach((row, down) => {
    const line = places[down]!
    let across = 0
    for (const cell of row) {
      while (line[across]) across++
      const start = across
      // In a web page, it can run into one that is merged with a cell above.
      do across++
      while (across < start + (cell.colspan ?? 1) && !line[across])
      const crossed = places.slice(down, down + (cell.rowspan ?? 1))
      const [right, bottom] = [left + across, top + down + crossed.length]
      const place = { cell, left: left + start, top: top + down, right, bottom }
      for (const one of crossed) for (let at = start; at < across; at++) one[at] = place
    }
  })
  return places
}

export const liesWithin = (inner: Rect, outer: Rect) =>
  inner.left >= outer.left &&
  inner.right <= outer.right &&
  inner.top >= outer.top &&
  inner.bottom <= outer.bottom

/**
 * Returns empty rows with cells for these lines, each like the nearest such row of the table. They can take the place of the
 * row at `top`. Nothing if that is part of merged cells, or if a line has no such row.
 */
export function rowsFor(
  table: Node,
  top: number,
  left: number,
  lines: Place<unknown>[][],
): Node[] | undefined {
  const slots = slotsOf(table)
  if (slots[top]!.some(({ cell }) => cell.attrs.rowspan > 1)) return
  const { wrapper } = table.child(top).attrs
  // The first row is the head, so it comes last.
  const distance = (row: number) => (row ? Math.abs(row - top) : Infinity)
  // Of two, the one below.
  const models = [...slots.keys()].sort(
    (one, other) => distance(one) - distance(other) || other - one,
  )
  const rows = lines.flatMap(line => {
    const isWithinPlace = ({ cell, column }: Slot) => {
      const columns = Array.from({ length: cell.attrs.colspan }, (_, at) => column + at - left)
      return !isGap(cell) && new Set(columns.map(across => line[across])).size === 1
    }
    const model = models.find(row => slots[row]!.every(isWithinPlace))
    return model === undefined ? [] : emptyRowLike(table.child(model), slots[model]!, wrapper)
  })
  return rows.length === lines.length ? rows : undefined
}

/** Makes one cell of those that each place covers, all of which are empty if there are several. */
export function mergeCells(story: Story, tr: Transaction, tableStart: number, places: Rect[]) {
  const table = tr.doc.nodeAt(tableStart - 1)!
  const grid = TableMap.get(table)
  const changes = places.flatMap(place => {
    const [first, ...others] = grid.cellsInRect(place)
    if (!others.length) return []
    const beside = grid.cellsInRect({ ...place, bottom: place.top + 1 })
    const attrs = {
      colspan: place.right - place.left,
      rowspan: place.bottom - place.top,
      properties: joinProperties(
        story,
        beside.map(offset => table.nodeAt(offset)!.attrs.properties),
      ),
    }
    return [{ offset: first!, attrs }, ...others.map(offset => ({ offset, attrs: null }))]
  })
  if (!changes.length) return
  for (const { offset, attrs } of changes.sort((one, other) => other.offset - one.offset)) {
    const at = tableStart + offset
    if (!attrs) tr.delete(at, at + table.nodeAt(offset)!.nodeSize)
    for (const [name, value] of Object.entries(attrs ?? {})) tr.setNodeAttribute(at, name, value)
  }
  noteLayouts(story, tr, tableStart)
}

/** Returns the index of the properties of one cell in place of these, which lie beside each other. */
function joinProperties(story: Story, cells: number[]): number {
  const [first, more] = cells
  if (more === undefined) return first!
  const sources = cells.map(one => story.cells[one]!)
  const colspan = sources.reduce((sum, one) => sum + one.colspan, 0)
  const widths = sources.map(({ node }) => child(node, 'w:tcPr', 'w:tcW')?.attributes ?? {})
  const type = widths[0]!['w:type']
  const width = widths.reduce((sum, one) => sum + Number(one['w:w']), 0)
  const isKnown = width >= 0 && widths.every(one => one['w:type'] === type)
  const joined = changeCell(story, first!, {
    'w:tcW': isKnown ? element('w:tcW', { 'w:w': width, 'w:type': type }) : null,
    'w:gridSpan': element('w:gridSpan', { 'w:val': colspan }),
  })
  story.cells[joined]!.colspan = colspan
  return joined
}

/** Each row knows the widths of its cells. */
function noteLayouts({ rows }: Story, tr: Transaction, tableStart: number) {
  const table = tr.doc.nodeAt(tableStart - 1)!
  const slots = slotsOf(table)
  table.forEach((row, offset, index) => {
    const source = rows[row.attrs.properties]!
    const layout = layoutOf(slots[index]!)
    if (String(layout) === String(source.layout)) return
    tr.setNodeAttribute(tableStart + offset, 'properties', rows.push({ ...source, layout }) - 1)
  })
}

/** Returns the index of a cell like that one, but for these properties. */
export function changeCell(
  { cells }: Story,
  index: number,
  properties: Record<string, string | null>,
): number {
  const cell = cells[index]!
  const xml = rewrite(cell.node, { content: cellProperties(cell.node, properties) })
  return cells.push({ ...cell, node: parseXml(xml, cell.node.scope) }) - 1
}
