/*
 * Checks the writer by round trips: a workbook is built or loaded, changed through writeWorkbook,
 * and read again with readWorkbook. Most tests go through save, which returns the new bytes, the
 * first sheet as the reader sees it, and the raw text of the parts. The model shows whether
 * values, formulas and styles survive, and the raw XML shows whether everything else stayed as it
 * was. Failing drafts are expected to reject with a telling part of their message.
 */
import fs from 'node:fs'
import { expect, test } from 'vitest'
import { changedParts, partsOf, zipOf } from '../../package/archives.fixture'
import type { Bytes } from '../../package/zip'
import { largeWorkbook } from '../large.fixture'
import type { Content, Sheet, SheetChange } from '../model'
import { parseRange } from '../read/address'
import { readWorkbook } from '../read/workbook'
import { MAIN, relationships, workbookOf } from '../workbooks.fixture'
import { writeWorkbook } from './workbook'

const SAMPLE = new Uint8Array(fs.readFileSync(new URL('../samples/sample.xlsx', import.meta.url)))
const SHEET = 'xl/worksheets/sheet1.xml'
const range = (text: string) => parseRange(text)!
/**
 * Rows and columns count from 0, so C4 gives row 3 and column 2.
 */
const at = (text: string) => ({ row: range(text).startRow, column: range(text).startColumn })

/**
 * Applies one change to the sheet with the id sheet-1, which is the first one. The returned text
 * takes the name of a part and gives the changed sheet without one.
 */
async function save(file: Bytes | Promise<Bytes>, change: Omit<SheetChange, 'id'>) {
  const bytes = await writeWorkbook(await file, { sheets: [{ id: 'sheet-1', ...change }] })
  const parts = await partsOf(bytes)
  const book = await readWorkbook(bytes)
  return { bytes, sheet: book.sheets[0]!, text: (name = SHEET) => String(parts[name]) }
}

// Results are given as row, column and value from 0, so [3, 4, 150] is E4, which follows from the
// new 50 in C4. The null for E7 leaves its formula without a saved value.
test('changing an input and the first shared cell touches nothing else', async () => {
  const { bytes, sheet, text } = await save(SAMPLE, {
    cells: [
      { ...at('C4'), content: { value: 50 } },
      { ...at('E3'), content: { formula: '=C3*D3+1', value: 56 } },
    ],
    results: [
      [3, 4, 150],
      [3, 6, 100],
      [6, 4, null],
    ],
  })
  // The workbook part changes only because of the request to calculate on load.
  expect(await changedParts(SAMPLE, bytes)).toEqual(['xl/workbook.xml', SHEET])
  // E3 held the text of the shared formula, so once it is overwritten the cells below need
  // formulas of their own, moved to their rows: E4 gets =C4*D4.
  expect(text()).not.toContain('shared')
  expect(text('xl/workbook.xml')).toContain('fullCalcOnLoad="1"')
  expect(
    [2, 3, 4, 5, 6].map(row => [sheet.cellData[row]![4]!.f, sheet.cellData[row]![4]!.v]),
  ).toEqual([
    ['=C3*D3+1', 56],
    ['=C4*D4', 150],
    ['=C5*D5', 120],
    ['=C6*D6', 480],
    ['=SUM(E3:E6)', undefined],
  ])
  expect(sheet.cellData[3]![6]!.v).toBe(100)
  // Cuts out everything from row 3 up to row 9. What remains must be equal character for
  // character, which also proves that rows 3 to 8 are the only ones rewritten.
  const outside = (xml: string) => xml.replace(/<row r="3".*(?=<row r="9")/, '')
  expect(outside(text())).toBe(outside(String((await partsOf(SAMPLE))[SHEET])))
})

// The file starts with a wrong 0 for A1*2. Both a new result and a new input must set
// fullCalcOnLoad, yet reading the saved file must not report stale results.
test('a saved value has other programs calculate the file, but not this editor again', async () => {
  const sheet = '<sheetData><row><c><v>1</v></c><c><f>A1*2</f><v>0</v></c></row></sheetData>'
  const file = await workbookOf({ sheet, names: '<calcPr calcId="7"/>' })
  const settingsWith = async (change: Omit<SheetChange, 'id'>) => {
    const { bytes, text } = await save(file, change)
    const { hasStaleResults } = await readWorkbook(bytes)
    return [text('xl/workbook.xml').match(/<calcPr.*?>/)?.[0], hasStaleResults]
  }
  const asks = [expect.stringContaining('fullCalcOnLoad="1"'), false]
  expect(await settingsWith({ results: [[0, 1, 2]] })).toEqual(asks)
  expect(await settingsWith({ cells: [{ ...at('A1'), content: { value: 3 } }] })).toEqual(asks)
  // A merge changes no value and this file has no results of this editor, so calcPr stays exactly
  // as it was.
  expect(await settingsWith({ merges: [range('A3:B3')] })).toEqual(['<calcPr calcId="7"/>', false])
})

// The second save changes only merges, but must still renew the mark, because the contents it
// vouches for are different now.
test("this editor trusts its own results until another program changes the file's contents", async () => {
  const sheet = '<sheetData><row><c><v>1</v></c><c><f>A1*2</f><v>2</v></c></row></sheetData>'
  const { bytes } = await save(workbookOf({ sheet }), { results: [[0, 1, 2]] })
  const merged = await save(bytes, { merges: [range('A3:B3')] })
  expect(await readWorkbook(merged.bytes)).toMatchObject({ hasStaleResults: false })
  const parts = await partsOf(merged.bytes)
  const changed = { ...parts, [SHEET]: merged.text().replace('<v>1</v>', '<v>9</v>') }
  // Packing the same parts into another archive keeps the results current, so the mark depends on
  // the contents and not on the bytes of the zip. Changing one value from 1 to 9 breaks it.
  expect(await readWorkbook(await zipOf(parts))).toMatchObject({ hasStaleResults: false })
  expect(await readWorkbook(await zipOf(changed))).toMatchObject({ hasStaleResults: true })
})

// Each pair is a content and the cell that the reader then gives, where t is 1 for text and 3 for
// a boolean. Text is never reinterpreted: '007' keeps its zeros and '=1' is no formula. Line
// breaks and a literal _x0041_ survive, while the control character is dropped. SUM(B1:B3*2) has
// to become an array formula, hence its ref, and the unfinished '=SUM(' is kept as text. Runs come
// back with the usual font filled in, and empty content leaves no cell.
test.each<[Content, object | undefined]>([
  [{ value: '007' }, { v: '007', t: 1 }],
  [{ value: true }, { v: 1, t: 3 }],
  [{ value: '=1' }, { v: '=1', t: 1 }],
  [{ value: ' <a>&\r\n_x0041_\u0001😀' }, { v: ' <a>&\r\n_x0041_😀', t: 1 }],
  [
    { formula: '=CONCAT(1,"<")', value: '1<' },
    { f: '=CONCAT(1,"<")', v: '1<', t: 1 },
  ],
  [
    { formula: '=1/0', value: '#DIV/0!' },
    { f: '=1/0', v: '#DIV/0!', t: 1 },
  ],
  [{ formula: '=SUM(B1:B3*2)' }, { f: '=SUM(B1:B3*2)', ref: 'A1' }],
  [{ formula: '=SUM(' }, { v: '=SUM(', t: 1 }],
  [
    { runs: [{ text: 'a', style: { bl: 1 } }] },
    { v: 'a', t: 1, runs: [{ text: 'a', style: { bl: 1, it: 0, ff: 'Calibri', fs: 11 } }] },
  ],
  [{}, undefined],
])('%j reads back', async (content, cell) => {
  // The old cell holds an error, a formula and a vm attribute, so each case also shows that
  // nothing of the former content is left behind.
  const file = workbookOf({
    sheet: '<sheetData><row><c t="e" vm="1"><f>X()</f><v>#VALUE!</v></c></row></sheetData>',
    calcChain: '<c r="A1" i="1"/>',
  })
  const { sheet, text } = await save(file, { cells: [{ ...at('A1'), content }] })
  expect(sheet.cellData[0]![0]).toEqual(cell)
  expect(text()).not.toContain('vm=')
  // The chain has to go from both the content types and the relationships, as either would still
  // name a part that is gone.
  expect(text('[Content_Types].xml') + text('xl/_rels/workbook.xml.rels')).not.toContain(
    'calcChain',
  )
})

// The file uses things that Style has no property for, such as the scheme, the tint, the
// protection and an unknown attribute. They must come through a change of other properties.
test("a format is the cell's own with only the changed properties replaced", async () => {
  const file = await workbookOf({
    sheet: '<sheetData><row><c s="1" t="s"><v>0</v></c><c s="1"/><c s="1"/></row></sheetData>',
    sharedStrings: '<si><t>a</t></si>',
    styles:
      '<fonts count="1"><font><sz val="11"/><color theme="4" tint="0.4"/><name val="等线"/><scheme val="minor"/></font></fonts>' +
      '<borders count="1"><border><left style="thin"><color theme="5"/></left><right/></border></borders>' +
      '<cellXfs count="2"><xf/><xf numFmtId="14" odd="1"><alignment indent="2"/><protection locked="0"/></xf></cellXfs>' +
      '<dxfs><dxf><numFmt numFmtId="170" formatCode="0.0"/></dxf></dxfs>',
  })
  const own = (await readWorkbook(file)).styles[1]!
  // Changes weight, horizontal alignment and the top border, while the left border and the indent
  // have to stay.
  const bold = { ...own, bl: 1, ht: 2, bd: { ...own.bd, t: { s: 8, cl: { rgb: '#f00' } } } }
  const other = { ...own, ff: 'Arial', n: { pattern: '0.000' }, bg: { rgb: 'rgb(0, 128, 255)' } }
  // A1 and B1 get the same wish and must share one new style.
  const { bytes, text } = await save(file, {
    cells: [bold, bold, other].map((style, column) => ({ row: 0, column, style })),
  })

  expect(await changedParts(file, bytes)).toEqual(['xl/styles.xml', SHEET])
  // The file has styles 0 and 1, so the new ones are 2 and 3. The value and type of A1 are
  // untouched, as only a style was given.
  expect(text()).toContain('<c s="2" t="s" r="A1"><v>0</v></c><c s="2" r="B1"/><c s="3" r="C1"/>')
  // The new format is 171, because the conditional format already uses 170. Fills count 3, as the
  // two that must come first were missing. The font that becomes Arial loses its scheme, while the
  // bold one keeps it. The colour 0, 128, 255 is written as FF0080FF, and the new xf keeps its odd
  // attribute, indent and protection.
  for (const xml of [
    '<numFmts count="1"><numFmt numFmtId="171" formatCode="0.000"/></numFmts><fonts count="3">',
    '<font><b/><sz val="11"/><color theme="4" tint="0.4"/><name val="等线"/><scheme val="minor"/></font>',
    '<name val="Arial"/></font></fonts><fills count="3">',
    '<fgColor rgb="FF0080FF"/>',
    '<color theme="5"/></left><right/><top style="medium"><color rgb="FFFF0000"/></top></border>',
    '<cellXfs count="4">',
    '<xf numFmtId="14" odd="1" fontId="1" applyFont="1" borderId="1" applyBorder="1" applyAlignment="1"><alignment indent="2" horizontal="center"/><protection locked="0"/></xf>',
  ])
    expect(text('xl/styles.xml')).toContain(xml)
})

// The first row and some cells have no r, so their places follow from the order: the cell after B4
// is C4. The prefix checks that elements are found by their local name.
test('new cells, rows and columns find their places, also under a prefix and without numbers', async () => {
  const xml =
    '<x:dimension ref="A1:B4"/><x:cols><x:col min="1" max="5" width="20" style="1"/></x:cols><x:sheetData>' +
    '<x:row spans="1:2"><x:c><x:v>1</x:v></x:c><x:c><x:v>2</x:v></x:c></x:row>' +
    '<x:row r="4"><x:c r="B4"><x:v>3</x:v></x:c><x:c><x:v>4</x:v></x:c></x:row></x:sheetData><x:pageMargins/>'
  const file = workbookOf({
    sheet: '',
    styles: '<cellXfs><xf/><xf numFmtId="9"/></cellXfs>',
    parts: { [SHEET]: `<x:worksheet xmlns:x="${MAIN}">${xml}</x:worksheet>` },
  })
  // The cells are given out of order on purpose, and A4 has to land before a cell that exists.
  const { sheet, text } = await save(file, {
    cells: ['G9', 'A4', 'C4', 'D1', 'A2'].map(name => ({ ...at(name), content: { value: name } })),
    rows: [{ index: 2, size: 40 }],
    columns: [
      { index: 2, size: 70 },
      { index: 6, size: 35 },
    ],
    merges: [range('A6:B7')],
  })
  const values = Object.values(sheet.cellData).map(row => Object.values(row).map(cell => cell.v))
  // The old 4 without a number was in C4 and is replaced, not doubled. Row 3 got only a height, so
  // it has no cells here.
  expect(values).toEqual([[1, 2, 'D1'], ['A2'], ['A4', 3, 'C4'], ['G9']])
  expect(sheet.rowData[2]).toEqual({ h: 40, ia: 0 })
  // One col element covered the columns 1 to 5. Resizing the third must split it, with the others
  // keeping 140 pixels.
  expect([1, 2, 3, 4, 6].map(index => sheet.columnData[index]!.w)).toEqual([140, 70, 140, 140, 35])
  // A2 is new and takes the style of its column.
  expect(sheet.cellData[1]![0]!.s).toBe('1')
  // New elements are written without a prefix, so the root must declare the namespace as the
  // default one too.
  expect(text()).toContain(`xmlns="${MAIN}"`)
  expect(text()).toContain('ref="A1:G9"')
  expect(text()).toContain(
    '<mergeCells count="1"><mergeCell ref="A6:B7"/></mergeCells><x:pageMargins/>',
  )
  // The row said 1:2, which no longer holds once D1 is added.
  expect(text()).not.toContain('spans')
})

test('a cell that comes to show another address leads there, and a cleared one keeps its own', async () => {
  const cases: [ref: string, old: string, content: Content, target: string][] = [
    ['A1', 'mailto:info@firma.de', { value: 'andré@firma.com' }, 'mailto:andré@firma.com'],
    ['A2', 'mailto:info@firma.de', { value: 'info@firma.d' }, 'mailto:info@firma.de'],
    ['A3', 'https://a.example/', { value: 'our new site' }, 'https://a.example/'],
    ['A4', 'https://a.example/', { value: 'info@firma.de' }, 'mailto:info@firma.de'],
    ['A5:B5', 'mailto:a@b.de', { runs: [{ text: 'c@b.' }, { text: 'de' }] }, 'mailto:c@b.de'],
    ['A6:B6', 'mailto:a@b.de', { value: 'c@b.de' }, 'mailto:a@b.de'],
    ['A7', 'mailto:a@b.de', { formula: '=A1', value: 'c@b.de' }, 'mailto:a@b.de'],
    ['A8', 'mailto:a@b.de', {}, 'mailto:a@b.de'],
  ]
  const links = cases.map(([ref], at) => `<hyperlink ref="${ref}" r:id="rId${at + 1}"/>`)
  const sheet = `<sheetData/><mergeCells><mergeCell ref="A5:B5"/></mergeCells><hyperlinks>${links.join('')}</hyperlinks>`
  const rels = 'xl/worksheets/_rels/sheet1.xml.rels'
  const targets = relationships(...cases.map(([, old]): [string, string] => ['hyperlink', old]))
  // The targets lie outside the package, which the fixture doesn't mark by itself.
  const parts = { [rels]: targets.replaceAll('"/>', '" TargetMode="External"/>') }
  const cells = cases.map(([ref, , content]) => ({ ...at(ref), content }))
  const { text } = await save(workbookOf({ sheet, parts }), { cells })
  const found = Array.from(text(rels).matchAll(/Target="(.*?)"/g), ([, target]) => target)
  expect(found).toEqual(cases.map(([, , , target]) => target))
  // Only the targets in the relationships change; the list in the sheet keeps its refs and ids.
  expect(text()).toContain(`<hyperlinks>${links.join('')}</hyperlinks>`)
})

test('the copy of a link leads to the same address, also when its source is cleared', async () => {
  const sheet = `<sheetData><row r="1"><c r="A1" t="str"><v>Shop</v></c><c r="B1" t="str"><v>b@b.de</v></c></row></sheetData>
    <hyperlinks><hyperlink ref="A1" r:id="rId1"/><hyperlink ref="B1" r:id="rId2"/></hyperlinks><pageMargins/>`
  const rels = 'xl/worksheets/_rels/sheet1.xml.rels'
  const targets = relationships(['hyperlink', 'mailto:a@a.de'], ['hyperlink', 'mailto:b@b.de'])
  const parts = { [rels]: targets.replaceAll('"/>', '" TargetMode="External"/>') }
  const file = await workbookOf({ sheet, parts })
  const copy = (cell: string, value: string, link: string) => ({
    ...at(cell),
    content: { value },
    link,
  })
  const copies = [
    copy('B1', 'Shop', 'mailto:a@a.de'),
    copy('A3', 'new@b.de', 'mailto:b@b.de'),
    copy('A4', 'Totals', "#'R & D'!A1"),
  ]
  const linksIn = (sheets: Sheet[]) =>
    sheets.map(({ cellData }) =>
      Object.values(cellData).flatMap(row => Object.values(row).map(cell => cell.custom?.link)),
    )
  const bytes = await writeWorkbook(file, {
    sheets: [
      { id: 'sheet-1', cells: [{ ...at('A1'), content: {} }, ...copies] },
      { id: 'new', newName: 'New', cells: copies },
    ],
  })
  const addresses = ['mailto:a@a.de', 'mailto:new@b.de', "#'R & D'!A1"]
  expect(linksIn((await readWorkbook(file)).sheets)).toEqual([['mailto:a@a.de', 'mailto:b@b.de']])
  // Cleared A1 has no cell any more, so the reader gives three links, in the old sheet and in the
  // new one alike.
  expect(linksIn((await readWorkbook(bytes)).sheets)).toEqual([addresses, addresses])
  const saved = await partsOf(bytes)
  // Three targets serve four links, as the one to a place in the workbook needs none. The fourth
  // link is that of A1, which stays though its cell is empty.
  expect(String(saved[rels]).match(/Target="/g)).toHaveLength(3)
  expect(String(saved[SHEET])).toMatch(
    /<hyperlinks>(<hyperlink [^>]*>){4}<\/hyperlinks><pageMargins/,
  )
})

// The expected text is the old one with a single number replaced, so any other difference in the
// 5000 rows fails.
test('a change deep in a large sheet leaves the other rows as they are', async () => {
  const file = await largeWorkbook(5000)
  const { text } = await save(file, { cells: [{ ...at('C400'), content: { value: -1 } }] })
  const before = String((await partsOf(file))[SHEET])
  expect(text()).toBe(before.replace(/(?<=<c r="C400"><v>)\d+/, '-1'))
})

// Rows 2 to 5000 exist with even numbers only. The changed cells lie far from rows 1000 and 2000,
// where the formulas start, so a writer that parses only the rows nearby would miss them.
test('a change far below the start of a shared or array formula still finds it', async () => {
  const starts: Record<number, string> = {
    1000: '<c r="B1000"><f t="shared" si="0" ref="B1000:B4000">A1000</f></c>',
    2000: '<c r="B2000"><f t="shared" si="0"/></c><c r="C2000"><f t="array" ref="C2000:C4000">1</f></c>',
  }
  const rows = Array.from({ length: 2500 }, (_, index) => 2 * index + 2).map(row => {
    const member = row > 1000 && row <= 4000 ? `<c r="B${row}"><f t="shared" si="0"/></c>` : ''
    return `<row r="${row}"><c r="A${row}"><v>${row}</v></c>${starts[row] ?? member}</row>`
  })
  const file = await workbookOf({
    sheet: `<dimension ref="A2:C5000"/><sheetData>${rows.join('')}</sheetData>`,
  })
  const set = (cell: string) => save(file, { cells: [{ ...at(cell), content: { value: 1 } }] })

  // Row 3900 has no cell in column C, but the array covers C2000:C4000, so the change must still
  // fail.
  await expect(set('C3900')).rejects.toThrow('arrayFormula')
  const { sheet, text } = await set('B3900')
  // Overwriting one member dissolves the whole shared formula, and B2000 gets its own text,
  // =A2000.
  expect([text().includes('shared'), sheet.cellData[1999]![1]!.f]).toEqual([false, '=A2000'])
  // Row 4501 is odd and so not in the file. It lies within A2:C5000, so the dimension stays, and
  // without the new row the others are as before.
  const added = await set('A4501')
  expect(added.text()).toContain('<dimension ref="A2:C5000"/>')
  expect(added.text().replace(/<row r="4501">.*?<\/row>/, '')).toContain(rows.join(''))
  expect(added.sheet.cellData[4500]![0]!.v).toBe(1)
})

// A part named sheet2.xml is there although no sheet uses it. It must not be overwritten, so the
// new sheets get the numbers 3 and 4.
test('new sheets get parts and ids of their own, and styles where the file has none', async () => {
  const file = await workbookOf({
    sheet: '<sheetData/>',
    parts: { 'xl/worksheets/sheet2.xml': '<left/>' },
  })
  const cells = [{ ...at('B2'), content: { value: 1 }, style: { bl: 1 } }]
  const added = [
    { id: 'x', newName: '新 & 表', cells },
    { id: 'y', newName: 'Empty' },
  ]
  const bytes = await writeWorkbook(file, { sheets: added })
  const { sheets, styles } = await readWorkbook(bytes)
  expect(sheets.map(sheet => sheet.name)).toEqual(['Data', '新 & 表', 'Empty'])
  // The file had no styles part, so reading a bold style back shows that one was added and linked.
  expect(styles[sheets[1]!.cellData[1]![1]!.s!]).toMatchObject({ bl: 1 })
  const parts = await partsOf(bytes)
  expect(String(parts['xl/worksheets/sheet2.xml'])).toBe('<left/>')
  expect(String(parts['xl/workbook.xml']).match(/(?<=sheetId=")\d/g)).toEqual(['1', '3', '4'])
})

// The first entry is a piece of the expected message. The two merges share E1, half a row is no
// row, and 32,768 characters are one more than a cell can hold.
test.each<[string, Omit<SheetChange, 'id'>]>([
  ['arrayFormula', { cells: [{ ...at('G5'), content: { value: 1 } }] }],
  ['tableHeader', { cells: [{ ...at('A2'), content: {} }] }],
  ['overlaps', { merges: [range('A1:E1'), range('E1:F1')] }],
  ['valid name', { newName: '销售' }],
  ['valid name', { newName: 'a/b' }],
  ['no sheet has', { cells: [{ row: 0.5, column: 0, content: {} }] }],
  ['longer', { cells: [{ ...at('C3'), content: { value: 'x'.repeat(32_768) } }] }],
])('a draft that would damage the file fails: %s', async (message, change) => {
  await expect(save(SAMPLE, change)).rejects.toThrow(message)
})

test('a draft without changes gives the very bytes', async () => {
  // toBe asks for the same array and not an equal one, so nothing may be unpacked and packed
  // again.
  expect((await save(SAMPLE, { cells: [], results: [] })).bytes).toBe(SAMPLE)
})
