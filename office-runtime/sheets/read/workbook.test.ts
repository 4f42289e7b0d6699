import fs from 'node:fs'
import { expect, test } from 'vitest'
import { refusalOf } from '../rules'
import { MAIN, OFFICE, relationships, workbookOf } from '../workbooks.fixture'
import { parseRange } from './address'
import { readWorkbook } from './workbook'

const SAMPLE = new Uint8Array(fs.readFileSync(new URL('../samples/sample.xlsx', import.meta.url)))
const range = (text: string) => parseRange(text)!
const read = async (...contents: Parameters<typeof workbookOf>) =>
  readWorkbook(await workbookOf(...contents))

test("another program's workbook is read with all that it shows", async () => {
  const { sheets, styles, names, tables, pictures } = await readWorkbook(SAMPLE)
  const [sales, pivot] = sheets
  expect(sales).toMatchObject({
    name: '销售',
    freeze: { ySplit: 2, startRow: 2, startColumn: -1 },
    mergeData: [range('A1:E1')],
    rowData: { 0: { h: 42, ia: 0 } },
    cellData: { 2: { 6: { f: '=C3:C6*2', ref: 'G3:G6' } }, 5: { 4: { f: '=C6*D6', v: 480 } } },
    conditionalFormats: [
      { rule: { operator: 'greaterThan', value: 100, style: { bg: { rgb: '#C6EFCE' } } } },
    ],
    drawings: [
      { kind: 'chart', chart: { title: '各产品金额' }, from: { row: 13, column: 0 } },
      { kind: 'picture', picture: Object.keys(pictures)[0] },
      { kind: 'frame', what: 'shape', text: '内部资料' },
    ],
  })
  expect(styles[sales!.cellData[1]![0]!.s!]).toMatchObject({ bl: 1, bg: { rgb: '#4472C4' }, ht: 2 })
  expect(names).toMatchObject([{ name: '税率', formula: '=销售!$B$11' }])
  expect(tables).toMatchObject([{ name: 'Sales', range: range('A2:E6') }])
  expect(['C3:E6', 'A1:B2', 'G5'].map(text => refusalOf(sales!, range(text)))).toEqual([
    undefined,
    'tableHeader',
    'arrayFormula',
  ])
  expect(refusalOf(pivot!, range('B3'))).toBe('pivotTable')
})

test.each([
  ['<c t="s"><v>0</v></c>', { v: '東京', t: 1 }],
  ['<c t="s"><v>1</v></c>', { v: 'ab', runs: [{ text: 'a' }, { text: 'b', style: { bl: 1 } }] }],
  ['<c t="inlineStr"><is><t>a_x000D_\n_x005F_x0041_</t></is></c>', { v: 'a\r\n_x0041_' }],
  [
    '<c t="inlineStr"><is><t><![CDATA[<row></sheetData>]]></t></is></c>',
    { v: '<row></sheetData>' },
  ],
  ['<c t="str"><f>"007"</f><v>007</v></c>', { v: '007', t: 1, f: '="007"' }],
  ['<c t="e"><f>_xlfn.IFS(0,1)</f><v>#N/A</v></c>', { v: '#N/A', f: '=IFS(0,1)' }],
  ['<c t="b"><v>1</v></c>', { v: 1, t: 3 }],
  ['<c t="d"><v>2024-03-15T12:00:00</v></c>', { v: 45366.5, t: 2 }],
])('the cell %s', async (xml, cell) => {
  const sharedStrings =
    '<si><t>東京</t><rPh sb="0" eb="2"><t>トウキョウ</t></rPh></si>' +
    '<si><r><t>a</t></r><r><rPr><b/></rPr><t>b</t></r></si>'
  const { sheets } = await read({
    sheet: `<sheetData><row>${xml}</row></sheetData>`,
    sharedStrings,
  })
  expect(sheets[0]!.cellData[0]![0]).toMatchObject(cell)
})

test('the 1904 system, data tables and protection are known', async () => {
  const { is1904, isStructureLocked, sheets } = await read({
    settings: '<workbookPr date1904="1"/><workbookProtection lockStructure="1"/>',
    styles: '<cellXfs><xf/><xf><protection locked="0"/></xf></cellXfs>',
    sheet: `<cols><col min="2" max="2" style="1"/></cols><sheetData><row><c t="d"><v>1904-01-03</v></c><c/></row>
      <row r="5"><c r="B5" s="1"><f t="dataTable" ref="B5:B6" r1="A1"/><v>3</v></c></row></sheetData><sheetProtection sheet="1"/>`,
  })
  expect([is1904, isStructureLocked, sheets[0]!.cellData[0]![0]!.v]).toEqual([true, true, 2])
  expect(['A1', 'B1', 'B2:B4', 'B6'].map(text => refusalOf(sheets[0]!, range(text)))).toEqual([
    'protected',
    'protected',
    undefined,
    'dataTable',
  ])
})

test('a chart sheet is a protected sheet, and a hidden sheet is never the active one', async () => {
  const { sheets, activeSheetId } = await read({
    sheet: '<sheetData/>',
    parts: {
      'xl/workbook.xml': `<workbook xmlns="${MAIN}" xmlns:r="${OFFICE}"><sheets><sheet name="a" sheetId="1" state="veryHidden" r:id="rId1"/><sheet name="b" sheetId="2" r:id="rId2"/></sheets></workbook>`,
      'xl/_rels/workbook.xml.rels': relationships(
        ['worksheet', 'worksheets/sheet1.xml'],
        ['chartsheet', 'c.xml'],
      ),
      'xl/c.xml': `<chartsheet xmlns="${MAIN}"/>`,
    },
  })
  expect([sheets[0]!.hidden, activeSheetId]).toEqual([2, sheets[1]!.id])
  expect(refusalOf(sheets[1]!, range('A1'))).toBe('protected')
})

test('a rule for whole columns covers no more cells than the grid can work out', async () => {
  const rule = '<cfRule type="expression" priority="1"><formula>$C1=3</formula></cfRule>'
  const { sheets } = await read({
    sheet: `<sheetData><row r="1000000"><c><v>1</v></c></row></sheetData>
      <conditionalFormatting sqref="A1:J1048576">${rule}</conditionalFormatting>`,
  })
  expect(sheets[0]!.conditionalFormats[0]!.ranges).toEqual([range('A1:J50000')])
})

test("a table's own column is read with the table's name, as Excel writes it", async () => {
  const cells = ['SUBTOTAL(109,[Net])+N("[Net]")', '[@Net]*2'].map(text => `<c><f>${text}</f></c>`)
  const { sheets } = await read({
    sheet: `<sheetData><row>${cells.join('')}<c><f>[1]Far!A1</f></c></row></sheetData>`,
    parts: {
      'xl/worksheets/_rels/sheet1.xml.rels': relationships(['table', '../tables/table1.xml']),
      'xl/tables/table1.xml': `<table xmlns="${MAIN}" name="Sales" ref="A1:C1"/>`,
    },
  })
  const formulas = Object.values(sheets[0]!.cellData[0]!).map(cell => cell.f)
  expect(formulas).toEqual(['=SUBTOTAL(109,Sales[Net])+N("[Net]")', '=Sales[@Net]*2', '=[1]Far!A1'])
})

test('a note is read with its text, and a conversation with all its messages', async () => {
  const note = (ref: string, text: string) =>
    `<comment ref="${ref}"><text><r><t>${text}</t></r><r><t>!</t></r></text></comment>`
  const message = (text: string) =>
    `<threadedComment ref="C3"><text>${text}</text></threadedComment>`
  const { sheets } = await read({
    sheet: '<sheetData/>',
    parts: {
      'xl/worksheets/_rels/sheet1.xml.rels': relationships(
        ['comments', '../comments1.xml'],
        ['threadedComment', '../threadedComments/threadedComment1.xml'],
      ),
      'xl/comments1.xml': `<comments xmlns="${MAIN}"><commentList>${note('A2', '核对')}${note('C3', 'Update Excel')}</commentList></comments>`,
      'xl/threadedComments/threadedComment1.xml': `<ThreadedComments>${message('为什么？')}${message('已改')}</ThreadedComments>`,
    },
  })
  expect(sheets[0]!.notes).toEqual([
    { row: 1, column: 0, text: '核对!' },
    { row: 2, column: 2, text: '为什么？\n\n已改' },
  ])
})

test('a sheet with as many links as Excel allows is read', async () => {
  const links = Array<[string, string]>(65_530).fill(['hyperlink', 'https://example.com/'])
  const parts = { 'xl/worksheets/_rels/sheet1.xml.rels': relationships(...links) }
  expect(await read({ sheet: '<sheetData/>', parts })).toHaveProperty('sheets.length', 1)
})

test.each([
  ['corrupted', { sheet: '<sheetData><row r="2"/><row r="1"/></sheetData>' }],
  ['corrupted', { sheet: '<sheetData><row><c></row></sheetData>' }],
  ['corrupted', { sheet: '<sheetData><row><c r="ZZZ1"/></row></sheetData>' }],
  ['type_mismatch', { sheet: '', parts: { 'xl/workbook.xml': '<document/>' } }],
])('a damaged workbook fails as %s', async (code, contents) => {
  await expect(read(contents)).rejects.toMatchObject({ code })
})

test.each([
  ['reservationPassword="CC3D"', 'protected'],
  ['readOnlyRecommended="1"', undefined],
])('a workbook that is shared with %s is %s', async (how, refusal) => {
  const book = await read({ sheet: '<sheetData/>', settings: `<fileSharing ${how}/>` })
  expect(refusalOf(book.sheets[0]!, range('A1'))).toBe(refusal)
  expect(book.isStructureLocked).toBe(!!refusal)
})

test.each([
  ['<f>SUM(A2:A3)+Twice</f>', ['SUM', 'ODD']],
  ['<f t="array" ref="A1">SUM(A2:A3*2)</f>', ['SUM']],
  ['<f>SUM(A2:A3*2)</f>', undefined],
  ['<f>[1]Other!A1</f>', undefined],
])('the formula %s needs the functions %j', async (formula, needed) => {
  const { neededFunctions } = await read({
    sheet: `<sheetData><row><c>${formula}</c></row></sheetData>`,
    names: '<definedNames><definedName name="Twice">ODD(2)</definedName></definedNames>',
  })
  expect(neededFunctions).toEqual(needed)
})
