/** Applies the page's changes to an xlsx file. A part that they don't concern is copied as it is. */
import type { PackageEdit } from '../../package/package'
import { child, parseXml } from '../../package/xml'
import { element, replacing, rewrite, splice } from '../../package/xml-edit'
import type { Bytes } from '../../package/zip'
import { hasOwnResults, markOwnResults } from '../calculation-mark'
import { createArrayTest } from '../formulas/arrays'
import type { SheetChange, XlsxDraft } from '../model'
import { splitSheet } from '../read/large-part'
import { readStructure, readTables, type Structure } from '../read/structure'
import { numberOf } from '../read/values'
import { readNames } from '../read/workbook'
import { isSheetName } from '../rules'
import { escapeText } from './cells'
import { checkChange } from './draft'
import { changeSheet, type SheetWriting } from './sheet'
import { createStyleWriter, type StyleWriter } from './styles'

const CONTENT_TYPE = 'application/vnd.openxmlformats-officedocument.spreadsheetml'
/** The order that the format wants for the workbook's children, up to the last one that is written here. */
const WORKBOOK_ORDER =
  `fileVersion fileSharing workbookPr mc:AlternateContent xr:revisionPtr workbookProtection
  bookViews sheets functionGroups externalReferences definedNames calcPr`.split(/\s+/)

/**
 * Collects all edits first and builds the new archive only at the end, so a change that fails
 * gives no file at all. One style writer serves every sheet, which lets equal styles share an
 * index across them.
 */
export async function writeWorkbook(
  bytes: Bytes,
  { sheets: draft }: Omit<XlsxDraft, 'format'>,
): Promise<Bytes> {
  const changes = draft.filter(isChange)
  if (!changes.length) return bytes
  // All changes are checked before the file is read, so a bad draft fails early.
  changes.forEach(checkChange)
  const structure = await readStructure(bytes)
  const { file, part, root, styles } = structure
  const edit = file.edit()
  const writer = createStyleWriter(styles)
  const writing = { styles, writer, needsArray: createArrayTest(readNames(structure)) }

  // A change without newName is for a sheet that exists; those with one are handled together
  // afterwards.
  for (const change of changes.filter(one => one.newName === undefined)) {
    const sheet = structure.sheets.find(one => one.id === change.id)
    if (!sheet?.part || !sheet.isWorksheet) throw new Error('the draft names no worksheet')
    const { locks } = await readTables(file, sheet.part, sheet.id)
    const relationships = await file.relationships(sheet.part)
    const old = await file.text(sheet.part)
    const { text, links } = changeSheet(old, change, writing, locks, relationships)
    edit.replace(sheet.part, text, splitSheet)
    if (links.unused.size) await edit.unlink(sheet.part, links.unused)
    if (links.targets.size) await edit.retarget(sheet.part, links.targets)
    if (links.added.size) await edit.linkOutside(sheet.part, 'hyperlink', links.added)
  }
  const added = changes.filter(one => one.newName !== undefined)
  const sheets = added.length ? await addSheets(added, structure, edit, writing) : undefined
  // Has to follow all the sheets, as their cells are what adds styles to the writer.
  await writeStyles(structure, edit, writer)
  // A file that carries this editor's mark needs it renewed even when only merges or sizes change,
  // as the mark fits the old contents. The file is asked only when no value changed.
  const isCalculated = changes.some(changesValues) || (await hasOwnResults(file, part))
  const calcPr = isCalculated ? await askForCalculation(structure, edit) : undefined

  // An undefined entry leaves its child alone, so a new calcPr doesn't touch the sheets. When
  // neither is needed, the workbook part isn't rewritten.
  if (sheets || calcPr) {
    const changed = rewrite(root, { children: { sheets, calcPr }, order: WORKBOOK_ORDER })
    edit.replace(part, splice(root, [replacing(root, changed)]))
  }
  const saved = await edit.toBytes()
  // The mark comes last, since it speaks for the finished contents.
  return isCalculated ? markOwnResults(saved) : saved
}

/**
 * An empty list of merges is a change, because it removes those in the sheet. The other lists
 * change nothing when empty.
 */
function isChange({ newName, cells, results, rows, columns, merges }: SheetChange): boolean {
  return (
    newName !== undefined || !!merges || [cells, results, rows, columns].some(list => list?.length)
  )
}

/**
 * An empty content object counts, as it clears a cell that formulas may use. A change of style
 * alone doesn't.
 */
function changesValues({ cells, results }: SheetChange): boolean {
  return !!results?.length || !!cells?.some(cell => cell.content)
}

/** Returns the workbook's new list of sheets. */
async function addSheets(
  added: SheetChange[],
  structure: Structure,
  edit: PackageEdit,
  writing: SheetWriting,
) {
  const { file, part, root, namespace, sheets } = structure
  if (structure.isStructureLocked) throw new Error("the workbook's structure is locked")
  const names = sheets.map(sheet => sheet.name)
  // The next id lies above every id in use and is never below the number of sheets, even where ids
  // can't be read.
  let sheetId = Math.max(
    ...sheets.map(({ node }) => numberOf(node.attributes.sheetId) ?? 0),
    sheets.length,
  )
  // The dimension has to be there from the start, since changeSheet updates one but never adds it.
  const empty = element('worksheet', { xmlns: namespace }, '<dimension ref="A1"/><sheetData/>')
  let entries = ''

  for (const change of added) {
    const name = change.newName!
    if (!isSheetName(name, names)) throw new Error('a new sheet has no valid name')
    // Names of this draft count as well, so two new sheets can't share one.
    names.push(name)
    const partName = () => beside(part, `worksheets/sheet${sheetId}.xml`)
    // The name is built from the current sheetId on each call. With id 1 in use and sheet2.xml
    // taken, this stops at 3. The id must then stay put until the next round, as the calls below
    // rely on it.
    do sheetId++
    while (file.has(partName()))
    // A new sheet has no tables and no links yet, so the defaults for locks and relationships fit.
    const { text, links } = changeSheet(empty, change, writing)
    const id = await edit.add({
      name: partName(),
      contentType: `${CONTENT_TYPE}.worksheet+xml`,
      xml: text,
      from: part,
      type: 'worksheet',
    })
    if (links.added.size) await edit.linkOutside(partName(), 'hyperlink', links.added)
    entries += element('sheet', { name: escapeText(name), sheetId, 'r:id': id })
  }
  // The new entries join the sheets that are listed already, after them.
  return rewrite(child(root, 'sheets')!, { children: { new: entries } })
}

async function writeStyles(
  { part, stylesPart }: Structure,
  edit: PackageEdit,
  writer: StyleWriter,
) {
  const xml = writer.toXml()
  if (!xml) return
  // Without a styles part, a new one is put next to the workbook and linked from it.
  if (stylesPart) return edit.replace(stylesPart, xml)
  const contentType = `${CONTENT_TYPE}.styles+xml`
  await edit.add({ name: beside(part, 'styles.xml'), contentType, xml, from: part, type: 'styles' })
}

/**
 * Returns the new `calcPr`. It asks other programs to calculate everything, as no engine can vouch for its own results. And
 * Excel calls a file damaged whose calculation chain names a cell without a formula.
 */
async function askForCalculation({ file, part, root }: Structure, edit: PackageEdit) {
  const chain = await file.related(part, 'calcChain')
  if (chain) await edit.remove(chain, part)
  const attributes = { calcId: 0, fullCalcOnLoad: 1 }
  // The other attributes of an existing calcPr are kept; only these two are set.
  return rewrite(child(root, 'calcPr') ?? parseXml('<calcPr/>'), { attributes })
}

/**
 * Swaps the file name at the end of a path: xl/workbook.xml and styles.xml give xl/styles.xml.
 * Without a slash the index is -1, so the folder is empty and the name stands alone.
 */
const beside = (part: string, name: string) => part.slice(0, part.lastIndexOf('/') + 1) + name
