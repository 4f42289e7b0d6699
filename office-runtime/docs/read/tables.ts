/** Reads a table into a full grid: a vertically merged cell spans its rows, and gaps fill up the short rows. */
import type { JSONContent } from '@tiptap/core'
import { child, type XmlNode } from '../../package/xml'
import { order } from '../format/properties'
import { numberOf, val } from '../format/values'
import type { SourceCell, SourceRow } from '../model'
import type { Reader } from './reader'

/** The children that come before the content of a table, row or cell. */
export const HEADS = new Set(order('tblPr tblGrid tblPrEx trPr tcPr'))
/**
 * A `gridSpan` can claim any number of columns, so a grid wider than this is refused just as an
 * empty one is.
 */
const MAX_COLUMNS = 1000

type ReadBlocks = (reader: Reader, container: XmlNode) => JSONContent[]
/**
 * The key is the grid column where the cell starts. `source` and `attrs` are the very objects that
 * the story and the editor's JSON hold, so a later row can still raise their `rowspan`.
 */
type Merged = Map<number, { source: SourceCell; attrs: { rowspan: number } }>

/** Nothing for a table that has no grid to show. */
export function readTable(
  reader: Reader,
  node: XmlNode,
  wrapper: number | null,
  readBlocks: ReadBlocks,
): JSONContent | undefined {
  const { story } = reader
  // Measured before anything is recorded: a refused table leaves neither an entry in the story nor
  // a change of position.
  const widths = unwrapped(node, 'w:tr').map(widthOf)
  const width = widths.reduce((widest, one) => Math.max(widest, one), 0)
  if (width === 0 || width > MAX_COLUMNS) return
  const table = story.tables.push(node) - 1
  /** By grid column, the cells that the next row may continue. */
  let above: Merged = new Map()

  return reader.enclose('table', { properties: table, wrapper }, () => {
    const rows: JSONContent[] = []
    readChildren(node, 'row', (row, wrapper) => rows.push(readRow(row, wrapper)))
    return rows
  })

  function readChildren(
    parent: XmlNode,
    level: 'row' | 'cell',
    take: (node: XmlNode, wrapper: number | null) => void,
  ) {
    // Handed to `readCommon` as its callback, so the rows or cells inside a wrapper are taken at
    // the same level, with that wrapper's index.
    const read = (nodes: XmlNode[], wrapper: number | null) => {
      for (const one of nodes) {
        if (one.name === (level === 'row' ? 'w:tr' : 'w:tc')) take(one, wrapper)
        else if (!HEADS.has(one.name) && !reader.readCommon(one, level, wrapper, read)) {
          reader.addMarker(one, 'anywhere', wrapper, -1)
        }
      }
    }
    reader.noteNamespaces(parent)
    read(parent.children, null)
  }

  function readRow(node: XmlNode, wrapper: number | null): JSONContent {
    // `readCells` fills `layout` and `continued` in place, after the row is already in the story.
    const row: SourceRow = { node, table, layout: [], continued: new Map() }
    const source = story.rows.push(row) - 1
    return reader.enclose('tableRow', { source, properties: source, wrapper }, () => readCells(row))
  }

  function readCells({ node, layout, continued }: SourceRow): JSONContent[] {
    const cells: JSONContent[] = []
    const merged: Merged = new Map()
    let column = 0
    // A gap has no `properties`, which tells it from a real cell, and its width goes into `layout`
    // as a negative number. With `gridBefore` 1 and two plain cells in a grid of three, the layout
    // is [-1, 1, 1].
    const addGap = (colspan: number) => {
      if (colspan === 0) return
      const empty = () => [reader.enclose('paragraph', {}, () => [])]
      cells.push(reader.enclose('tableCell', { colspan }, empty))
      layout.push(-colspan)
      column += colspan
    }

    addGap(gapBefore(node))
    readChildren(node, 'cell', (cell, wrapper) => {
      const colspan = spanOf(cell)
      const top = above.get(column)
      // Only a cell that starts at the same column with the same width continues the one above;
      // otherwise the spans would overlap in the grid.
      if (top?.source.colspan === colspan && isEmptyContinuation(cell)) {
        // Both counts rise together. No node is made, so the position stays, and the XML goes to
        // `continued` for the writer.
        top.attrs.rowspan = ++top.source.rowspan
        continued.set(column, { node: cell, wrapper })
        merged.set(column, top)
      } else {
        const source = { node: cell, table, colspan, rowspan: 1 }
        const attrs = { properties: story.cells.push(source) - 1, wrapper, colspan, rowspan: 1 }
        cells.push(reader.enclose('tableCell', attrs, () => readBlocks(reader, cell)))
        // A continuation that became a cell of its own is noted too, so the next row extends this
        // cell and not the one further up.
        if (child(cell, 'w:tcPr', 'w:vMerge')) merged.set(column, { source, attrs })
      }
      layout.push(colspan)
      column += colspan
    })
    addGap(width - column)
    // Only this row's merged cells remain, so a span ends at the first row that doesn't continue
    // it.
    above = merged
    return cells
  }
}

/** A continuation that holds anything shows as a cell of its own, so that deleting a row can't lose it unseen. */
function isEmptyContinuation(cell: XmlNode): boolean {
  const merge = child(cell, 'w:tcPr', 'w:vMerge')
  // Properties and empty paragraphs, runs and texts are blank. Any other element, such as a
  // bookmark or a drawing, makes the cell count as filled.
  const isBlank = ({ name, children, text }: XmlNode): boolean =>
    name.endsWith('Pr') ||
    (['w:p', 'w:r', 'w:t'].includes(name) && !(name === 'w:t' && text) && children.every(isBlank))
  return !!merge && val(merge) !== 'restart' && cell.children.every(isBlank)
}

/**
 * It doesn't look inside a match, so the rows of a table nested in a cell are not counted.
 */
function unwrapped(parent: XmlNode, name: string): XmlNode[] {
  return parent.children.flatMap(one => {
    if (one.name === name) return [one]
    return ['w:sdt', 'w:sdtContent', 'w:customXml'].includes(one.name) ? unwrapped(one, name) : []
  })
}

/**
 * A missing or too small number becomes `least`: a `gridSpan` of 0 still takes one column.
 */
const count = (text: string | undefined, least: number) =>
  Math.max(Math.trunc(numberOf(text) ?? 0), least)
const spanOf = (cell: XmlNode) => count(val(cell, 'w:tcPr', 'w:gridSpan'), 1)
const gapBefore = (row: XmlNode) => count(val(row, 'w:trPr', 'w:gridBefore'), 0)
const widthOf = (row: XmlNode) =>
  unwrapped(row, 'w:tc').reduce((sum, cell) => sum + spanOf(cell), gapBefore(row))
