/** Takes the form of a pasted table into the file. */
import type { Node, Schema } from '@tiptap/pm/model'
import { parseXml } from '../../package/xml'
import { element } from '../../package/xml-edit'
import { sheetOf } from '../look/sheet'
import type { WordFile } from '../model'
import { readNewTable } from '../read/blocks'

const TWIPS_PER_POINT = 20
/** The usual spacing of a file's text would leave a gap below each cell. */
const LINE = '<w:p><w:pPr><w:spacing w:after="0" w:line="240" w:lineRule="auto"/></w:pPr></w:p>'
const SIDES = ['top', 'left', 'bottom', 'right', 'insideH', 'insideV']

export interface TableForm {
  /** The cells that begin in each row. */
  rows: { colspan: number; rowspan: number }[][]
  /** Of each column, in any unit. */
  widths: number[]
}

/** Returns a table of empty cells, or nothing for one without a grid. */
export function newTable(file: WordFile, schema: Schema, form: TableForm): Node | undefined {
  const { rows } = form
  const columns = rows[0]?.reduce((sum, { colspan }) => sum + colspan, 0) ?? 0
  const given = form.widths.length === columns && form.widths.every(width => width > 0)
  const shares = given ? form.widths : Array<number>(Math.min(columns, 1000)).fill(1)
  const total = shares.reduce((sum, share) => sum + share, 0)
  const width = sheetOf(file).textWidth * TWIPS_PER_POINT
  const widths = shares.map(share => Math.round((share / total) * width))

  /** By column, the merged cells that go on in the next row. */
  const merged = new Map<number, { colspan: number; left: number }>()
  const writeRow = (cells: TableForm['rows'][number]) => {
    let [xml, column] = ['', 0]
    const add = (colspan: number, merge: string) => {
      const width = widths.slice(column, column + colspan).reduce((sum, one) => sum + one, 0)
      const properties =
        element('w:tcW', { 'w:w': width, 'w:type': 'dxa' }) +
        (colspan > 1 ? element('w:gridSpan', { 'w:val': colspan }) : '') +
        merge
      xml += element('w:tc', {}, element('w:tcPr', {}, properties) + LINE)
      column += colspan
    }
    const goOn = () => {
      for (let above = merged.get(column); above?.left; above = merged.get(column)) {
        above.left--
        add(above.colspan, '<w:vMerge/>')
      }
    }
    for (const { colspan, rowspan } of cells) {
      goOn()
      merged.set(column, { colspan, left: rowspan - 1 })
      add(colspan, rowspan > 1 ? '<w:vMerge w:val="restart"/>' : '')
    }
    goOn()
    return xml && element('w:tr', {}, xml)
  }
  const borders = SIDES.map(side => element(`w:${side}`, { 'w:val': 'single', 'w:sz': 4 }))
  const head =
    element('w:tblW', { 'w:w': 0, 'w:type': 'auto' }) +
    element('w:tblBorders', {}, borders.join(''))
  const grid = widths.map(width => element('w:gridCol', { 'w:w': width })).join('')
  const content = element('w:tblPr', {}, head) + element('w:tblGrid', {}, grid)
  const xml = element('w:tbl', {}, content + rows.map(writeRow).join(''))
  const read = readNewTable(file.body, parseXml(xml))
  return read && schema.nodeFromJSON(read)
}
