/** What may be changed in a workbook. The page refuses by these rules, and the writer relies on them. */
import type { Lock, Range, Sheet } from './model'

/** Why the values of a range can't be changed; nothing when they can. The sheet is as it was opened. */
export function refusalOf(sheet: Sheet, range: Range): Lock['reason'] | 'protected' | undefined {
  if (sheet.protection && !isUnlocked(sheet, range, sheet.protection.unlockedStyles))
    return 'protected'
  return sheet.locks.find(lock => overlap(lock.range, range))?.reason
}

/** Whether Excel takes this as the name of a further sheet. */
export function isSheetName(name: string, taken: string[]): boolean {
  const isValid = /^(?!')[^\\/?*[\]:\p{Cc}\p{Cs}]+(?<!')$/u.test(name) && name.length <= 31
  return isValid && !['history', ...taken].some(other => other.toLowerCase() === name.toLowerCase())
}

export function overlap(one: Range, other: Range): boolean {
  return (
    one.startRow <= other.endRow &&
    other.startRow <= one.endRow &&
    one.startColumn <= other.endColumn &&
    other.startColumn <= one.endColumn
  )
}

function isUnlocked({ cellData, rowData, columnData }: Sheet, range: Range, unlocked: string[]) {
  const styles = new Set<unknown>(unlocked)
  for (let row = range.startRow; row <= range.endRow; row++) {
    for (let column = range.startColumn; column <= range.endColumn; column++) {
      const cell = cellData[row]?.[column]
      const style = cell ? cell.s : (rowData[row]?.s ?? columnData[column]?.s)
      if (!styles.has(style ?? '0')) return false
    }
  }
  return true
}
