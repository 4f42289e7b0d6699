/**
 * A workbook that holds every kind of value in every number format: a row for each format, a column for each value.
 * Whatever is done to its cells, `cellsOf` then says what each one holds.
 */
import { element } from '../package/xml-edit'
import { CELL_TYPES, type Cell, type Workbook } from './model'
import { builtInFormat } from './read/number-formats'
import { workbookOf } from './workbooks.fixture'

/** Several ids stand for the same format. */
const BUILT_IN = [...Array(59).keys()].filter(
  (id, _, ids) => builtInFormat(id) && ids.map(builtInFormat).indexOf(builtInFormat(id)) === id,
)

/** As accounts, time sheets, price lists and reports of several programs and countries have them. */
const FOUND_IN_FILES = `
0.000
0.0%
0000
00000-0000
0.0"%"
+0.0%;-0.0%;0.0%
#,##0.00 "€"
#,##0.00\\ [$€-407]
[$$-409]#,##0.00;[Red]-[$$-409]#,##0.00
[$¥-804]#,##0.00
_($* #,##0.00_);_($* (#,##0.00);_($* "-"??_);_(@_)
0.0,,"M"
#,##0,"K"
[>=1000]#,##0,"K";0
0.00;;
;;;
# ?/8
# ??/100
?/?
dd/mm/yyyy
m/d/yyyy
mm/dd/yy
dd.mm.yyyy
d.m.yy h:mm
yyyy-mm-dd
yyyy-mm-dd hh:mm:ss
yyyy-mm-dd"T"hh:mm:ss.000
[$-409]mmmm d, yyyy;@
[$-F800]dddd, mmmm dd, yyyy
[$-804]yyyy"年"m"月"d"日";@
[$-804]aaaa
mmm-yy
yyyy
ddd
h:mm
[h]:mm
[hh]:mm:ss
[mm]:ss
[h]"h "mm"m"
h:mm AM/PM
上午/下午h"时"mm"分"
"Q"0
"No. "@`
  .trim()
  .split('\n')

export const FORMATS = [
  ...BUILT_IN.map(id => ({ id, pattern: builtInFormat(id)! })),
  ...FOUND_IN_FILES.map((pattern, at) => ({ id: 164 + at, pattern })),
]

/** The dates are 7 May 2026. */
export const VALUES: Record<string, { number?: number; xml: string }> = {
  ...Object.fromEntries(
    Object.entries({
      zero: 0,
      whole: 7,
      decimal: 5.25678,
      negative: -1234.5,
      millions: 12_345_678.9,
      small: 0.000012345,
      third: 1 / 3,
      half: 0.5,
      mixed: 1.5,
      date: 46149,
      dateAndTime: 46149.5625,
      time: 0.5625,
      duration: 1.09375,
    }).map(([name, number]) => [name, { number, xml: `<c><v>${number}</v></c>` }]),
  ),
  ...Object.fromEntries(
    Object.entries({
      word: 'word',
      article: '007',
      textOfDate: '5/7/2026',
      textOfFormula: '=1+1',
      twoLines: 'one\ntwo',
    }).map(([name, text]) => [
      name,
      { xml: `<c t="inlineStr"><is><t xml:space="preserve">${text}</t></is></c>` },
    ]),
  ),
  richText: {
    xml: '<c t="inlineStr"><is><r><t>plain </t></r><r><rPr><b/></rPr><t>bold</t></r></is></c>',
  },
  yes: { xml: '<c t="b"><v>1</v></c>' },
  error: { xml: '<c t="e"><v>#N/A</v></c>' },
  formula: { xml: '<c><f>1/8</f><v>0.125</v></c>' },
}

/**
 * Formulas that are made by pointing, in a cell of the sheet Data, and what Excel writes. A cell's name is a click on it,
 * a range is dragged over, and "Rates!" is the click on that sheet's tab. Arrow keys have their names; all else is typed.
 */
export const POINTED: [cell: string, steps: string, formula: string][] = [
  ['C5', 'Left Left * Left', '=A5*B5'],
  ['C6', 'Up + Up Up', '=C5+C4'],
  ['C5', 'Left * Left', '=B5*B5'],
  ['D7', 'A1 Down - Up / B2', '=A2-D6/B2'],
  ['D7', 'SUM( Up Shift+Up Shift+Left ) & Left', '=SUM(C5:D6)&C7'],
  ['D7', 'SUM( A1:B3 , Left ) ^ 2', '=SUM(A1:B3,C7)^2'],
  ['D9', 'SUM( A1:C6 ) - SUM( C6:A2 ) + SUM( A3:B6 )', '=SUM(A1:C6)-SUM(A2:C6)+SUM(A3:B6)'],
  ['C7', 'Rates! B2 * 2', '=Rates!B2*2'],
  ['C7', 'Rates! Down Right > Right + Data! Left', '=Rates!B2>Rates!B1+B7'],
  ['C7', 'SUM( Rates! A2:B4 ) + Down', '=SUM(Rates!A2:B4)+Rates!A2'],
]

export function workbookOfFormats({ is1904 = false, isEmpty = false } = {}) {
  const own = FORMATS.filter(({ id }) => id >= 164).map(({ id, pattern }) =>
    element('numFmt', { numFmtId: id, formatCode: pattern }),
  )
  const looks = FORMATS.map(({ id }) => `<xf numFmtId="${id}" applyNumberFormat="1"/>`)
  const cells = Object.values(VALUES).map(({ xml }) => (isEmpty ? '<c/>' : xml))
  const rows = FORMATS.map(
    (_, at) => `<row>${cells.join('').replaceAll('<c', `<c s="${at + 1}"`)}</row>`,
  )
  return workbookOf({
    settings: `<workbookPr date1904="${Number(is1904)}"/>`,
    styles: `<numFmts>${own.join('')}</numFmts><cellXfs><xf/>${looks.join('')}</cellXfs>`,
    sheet: `<sheetData>${rows.join('')}</sheetData>`,
  })
}

/** For each cell of the first sheet its value, type, formula and format, under its format's and its value's name. */
export function cellsOf({ sheets, styles }: Workbook): Record<string, string> {
  const names = Object.keys(VALUES)
  const describe = ({ v, t, f, runs, s = '0' }: Cell) => {
    const type = Object.entries(CELL_TYPES).find(([, number]) => number === t)?.[0]
    const bold = runs?.map(({ text, style }) => (style?.bl ? `<b>${text}</b>` : text)).join('')
    const parts = [type, bold ?? v, f, styles[s]!.n?.pattern ?? 'General']
    return parts.filter(part => part !== undefined).join(' | ')
  }
  return Object.fromEntries(
    FORMATS.flatMap(({ id, pattern }, row) =>
      names.map((name, column) => [
        `${name} in ${id} ${pattern}`,
        describe(sheets[0]!.cellData[row]?.[column] ?? {}),
      ]),
    ),
  )
}
