/**
 * Ends each merged cell of a pasted table with the table, as browsers do. Returns how many cells the table gets on top of
 * its own once merged ones are taken apart and shorter rows filled up: a few letters can ask for billions.
 */
export function fitMergedCells(table: HTMLTableElement): number {
  const rows = [...table.querySelectorAll('tr')]
  /** For each row, how many more or fewer columns than the one above it gets from merged cells. */
  const changes = Array<number>(rows.length + 1).fill(0)
  let fromAbove = 0
  let width = 0
  let count = 0
  for (const [index, row] of rows.entries()) {
    fromAbove += changes[index]!
    let own = 0
    for (const cell of row.cells) {
      const { colSpan, rowSpan } = cell
      const height = Math.min(rowSpan || Infinity, rows.length - index)
      if (height !== rowSpan) cell.rowSpan = height
      // Beyond what browsers take, the attribute says something else.
      if (colSpan > 1) cell.colSpan = colSpan
      changes[index + 1]! += height > 1 ? colSpan : 0
      changes[index + height]! -= height > 1 ? colSpan : 0
      own += colSpan
      count++
    }
    width = Math.max(width, fromAbove + own)
  }
  return rows.length * width - count
}
