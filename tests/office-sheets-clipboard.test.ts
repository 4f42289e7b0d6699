/** What is copied in the sheets editor, and what is pasted there, in the running client. */
import { describe, expect, test } from 'vitest'
import {
  cellsOf,
  FORMATS,
  VALUES,
  workbookOfFormats,
} from '../office-runtime/sheets/formats.fixture.ts'
import type { Workbook } from '../office-runtime/sheets/model.ts'
import { readWorkbook } from '../office-runtime/sheets/read/workbook.ts'
import { relationships, workbookOf } from '../office-runtime/sheets/workbooks.fixture.ts'
import { shareClient } from './client.ts'
import { connectAgent, type Payload } from './editor-agent.ts'
import { selectCells, showOffice } from './office.ts'
import { shareWorkbook } from './office-own-sheets.ts'

const EDITOR = /modules\/\w+\/renderer\/index\.html/
const LAST_CELL = `${String.fromCharCode(64 + Object.keys(VALUES).length)}${FORMATS.length}`
const DAYS_TO_1904 = 1462

const { workspace, client } = await shareClient({ platform: 'win32', signedIn: true })
const office = await showOffice(workspace, client)
const agent = await connectAgent(workspace)

/** As the system's Edit menu does. */
const choose = (command: 'copy' | 'paste') =>
  client.evaluate(
    ({ webContents }, { address, command }) =>
      webContents
        .getAllWebContents()
        .find(one => address.test(one.getURL()))!
        [command](),
    { address: EDITOR, command },
  )

const speak = (locale: string) =>
  client.evaluate(({ app }, locale) => {
    app.getLocale = () => locale
  }, locale)

async function save(doc: Awaited<ReturnType<typeof open>>) {
  await expect.poll(doc.isDirty).toBe(true)
  expect(await doc.save()).toBe(true)
  return doc.saved()
}

/** The cells below, in their place. */
const copyBelow = ({ sheets: [sheet], ...book }: Workbook): Workbook => {
  const cellData = FORMATS.map((_, row) => sheet!.cellData[row + FORMATS.length] ?? {})
  return { ...book, sheets: [{ ...sheet!, cellData }] }
}

/** A cell as `cellsOf` describes it, where dates count from another day. */
function moveDate(cell: string, days: number): string {
  const [, value, pattern = ''] = /^number \| ([\d.]+) \| ([^=].*)$/.exec(cell) ?? []
  const isDate = /[yd]|mmm|aaa/.test(pattern.replace(/"[^"]*"|\[[^\]]*\]/g, ''))
  if (!isDate || Number(value) + days < 0) return cell
  return `number | ${Number(value) + days} | ${pattern}`
}

const open = (name: string, content: string | Uint8Array) => openFile(office.write(name, content))

async function openFile(file: string) {
  const doc = await office.open(file)
  const read = (range: string) => agent.call('sheet_read', { fileId: doc.viewId, range })
  return {
    ...doc,
    saved: () => readWorkbook(new Uint8Array(doc.read())),
    values: async (range: string) =>
      (await read(range)).cells.flat().map((cell: Payload) => cell.value),

    paste: (data: Record<string, string>) =>
      doc.editor.run(`{
        const clipboardData = new DataTransfer()
        for (const entry of ${JSON.stringify(Object.entries(data))}) clipboardData.setData(...entry)
        document.activeElement.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true }))
      }`),
  }
}

test.each([
  { language: 'en-US', from1904: true },
  { language: 'zh-CN', from1904: false },
])(
  'in $language, cells of all formats arrive as they are, also in a workbook with another calendar',
  async ({ language, from1904 }) => {
    await speak(language)
    const source = await workbookOfFormats({ is1904: from1904 })
    const expected = cellsOf(await readWorkbook(new Uint8Array(source)))
    const doc = await open('formats.xlsx', source)
    await selectCells(doc, `A1:${LAST_CELL}`)
    await doc.press('c', ['control'])
    await selectCells(doc, `A${FORMATS.length + 1}`)
    await choose('paste')
    const saved = await save(doc)
    expect(cellsOf(saved)).toEqual(expected)
    expect(cellsOf(copyBelow(saved))).toEqual(expected)

    const settings = `<workbookPr date1904="${Number(!from1904)}"/>`
    const other = await open('other.xlsx', await workbookOf({ settings, sheet: '<sheetData/>' }))
    await selectCells(other, 'A1')
    await choose('paste')
    const days = from1904 ? DAYS_TO_1904 : -DAYS_TO_1904
    const moved = Object.entries(expected).map(([name, cell]) => [name, moveDate(cell, days)])
    expect(cellsOf(await save(other))).toEqual(Object.fromEntries(moved))
  },
)

test('a copied formula that needs a name or a sheet of its own workbook leaves its value in another one', async () => {
  const names = '<definedNames><definedName name="Price">Data!$A$1</definedName></definedNames>'
  const formulas = ['Price*2', 'Data!A1*2', 'A1*2'].map(formula => `<f>${formula}</f><v>6</v>`)
  const cells = ['<v>3</v>', ...formulas]
  const sheet = `<sheetData><row>${cells.map(cell => `<c>${cell}</c>`).join('')}</row></sheetData>`
  const doc = await open('names.xlsx', await workbookOf({ sheet, names }))
  await selectCells(doc, 'A1:D1')
  await choose('copy')
  await selectCells(doc, 'A2') // what is copied is on the clipboard by now
  const pasteInto = async (target: Awaited<ReturnType<typeof open>>) => {
    await selectCells(target, 'A2')
    await choose('paste')
    const pasted = Object.values((await save(target)).sheets[0]!.cellData[1]!)
    return pasted.map(({ v, f = v }) => f)
  }
  const other = await open('other.xlsx', await workbookOf({ sheet: '<sheetData/>', names }))
  expect(await pasteInto(other)).toEqual([3, 6, 6, '=A2*2'])
  const same = await openFile(doc.file)
  expect(await pasteInto(same)).toEqual([3, '=Price*2', '=Data!A2*2', '=A2*2'])
})

test('copied and filled cells keep the addresses of their links, also when the old cells are emptied', async () => {
  const [shop, mail] = ['https://shop.example/', 'mailto:office@shop.example']
  const cells = ['Our shop', 'Write to us', 'Plain'].map(words => `<c t="str"><v>${words}</v></c>`)
  const links = ['A1', 'B1'].map((ref, at) => `<hyperlink ref="${ref}" r:id="rId${at + 1}"/>`)
  const sheet = `<sheetData><row>${cells.join('')}</row></sheetData><hyperlinks>${links.join('')}</hyperlinks>`
  const targets = relationships(['hyperlink', shop], ['hyperlink', mail])
  const parts = {
    'xl/worksheets/_rels/sheet1.xml.rels': targets.replaceAll('"/>', '" TargetMode="External"/>'),
  }
  const doc = await open('links.xlsx', await workbookOf({ sheet, parts }))
  await selectCells(doc, 'A1:B1')
  await choose('copy')
  await selectCells(doc, 'A3')
  await choose('paste')
  await selectCells(doc, 'B3:B5')
  await doc.press('d', ['control'])
  await expect.poll(() => doc.values('B5')).toEqual(['Write to us'])
  await selectCells(doc, 'C1')
  await choose('copy')
  await selectCells(doc, 'B5')
  await choose('paste')
  await expect.poll(() => doc.values('B5')).toEqual(['Plain'])
  await selectCells(doc, 'A1:B1')
  await doc.press('Delete')
  await selectCells(doc, 'B1')
  await doc.type('Another shop')
  await doc.press('Enter')
  const { cellData } = (await save(doc)).sheets[0]!
  const linksIn = (row: number) => Object.values(cellData[row] ?? {}).map(cell => cell.custom?.link)
  const none = undefined
  expect([0, 2, 3, 4].map(linksIn)).toEqual([[none, none], [shop, mail], [mail], [none]])
})

test('the menu of a csv file cuts cells, which can then be pasted', async () => {
  const csv = await open('menu.csv', '007,x\n')
  await selectCells(csv, 'A1:B1')
  await csv.editor.run(`document.querySelector('.cell-menu').showPopover()`)
  await csv.click('.cell-menu:popover-open button:nth-child(2)')
  await expect.poll(() => csv.values('A1:B1')).toEqual([null, null])
  await selectCells(csv, 'A2')
  await choose('paste')
  await expect.poll(() => csv.values('A1:B2')).toEqual([null, null, '007', 'x'])
})

test('in a csv file, copies fill a selection into which they fit, unless it is a whole column', async () => {
  const csv = await open('fill.csv', 'a,b\n')
  const copy = async (from: string, to: string) => {
    await selectCells(csv, from)
    await choose('copy')
    await selectCells(csv, to)
    await choose('paste')
  }
  await copy('A1:B1', 'A2:D3')
  await expect.poll(() => csv.values('A2:D3')).toEqual([...'abababab'])
  await copy('A1:B1', 'F1:H1')
  await selectCells(csv, 'A200') // the grid gets more rows
  await copy('A1', 'I1:I200')
  await expect
    .poll(() => csv.values('F1:I2'))
    .toEqual(['a', 'b', null, 'a', ...Array(4).fill(null)])
})

test('in a csv file a copied formula calculates with the row that it is pasted into, also after a row was inserted', async () => {
  await speak('en-US')
  const csv = await open('sums.csv', '2,3\n4,5\n6,7\n')
  const formulas = async (range: string) =>
    (await agent.call('sheet_read', { fileId: csv.viewId, range })).cells
      .flat()
      .map((cell: Payload) => cell.formula ?? cell.value)
  await selectCells(csv, 'C1')
  await csv.type('=A1*B1/$A$3')
  await csv.press('Enter')
  await selectCells(csv, 'C1')
  await csv.press('c', ['control'])
  await selectCells(csv, 'C2:C3')
  await csv.press('v', ['control'])
  await expect.poll(() => formulas('C2:C3')).toEqual(['=A2*B2/$A$3', '=A3*B3/$A$3'])
  await csv.press('v', ['control', 'shift'])
  await expect.poll(() => formulas('C2:C3')).toEqual([1, 1])

  await selectCells(csv, 'A1:C1')
  await csv.press('c', ['control'])
  await csv.click('[aria-label="Insert row above"]')
  await csv.press('v', ['control'])
  await expect.poll(() => formulas('A1:C2')).toEqual([2, 3, '=A1*B1/$A$4', 2, 3, '=A2*B2/$A$4'])
  // To the left, the formula would refer to cells beyond the sheet.
  await selectCells(csv, 'C1')
  await csv.press('c', ['control'])
  await selectCells(csv, 'A5')
  await csv.press('v', ['control'])
  await expect.poll(() => formulas('A5')).toEqual([1])
  await selectCells(csv, 'C5')
  await csv.paste({ 'text/plain': '=A1*B1' })
  await expect.poll(() => csv.values('C5')).toEqual(['=A1*B1'])
})

test('codes that are copied from a csv file stay as they are in a workbook, and its amounts count', async () => {
  const csv = await open('codes.csv', '01067,12.50,03-1,1E5\n')
  const copies: Record<string, unknown[]> = {
    'A1:D1': ['01067', 12.5, '03-1', '1E5'],
    C1: ['03-1'],
  }
  for (const [range, copied] of Object.entries(copies)) {
    await selectCells(csv, range)
    await choose('copy')
    const book = await open('codes.xlsx', await workbookOf({ sheet: '<sheetData/>' }))
    await selectCells(book, 'A1')
    await choose('paste')
    const row = Object.values((await save(book)).sheets[0]!.cellData[0]!)
    expect(row.map(({ v }) => v)).toEqual(copied)
  }
})

describe('on a sheet of its own', () => {
  const date = '<numFmts><numFmt numFmtId="164" formatCode="dd/mm/yyyy"/></numFmts>'
  const formats = '<xf/><xf numFmtId="2"/><xf numFmtId="49"/><xf numFmtId="164"/>'
  const testOnSheet = shareWorkbook(open, `${date}<cellXfs>${formats}</cellXfs>`)

  testOnSheet(
    "menus copy and cut as the keys do: cells, and in a cell's editor its marked text",
    '<sheetData><row><c t="inlineStr"><is><t>one two</t></is></c></row></sheetData>',
    async doc => {
      await selectCells(doc, 'A1')
      await choose('copy')
      await selectCells(doc, 'B1')
      await choose('paste')
      await expect.poll(() => doc.values('B1')).toEqual(['one two'])
      await doc.press('F2')
      for (const _ of 'two') await doc.press('Left', ['shift'])
      await choose('copy')
      await doc.press('Enter')
      await selectCells(doc, 'C1')
      await choose('paste')
      await expect.poll(() => doc.values('A1:C1')).toEqual(['one two', 'one two', 'two'])
    },
  )

  testOnSheet(
    "where only the text of copied cells is pasted, it brings their values, and a date's format, and keeps other formats",
    `<sheetData><row><c s="1"><f>10/3</f><v>3.3333333333333335</v></c><c s="3"><v>46086</v></c>
      <c t="inlineStr"><is><t>007</t></is></c></row><row r="3"><c r="B3" s="1"/></row></sheetData>`,
    async doc => {
      await selectCells(doc, 'A1:C1')
      await choose('copy')
      await selectCells(doc, 'A2')
      const shown = '3.33\t05/03/2026\t007'
      await doc.paste({ 'text/plain': shown })
      await expect.poll(() => doc.values('A2:C2')).toEqual([10 / 3, 46086, '007'])
      await selectCells(doc, 'B1')
      await choose('copy')
      await selectCells(doc, 'B3')
      await doc.paste({ 'text/plain': '05/03/2026' })
      await expect.poll(() => doc.values('B3')).toEqual([46086])
      await selectCells(doc, 'A4')
      await doc.paste({ 'text/plain': shown }) // no longer what was copied last
      await expect.poll(() => doc.values('A4')).toEqual([3.33])
      const { sheets, styles } = await save(doc)
      const formatAt = (row: number, column: number) =>
        styles[sheets[0]!.cellData[row]![column]!.s!]?.n?.pattern
      expect([formatAt(1, 1), formatAt(2, 1)]).toEqual(['dd/mm/yyyy', '0.00'])
      for (const _ of ['A4', 'B3', 'A2']) await doc.press('z', ['control'])
      await expect.poll(() => doc.values('A2:C4')).toEqual(Array(9).fill(null))
    },
  )

  testOnSheet(
    'a refused cut copies, so that no older copy is pasted next',
    `<sheetData><row>${['old', 'new'].map(text => `<c t="inlineStr"><is><t>${text}</t></is></c>`).join('')}</row></sheetData>`,
    async doc => {
      await selectCells(doc, 'A1')
      await doc.press('c', ['control'])
      await selectCells(doc, 'B1')
      await doc.press('x', ['control'])
      await expect.poll(() => doc.editor.run('!!document.querySelector(".notice")')).toBe(true)
      await selectCells(doc, 'C1')
      await choose('paste')
      await expect.poll(() => doc.values('A1:C1')).toEqual(['old', 'new', 'new'])
    },
  )

  testOnSheet(
    'merged cells that overlap on a page become one merged cell and a single one',
    '<sheetData/>',
    async doc => {
      await selectCells(doc, 'A1')
      const rows = '<tr><td>a</td><td rowspan=2>b</td></tr><tr><td colspan=2>c</td></tr>'
      await doc.paste({ 'text/html': `<table>${rows}</table>` })
      const { mergeData } = (await save(doc)).sheets[0]!
      expect(mergeData).toEqual([{ startRow: 0, endRow: 1, startColumn: 1, endColumn: 1 }])

      // A page can forge what this editor copies.
      const forged = { value: 5, style: 0, rowSpan: -5, colSpan: 2 }
      const cells = {
        is1904: false,
        names: [],
        rows: [0],
        columns: [0],
        styles: [],
        cells: [forged],
      }
      await selectCells(doc, 'E1')
      await doc.paste({
        'text/html': `<table data-cells='${JSON.stringify(cells)}'><tr><td>5</td></tr></table>`,
      })
      expect((await save(doc)).sheets[0]!.cellData[0]![4]!.v).toBe(5)
    },
  )

  testOnSheet(
    'a pasted page has the lines that it showed, and nothing on the clipboard asks for more cells than it has',
    '<sheetData/>',
    async doc => {
      const page = `<style>b { display: block }</style><b>Prices</b><b>"A" class</b>
      <table><tr><td>7</td><td>8</td></tr></table><b>end</b>`
      const cells = {
        is1904: false,
        names: [],
        rows: [0, 9],
        columns: [0],
        styles: [],
        cells: [{}],
      }
      const cases: [a1: string, seen: unknown[], html: string, text?: string][] = [
        [
          'A1:B4',
          ['Prices', null, '"A" class', null, 7, 8, 'end', null],
          page,
          'Prices\n\n"A" class\n\n7\t8\n\nend',
        ],
        ['C1:C3', ['p', 'q', null], '<div>p</div><ul><li>q</li></ul>'],
        [
          'I1:I3',
          [10, null, 30],
          '<div style="white-space: pre"><div>10</div><br><div>30</div></div>',
          '10\r\n\r\n30',
        ],
        [
          'G1:H4',
          ['Prices:', null, 'May', null, 'Tea\ngreen', 5, 'Milk', 2],
          `<style>p {}</style><style>td {}</style><p>Prices:</p><p>May</p><table><tr><td>Tea<br>green</td><td>5</td></tr>
          <tr><td>Milk</td><td>2</td></tr></table>`,
          'Prices:\n\nMay\n\nTea\ngreen\t5\nMilk\t2',
        ],
        [
          'D1:D2',
          ['wide', null],
          '<table><tr><td colspan=16000 rowspan=65000>wide</td></tr></table>',
        ],
        [
          'E1:E3',
          ['x', 'x', 'x'],
          `<table>${'<tr><td colspan=1000 rowspan=1000>x</td></tr>'.repeat(1000)}</table>`,
          'x\n'.repeat(1000),
        ],
        [
          'F1:F2',
          [5, null],
          `<table data-cells='${JSON.stringify(cells)}'><tr><td>5</td></tr></table>`,
        ],
      ]
      for (const [a1, seen, html, text] of cases) {
        await selectCells(doc, a1.split(':')[0]!)
        await doc.paste({ 'text/html': html, ...(text && { 'text/plain': text }) })
        await expect.poll(() => doc.values(a1)).toEqual(seen)
        await doc.press('z', ['control'])
        await expect.poll(doc.isDirty).toBe(false)
      }
    },
  )

  testOnSheet(
    'a pasted word replaces a half-bold text and one with two lines, and one undo brings each back',
    `<sheetData><row><c t="inlineStr"><is><r><rPr><b/></rPr><t>Te</t></r><r><t>a</t></r></is></c>
      <c t="inlineStr"><is><t>Tea\ngreen</t></is></c></row></sheetData>`,
    async doc => {
      for (const cell of ['A1', 'B1']) {
        await selectCells(doc, cell)
        await doc.paste({ 'text/plain': 'Bread' })
        await expect.poll(() => doc.values(cell)).toEqual(['Bread'])
      }
      const cellsOfRow = async () => Object.values((await save(doc)).sheets[0]!.cellData[0]!)
      expect((await cellsOfRow()).map(({ v, runs }) => runs ?? v)).toEqual(['Bread', 'Bread'])
      for (const _ of ['B1', 'A1']) await doc.press('z', ['control'])
      const [first, second] = await cellsOfRow()
      expect([first!.runs?.map(run => run.text), second!.v]).toEqual([['Te', 'a'], 'Tea\ngreen'])
    },
  )

  testOnSheet(
    'cells that look empty in another program are empty here, but keep their colour; a blank of its own stays',
    '<sheetData><row><c t="inlineStr"><is><t xml:space="preserve"> </t></is></c><c><v>5</v></c></row></sheetData>',
    async doc => {
      await selectCells(doc, 'A1')
      await choose('copy')
      await selectCells(doc, 'F1')
      await choose('paste')
      await expect.poll(() => doc.values('F1')).toEqual([' '])

      await selectCells(doc, 'B1')
      const blanks = ['', '&nbsp;', '<br>', ' ']
      const cells = blanks.map(blank => `<td style="background: #ff0">${blank}</td>`)
      await doc.paste({ 'text/html': `<table><tr>${cells.join('')}</tr></table>` })
      await selectCells(doc, 'A2')
      await doc.type('=B1*2+C1*2+D1*2+E1*2')
      await doc.press('Enter')
      const { sheets, styles } = await save(doc)
      const { cellData } = sheets[0]!
      const pasted = [1, 2, 3, 4].map(column => cellData[0]![column]!)
      expect(pasted.map(({ v, s }) => [v, styles[s!]!.bg?.rgb])).toEqual(
        Array(4).fill([undefined, '#FFFF00']),
      )
      expect(cellData[1]![0]!.v).toBe(0)
    },
  )

  testOnSheet(
    "a pasted table's styles give its cells their formats, but load no file",
    '<sheetData/>',
    async doc => {
      await doc.editor.run(`{
        window.refused = []
        document.addEventListener('securitypolicyviolation', event => refused.push(event.blockedURI))
      }`)
      await selectCells(doc, 'A1')
      await doc.paste({
        'text/html': `<style>@import "file:///styles.css"; td { color: #f00 } .a { mso-number-format: "\\@" }</style>
          <table><tr><td class="a">007</td></tr></table>`,
      })
      const { sheets, styles } = await save(doc)
      const { v, s } = sheets[0]!.cellData[0]![0]!
      expect([v, styles[s!]!.n?.pattern, styles[s!]!.cl?.rgb]).toEqual(['007', '@', '#FF0000'])
      expect(await doc.editor.run('refused')).toEqual(['file'])
    },
  )

  testOnSheet(
    'columns for texts keep the zeros of codes, in all their rows',
    '<cols><col min="2" max="2" width="9" style="2"/></cols><sheetData/>',
    async doc => {
      const pasteCodes = async () => {
        await selectCells(doc, 'A1')
        await doc.paste({ 'text/plain': '007\t007\t007\n'.repeat(300) })
        await expect.poll(() => doc.values('C300')).toEqual([7])
        return [await doc.values('A1:B1'), await doc.values('A300:B300')]
      }
      await agent.execute(
        doc.viewId,
        'sheet.command.numfmt.set.numfmt',
        { range: 'A1:A200', pattern: '@' },
        { save: false },
      )
      await selectCells(doc, 'A199')
      await doc.press('Down') // the grid gets more rows
      expect(await pasteCodes()).toEqual(Array(2).fill(['007', '007']))
      await selectCells(doc, 'A299')
      for (const _ of ['A300', 'A301']) await doc.press('Down')
      await doc.type('008')
      await doc.press('Enter')
      await expect.poll(() => doc.values('A301')).toEqual(['008'])
      for (const _ of ['typed', 'pasted', 'formatted']) await doc.press('z', ['control'])
      await expect.poll(doc.isDirty).toBe(false)
      expect(await pasteCodes()).toEqual(Array(2).fill([7, '007']))
    },
  )

  testOnSheet(
    "Excel's numbers stay numbers in a column for texts, but neither its codes nor the numbers of a page",
    '<cols><col min="1" max="1" width="9" style="2"/></cols><sheetData/>',
    async doc => {
      const table =
        '<table><tr><td align="right">10</td></tr><tr><td>007</td></tr><tr><td align="right" class="price">1,234.50</td></tr></table>'
      const excel = `<style>td { mso-number-format:General; } .price { mso-number-format:Standard; }</style>${table}`
      const pasted: [html: string, seen: unknown[]][] = [
        [table, ['10', '007', '1,234.50']],
        [excel, [10, '007', 1234.5]],
      ]
      for (const [html, seen] of pasted) {
        await selectCells(doc, 'A1')
        await doc.paste({ 'text/html': html })
        await expect.poll(() => doc.values('A1:A3')).toEqual(seen)
      }
    },
  )

  testOnSheet(
    'an open cell takes only the words of what is pasted, without the line break that ends a copied row',
    '<sheetData/>',
    async doc => {
      const table = '<table><tr><td>Tea</td></tr></table>'
      await selectCells(doc, 'A1')
      await doc.type('buy ')
      await doc.paste({ 'text/html': table, 'text/plain': 'Tea\r\n' })
      await doc.press('Enter')
      await expect.poll(() => doc.values('A1')).toEqual(['buy Tea'])
      await doc.click('[data-u-comp=formula-bar]')
      const red = '<span style="color: red">now</span>'
      await doc.paste({ 'text/plain': 'today\n' })
      await doc.paste({ 'text/html': red, 'text/plain': 'now' })
      await doc.press('Enter')
      const { v, runs } = (await save(doc)).sheets[0]!.cellData[1]![0]!
      expect([v, runs]).toEqual(['today\nnow', undefined])
    },
  )

  testOnSheet(
    'a long plain text leaves all cells their formats',
    '<sheetData><row r="10500"><c s="1"><v>1</v></c></row></sheetData>',
    async doc => {
      await selectCells(doc, 'A1')
      await doc.paste({ 'text/plain': '7\t8\n'.repeat(10_500) })
      const saved = await save(doc)
      const { v, s } = saved.sheets[0]!.cellData[10_499]![0]!
      expect([v, saved.styles[s!]!.n?.pattern]).toEqual([7, '0.00'])
    },
  )
})
