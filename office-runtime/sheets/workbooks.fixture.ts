/** Makes small xlsx files by hand. */
import { zipOf } from '../package/archives.fixture'

export const MAIN = 'http://schemas.openxmlformats.org/spreadsheetml/2006/main'
export const OFFICE = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships'
const PACKAGE = 'http://schemas.openxmlformats.org/package/2006'
const TYPE = 'application/vnd.openxmlformats-officedocument.spreadsheetml'

export interface Contents {
  /** Inside `worksheet`. */
  sheet: string
  /** Inside `workbook`, before and after its sheets. */
  settings?: string
  names?: string
  /** Inside `sst`, `styleSheet` and `calcChain`. */
  sharedStrings?: string
  styles?: string
  calcChain?: string
  /** Further parts, or others in place of the usual ones. */
  parts?: Record<string, string>
}

export const relationships = (...links: [type: string, target: string][]) =>
  `<Relationships xmlns="${PACKAGE}/relationships">${links
    .map(
      ([type, to], at) =>
        `<Relationship Id="rId${at + 1}" Type="${OFFICE}/${type}" Target="${to}"/>`,
    )
    .join('')}</Relationships>`

export function workbookOf({ sheet, settings = '', names = '', parts, ...optional }: Contents) {
  const roots = { sharedStrings: 'sst', styles: 'styleSheet', calcChain: 'calcChain' }
  const others = Object.entries(optional) as [keyof typeof roots, string][]
  const part = (root: string, xml: string) =>
    `<${root} xmlns="${MAIN}" xmlns:r="${OFFICE}">${xml}</${root}>`
  const type = (name: string, kind: string) =>
    `<Override PartName="/xl/${name}.xml" ContentType="${TYPE}.${kind}+xml"/>`
  const types = [
    '<Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/>',
    type('workbook', 'sheet.main'),
    type('worksheets/sheet1', 'worksheet'),
    ...others.map(([name]) => type(name, name)),
  ]
  const sheets = '<sheets><sheet name="Data" sheetId="1" r:id="rId1"/></sheets>'
  return zipOf({
    '[Content_Types].xml': `<Types xmlns="${PACKAGE}/content-types">${types.join('')}</Types>`,
    '_rels/.rels': relationships(['officeDocument', 'xl/workbook.xml']),
    'xl/workbook.xml': part('workbook', settings + sheets + names),
    'xl/_rels/workbook.xml.rels': relationships(
      ['worksheet', 'worksheets/sheet1.xml'],
      ...others.map(([name]): [string, string] => [name, `${name}.xml`]),
    ),
    'xl/worksheets/sheet1.xml': part('worksheet', sheet),
    ...Object.fromEntries(others.map(([name, xml]) => [`xl/${name}.xml`, part(roots[name], xml)])),
    ...parts,
  })
}
