/** Draws a table. Its rows grow with their text. */
import { html } from '../../../page/dom.page'
import type { Line, Table, TableCell } from '../../model'
import { paint } from './fills.page'
import { drawText, type TextSetting } from './text.page'

export function drawTable({ columns, rows }: Table, setting: TextSetting): HTMLElement {
  const width = columns.reduce((sum, column) => sum + column, 0)
  const widths = columns.map(column => html('col', { style: `width: ${column}px` }))
  const lines = rows.map(({ height, cells }) =>
    html('tr', { style: `height: ${height}px` }, ...cells.map(cell => drawCell(cell, setting))),
  )
  return html('table', { style: `width: ${width}px` }, html('colgroup', {}, ...widths), ...lines)
}

function drawCell({ columnSpan, rowSpan, fill, borders, text }: TableCell, setting: TextSetting) {
  const cell = html('td', { colSpan: columnSpan, rowSpan }, drawText(text, setting))
  cell.style.verticalAlign = text.anchor
  for (const [side, line] of Object.entries(borders))
    if (line) cell.style.setProperty(`border-${side}`, borderOf(line))
  return paint(cell, fill)
}

const borderOf = ({ width, dash, color }: Line) =>
  `${width}px ${dash.length ? 'dashed' : 'solid'} ${color}`
