/** What reading and writing both begin with: the workbook part, its list of sheets, and its styles. */
import { unreadable } from '../../package/failure'
import { type OfficePackage, openPackage } from '../../package/package'
import { loadTheme } from '../../package/theme'
import { child, childrenNamed, parseXml, type XmlNode } from '../../package/xml'
import { element } from '../../package/xml-edit'
import type { Bytes } from '../../package/zip'
import type { Lock, Range, Table } from '../model'
import { parseRange } from './address'
import { createColorReader } from './colors'
import { readStyles } from './styles'
import { isOn, numberOf, unescapeText } from './values'

/** For a workbook that has no styles part. */
const NO_STYLES = '<fonts/><fills/><borders/><cellXfs/>'

export interface SheetEntry {
  id: string
  name: string
  node: XmlNode
  part?: string
  /** Not a chart, dialog or macro sheet. */
  isWorksheet: boolean
}

export type Structure = Awaited<ReturnType<typeof readStructure>>

export async function readStructure(bytes: Bytes) {
  const file = openPackage(bytes)
  const part = await file.mainPart()
  const root = part.endsWith('.bin') ? undefined : await file.xml(part)
  if (root?.name !== 'workbook') throw unreadable('type_mismatch', 'the file is no workbook')

  const relationships = await file.relationships(part)
  const sheets = childrenNamed(child(root, 'sheets'), 'sheet').map((node, at): SheetEntry => {
    const link = relationships.find(one => one.id === node.attributes['r:id'] && !one.isExternal)
    const name = unescapeText(node.attributes.name ?? '')
    const isWorksheet = link?.type === 'worksheet'
    return { id: `sheet-${at + 1}`, name, node, part: link?.target, isWorksheet }
  })
  if (!sheets.length) throw unreadable('corrupted', 'the workbook has no sheet')

  const namespace = namespaceOf(root)
  const theme = await loadTheme(file, part)
  const stylesPart = await file.related(part, 'styles')
  const stylesRoot = stylesPart
    ? await file.xml(stylesPart)
    : parseXml(element('styleSheet', { xmlns: namespace }, NO_STYLES))
  return {
    file,
    part,
    root,
    namespace,
    sheets,
    theme,
    stylesPart,
    styles: readStyles(stylesRoot, createColorReader(stylesRoot, theme)),
    is1904: isOn(child(root, 'workbookPr')?.attributes.date1904),
    isStructureLocked: isOn(child(root, 'workbookProtection')?.attributes.lockStructure),
  }
}

/** A sheet's tables, and the cells whose content a table's or pivot table's own part repeats. */
export async function readTables(file: OfficePackage, sheetPart: string, sheetId: string) {
  const tables: Table[] = []
  const locks: Lock[] = []
  const filtered: Range[] = []
  for (const { type, target, isExternal } of await file.relationships(sheetPart)) {
    if ((type !== 'table' && type !== 'pivotTable') || isExternal || !file.has(target)) continue
    const root = await file.xml(target)
    const range = parseRange((child(root, 'location') ?? root).attributes.ref)
    if (!range) continue
    if (type === 'pivotTable') {
      locks.push({ range, reason: 'pivotTable' })
      continue
    }
    const { name = '', displayName = name, headerRowCount, totalsRowCount } = root.attributes
    const hasHeader = numberOf(headerRowCount) !== 0
    const hasTotals = !!numberOf(totalsRowCount)
    const columns = childrenNamed(child(root, 'tableColumns'), 'tableColumn').map(column =>
      unescapeText(column.attributes.name ?? ''),
    )
    tables.push({ name: displayName, sheetId, range, columns, hasHeader, hasTotals })
    filtered.push(...filteredRangesOf(root))
    if (hasHeader)
      locks.push({ range: { ...range, endRow: range.startRow }, reason: 'tableHeader' })
    if (hasTotals)
      locks.push({ range: { ...range, startRow: range.endRow }, reason: 'tableHeader' })
  }
  return { tables, locks, filtered }
}

/** The ranges in which a filter of the sheet or table hides rows. Filter buttons alone hide nothing. */
export function filteredRangesOf(root: XmlNode): Range[] {
  return childrenNamed(root, 'autoFilter')
    .filter(filter => childrenNamed(filter, 'filterColumn').some(column => column.children.length))
    .flatMap(({ attributes }) => parseRange(attributes.ref) ?? [])
}

/** The workbook's namespace, transitional or strict. New parts get the same one. */
function namespaceOf({ attributes }: XmlNode): string | undefined {
  return Object.values(attributes).find(value =>
    /\/spreadsheetml\/(2006\/)?main$/.test(value ?? ''),
  )
}
