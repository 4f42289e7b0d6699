/** Checks the numbers in a page's draft, which go into the XML as they are. Texts are escaped where they are written. */
import type { LineChange, Range, SheetChange } from '../model'
import { isInSheet } from '../read/address'

export function checkChange({
  cells = [],
  results = [],
  rows = [],
  columns = [],
  merges = [],
}: SheetChange) {
  const isSound =
    cells.every(({ row, column }) => isInSheet(row, column)) &&
    results.every(([row, column]) => isInSheet(row, column)) &&
    rows.every(line => isInSheet(line.index, 0) && hasSize(line)) &&
    columns.every(line => isInSheet(0, line.index) && hasSize(line)) &&
    merges.every(isRange)
  if (!isSound) throw new RangeError('the draft names a place or a size that no sheet has')
}

const hasSize = ({ size }: LineChange) => size === null || (typeof size === 'number' && size >= 0)

function isRange({ startRow, endRow, startColumn, endColumn }: Range): boolean {
  const isInside = isInSheet(startRow, startColumn) && isInSheet(endRow, endColumn)
  return isInside && startRow <= endRow && startColumn <= endColumn
}
