/** Where the cells of a table lie. */
import type { Node } from '@tiptap/pm/model'
import { TableMap } from '@tiptap/pm/tables'

export interface Slot {
  cell: Node
  /** From the start of the table's content. */
  offset: number
  column: number
  /** The cell begins in a row above. */
  isContinued: boolean
}

/** For each row, the cells that cross it. The table must be a full grid. */
export function slotsOf(table: Node): Slot[][] {
  const { map, width } = TableMap.get(table)
  const cells = new Map<number, Node>()
  table.forEach((row, start) => {
    row.forEach((cell, offset) => void cells.set(start + 1 + offset, cell))
  })
  return table.children.map((_, row) => {
    const slots: Slot[] = []
    for (let column = 0; column < width; column += slots.at(-1)!.cell.attrs.colspan) {
      const offset = map[row * width + column]!
      const isContinued = map[(row - 1) * width + column] === offset
      slots.push({ cell: cells.get(offset)!, offset, column, isContinued })
    }
    return slots
  })
}

/** The widths of a row's cells in grid columns; negative for a gap beside the cells. */
export const layoutOf = (slots: Slot[]): number[] =>
  slots.map(({ cell }) => cell.attrs.colspan * (isGap(cell) ? -1 : 1))

export const isGap = (node: Node) =>
  node.type.name === 'tableCell' && node.attrs.properties === null
