/** An xlsx file as the page opens it. */
import { unreadable } from '../../package/failure'
import { child, childrenNamed } from '../../package/xml'
import type { Bytes } from '../../package/zip'
import { hasOwnResults } from '../calculation-mark'
import { findNeededFunctions } from '../formulas/inputs'
import { shownFormula, withTableName } from '../formulas/tokens'
import type { Sheet, Table, Workbook } from '../model'
import { readSharedStrings } from './cells'
import { readConditionalFormats } from './conditional-formats'
import { readDrawings } from './drawings'
import { splitSheet } from './large-part'
import { markLinks } from './links'
import { readNotes } from './notes'
import { cover, emptySheet, readSheet } from './sheet'
import {
  filteredRangesOf,
  readStructure,
  readTables,
  type SheetEntry,
  type Structure,
} from './structure'
import { isOff, isOn, numberOf } from './values'

export async function readWorkbook(bytes: Bytes): Promise<Workbook> {
  const structure = await readStructure(bytes)
  const { file, root, styles, theme, is1904, isStructureLocked } = structure
  const stringsPart = await file.related(structure.part, 'sharedStrings')
  const strings = stringsPart ? readSharedStrings(await file.text(stringsPart), styles) : []
  const context = { styles, strings, is1904, cellCount: 0 }
  const pictures: Workbook['pictures'] = {}
  const tables: Workbook['tables'] = []

  const sheets: Sheet[] = []
  for (const entry of structure.sheets) sheets.push(await readEntry(entry))
  const sharing = child(root, 'fileSharing')?.attributes
  const isSigned = await file.isSigned()
  const isLocked = isSigned || !!(sharing?.hashValue || sharing?.reservationPassword)
  if (isLocked) for (const sheet of sheets) sheet.protection = { unlockedStyles: [] }
  const active =
    sheets[numberOf(child(root, 'bookViews', 'workbookView')?.attributes.activeTab) ?? 0]
  const shown = [active, ...sheets].find(sheet => sheet?.hidden === 0) ?? sheets[0]!
  shown.hidden = 0

  const settings = child(root, 'calcPr')?.attributes ?? {}
  const names = readNames(structure)
  const cellStyles = styles.lists.cellXfs.map(styles.ofCell)
  return {
    format: 'xlsx',
    is1904,
    isSigned,
    isStructureLocked: isStructureLocked || isLocked,
    calculatesOtherwise: isOn(settings.iterate) || isOff(settings.fullPrecision),
    hasStaleResults: isOn(settings.fullCalcOnLoad) && !(await hasOwnResults(file, structure.part)),
    neededFunctions: findNeededFunctions({ names, tables, sheets }),
    activeSheetId: shown.id,
    styles: { 0: styles.ofCell(undefined), ...Object.fromEntries(cellStyles.entries()) },
    sheets,
    names,
    tables,
    pictures,
  }

  async function readEntry({ id, name, node, part, isWorksheet }: SheetEntry): Promise<Sheet> {
    const sheet = emptySheet(id, name)
    const { state } = node.attributes
    sheet.hidden = state === 'veryHidden' ? 2 : state === 'hidden' ? 1 : 0
    if (!isWorksheet) {
      sheet.protection = { unlockedStyles: [] }
      sheet.showGridlines = 0
    }
    if (!part) return sheet

    const large = isWorksheet ? splitSheet(await file.text(part)) : undefined
    if (large) {
      if (large.root.name !== 'worksheet') throw unreadable('corrupted', `${part} is no sheet`)
      readSheet(sheet, large, context)
      markLinks(sheet, large.root, await file.relationships(part))
      const found = await readTables(file, part, id)
      tables.push(...found.tables)
      for (const table of found.tables) nameTable(sheet, table)
      sheet.locks.push(...found.locks)
      sheet.filtered = [...filteredRangesOf(large.root), ...found.filtered]
    }
    sheet.notes = await readNotes(file, part, styles)
    for (const { row, column } of sheet.notes) cover(sheet, row, column)
    const drawing = await file.related(part, 'drawing')
    if (drawing) sheet.drawings = await readDrawings(drawing, sheet, { file, theme, pictures })
    if (large) sheet.conditionalFormats = readConditionalFormats(large.root, sheet, styles)
    sheet.rowData = upTo(sheet.rowCount, sheet.rowData)
    sheet.columnData = upTo(sheet.columnCount, sheet.columnData)
    return sheet
  }
}

function nameTable({ cellData }: Sheet, { name, range }: Table) {
  for (let row = range.startRow; row <= range.endRow; row++)
    for (const [column, cell] of Object.entries(cellData[row] ?? {}))
      if (cell.f && range.startColumn <= +column && +column <= range.endColumn)
        cell.f = withTableName(cell.f, name)
}

/** Without Excel's own names, such as the print area. */
export function readNames({ root, sheets }: Structure): Workbook['names'] {
  return childrenNamed(child(root, 'definedNames'), 'definedName').flatMap(
    ({ attributes: { name, localSheetId, hidden }, text }) => {
      if (!name || name.startsWith('_xl') || !text) return []
      const sheet = sheets[Number(localSheetId)]
      return { name, formula: shownFormula(text), localSheetId: sheet?.id, hidden: isOn(hidden) }
    },
  )
}

function upTo<Line>(count: number, lines: Record<number, Line>): Record<number, Line> {
  return Object.fromEntries(Object.entries(lines).filter(([index]) => Number(index) < count))
}
