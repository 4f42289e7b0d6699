/** How tables look. A cell's borders and shading depend on where it lies, so they change as rows come and go. */
import type { Node } from '@tiptap/pm/model'
import { child, childrenNamed, type XmlNode } from '../../package/xml'
import { isGap, type Slot, slotsOf } from '../../page/table-grid'
import { isOn, numberOf, points, val } from '../format/values'
import type { Story, WordFile } from '../model'
import { borderCss, type Css, cssText, paragraphCss, pt, runCss, shadingCss } from './css'

/** For each side: its name in the strict edition, and the border that it has inside a region. */
const SIDES = {
  top: ['w:top', 'w:insideH'],
  bottom: ['w:bottom', 'w:insideH'],
  left: ['w:start', 'w:insideV'],
  right: ['w:end', 'w:insideV'],
} as const
/** The parts of a table style that a table switches on or off, with their bits in the older spelling. */
const LOOK_BITS = {
  firstRow: 0x20,
  lastRow: 0x40,
  firstColumn: 0x80,
  lastColumn: 0x100,
  noHBand: 0x200,
  noVBand: 0x400,
}
const USUAL_LOOK = '04A0'

/** The sides on which a cell touches the edge of a region. */
type Edges = Record<keyof typeof SIDES, boolean>

export function tableLook(file: WordFile, table: XmlNode) {
  const layers = [...stylesOf(file, table), table].map(one => child(one, 'w:tblPr'))
  const last = (name: string) => layers.map(one => child(one, name)).findLast(Boolean)
  const widths = childrenNamed(child(table, 'w:tblGrid'), 'w:gridCol').map(
    one => points(one, 'w:w') ?? 0,
  )
  const total = widths.reduce((sum, width) => sum + width, 0)
  const { 'w:type': type, 'w:w': wanted = '' } = last('w:tblW')?.attributes ?? {}
  const percent = type === 'pct' && (numberOf(wanted) ?? 0) / (wanted.endsWith('%') ? 1 : 50)
  const align = val(last('w:jc')) ?? 'left'
  const isAtStart = align === 'left' || align === 'start'
  // Some programs write a grid of token widths, and leave the layout to Word.
  const hasGrid = total > widths.length * 10
  return {
    columns: hasGrid ? widths.map(width => `${(width / total) * 100}%`) : [],
    css: cssText({
      width: percent ? `${percent}%` : hasGrid ? pt(total) : '100%',
      'table-layout': hasGrid ? 'fixed' : 'auto',
      'margin-left': isAtStart ? pt(points(last('w:tblInd'), 'w:w')) : 'auto',
      'margin-right': align === 'center' ? 'auto' : undefined,
    }),
  }
}

/** The CSS of each cell, by its offset in the table. */
export function cellLooks(file: WordFile, story: Story, table: Node): Map<number, string> {
  const { theme } = file
  const source = story.tables[table.attrs.properties]!
  const styles = stylesOf(file, source)
  const rows = slotsOf(table)
  const looks = new Map<number, string>()
  const conditional = Map.groupBy(
    styles.flatMap(style => childrenNamed(style, 'w:tblStylePr')),
    part => part.attributes['w:type'],
  )
  const known = new Map<XmlNode, Map<string, Css>>()
  rows.forEach((slots, row) => {
    for (const slot of slots) {
      if (!slot.isContinued && !isGap(slot.cell)) looks.set(slot.offset, lookOfCell(slot, row))
    }
  })
  return looks

  function lookOfCell(slot: Slot, row: number): string {
    const { cell, column } = slot
    const slots = rows[row]!.filter(one => !isGap(one.cell))
    const lastRow = row + cell.attrs.rowspan - 1
    const edges = {
      top: row === 0,
      bottom: lastRow === rows.length - 1,
      left: slot === slots[0],
      right: slot === slots.at(-1),
    }
    const sourceOf = (index: number) => story.rows[table.child(index).attrs.properties]!
    const own = story.cells[cell.attrs.properties]!.node
    const end = lastRow > row ? sourceOf(lastRow).continued.get(column)?.node : undefined
    const parts = regionsOf(source, edges, row, rows[row]!.indexOf(slot)).flatMap(
      ([name, inRegion]) => (conditional.get(name) ?? []).map(part => layerCss(part, inRegion)),
    )
    return cssText(
      ...[...styles, source].map(one => layerCss(one, edges)),
      ...parts,
      layerCss(sourceOf(row).node, edges),
      layerCss(own, { top: true, bottom: true, left: true, right: true }),
      { 'border-bottom': borderCss(child(end, 'w:tcPr', 'w:tcBorders', 'w:bottom'), theme) },
    )
  }

  function layerCss(layer: XmlNode, edges: Edges): Css {
    const key = Object.values(edges).join()
    if (!known.has(layer)) known.set(layer, new Map())
    const byEdges = known.get(layer)!
    if (!byEdges.has(key)) byEdges.set(key, convert(layer, edges))
    return byEdges.get(key)!
  }

  /** `layer` holds the properties of a style, a part of one, a table, a row or a cell. */
  function convert(layer: XmlNode, edges: Edges): Css {
    const whole = child(layer, 'w:tblPr') ?? child(layer, 'w:tblPrEx')
    const cell = child(layer, 'w:tcPr')
    const align = val(cell, 'w:vAlign')
    const css: Css = {
      ...paragraphCss(child(layer, 'w:pPr'), theme),
      ...runCss(child(layer, 'w:rPr'), theme),
      ...shadingCss(whole, theme),
      ...shadingCss(cell, theme),
      'vertical-align':
        align && (align === 'center' ? 'middle' : align === 'bottom' ? align : 'top'),
      'writing-mode': val(cell, 'w:textDirection')?.match(/^(tbRl|btLr)/)
        ? 'vertical-rl'
        : undefined,
    }
    for (const [side, [strict, inside]] of Object.entries(SIDES)) {
      const outer = (holder?: XmlNode) => child(holder, `w:${side}`) ?? child(holder, strict)
      const line = (holder?: XmlNode) =>
        edges[side as keyof Edges] ? outer(holder) : child(holder, inside)
      const border = line(child(cell, 'w:tcBorders')) ?? line(child(whole, 'w:tblBorders'))
      const margin = outer(child(cell, 'w:tcMar')) ?? outer(child(whole, 'w:tblCellMar'))
      css[`border-${side}`] = borderCss(border, theme)
      css[`padding-${side}`] = pt(points(margin, 'w:w'))
    }
    return css
  }
}

/** The parts of the table style that apply to a cell, the weakest first. */
function regionsOf(table: XmlNode, edges: Edges, row: number, column: number): [string, Edges][] {
  const { attributes = {} } = child(table, 'w:tblPr', 'w:tblLook') ?? {}
  const bits = Number.parseInt(attributes['w:val'] ?? USUAL_LOOK, 16)
  const has = (name: keyof typeof LOOK_BITS) =>
    attributes[`w:${name}`] ? isOn(attributes[`w:${name}`]) : (bits & LOOK_BITS[name]) !== 0
  const [top, bottom] = [edges.top && has('firstRow'), edges.bottom && has('lastRow')]
  const [left, right] = [edges.left && has('firstColumn'), edges.right && has('lastColumn')]
  const inRow = { ...edges, top: true, bottom: true }
  const inColumn = { ...edges, left: true, right: true }
  const corner = { ...inRow, left: true, right: true }
  const band = (index: number, hasFirst: boolean) => ((index + Number(hasFirst)) % 2) + 1
  const regions: [string, Edges, boolean][] = [
    [`band${band(column, has('firstColumn'))}Vert`, inColumn, !has('noVBand') && !left && !right],
    [`band${band(row, has('firstRow'))}Horz`, inRow, !has('noHBand') && !top && !bottom],
    ['firstCol', inColumn, left],
    ['lastCol', inColumn, right],
    ['firstRow', inRow, top],
    ['lastRow', inRow, bottom],
    [`${top ? 'n' : 's'}${left ? 'w' : 'e'}Cell`, corner, (top || bottom) && (left || right)],
  ]
  return regions.filter(([, , applies]) => applies).map(([name, sides]) => [name, sides])
}

const stylesOf = ({ styles }: WordFile, table: XmlNode) =>
  styles.chain('table', val(table, 'w:tblPr', 'w:tblStyle'))
