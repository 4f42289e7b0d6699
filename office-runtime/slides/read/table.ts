/** Reads a table's cells, each with its own properties and those that the table's style has for its place. */
import { colorOf } from '../../package/theme'
import { child, childrenNamed, type XmlNode } from '../../package/xml'
import type { Table, TableCell } from '../model'
import type { ReadContext } from './context'
import { FILLS, readFill, readLine, readStyleFill } from './paint'
import { tableStyleOf } from './table-styles'
import { readText } from './text'
import { childOfEach, inheritedAttribute, inheritedChild, isOn, numberOf, points } from './values'

type Side = 'left' | 'top' | 'right' | 'bottom'
type Edges = Record<Side, boolean>
/** A part of the table's style, such as its first row, and the sides on which the cell lies at that part's edge. */
type Region = { node: XmlNode | undefined; edges: Edges }

const OWN_BORDERS = { left: 'a:lnL', top: 'a:lnT', right: 'a:lnR', bottom: 'a:lnB' }
/**
 * The style's lines for a side that is not at the region's edge, where the cell borders on another
 * cell of the same region.
 */
const INNER_BORDERS = { left: 'insideV', top: 'insideH', right: 'insideV', bottom: 'insideH' }

export function readTable(table: XmlNode, context: ReadContext): Pick<Table, 'columns' | 'rows'> {
  const properties = child(table, 'a:tblPr')
  // A style written into the table itself ranks above one that is named by id.
  const style =
    child(properties, 'a:tableStyle') ??
    tableStyleOf(child(properties, 'a:tableStyleId')?.text, context.tableStyles)
  const grid = childrenNamed(child(table, 'a:tblGrid'), 'a:gridCol')
  const rows = childrenNamed(table, 'a:tr')
  // The grid decides how many columns there are, and cells beyond it are dropped. A cell's
  // position in its row is its column, because merged cells keep their elements in the file.
  return {
    columns: grid.map(column => points(column.attributes.w)),
    rows: rows.map((node, row) => ({
      height: points(node.attributes.h),
      cells: childrenNamed(node, 'a:tc')
        .slice(0, grid.length)
        .flatMap((cell, column) => placeCell(cell, row, column)),
    })),
  }

  function placeCell(cell: XmlNode, row: number, column: number): TableCell[] {
    const { gridSpan, rowSpan: span, hMerge, vMerge } = cell.attributes
    // A cell covered by a merge is not drawn, but it has already counted for the columns of the
    // cells after it.
    if (isOn(hMerge) || isOn(vMerge)) return []
    // Spans stay within the table: a `gridSpan` of 5 in column 2 of 4 columns becomes 2, and a
    // span of 0 becomes 1.
    const columnSpan = Math.min(Math.max(Math.round(numberOf(gridSpan)), 1), grid.length - column)
    const rowSpan = Math.min(Math.max(Math.round(numberOf(span)), 1), rows.length - row)
    // The right and bottom edges take the spans into account: a cell in column 1 that spans 2 of 3
    // columns touches the right edge.
    const regions = regionsOf(row, column, {
      left: column === 0,
      top: row === 0,
      right: column + columnSpan === grid.length,
      bottom: row + rowSpan === rows.length,
    })
    return [{ column, columnSpan, rowSpan, ...readCell(cell, regions, context) }]
  }

  /** The parts of the table's style that apply to a cell, the strongest first. */
  function regionsOf(row: number, column: number, edges: Edges): Region[] {
    const has = (option: string) => isOn(properties?.attributes[option])
    // A heading shifts the bands so that the first row after it is band 1: with `firstRow` on, row
    // 1 gives (1 + 1) % 2 + 1 = 1. Without a heading, row 0 gives 1.
    const band = (position: number, heading: string) => ((position + Number(has(heading))) % 2) + 1
    // The region is a single row, so every cell in it touches its top and bottom. Left and right
    // are still those of the table.
    const inRow = { ...edges, top: true, bottom: true }
    const inColumn = { ...edges, left: true, right: true }
    // The order is the ranking: readCell takes each property from the first region that has it.
    // `wholeTbl` always applies and so must stay last.
    const regions: [string, boolean, Edges][] = [
      ['firstRow', has('firstRow') && edges.top, inRow],
      ['lastRow', has('lastRow') && edges.bottom, inRow],
      ['firstCol', has('firstCol') && edges.left, inColumn],
      ['lastCol', has('lastCol') && edges.right, inColumn],
      [`band${band(column, 'firstCol')}V`, has('bandCol'), inColumn],
      [`band${band(row, 'firstRow')}H`, has('bandRow'), inRow],
      ['wholeTbl', true, edges],
    ]
    return regions
      .filter(([, applies]) => applies)
      .map(([name, , edges]) => ({ node: child(style, `a:${name}`), edges }))
  }
}

function readCell(cell: XmlNode, regions: Region[], context: ReadContext) {
  const own = child(cell, 'a:tcPr')
  const styles = regions.map(region => region.node)
  // May be an `a:fillRef`, which contains no fill to find below and goes to readStyleFill instead.
  // The cell's own fill is searched first.
  const styled = inheritedChild(childOfEach(styles, 'a:tcStyle'), 'a:fill', 'a:fillRef')
  const fill = inheritedChild([own, styled], ...FILLS)
  const border = (side: Side) => {
    const holders = regions.map(({ node, edges }) =>
      child(node, 'a:tcStyle', 'a:tcBdr', `a:${edges[side] ? side : INNER_BORDERS[side]}`),
    )
    // The line and the line reference are both taken from this one region, so a weaker region
    // cannot add to a stronger one's border. The cell's own line still comes first.
    const holder = holders.find(one => !!one)
    const lines = [child(own, OWN_BORDERS[side]), child(holder, 'a:ln')]
    return readLine(lines, child(holder, 'a:lnRef'), context)
  }
  return {
    fill: fill ? readFill(fill, context) : readStyleFill(styled, context),
    borders: {
      left: border('left'),
      top: border('top'),
      right: border('right'),
      bottom: border('bottom'),
    },
    text: readCellText(cell, childOfEach(styles, 'a:tcTxStyle'), context),
  }
}

function readCellText(cell: XmlNode, styles: XmlNode[], context: ReadContext) {
  const { marL, marT, marR, marB, anchor, anchorCtr, vert } =
    child(cell, 'a:tcPr')?.attributes ?? {}
  // A cell has the same properties as a shape's `a:bodyPr`, but under other names.
  const attributes = { lIns: marL, tIns: marT, rIns: marR, bIns: marB, anchor, anchorCtr, vert }
  // In a table style, `b` and `i` are words such as `on` and not numbers, hence the comparison.
  const style = {
    color: styles.map(one => colorOf(one, context)).find(color => !!color),
    font: inheritedChild(styles, 'a:fontRef')?.attributes.idx,
    bold: inheritedAttribute(styles, 'b') === 'on',
    italic: inheritedAttribute(styles, 'i') === 'on',
  }
  // The copy of the cell stands in for an `a:bodyPr`, so that readText finds the margins under the
  // names it knows. With no inherited lists, only the default text style lies below the table's
  // style.
  const sources = { frames: [{ ...cell, attributes }], inherited: [], style }
  return readText(child(cell, 'a:txBody'), sources, context)
}
