/** Goes through a sheet's rows once, top down, and rewrites those that change. */
import { child, outerXml, parseXml, type XmlNode } from '../../package/xml'
import { contentRange, rewrite, type Splice } from '../../package/xml-edit'
import type { CellChange, LineChange, Lock, Range, SheetChange, Value } from '../model'
import { cellName, contains, parseRange } from '../read/address'
import { createSharedFormulas, lockOf } from '../read/cells'
import { cellsOf, type LargePart, type Placed, rowsOf } from '../read/large-part'
import { rowStyleOf } from '../read/sheet'
import type { Styles } from '../read/styles'
import { PIXELS_PER_POINT } from '../read/values'
import { type CellEdit, rewriteCell } from './cells'
import type { changeColumns } from './columns'
import type { StyleWriter } from './styles'

const MAX_HEIGHT = 409
const NUMBERED_ROW = /^<[^\s>]+\s+r="(\d+)"/
/** The range of a shared or array formula. When a cell's text looks like one, its row is only parsed needlessly. */
const FORMULA_RANGE = /\sref\s*=\s*["']([^"']*)/g

type CellWork = Pick<CellChange, 'content' | 'style'> & {
  result?: Value | null
  ownFormula?: string
}

interface RowWork {
  line?: LineChange
  cells: Map<number, CellWork>
}

export interface RowContext {
  styles: Styles
  writer: StyleWriter
  needsArray: CellEdit['needsArray']
  columns: ReturnType<typeof changeColumns>
}

/** Returns the new content of `sheetData`, the range of its cells, and the array formulas that the change may touch. */
export function changeRows(part: LargePart, change: SheetChange, context: RowContext) {
  const { styles, writer, needsArray, columns } = context
  const { work, workOn, changesContentIn } = planWork(change)
  const due = [...work.keys()].sort((one, other) => other - one)
  const [noRow, noCell] = [parseXml('<row/>'), parseXml('<c/>')]
  const formulaText = createSharedFormulas()
  const dissolved = new Set<string | undefined>()
  const locks: Lock[] = []
  const stated = parseRange(child(part.root, 'dimension')?.attributes.ref)
  let used: Range | undefined
  let previous = -1

  const pieces = part.pieces.map((piece, at) =>
    at > 0 && isUnconcerned(piece, part.pieces[at + 1]) ? keepPiece(piece) : changePiece(piece),
  )
  const rest = newRowsBefore(Number.POSITIVE_INFINITY)
  part.parse(rest)
  return { content: pieces.join('') + rest, used, locks }

  /** Parsing is most of a save's work, and every piece was parsed when the file was opened. */
  function isUnconcerned(piece: string, next = ''): boolean {
    const rowAfter = Number(next.match(NUMBERED_ROW)?.[1]) - 1
    if (!(rowAfter <= (due.at(-1) ?? Number.POSITIVE_INFINITY)) || dissolved.size) return false
    return Array.from(piece.matchAll(FORMULA_RANGE), ([, ref]) => parseRange(ref)).every(
      range => range && !changesContentIn(range),
    )
  }

  /** Its cells are taken to lie within the columns that the sheet states. */
  function keepPiece(piece: string): string {
    if (stated) for (const column of [stated.startColumn, stated.endColumn]) use(previous, column)
    return piece
  }

  function changePiece(piece: string): string {
    const parsed = part.parse(piece)
    const splices = rowsOf(parsed, previous).flatMap(({ node, index }): Splice[] => {
      previous = index
      const before = newRowsBefore(index)
      const cells = cellsOf(node)
      for (const cell of cells) noteCell(index, cell)
      if (!before && !work.has(index)) return []
      const text = before + (work.has(index) ? rowXml(node, index, cells) : outerXml(node))
      return [{ start: node.start, end: node.end, text }]
    })
    if (!splices.length) return piece
    const changed = contentWith(parsed, splices)
    part.parse(changed)
    return changed
  }

  function newRowsBefore(limit: number): string {
    let xml = ''
    while (due.length && due.at(-1)! <= limit) {
      const index = due.pop()!
      if (index < limit) xml += rowXml(noRow, index, [])
    }
    return xml
  }

  /** A shared formula of which one member changes is dissolved: each cell gets its own text. */
  function noteCell(row: number, { node, index: column }: Placed) {
    use(row, column)
    const formula = child(node, 'f')
    if (!formula) return
    const lock = lockOf(formula)
    if (lock) locks.push(lock)
    const { t, si, ref } = formula.attributes
    if (t !== 'shared') return
    if (formula.text) {
      const range = parseRange(ref)
      const isChanged =
        work.get(row)?.cells.get(column)?.content || (range && changesContentIn(range))
      if (isChanged) dissolved.add(si)
      else dissolved.delete(si)
    }
    if (dissolved.has(si)) workOn(row, column).ownFormula = formulaText(formula, row, column)
  }

  function use(row: number, column: number) {
    used ??= { startRow: row, endRow: row, startColumn: column, endColumn: column }
    used.endRow = row
    used.startColumn = Math.min(used.startColumn, column)
    used.endColumn = Math.max(used.endColumn, column)
  }

  function rowXml(node: XmlNode, row: number, present: Placed[]): string {
    const { line, cells } = work.get(row)!
    const rowStyle = rowStyleOf(node, styles)
    const byColumn = new Map(present.map(cell => [cell.index, cell.node]))
    const afterCells = present.at(-1)?.node.end ?? contentRange(node).start
    let next = 0
    let hasGrown = false

    const splices = [...cells]
      .sort(([one], [other]) => one - other)
      .map(([column, cellWork]): Splice => {
        const old = byColumn.get(column)
        if (old) return { start: old.start, end: old.end, text: cellXml(old, column, cellWork) }
        use(row, column)
        hasGrown = true
        while (present[next] && present[next]!.index < column) next++
        const at = present[next]?.node.start ?? afterCells
        return { start: at, end: at, text: cellXml(noCell, column, cellWork) }
      })
    const attributes = {
      r: row + 1,
      spans: hasGrown ? null : undefined,
      ...(line && heightOf(line)),
    }
    return rewrite(node, { attributes, content: contentWith(node, splices) })

    /** A new cell looks like its row, or else like its column. */
    function cellXml(cell: XmlNode, column: number, { style, ...rest }: CellWork): string {
      const isNew = cell === noCell
      const base = isNew ? (rowStyle ?? columns.styleOf(column)) : styles.indexOf(cell.attributes.s)
      const index = style ? writer.derive(base, style) : base
      return rewriteCell(cell, {
        ...rest,
        needsArray,
        address: cellName(row, column),
        style: isNew || index !== base ? index : undefined,
        look: () => style ?? styles.ofCell(styles.lists.cellXfs[base]),
      })
    }
  }
}

function heightOf({ size, isMeasured }: LineChange) {
  if (size === null) return { ht: null, customHeight: null }
  const points = Math.round((size / PIXELS_PER_POINT) * 100) / 100
  return { ht: Math.min(points, MAX_HEIGHT), customHeight: isMeasured ? null : 1 }
}

function planWork({ cells = [], results = [], rows = [] }: SheetChange) {
  const work = new Map<number, RowWork>()
  function rowAt(row: number): RowWork {
    if (!work.has(row)) work.set(row, { cells: new Map() })
    return work.get(row)!
  }
  function workOn(row: number, column: number): CellWork {
    const { cells } = rowAt(row)
    if (!cells.has(column)) cells.set(column, {})
    return cells.get(column)!
  }

  for (const line of rows) rowAt(line.index).line = line
  for (const [row, column, result] of results) workOn(row, column).result = result
  for (const { row, column, content, style } of cells)
    Object.assign(workOn(row, column), { content, style })
  return { work, workOn, changesContentIn: createContentTest(cells) }
}

/** Tells whether the content of any cell in a range changes. */
export function createContentTest(cells: CellChange[] = []): (range: Range) => boolean {
  const byRow = Map.groupBy(
    cells.filter(cell => cell.content),
    cell => cell.row,
  )
  return range => {
    const height = range.endRow - range.startRow + 1
    const rows =
      height < byRow.size
        ? Array.from({ length: height }, (_, at) => range.startRow + at)
        : [...byRow.keys()]
    return rows.some(row => byRow.get(row)?.some(({ column }) => contains(range, row, column)))
  }
}

/** The splices stand in the order of the text. */
function contentWith(node: XmlNode, splices: Splice[]): string {
  const range = contentRange(node)
  let at = range.start
  let content = ''
  for (const { start, end, text } of splices) {
    content += node.source.slice(at, start) + text
    at = end
  }
  return content + node.source.slice(at, range.end)
}
