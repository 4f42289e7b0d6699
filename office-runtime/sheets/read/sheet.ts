/** One sheet's own part: its cells, rows, columns and view. */
import { unreadable } from '../../package/failure'
import { child, childrenNamed, type XmlNode } from '../../package/xml'
import { MAX_CELLS, MAX_COLUMNS, MAX_ROWS, type Sheet } from '../model'
import { parseRange } from './address'
import { type CellContext, createSharedFormulas, lockOf, readCell } from './cells'
import { cellsOf, type LargePart, type Placed, rowsOf } from './large-part'
import type { Styles } from './styles'
import { isOff, isOn, numberOf, PIXELS_PER_POINT } from './values'

const SPARE = { rows: 100, columns: 10 }

interface SheetContext extends CellContext {
  /** Of the whole workbook so far. */
  cellCount: number
}

export function emptySheet(id: string, name: string): Sheet {
  return {
    id,
    name,
    hidden: 0,
    tabColor: '',
    showGridlines: 1,
    rightToLeft: 0,
    freeze: { xSplit: 0, ySplit: 0, startRow: -1, startColumn: -1 },
    rowCount: 200,
    columnCount: 26,
    defaultRowHeight: 22,
    defaultColumnWidth: 80,
    mergeData: [],
    cellData: {},
    rowData: {},
    columnData: {},
    conditionalFormats: [],
    drawings: [],
    notes: [],
    locks: [],
  }
}

/** Makes the sheet reach beyond this cell. */
export function cover(sheet: Sheet, row: number, column: number) {
  sheet.rowCount = Math.min(Math.max(sheet.rowCount, row + SPARE.rows), MAX_ROWS)
  sheet.columnCount = Math.min(Math.max(sheet.columnCount, column + SPARE.columns), MAX_COLUMNS)
}

export function checkCellCount(count: number) {
  if (count > MAX_CELLS) throw unreadable('too_large', `there are more than ${MAX_CELLS} cells`)
}

/** Its `columnData` then holds every column that the file describes, also beyond `columnCount`. */
export function readSheet(sheet: Sheet, part: LargePart, context: SheetContext) {
  const { root } = part
  const { styles } = context
  readView(sheet, root, styles)
  readColumns(sheet, root, styles)
  readRows(sheet, part, context)
  sheet.mergeData = childrenNamed(child(root, 'mergeCells'), 'mergeCell').flatMap(
    ({ attributes }) => parseRange(attributes.ref) ?? [],
  )
  for (const { endRow, endColumn } of sheet.mergeData) cover(sheet, endRow, endColumn)
  if (isOn(child(root, 'sheetProtection')?.attributes.sheet)) {
    const unlocked = styles.lists.cellXfs.flatMap((xf, at) => (styles.isUnlocked(xf) ? at : []))
    sheet.protection = { unlockedStyles: unlocked.map(String) }
  }
}

/** In digits of the default font, with the cell's padding. */
export function defaultWidthOf(root: XmlNode, { digitWidth }: Styles): number {
  const { defaultColWidth, baseColWidth } = child(root, 'sheetFormatPr')?.attributes ?? {}
  const pixels = Math.ceil(((numberOf(baseColWidth) ?? 8) * digitWidth + 5) / 8) * 8
  return numberOf(defaultColWidth) || pixels / digitWidth
}

export function columnGroupsOf(root: XmlNode) {
  return childrenNamed(root, 'cols')
    .flatMap(cols => childrenNamed(cols, 'col'))
    .map(node => ({
      node,
      first: Math.max((numberOf(node.attributes.min) ?? 1) - 1, 0),
      last: Math.min(numberOf(node.attributes.max) ?? 0, MAX_COLUMNS) - 1,
    }))
}

/** A row's style counts only where it is marked so. */
export function rowStyleOf({ attributes }: XmlNode, styles: Styles): number | undefined {
  return isOn(attributes.customFormat) ? styles.indexOf(attributes.s) : undefined
}

function readView(sheet: Sheet, root: XmlNode, styles: Styles) {
  const view = child(root, 'sheetViews', 'sheetView')
  const height = numberOf(child(root, 'sheetFormatPr')?.attributes.defaultRowHeight) || 15
  sheet.defaultRowHeight = Math.round(height * PIXELS_PER_POINT)
  sheet.defaultColumnWidth = Math.round(defaultWidthOf(root, styles) * styles.digitWidth)
  sheet.tabColor = styles.color(child(root, 'sheetPr', 'tabColor')) ?? ''
  if (isOff(view?.attributes.showGridLines)) sheet.showGridlines = 0
  if (isOn(view?.attributes.rightToLeft)) sheet.rightToLeft = 1

  const pane = child(view, 'pane')?.attributes
  if (!pane?.state?.startsWith('frozen')) return
  const count = (text?: string) => Math.max(Math.floor(numberOf(text) ?? 0), 0)
  const [xSplit, ySplit] = [count(pane.xSplit), count(pane.ySplit)]
  sheet.freeze = { xSplit, ySplit, startRow: ySplit || -1, startColumn: xSplit || -1 }
  cover(sheet, ySplit, xSplit)
}

function readColumns(sheet: Sheet, root: XmlNode, styles: Styles) {
  let next = 0
  for (const { node, first, last } of columnGroupsOf(root).sort((a, b) => a.first - b.first)) {
    const width = numberOf(node.attributes.width)
    const style = styles.indexOf(node.attributes.style)
    const column = {
      ...(width && { w: Math.round(width * styles.digitWidth) }),
      ...((isOn(node.attributes.hidden) || width === 0) && { hd: 1 }),
      ...(style && { s: String(style) }),
    }
    for (next = Math.max(next, first); next <= last; next++) sheet.columnData[next] = column
    // A group that runs to the sheet's edge only says what the unused columns look like.
    if (last - first < 200) cover(sheet, 0, last)
  }
}

function readRows(sheet: Sheet, { pieces, parse }: LargePart, context: SheetContext) {
  const { styles } = context
  const formulaText = createSharedFormulas()
  let previous = -1
  for (const piece of pieces) {
    for (const row of rowsOf(parse(piece), previous)) {
      previous = row.index
      readRowFormat(sheet, row, styles)
      readCells(row)
    }
    checkCellCount(context.cellCount)
  }

  function readCells({ node: rowNode, index: row }: Placed) {
    const cells = cellsOf(rowNode)
    if (!cells.length) return
    const read: Sheet['cellData'][number] = {}
    for (const { node, index: column } of cells) {
      const formula = child(node, 'f')
      const cell = readCell(node, formula ? formulaText(formula, row, column) : '', context)
      const style = styles.indexOf(node.attributes.s)
      if (style || sheet.rowData[row]?.s || sheet.columnData[column]?.s) cell.s = String(style)
      if (cell.t || cell.f || cell.s) read[column] = cell
      const lock = formula && lockOf(formula)
      if (lock) sheet.locks.push(lock)
    }
    sheet.cellData[row] = read
    context.cellCount += cells.length
    cover(sheet, row, cells.at(-1)!.index)
  }
}

function readRowFormat(sheet: Sheet, { node, index }: Placed, styles: Styles) {
  const { ht, customHeight, hidden } = node.attributes
  const points = numberOf(ht)
  const h = points && Math.round(points * PIXELS_PER_POINT)
  const style = rowStyleOf(node, styles)
  const row: Sheet['rowData'][number] = {
    ...(h && isOn(customHeight) && { h, ia: 0 }),
    ...(h && !isOn(customHeight) && h !== sheet.defaultRowHeight && { h, ah: h, ia: 1 }),
    ...((isOn(hidden) || points === 0) && { hd: 1 }),
    ...(style !== undefined && { s: String(style) }),
  }
  if (Object.keys(row).length) sheet.rowData[index] = row
}
