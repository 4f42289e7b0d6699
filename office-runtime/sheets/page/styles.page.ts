/**
 * In a file, a cell's style is whole. Univer would fill in what it leaves open from the cell's row and column, so that a
 * plain cell in a yellow column turns yellow.
 */
import {
  composeStyles,
  type ICellData,
  type IStyleData,
  type Styles,
  Worksheet,
} from '@univerjs/core'
import type { Workbook } from '../model'

/** Marks a style as whole by a kind of border that no cell has: such a key survives editing, copying and undoing. */
const MARK = { bbl: { s: 0 } } satisfies IStyleData

export function markWhole(styles: Workbook['styles']): Workbook['styles'] {
  const marked = Object.entries(styles).map(([key, style]) => [key, { ...style, ...MARK }])
  return structuredClone(Object.fromEntries(marked))
}

export function keepWholeStyles() {
  const { prototype } = Worksheet
  prototype.getComposedCellStyleByCellData = function (row, column, cell) {
    const { _styles } = this as unknown as { _styles: Styles }
    const own = _styles.getStyleByCell(cell as ICellData)
    if (own?.bbl) return { ...own }
    const line = this.getRowStyle(row) ?? this.getColumnStyle(column)
    return composeStyles(line ?? this.getDefaultCellStyleInternal(), own)
  }
  prototype.getComposedCellStyle = function (row, column) {
    return this.getComposedCellStyleByCellData(row, column, this.getCell(row, column))
  }
}
