/** Applies one sheet's changes to its part. */
import type { Relationship } from '../../package/package'
import { child, childrenNamed, parseXml, type XmlNode } from '../../package/xml'
import { element, replacing, rewrite, splice } from '../../package/xml-edit'
import type { Lock, Range, SheetChange } from '../model'
import { parseRange, rangeName } from '../read/address'
import { splitSheet } from '../read/large-part'
import { overlap } from '../rules'
import { changeColumns } from './columns'
import { changeLinks } from './links'
import { changeRows, createContentTest, type RowContext } from './rows'

/** The order that the format wants for a sheet's children, up to the last one that is written here. */
const SHEET_ORDER =
  `sheetPr dimension sheetViews sheetFormatPr cols sheetData sheetCalcPr sheetProtection
  protectedRanges scenarios autoFilter sortState dataConsolidate customSheetViews mergeCells
  phoneticPr conditionalFormatting dataValidations hyperlinks`.split(/\s+/)

export type SheetWriting = Omit<RowContext, 'columns'>

/** The rows that changed have been parsed again; `splitSheet` checks the rest. */
export function changeSheet(
  text: string,
  change: SheetChange,
  writing: SheetWriting,
  tableLocks: Lock[] = [],
  relationships: Relationship[] = [],
) {
  const part = splitSheet(text)
  const { root } = part
  // Columns go first, because the rows are written with the changed columns in their context.
  const columns = changeColumns(root, change.columns ?? [], writing.styles)
  const { content, used, locks } = changeRows(part, change, { ...writing, columns })

  const changesContentIn = createContentTest(change.cells)
  // Table locks come before those found in the rows, so a cell under both is reported with the
  // table's reason. Throwing here means that no half-changed sheet is returned.
  const broken = [...tableLocks, ...locks].find(lock => changesContentIn(lock.range))
  if (broken) throw new Error(`${rangeName(broken.range)} can't be changed: ${broken.reason}`)

  const links = changeLinks(root, change.cells, relationships)
  const dimension = child(root, 'dimension')
  // An undefined entry leaves that child as it is, and null takes it out. A sheet without a
  // dimension therefore gets none, while an empty list of merges removes mergeCells.
  const children = {
    dimension: dimension && used && rewrite(dimension, { attributes: { ref: rangeName(used) } }),
    cols: columns.toXml(),
    sheetData: rewrite(child(root, 'sheetData') ?? parseXml('<sheetData/>'), { content }),
    mergeCells: change.merges && mergesXml(change.merges, root),
    hyperlinks: links.list,
  }
  const changed = rewrite(root, { children, order: SHEET_ORDER })
  return { text: splice(root, [replacing(root, changed)]), links }
}

/** Excel refuses an empty list, and merges that overlap. */
function mergesXml(merges: Range[], root: XmlNode): string | null {
  const old = childrenNamed(child(root, 'mergeCells'), 'mergeCell')
  // The names are built again from the parsed ranges, so that both sides compare in one spelling.
  // A ref that can't be parsed is passed over.
  const known = new Set(
    old.flatMap(({ attributes }) => parseRange(attributes.ref) ?? []).map(rangeName),
  )
  // Only a merge that the sheet lacks is tested, but against the whole wanted list, so overlaps
  // already in the file don't stop a save. New merges A1:E1 and E1:F1 fail, as both hold E1.
  for (const merge of merges.filter(one => !known.has(rangeName(one))))
    if (merges.some(other => other !== merge && overlap(other, merge)))
      throw new Error(`the merge ${rangeName(merge)} overlaps another`)

  // A range of one cell has a name without a colon and merges nothing. It is dropped before the
  // counting, so that count matches the items.
  const names = merges.map(rangeName).filter(name => name.includes(':'))
  const xml = names.map(ref => element('mergeCell', { ref })).join('')
  return xml ? element('mergeCells', { count: names.length }, xml) : null
}
