/** Makes small xlsx files by hand. */
import { zipOf } from '../package/archives.fixture'

export const MAIN = 'http://schemas.openxmlformats.org/spreadsheetml/2006/main'
export const OFFICE = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships'
const PACKAGE = 'http://schemas.openxmlformats.org/package/2006'
const TYPE = 'application/vnd.openxmlformats-officedocument.spreadsheetml'

export interface Contents {
  /** Inside `worksheet`, or what is inside each one, by the sheets' names. */
  sheet: string | Record<string, string>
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
  const sheets = Object.entries(typeof sheet === 'string' ? { Data: sheet } : sheet).map(
    ([name, xml], at) => ({ name, xml, id: at + 1, part: `worksheets/sheet${at + 1}` }),
  )
  const roots = { sharedStrings: 'sst', styles: 'styleSheet', calcChain: 'calcChain' }
  const others = Object.entries(optional) as [keyof typeof roots, string][]
  const part = (root: string, xml: string) =>
    `<${root} xmlns="${MAIN}" xmlns:r="${OFFICE}">${xml}</${root}>`
  const type = (name: string, kind: string) =>
    `<Override PartName="/xl/${name}.xml" ContentType="${TYPE}.${kind}+xml"/>`
  const types = [
    '<Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/>',
    type('workbook', 'sheet.main'),
    ...sheets.map(({ part }) => type(part, 'worksheet')),
    ...others.map(([name]) => type(name, name)),
  ]
  const list = sheets.map(
    ({ name, id }) => `<sheet name="${name}" sheetId="${id}" r:id="rId${id}"/>`,
  )
  return zipOf({
    '[Content_Types].xml': `<Types xmlns="${PACKAGE}/content-types">${types.join('')}</Types>`,
    '_rels/.rels': relationships(['officeDocument', 'xl/workbook.xml']),
    'xl/workbook.xml': part('workbook', `${settings}<sheets>${list.join('')}</sheets>${names}`),
    'xl/_rels/workbook.xml.rels': relationships(
      ...sheets.map(({ part }): [string, string] => ['worksheet', `${part}.xml`]),
      ...others.map(([name]): [string, string] => [name, `${name}.xml`]),
    ),
    ...Object.fromEntries(sheets.map(one => [`xl/${one.part}.xml`, part('worksheet', one.xml)])),
    ...Object.fromEntries(others.map(([name, xml]) => [`xl/${name}.xml`, part(roots[name], xml)])),
    ...parts,
  })
}
