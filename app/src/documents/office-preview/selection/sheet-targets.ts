/**
 * Splits a grouped sheet selection into regions that the agent can write to. A region's text is exactly what the
 * sheets editor returns for it, so its hash matches only while the region is unchanged.
 */
import { sha256 } from '../../../lib/sha256'
import { type Fields, fieldsOf, parseJson } from '../../../lib/values'
import type { SelectionSnapshot } from './records'

const MAX_REGIONS = 20

type CellRange = Record<'startRow' | 'startColumn' | 'endRow' | 'endColumn', number>

/** Undefined for a selection that is not grouped. Throws for a malformed one. */
export function sheetWriteTargets(snapshot: SelectionSnapshot) {
  if (snapshot.type !== 'cells') return
  const content = parseJson(snapshot.text)
  if (Array.isArray(content)) return
  const { ranges } = fieldsOf(content)
  const { sheetId } = fieldsOf(snapshot.anchor)
  demand(Array.isArray(ranges) && ranges.length > 0 && ranges.length <= MAX_REGIONS)
  demand(typeof sheetId === 'string')
  const sheetPrefix = snapshot.rangeLabel.slice(0, snapshot.rangeLabel.lastIndexOf('!') + 1)

  return ranges.map(fieldsOf).map((part, index) => {
    const selected = readRange(part.range)
    const range = part.contentRange ? readRange(part.contentRange) : selected
    demand(contains(selected, range))
    const text = JSON.stringify(readGrid(part.cells, range))
    return {
      selectionId: `${snapshot.selectionId}:${index}`,
      type: 'cells',
      text,
      anchor: { sheetId, range, ...(range !== selected && { selectionRange: part.range }) },
      rangeLabel: sheetPrefix + rangeName(range),
      originalHash: sha256(text),
    }
  })
}

function readRange(value: unknown): CellRange {
  const { startRow, startColumn, endRow, endColumn } = fieldsOf(value)
  const range = { startRow, startColumn, endRow, endColumn } as CellRange
  demand(Object.values(range).every(index => Number.isSafeInteger(index) && index >= 0))
  demand(range.startRow <= range.endRow && range.startColumn <= range.endColumn)
  return range
}

function contains(outer: CellRange, inner: CellRange): boolean {
  return (
    outer.startRow <= inner.startRow &&
    outer.startColumn <= inner.startColumn &&
    outer.endRow >= inner.endRow &&
    outer.endColumn >= inner.endColumn
  )
}

/** The order of a cell's keys is part of the hash. */
function readGrid(rows: unknown, range: CellRange): Fields[][] {
  demand(Array.isArray(rows) && rows.length === range.endRow - range.startRow + 1)
  return rows.map((cells: unknown, down) => {
    demand(Array.isArray(cells) && cells.length === range.endColumn - range.startColumn + 1)
    return cells.map((cell, across) => {
      const { row, column, value = null, formula = null, richText = null } = fieldsOf(cell)
      demand(row === range.startRow + down && column === range.startColumn + across)
      return { row, column, value, formula, richText }
    })
  })
}

function rangeName({ startRow, startColumn, endRow, endColumn }: CellRange): string {
  const first = `${columnName(startColumn)}${startRow + 1}`
  const last = `${columnName(endColumn)}${endRow + 1}`
  return first === last ? first : `${first}:${last}`
}

/** 0 is A, 25 is Z, 26 is AA. */
function columnName(index: number): string {
  if (index < 0) return ''
  return columnName(Math.floor(index / 26) - 1) + String.fromCharCode(65 + (index % 26))
}

function demand(condition: boolean): asserts condition {
  if (!condition) throw new Error('malformed sheet selection')
}
