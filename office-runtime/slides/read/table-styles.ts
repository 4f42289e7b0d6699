/** Finds a table's style. Files that a program wrote often name one of PowerPoint's own styles without holding it. */
import { childrenNamed, parseXml, type XmlNode } from '../../package/xml'
import { element } from '../../package/xml-edit'
import type { ReadContext } from './context'
import { lookUp } from './values'

/**
 * Answered with lines in the colour `tx1` around all cells, and no fill.
 */
const PLAIN_GRID = '{5940675A-B579-460E-94D1-54222C63F5DA}'
/** The variants of "Medium Style 2", which new tables get, with their colours. */
const MEDIUM_STYLES: Record<string, string> = {
  '{073A0DAA-6AF3-43AB-8588-CEC1D06C72B9}': 'dk1',
  '{5C22544A-7EE6-4342-B048-85BDC9FD1C3A}': 'accent1',
  '{21E4AEA4-8DFA-4A89-87EB-49C32662AFE0}': 'accent2',
  '{F5AB1C69-6EDB-4FF4-983F-18BD219EF322}': 'accent3',
  '{00A15C55-8517-42AA-B614-E9B94910E393}': 'accent4',
  '{7DF18680-E054-41AD-8BC1-D1AEF772440D}': 'accent5',
  '{93296810-A885-4BE3-A3E7-6D5BEEA58F35}': 'accent6',
}
const SIDES = ['left', 'right', 'top', 'bottom', 'insideH', 'insideV']

/** The file's own table styles, by id. */
export const findTableStyles = (list: XmlNode | undefined) =>
  new Map(childrenNamed(list, 'a:tblStyle').map(one => [one.attributes.styleId, one]))

/**
 * A style in the file wins over a built-in one with the same id, and an unknown id gives
 * undefined. Built-in styles are written as XML and parsed, so that the table reader handles them
 * just like those from a file.
 */
export function tableStyleOf(id: string | undefined, list: ReadContext['tableStyles']) {
  const held = list?.get(id)
  const accent = lookUp(MEDIUM_STYLES, id)
  if (held || (!accent && id !== PLAIN_GRID)) return held
  const regions = accent ? mediumStyle(accent) : region('wholeTbl', grid('tx1'))
  return parseXml(element('a:tblStyle', {}, regions))
}

function mediumStyle(accent: string): string {
  // Tints are in thousandths of a percent: 0.2 becomes 20000. A tint of 1 is the plain colour and
  // gets no `a:tint`.
  const fill = (tint: number) =>
    element('a:fill', {}, solid(accent, tint < 1 ? element('a:tint', { val: tint * 100_000 }) : ''))
  const heading = element('a:tcTxStyle', { b: 'on' }, color('lt1'))
  // Bands and headings only replace the fill and, for headings, the text style. Their borders come
  // from `wholeTbl`, because the reader looks for each property separately.
  return [
    region('wholeTbl', grid('lt1') + fill(0.2), element('a:tcTxStyle', {}, color('dk1'))),
    ...['band1H', 'band1V'].map(name => region(name, fill(0.4))),
    ...['firstRow', 'lastRow', 'firstCol', 'lastCol'].map(name => region(name, fill(1), heading)),
  ].join('')
}

/**
 * The width is in EMU, 12700 to the point, so the lines are 1 point wide.
 */
function grid(name: string): string {
  const line = element('a:ln', { w: 12_700 }, solid(name))
  return element('a:tcBdr', {}, SIDES.map(side => element(`a:${side}`, {}, line)).join(''))
}

const color = (val: string, changes = '') => element('a:schemeClr', { val }, changes)
const solid = (name: string, changes = '') => element('a:solidFill', {}, color(name, changes))
const region = (name: string, cell: string, text = '') =>
  element(`a:${name}`, {}, text + element('a:tcStyle', {}, cell))
