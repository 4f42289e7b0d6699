/** The sheets editor in the running client: what the user and agents do in the grid, and what reaches the file. */
import fs from 'node:fs'
import { describe, expect, onTestFinished, test } from 'vitest'
import { changedParts, withSignature } from '../office-runtime/package/archives.fixture.ts'
import {
  cellsOf,
  FORMATS,
  VALUES,
  workbookOfFormats,
} from '../office-runtime/sheets/formats.fixture.ts'
import { CELL_TYPES } from '../office-runtime/sheets/model.ts'
import { typedValue } from '../office-runtime/sheets/page/cells.ts'
import { GRID } from '../office-runtime/sheets/read/styles.ts'
import { readWorkbook } from '../office-runtime/sheets/read/workbook.ts'
import { MAIN, relationships, workbookOf } from '../office-runtime/sheets/workbooks.fixture.ts'
import { shareClient } from './client.ts'
import { connectAgent, type Payload } from './editor-agent.ts'
import { selectCells, showOffice } from './office.ts'
import { shareWorkbook } from './office-own-sheets.ts'
import { nameOf } from './sheet-model.ts'

const sample = (extension: string) =>
  fs.readFileSync(new URL(`../office-runtime/sheets/samples/sample.${extension}`, import.meta.url))
const XLSX = sample('xlsx')
const CSV = sample('csv')

const { workspace, client } = await shareClient({
  platform: 'win32',
  signedIn: true,
  args: ['--lang=en-US'],
})
const office = await showOffice(workspace, client)
const agent = await connectAgent(workspace)
const countQuestions = () => client.evaluate(({ user }) => user.dialogs.length)

/** From the next opening on. */
async function speak(language: string) {
  const set = (language: string) =>
    client.evaluate(({ app }, language) => {
      const before = app.getLocale()
      app.getLocale = () => language
      return before
    }, language)
  const before = await set(language)
  onTestFinished(() => void set(before))
}

/** A cell may have the number of its style before its content. */
function rowOf(cells: readonly (string | readonly [style: number, content: string])[]) {
  const xml = cells.map(cell => {
    if (typeof cell === 'string') return `<c>${cell}</c>`
    const [style, content] = cell
    return `<c s="${style}">${content}</c>`
  })
  return `<sheetData><row>${xml.join('')}</row></sheetData>`
}

const columnOf = (values: number[]) =>
  `<sheetData>${values.map(value => `<row><c><v>${value}</v></c></row>`).join('')}</sheetData>`

const workbookWithRow = (cells: string[]) => workbookOf({ sheet: rowOf(cells) })

async function open(file: string, mode: 'edit' | 'preview' = 'edit') {
  const doc = await office.open(file, { mode })
  const { viewId: fileId, editor } = doc
  const readRegion = (range: string) => agent.call('sheet_read', { fileId, range })
  // Records notices, since one may disappear before a slow machine looks for it.
  await editor.run(`new MutationObserver(() => {
    window.noticed = document.querySelector('.notice')?.textContent ?? window.noticed
  }).observe(document.body, { childList: true })`)
  const selection = () => editor.run<string | undefined>('orvoOfficeReadSelection()?.a1')

  const select = (a1: string) => selectCells(doc, a1)

  async function startTyping(a1: string, text: string) {
    await select(a1)
    await doc.type(text)
    await expect.poll(selection).toBeFalsy()
  }

  return {
    ...doc,
    fileId,
    selection,
    select,
    startTyping,

    async enter(a1: string, text: string) {
      await startTyping(a1, text)
      await doc.press('Enter')
      await expect.poll(selection).toBeTruthy()
    },

    paste: (data: Record<string, string>) =>
      editor.run(`{
        const clipboardData = new DataTransfer()
        for (const entry of ${JSON.stringify(Object.entries(data))}) clipboardData.setData(...entry)
        document.activeElement.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true }))
      }`),

    /** Waits for a notice, and removes it. */
    async notice() {
      const text = await editor.waitFor<string>('window.noticed')
      await editor.run(`document.querySelector('.notice')?.remove()`)
      await editor.run('void (window.noticed = undefined)')
      return text
    },

    values: async (range: string) =>
      (await readRegion(range)).cells.flat().map((cell: Payload) => cell.value),

    async write(range: string, values: unknown[][], save = false) {
      const { hash } = await readRegion(range)
      return agent.call('sheet_write', { fileId, range, values, originalHash: hash, save })
    },

    execute: (name: string, args: object) =>
      agent.execute(fileId, `sheet.command.${name}`, args, { save: false }),
    saved: () => readWorkbook(new Uint8Array(doc.read())),
  }
}

/** Drags the lower right corner of the selection, whose place is counted from the first cell's upper left one. */
const dragFillHandle = (corner: { x: number; y: number }, down: number) =>
  client.evaluate(
    async ({ findFrame, user }, { corner, down }) => {
      const grid = findFrame(/modules\/\w+\/renderer\/index\.html/)!
      const middle = await user.find(grid, 'canvas[id*=sheet-main]')
      const { width, height } = (await grid.executeJavaScript(
        `document.querySelector('canvas[id*=sheet-main]').getBoundingClientRect().toJSON()`,
      )) as DOMRect
      const x = Math.round(middle.x - width / 2 + 46 + corner.x)
      const y = Math.round(middle.y - height / 2 + 20 + corner.y)
      await user.moveTo({ x, y })
      await user.press({ x, y })
      for (const step of [10, down]) await user.moveTo({ x: x - 20, y: y + step })
      await user.release()
    },
    { corner, down },
  )

describe('a workbook with a chart, a pivot table, a table and an array formula', () => {
  let doc: Awaited<ReturnType<typeof open>>

  test('moving the caret and undoing back leave it as it is', async () => {
    doc = await open(office.write('sales.xlsx', XLSX))
    await doc.select('A12')
    expect(await doc.isDirty()).toBe(false)
    await doc.enter('C3', '50%')
    expect([await doc.isDirty(), await doc.values('E3')]).toEqual([true, [2.75]])
    await doc.press('z', ['control'])
    await expect.poll(doc.isDirty).toBe(false)
    expect([await doc.save(), doc.read().equals(XLSX)]).toEqual([true, true])
  })

  test.each<[string, string, () => Promise<unknown>, RegExp]>([
    ['typing on a table header', 'B2', () => doc.type('x'), /header/],
    ['clearing a member of the array', 'G4', () => doc.press('Delete'), /array/],
    [
      'a paste that reaches into the array',
      'F3',
      () => doc.paste({ 'text/plain': '1\t2' }),
      /array/,
    ],
    [
      'a paste with a broken formula',
      'I3',
      () => doc.paste({ 'text/plain': '$5\t=SUM(' }),
      /formula/,
    ],
    ['moving cells', 'C3', () => doc.press('x', ['control']), /stay in place/],
    ['a formula that spills', 'I3', () => doc.enter('I3', '=SEQUENCE(3)'), /several cells/],
    [
      'a paste of two that spill over each other',
      'H3',
      () => doc.paste({ 'text/plain': '=SEQUENCE(2,2)\t1\n1\t=SEQUENCE(2,2)' }),
      /several cells/,
    ],
  ])('%s is refused as a whole', async (_, a1, act, notice) => {
    const before = await doc.values('A2:I6')
    await doc.select(a1)
    await act()
    expect(await doc.notice()).toMatch(notice)
    expect([await doc.values('A2:I6'), await doc.isDirty()]).toEqual([before, false])
  })

  test('an agent is refused the same', async () => {
    const { documentHash } = await agent.call('editor_capabilities', { fileId: doc.fileId })
    await doc.select('H1')
    const stale = {
      fileId: doc.fileId,
      command: 'univer.command.redo',
      arguments: {},
      documentHash,
    }
    const answers = [
      await agent.call('editor_execute', stale),
      await doc.execute('insert-row-by-range', { range: 'A3' }),
      await doc.execute('insert-sheet', { name: 'a/b' }),
      await doc.execute('add-worksheet-merge', { range: 'A3:B3' }),
    ]
    expect(answers.map(answer => answer.error?.code)).toEqual([
      'STALE_DOCUMENT',
      'UNKNOWN_COMMAND',
      'INVALID_ARGUMENT',
      'COMMAND_REJECTED',
    ])
    expect(await doc.isDirty()).toBe(false)
  })

  test.each<[string, string, unknown[][], RegExp]>([
    ['a broken formula', 'I3:J3', [[1, '=SUM()']], /第 2 处.*mistake/],
    ['a formula that spills', 'I3:J3', [[1, '=SEQUENCE(3)']], /第 2 处.*several cells/],
    [
      'a table header',
      'A1:B2',
      [
        ['x', null],
        ['x', 'x'],
      ],
      /第 3 处.*header/,
    ],
    ['a member of the array', 'G4', [[1]], /第 1 处.*array/],
    ['a cell beyond the sheet', 'XFE1', [[1]], /more than/],
  ])('an agent learns why it may not write %s, and where', async (_, range, values, message) => {
    const { error } = await doc.write(range, values)
    expect(error).toEqual({
      code: 'INVALID_ARGUMENT',
      message: expect.stringMatching(message),
    })
    expect(await doc.isDirty()).toBe(false)
  })

  test("an agent's edit can be undone where it changes the results of an array", async () => {
    expect(await doc.write('C4:G4', [[77, 3, '=C4*D4', null, 40]])).toHaveProperty('editId')
    expect(await doc.values('G4')).toEqual([154])
    const undo = await agent.call('undo_edit', { fileId: doc.fileId, save: false })
    expect([undo.undone, await doc.values('G4'), await doc.isDirty()]).toEqual([true, [40], false])
  })

  test('an input and the first shared formula are saved with fresh results, and nothing else', async () => {
    await doc.enter('C4', '2')
    await doc.enter('C5', '3')
    await doc.enter('E3', '=C3+1')
    expect(await doc.save()).toBe(true)

    const { sheets } = await doc.saved()
    const { cellData } = sheets[0]!
    expect([2, 3, 4, 6].map(row => cellData[row]![4])).toMatchObject([
      { f: '=C3+1', v: 11 },
      { f: '=C4*D4', v: 6 },
      { f: '=C5*D5', v: 12 },
      { v: 509 },
    ])
    expect([2, 3, 4, 5].map(row => cellData[row]![6]!.v)).toEqual([20, 4, 6, 80])
    expect(sheets[1]!.cellData[7]![1]!.v).toBe(509)
    const parts = await changedParts(XLSX, doc.read())
    expect(parts.filter(name => !/workbook\.xml$|worksheets\/sheet/.test(name))).toEqual([])
  })

  test('a cell with a conditional format can be copied', async () => {
    await doc.select('E6')
    await doc.press('c', ['control'])
    await doc.select('E8')
    await doc.press('v', ['control'])
    await expect.poll(doc.isDirty).toBe(true)
    expect(await doc.save()).toBe(true)
    expect((await doc.saved()).sheets[0]!.cellData[7]![4]!.f).toBe('=C8*D8')
  })

  test('a typed line break wraps its cell, and the taller row is saved as an automatic one', async () => {
    await doc.startTyping('A5', '一')
    await doc.press('Enter', ['alt'])
    await doc.type('二')
    expect(await doc.save()).toBe(true)
    const { sheets, styles } = await doc.saved()
    const cell = sheets[0]!.cellData[4]![0]!
    expect([cell.v, styles[cell.s!]!.tb]).toEqual(['一\n二', GRID.wrap])
    const { ia, h } = sheets[0]!.rowData[4]!
    expect([ia, h! > 1.5 * sheets[0]!.defaultRowHeight]).toEqual([1, true])
  })

  test('Ctrl+A marks all lines of the open cell', async () => {
    await doc.startTyping('A6', '一')
    await doc.press('Enter', ['alt'])
    await doc.type('二')
    await doc.press('a', ['control'])
    await doc.type('三')
    await doc.press('Enter')
    await expect.poll(() => doc.values('A6')).toEqual(['三'])
  })

  test('the grid is drawn', async () => {
    const countDark = `(() => {
      const grid = [...document.querySelectorAll('canvas')].at(-1)
      const { data } = grid.getContext('2d').getImageData(0, 0, grid.width, grid.height)
      return data.filter((value, index) => index % 4 === 0 && value < 128 && data[index + 3]).length
    })()`
    await expect.poll(() => doc.editor.run<number>(countDark)).toBeGreaterThan(1000)
  })

  test("an agent's save leaves a cell that the user is typing alone", async () => {
    await doc.write('N28', [['agent']])
    await doc.startTyping('N30', 'Hello wo')
    const { fileId } = doc
    expect(await agent.call('save_file', { fileId })).toEqual({ fileId, saved: true })
    expect((await doc.saved()).sheets[0]!.cellData[27]![13]!.v).toBe('agent')
    await doc.type('rld')
    await doc.press('Enter')
    await expect.poll(() => doc.values('N28:N31')).toEqual(['agent', null, 'Hello world', null])
    expect(await doc.save()).toBe(true)
  })

  test('formats, sizes, merges, a new sheet and what is left of pasted HTML are saved', async () => {
    await doc.select('I2')
    const html =
      '<table><tr><td style="background:yellow"><a href="https://a.test">链接</a></td></tr></table>'
    await doc.paste({ 'text/html': html })
    await expect.poll(doc.isDirty).toBe(true)
    await doc.click('[aria-label=Bold]')
    await doc.execute('numfmt.set.numfmt', { range: 'B9', pattern: 'General' })
    await doc.execute('set-worksheet-col-width', { range: 'I1', value: 120 })
    await doc.execute('set-row-height', { range: 'A8', value: 40 })
    await doc.execute('add-worksheet-merge', { range: 'I5:J6' })
    await doc.execute('insert-sheet', { name: '新表' })
    expect(await doc.save()).toBe(true)

    const { sheets, styles } = await doc.saved()
    const { cellData, columnData, rowData, mergeData } = sheets[0]!
    expect([cellData[1]![8]!.v, cellData[8]![1]!.v]).toEqual(['链接', '007'])
    expect(styles[cellData[1]![8]!.s!]).toMatchObject({ bl: 1, bg: { rgb: '#FFFF00' } })
    expect([columnData[8]!.w, rowData[7]!.h]).toEqual([120, 40])
    expect(mergeData).toContainEqual({ startRow: 4, endRow: 5, startColumn: 8, endColumn: 9 })
    expect(sheets.map(sheet => sheet.name)).toEqual(['销售', '透视', '新表'])
  })

  test('while an agent works elsewhere, the user types on in his cell, also when it moves', async () => {
    const { fileId } = doc
    const { sheets } = (await agent.call('editor_capabilities', { fileId })).context
    const other = { sheetId: sheets[1].sheetId, range: 'A1' }
    await doc.select('C12')
    const bold = { property: 'bold', value: true }
    for (const answer of [
      await doc.execute('set-style', { range: 'A9:B9', ...bold }),
      await doc.execute('set-style', { ...other, range: 'H9', ...bold }),
      await doc.execute('insert-sheet', {}),
    ])
      expect(answer).toMatchObject({ applied: true })
    const { hash: originalHash } = await agent.call('sheet_read', { fileId, ...other })
    const refused = { fileId, ...other, originalHash, values: [['x']] }
    expect(await agent.call('sheet_write', refused)).toHaveProperty('error')
    await doc.type('mine')
    await doc.press('Enter')
    await expect.poll(() => doc.values('C12')).toEqual(['mine'])
    expect((await agent.call('sheet_read', { fileId, range: 'C12' })).sheetId).toBe(
      sheets[0].sheetId,
    )
  })

  test('the hash of a selection serves a write, and types survive it, its undo and reopening', async () => {
    const { fileId } = doc
    expect(await doc.save()).toBe(true)
    await doc.select('A12:B12')
    await office.page.run(`document.querySelector('#overlays-selection').click()`)
    await doc.editor.waitFor('!!window.orvoOfficeSelectionController')
    await doc.press('Right', ['shift'])
    await doc.editor.waitFor(`document.querySelector('.file-selection')?.hidden === false`)
    await doc.click('.file-selection__actions button')
    const selection = await office.page.waitFor<Payload>(
      'sample.overlays.events.at(-1)?.request?.selection',
    )
    const { anchor, originalHash, rangeLabel } = selection
    expect(rangeLabel).toBe('销售!A12:C12')

    const values = [['007', true, '=C3*2']]
    const write = () =>
      agent.call('sheet_write', { fileId, ...anchor, originalHash, values, save: false })
    const { hash } = await write()
    expect((await write()).error.code).toBe('STALE_SELECTION')
    await agent.call('undo_edit', { fileId, save: false })
    expect(await doc.isDirty()).toBe(false) // A12 has its rich text again
    await write()
    await doc.click('[aria-label=Undo]')
    await expect.poll(doc.isDirty).toBe(false)

    await write()
    await doc.write('A12:C12', [[1, 2, 3]])
    expect(await agent.call('undo_edit', { fileId })).toMatchObject({ saved: true })
    const reopened = await open(doc.file)
    expect(await reopened.values('A12:C12')).toEqual(['007', true, 20])
    expect(await agent.call('sheet_read', { fileId: reopened.fileId, ...anchor })).toMatchObject({
      hash,
    })
  })
})

describe('on a sheet of its own', () => {
  /** The formats of the shared workbook's cells. */
  const STYLE = {
    filled: 1,
    red: 2,
    date: 3,
    text: 4,
    whole: 5,
    percent: 6,
    shownPercent: 7,
    decimals: 8,
    day: 9,
  }
  const styles = `<numFmts><numFmt numFmtId="164" formatCode="0.0&quot;%&quot;"/>
      <numFmt numFmtId="165" formatCode="dd/mm/yyyy"/></numFmts>
    <fonts><font/><font><u/><color rgb="FFFF0000"/></font></fonts>
    <fills><fill/><fill/><fill><patternFill patternType="solid"><fgColor rgb="FFFFFF00"/></patternFill></fill></fills>
    <cellXfs><xf/><xf fillId="2" fontId="1"/><xf fontId="1"/>
      ${[14, 49, 1, 10, 164, 2, 165].map(format => `<xf numFmtId="${format}"/>`).join('')}</cellXfs>`
  const testOnSheet = shareWorkbook((name, book) => open(office.write(name, book)), styles)

  const plain = [
    '<v>5</v>',
    [STYLE.date, '<v>45366</v>'],
    [STYLE.date, ''],
    [STYLE.text, '<v>5</v>'],
    '',
    '<v>5</v>',
  ] as const
  const numbers = [...plain, ...Array(6).fill([STYLE.whole, '<v>5</v>'])]

  testOnSheet(
    'a text that an agent writes where a number is or belongs becomes one',
    rowOf(numbers),
    async doc => {
      await doc.write('A1:F1', [['1,200', '2025-01-02', '2025-01-03', '10', '007', '2025-01-02']])
      const written = [1200, 45659, 45660, '10', '007', '2025-01-02']
      expect(await doc.values('A1:F1')).toEqual(written)
      await agent.call('undo_edit', { fileId: doc.fileId, save: false })
      expect(await doc.values('A1:F1')).toEqual([5, 45366, null, 5, null, 5])
      await doc.write('A1:B1', [['', '']])
      expect(await doc.values('A1:B1')).toEqual([null, null])
      // In a cell that shows whole numbers, these would lose signs or show a number of days.
      const codes = ['007', '110101199003074518', '6222021234567891', '+8613800138000', '3E2']
      const texts = [...codes, '2025-01-02']
      await doc.write('G1:L1', [texts])
      expect(await doc.values('G1:L1')).toEqual(texts)
    },
  )

  testOnSheet(
    "an undo of an agent's edit takes its number formats back, unless another was chosen since",
    rowOf(['<v>5</v>', '<v>6</v>']),
    async doc => {
      await doc.write('A1:B1', [['=TODAY()', '=TODAY()']])
      await doc.execute('numfmt.set.numfmt', { range: 'B1', pattern: '0.00' })
      expect(await agent.call('undo_edit', { fileId: doc.fileId })).toMatchObject({ saved: true })
      const { sheets, styles } = await doc.saved()
      const cells = Object.values(sheets[0]!.cellData[0]!)
      expect(cells.map(({ v, s }) => [v, styles[s ?? '0']!.n?.pattern])).toEqual([
        [5, undefined],
        [6, '0.00'],
      ])
    },
  )

  testOnSheet(
    'an agent writes nothing new where merged cells hide it, and may leave or empty what is there',
    `${rowOf(['', '<v>7</v>'])}<mergeCells><mergeCell ref="A1:B1"/></mergeCells>`,
    async doc => {
      const { error } = await doc.write('A1:C1', [['Name', 8, 1]])
      expect(error).toEqual({
        code: 'INVALID_ARGUMENT',
        message: expect.stringMatching(/第 2 处.*A1:B1/),
      })
      expect(await doc.isDirty()).toBe(false)
      await doc.write('A1:C1', [['Name', 7, 1]])
      await doc.write('A1:C1', [['Name', null, 1]])
      expect(await doc.values('A1:C1')).toEqual(['Name', null, 1])
      await agent.call('undo_edit', { fileId: doc.fileId, save: false })
      expect(await doc.values('A1:C1')).toEqual(['Name', 7, 1])
    },
  )

  const excelsResults = {
    'SUM(A1:A3)': 13,
    'SUBTOTAL(9,A1:A3)': 8,
    'SUMIF(A1:A3,5,A1)': 5,
    'A1+1': 3,
    'SUM(A1:A3*2)': undefined,
    'A1:A3': undefined,
  }
  const formulas = Object.keys(excelsResults).map(formula => `<c><f>${formula}</f><v>0</v></c>`)

  testOnSheet(
    "saved results are Excel's where the engine by itself calculates otherwise",
    `<sheetData><row><c><v>1</v></c>${formulas.join('')}</row>
      <row hidden="1"><c><v>5</v></c></row><row><c s="${STYLE.text}"><v>6</v></c></row></sheetData>
      <autoFilter ref="A1:A3"><filterColumn colId="0"><filters/></filterColumn></autoFilter>`,
    async doc => {
      await doc.write('A1', [[2]], true)
      const saved = Object.values((await doc.saved()).sheets[0]!.cellData[0]!)
      expect(saved.map(cell => cell.v)).toEqual([2, ...Object.values(excelsResults)])
      expect(await doc.values('G2:G3')).toEqual([null, null])
    },
  )

  const { percent, text, shownPercent: shown } = STYLE
  const formatted = [
    ...[percent, text, text, 0, percent, percent, 0, 0, shown],
    ...[shown, 0, 0, 0, 0, 0, 0, text, shown, 0, 0],
  ]

  testOnSheet(
    'typed and pasted texts stay texts, and formatted cells keep their formats',
    rowOf(formatted.map(style => [style, ''])),
    async doc => {
      await doc.enter('A1', '15')
      await doc.enter('B1', '=1+1')
      await doc.enter('C1', 'true')
      await doc.enter('D1', '0x1F')
      await doc.enter('I1', '7')
      await doc.enter('J1', '1,234')
      await doc.enter('K1', 'true')
      await doc.enter('L1', '05.02.2026')
      await doc.enter('S1', '-1,250.00 €')
      await doc.select('T1')
      await doc.paste({ 'text/plain': '1,250 €' })
      await doc.select('E1')
      await doc.paste({ 'text/plain': '0.5\t2\r\n' })
      await doc.select('M1')
      await doc.paste({ 'text/plain': '02.01.2026\t5\r\n' })
      await doc.select('O1')
      const date =
        '<style>td {mso-number-format:"Short Date";}</style><table><tr><td>02.01.2026</td></tr></table>'
      await doc.paste({ 'text/html': date })
      await doc.select('P1')
      await doc.paste({ 'text/plain': '02.01.2026' })
      await doc.select('Q1')
      await doc.paste({ 'text/plain': '3-4' })
      await doc.select('R1')
      await doc.editor.run(`{
      const copied = new ClipboardItem({ 'text/html': ${JSON.stringify(date)} })
      navigator.clipboard.read = async () => [copied]
      ;[...document.querySelectorAll('.cell-menu')].at(-1).showPopover()
    }`)
      await doc.click('.cell-menu:popover-open button:nth-child(3)') // "Paste values"
      await expect.poll(() => doc.values('R1')).toEqual(['02.01.2026'])
      await doc.editor.run('delete navigator.clipboard.read')
      await doc.select('G1')
      const css = '.xl65 {mso-number-format:"\\@";}'
      const copied = '<td class=xl65>007</td><td class=xl65>3-4</td>'
      await doc.paste({ 'text/html': `<style>${css}</style><table><tr>${copied}</tr></table>` })
      await expect.poll(() => doc.values('H1')).toEqual(['3-4'])
      expect(await doc.save()).toBe(true)

      const { sheets, styles: saved } = await doc.saved()
      const row = Object.values(sheets[0]!.cellData[0]!)
      expect(row.map(({ v, runs, s }) => [v, runs, saved[s ?? '0']!.n?.pattern])).toEqual([
        [0.15, undefined, '0.00%'],
        ['=1+1', undefined, '@'],
        ['true', undefined, '@'],
        ['0x1F', undefined, undefined],
        [0.5, undefined, '0.00%'],
        [2, undefined, '0.00%'],
        ['007', undefined, '@'],
        ['3-4', undefined, '@'],
        [7, undefined, '0.0"%"'],
        [1234, undefined, '0.0"%"'],
        [1, undefined, undefined],
        ['05.02.2026', undefined, undefined],
        ['02.01.2026', undefined, undefined],
        [5, undefined, undefined],
        ['02.01.2026', undefined, undefined],
        ['02.01.2026', undefined, undefined],
        ['3-4', undefined, '@'],
        ['02.01.2026', undefined, '0.0"%"'],
        [-1250, undefined, '#,##0.00€'],
        [1250, undefined, '#,##0€'],
      ])
      expect(row[10]!.t).toBe(CELL_TYPES.boolean)
    },
  )

  testOnSheet(
    'among dates that show the day first, one is read in the order of the client, typed or pasted',
    rowOf([STYLE.day, STYLE.day, STYLE.day].map(style => [style, ''])),
    async doc => {
      await doc.enter('A1', '6/3/2026')
      await doc.select('B1')
      await doc.paste({ 'text/plain': '6/3/2026\t3/13/2026\r\n' })
      await expect.poll(() => doc.values('A1:C1')).toEqual([46_176, 46_176, 46_094])
    },
  )

  testOnSheet(
    'a calculated date is shown and saved as one, and its column gets room for it',
    rowOf(['', [STYLE.decimals, '']]),
    async doc => {
      await doc.enter('A1', '=DATE(2026,5,17)')
      await doc.press('z', ['control'])
      await expect.poll(doc.isDirty).toBe(false)
      await doc.press('y', ['control'])
      await doc.enter('B1', '=A1')
      await doc.write('A2:B2', [['=A1+30', '=A2-A1']])
      await doc.select('A3')
      await doc.paste({ 'text/plain': '=A2+1\n=A3+1' })
      await expect.poll(() => doc.values('A4')).toEqual([46191])
      expect(await doc.save()).toBe(true)

      const { sheets, styles: saved } = await doc.saved()
      const { cellData, columnData } = sheets[0]!
      const cells = [0, 1, 2, 3].flatMap(row => Object.values(cellData[row]!))
      expect(cells.map(({ v, s }) => [v, saved[s ?? '0']!.n?.pattern])).toEqual([
        [46159, 'yyyy-mm-dd'],
        [46159, '0.00'],
        [46189, 'yyyy-mm-dd'],
        [30, undefined],
        [46190, 'yyyy-mm-dd'],
        [46191, 'yyyy-mm-dd'],
      ])
      const needed = await doc.editor.run<number>(`{
      const canvas = document.createElement('canvas').getContext('2d')
      canvas.font = '11pt Calibri'
      canvas.measureText('2026-05-17').width + 4 // with the cell's padding
    }`)
      expect([0, 1].map(column => (columnData[column]?.w ?? 0) >= needed)).toEqual([true, false])
    },
  )

  for (const [arrow, end, reached, formula] of [
    ['Up', 'Enter', 'C3', '=C1'],
    ['Left', 'Tab', 'D2', '=B2'],
  ] as const)
    testOnSheet(
      `after a reference that is chosen with ${arrow}, ${end} moves on from the typed cell`,
      rowOf(['<v>1</v>', '<v>2</v>', '<v>3</v>']),
      async doc => {
        const settle = () =>
          doc.editor.run('new Promise(done => requestIdleCallback(() => done(1)))')
        // The editor needs a moment to see that a reference is due. A key that comes earlier ends the typing.
        const choose = async () => {
          await doc.startTyping('C2', '=')
          await settle()
          await doc.press(arrow)
          await settle()
          await doc.press(end)
          await expect.poll(doc.selection).toBeTruthy()
          const { cells } = await agent.call('sheet_read', { fileId: doc.fileId, range: 'C2' })
          return [cells[0][0].formula, await doc.selection()]
        }
        await expect.poll(choose).toEqual([formula, reached])
      },
    )

  testOnSheet(
    'a formula that spills is refused alone, among entries in quick succession',
    columnOf([1, 2, 3, 4]),
    async doc => {
      const entries = () => doc.values('C1:C5')
      await doc.select('C1')
      for (const text of ['one', 'two', '=UNIQUE(A1:A4)', 'aa', 'bb']) {
        await doc.type(text)
        await doc.press('Enter')
      }
      expect(await doc.notice()).toMatch(/several cells/)
      await expect.poll(entries).toEqual(['one', 'two', null, 'aa', 'bb'])
      for (const left of [
        ['one', 'two', null, 'aa', null],
        ['one', 'two', null, null, null],
        ['one', null, null, null, null],
      ]) {
        await doc.press('z', ['control'])
        await expect.poll(entries).toEqual(left)
      }
    },
  )

  testOnSheet(
    'a formula that spills only after a later change stays, and so does the change',
    columnOf([1, 1, 1]),
    async doc => {
      const entries = () => doc.values('A1:C2')
      await doc.enter('C1', '=UNIQUE(A1:A3)')
      await expect.poll(entries).toEqual([1, null, 1, 1, null, null])
      await doc.enter('B1', 'a')
      await doc.enter('A2', '2')
      expect(await doc.notice()).toMatch(/several cells/)
      await expect.poll(entries).toEqual([1, 'a', '#SPILL!', 2, null, null])
      expect(await doc.save()).toBe(true)
      const { f, v } = (await doc.saved()).sheets[0]!.cellData[0]![2]!
      expect([f, v]).toEqual(['=UNIQUE(A1:A3)', undefined])
      await doc.enter('A2', '1')
      await expect.poll(entries).toEqual([1, 'a', 1, 1, null, null])
    },
  )

  testOnSheet(
    'keys in quick succession: a paste brings the last copy, and what follows stays where it is typed',
    rowOf(['<v>1</v>', '<f>A1*2</f>']),
    async doc => {
      await doc.select('A1')
      for (const key of [
        '^c',
        'Right',
        '^c',
        'Down',
        '^v',
        'Down',
        '5',
        'Enter',
        '^d',
        '6',
        'Enter',
      ])
        if (/\d/.test(key)) await doc.type(key)
        else await doc.press(key.replace('^', ''), key.startsWith('^') ? ['control'] : [])
      await expect.poll(() => doc.values('A1:B4')).toEqual([1, 2, null, 0, null, 5, null, 6])
    },
  )

  testOnSheet(
    'an undo takes back a held Delete at once, and a stray key within its cell',
    rowOf(['<v>1</v>', '<v>2</v>', [STYLE.percent, '<v>3</v>']]),
    async doc => {
      const numbers = () => doc.values('A1:C1')
      await doc.enter('A1', '4')
      await doc.select('B1:C1')
      for (let stroke = 0; stroke < 5; stroke++) await doc.press('Delete')
      await expect.poll(numbers).toEqual([4, null, null])
      await doc.press('z', ['control'])
      await expect.poll(numbers).toEqual([4, 2, 3])
      await doc.press('z', ['control'])
      await expect.poll(numbers).toEqual([1, 2, 3])

      const strayKey = async (a1: string, ...then: string[]) => {
        await doc.startTyping(a1, 'x')
        for (const key of then) await doc.press(key, ['control'])
        await doc.press('Enter')
        await expect.poll(doc.selection).toBeTruthy()
      }
      await strayKey('A1', 'z')
      expect([await numbers(), await doc.isDirty()]).toEqual([[1, 2, 3], false])
      await strayKey('A1', 'z', 'y')
      await doc.select('B1')
      await doc.compose(['n', ''], '')
      await doc.press('Enter')
      await expect.poll(doc.selection).toBe('B2')
      expect(await numbers()).toEqual(['x', 2, 3])
      await doc.select('B1')
      await doc.press('Backspace')
      await doc.press('Enter')
      await expect.poll(numbers).toEqual(['x', null, 3])
    },
  )

  testOnSheet(
    'a value pasted over a formula keeps its type, and each copy of a formula its own references',
    rowOf(['<v>1</v>']),
    async doc => {
      const copy = async (from: string, to: string) => {
        await doc.select(from)
        await doc.press('c', ['control'])
        await doc.select(to)
        await doc.press('v', ['control'])
      }
      await doc.write('A1:B1', [[true, '=1+1']])
      await copy('A1', 'B1')
      await expect.poll(() => doc.values('A1:B1')).toEqual([true, true])
      await doc.write('A6', [['=A3*2']])
      await copy('A6', 'B3:B5')
      await expect.poll(() => doc.values('B3:B5')).toEqual(['#REF!', 2, 0])
    },
  )

  testOnSheet(
    'arrows stop at the edge, and Enter goes back to where Tab began unless the user has moved on',
    rowOf(['<v>1</v>']),
    async doc => {
      const press = async (key: string, reached: string) => {
        await doc.press(key)
        await expect.poll(doc.selection).toBe(reached)
      }
      await doc.select('B2')
      await press('Up', 'B1')
      await doc.press('Up')
      await press('Left', 'A1')
      await doc.press('Left')
      await press('Tab', 'B1')
      await press('Tab', 'C1')
      await press('Enter', 'A2')
      await press('Tab', 'B2')
      await doc.select('D5')
      await press('Enter', 'D6')
      await press('Tab', 'E6')
      await press('Enter', 'D7')
    },
  )

  testOnSheet(
    'after a click on a zoom button or the tab of its sheet the user types on, and a double click is for a name',
    rowOf(['']),
    async doc => {
      const tab = '[role=tab][aria-selected=true]'
      await doc.select('A1')
      for (const tool of ['[aria-label="Zoom in"]', '[aria-label="Zoom out"]', tab]) {
        await doc.click(tool)
        await doc.type('a b')
        await doc.press('Enter')
      }
      await expect.poll(() => doc.values('A1:A4')).toEqual(['a b', 'a b', 'a b', null])
      await doc.click(tab, 2)
      await doc.type('Name')
      await doc.press('Enter')
      expect(await doc.values('A4')).toEqual([null])
    },
  )

  testOnSheet(
    'Ctrl+S in the middle of a cell saves what is typed so far, and the user types on',
    rowOf(['<v>5</v>', '<v>7</v>']),
    async doc => {
      const save = async () => {
        await doc.press('s', ['control'])
        await expect.poll(() => doc.editor.text('.status')).toBe('Saved')
        return Object.values((await doc.saved()).sheets[0]!.cellData[0]!).map(cell => cell.v)
      }
      await doc.startTyping('A1', '12.50')
      expect(await save()).toEqual([12.5, 7])
      await doc.type('7')
      await doc.press('Tab')
      await doc.press('F2')
      await expect.poll(doc.selection).toBeFalsy()
      await doc.press('Home')
      await doc.type('1')
      expect(await save()).toEqual([12.507, 17])
      await doc.type('2')
      await doc.press('Enter')
      await expect.poll(() => doc.values('A1:B1')).toEqual([12.507, 127])
      for (const left of [17, 7]) {
        await doc.press('z', ['control'])
        await expect.poll(() => doc.values('B1')).toEqual([left])
      }
    },
  )

  testOnSheet(
    'an agent works on while the user has saved a cell and left it open',
    rowOf(['<v>5</v>', '']),
    async doc => {
      await doc.startTyping('B1', '=A1')
      await doc.press('s', ['control'])
      expect(await doc.write('A1', [[6]])).not.toHaveProperty('error')
      const bold = { range: 'A2', property: 'bold', value: true }
      expect(await doc.execute('set-style', bold)).toMatchObject({ applied: true })
      await doc.type('+1')
      expect(await doc.execute('set-style', bold)).toHaveProperty('error')
      await doc.press('Enter')
      await expect.poll(() => doc.values('A1:B1')).toEqual([6, 7])
    },
  )

  testOnSheet(
    'an amount typed over a percentage that has just been made a number is no percentage',
    rowOf(['']),
    async doc => {
      await doc.select('A1')
      await doc.type('15%')
      await doc.press('Enter')
      await doc.select('A1')
      await doc.editor.run(`{
        const format = document.querySelector('[aria-label="Number format"]')
        format.value = '#,##0.00'
        format.dispatchEvent(new Event('change')) }`)
      await doc.type('950')
      await doc.press('Enter')
      await expect.poll(() => doc.values('A1')).toEqual([950])
    },
  )

  testOnSheet(
    'arrows leave a cell that is being typed, and move its caret after F2',
    rowOf(['', '']),
    async doc => {
      for (const [cell, keys, reached] of [
        ['B1', ['Left'], 'A1'],
        ['B2', ['F2', 'Left'], ''],
      ] as const) {
        await doc.startTyping(cell, 'helo')
        for (const key of keys) await doc.press(key)
        await expect.poll(async () => (await doc.selection()) ?? '').toBe(reached)
        await doc.type('l')
        await doc.press('Enter')
        await expect.poll(doc.selection).toBeTruthy()
      }
      expect(await doc.values('A1:B2')).toEqual(['l', 'helo', null, 'hello'])
    },
  )

  const pane = '<pane xSplit="3" ySplit="1" topLeftCell="D2" state="frozen"/>'
  const frozen = `<sheetViews><sheetView workbookViewId="0">${pane}</sheetView></sheetViews>`

  testOnSheet(
    'the active cell is in view beside frozen rows and columns of any size',
    `${frozen}<sheetData><row ht="60" customHeight="1"/></sheetData>`,
    async doc => {
      /** Clicks on the row that is first below the frozen one. */
      const firstRow = async () => {
        const before = await doc.selection()
        await client.evaluate(async ({ findFrame, user }) => {
          const grid = findFrame(/modules\/\w+\/renderer\/index\.html/)!
          const { x, y } = await user.find(grid, 'canvas[id*=sheet-main]')
          const height = await grid.executeJavaScript(
            `document.querySelector('canvas[id*=sheet-main]').clientHeight`,
          )
          await user.click({ x, y: y - Number(height) / 2 + 20 + 80 + 10 })
        })
        await expect.poll(doc.selection).not.toBe(before)
        return Number((await doc.selection())?.slice(1))
      }
      await doc.select('A90') // in a frozen column
      expect(await firstRow()).toBeGreaterThan(10)
      await doc.select('F11')
      await doc.press('Up')
      await expect.poll(doc.selection).toBe('F10')
      expect(await firstRow()).toBe(10)
    },
  )

  testOnSheet(
    'a typed weekday is filled on, also from the corner of a frozen cell',
    `${frozen}<sheetData/>`,
    async doc => {
      await doc.select('C2')
      await doc.type('Monday')
      await doc.press('Enter')
      await doc.select('C2')
      await dragFillHandle({ x: 3 * 64, y: 2 * 20 }, 30)
      await expect.poll(() => doc.values('C2:C4')).toEqual(['Monday', 'Tuesday', 'Wednesday'])
    },
  )

  testOnSheet(
    'a time is filled on by the hour, and a date by the day',
    `<sheetData><row><c/><c s="${STYLE.date}"><v>46146</v></c></row></sheetData>`,
    async doc => {
      await doc.enter('A1', '22:00')
      await doc.select('A1:B1')
      await dragFillHandle({ x: 2 * 64, y: 20 }, 30)
      await expect.poll(() => doc.values('A2:B3')).toEqual([23 / 24, 46147, 1, 46148])
    },
  )

  const everySecondHidden = [1, 2, 3, 4, 5, 6].map(
    row => `<row${row % 2 ? '' : ' hidden="1"'}><c><v>${row}</v></c><c><f>A${row}</f></c></row>`,
  )
  const filter =
    '<autoFilter ref="A1:A5"><filterColumn colId="0"><filters/></filterColumn></autoFilter>'

  testOnSheet(
    'what the user does to a range leaves out the rows that a filter hides, and an agent reaches them',
    `<sheetData>${everySecondHidden.join('')}</sheetData>${filter}`,
    async doc => {
      const numbers = () => doc.values('A1:A6')
      const undo = async () => {
        await doc.press('z', ['control'])
        await expect.poll(numbers).toEqual([1, 2, 3, 4, 5, 6])
      }
      await doc.select('A1:A6')
      await doc.press('Delete')
      await expect.poll(numbers).toEqual([null, 2, null, 4, null, null])
      await undo()
      await doc.press('d', ['control'])
      await expect.poll(numbers).toEqual([1, 2, 1, 4, 1, 1])
      await undo()
      await doc.select('A1')
      await doc.paste({ 'text/html': '<ul><li>7</li><li><p>8</p></li></ul>9' })
      await expect.poll(numbers).toEqual([7, 2, 8, 4, 9, 6])
      await undo()
      await doc.select('A1:A5')
      await doc.click('[aria-label="More decimals"]')
      await doc.write('A2', [[20]], true)
      const { sheets, styles } = await doc.saved()
      const cells = [0, 1, 2].map(row => sheets[0]!.cellData[row]![0]!)
      expect(cells.map(({ v, s }) => [v, styles[s ?? '0']!.n?.pattern])).toEqual([
        [1, '0.0'],
        [20, undefined],
        [3, '0.0'],
      ])
    },
  )

  testOnSheet(
    'Home, End and the Page keys go to rows that are shown, beside the frozen ones',
    `<sheetViews><sheetView workbookViewId="0"><pane ySplit="1" topLeftCell="A2" state="frozen"/></sheetView></sheetViews>
      <sheetData>${everySecondHidden.join('')}</sheetData>${filter}`,
    async doc => {
      const press = async (key: string, reached: string, isFar = false) => {
        await doc.press(key, isFar ? ['control'] : [])
        await expect.poll(doc.selection).toBe(reached)
      }
      await doc.select('C5')
      await press('Home', 'A5')
      await press('Home', 'A3', true)
      await press('End', 'B5', true)
      await doc.press('PageDown')
      await expect.poll(async () => Number((await doc.selection())?.slice(1))).toBeGreaterThan(15)
      for (let page = 0; page < 3; page++) await doc.press('PageUp')
      await expect.poll(doc.selection).toBe('B1')
      await doc.type('x')
      await doc.press('Home')
      await doc.type('y')
      await doc.press('Enter')
      await expect.poll(() => doc.values('A1:B1')).toEqual([1, 'yx'])
    },
  )

  const columns = `<cols><col min="1" max="1" width="9" style="${STYLE.filled}"/>
    <col min="2" max="2" width="9" style="${STYLE.date}"/></cols>`

  testOnSheet(
    "a cell's own format is whole, and a new cell has that of its column",
    `${columns}${rowOf([[STYLE.red, '<v>1</v>']])}`,
    async doc => {
      const set = (range: string, property: string, value: unknown = true) =>
        doc.execute('set-style', { range, property, value })
      await set('A1', 'bold')
      await doc.click('[aria-label=Undo]')
      await expect.poll(doc.isDirty).toBe(false)
      await set('A1:A2', 'italic')
      await set('A3', 'fill', null)
      await set('A3', 'color', null)
      await doc.enter('B1', '2024-3-5')
      expect(await doc.save()).toBe(true)
      const { sheets, styles: saved } = await doc.saved()
      expect(sheets[0]!.cellData[0]![1]).toEqual({ v: 45356, t: 2, s: `${STYLE.date}` })
      const colors = [0, 1, 2].map(row => {
        const { bg, cl } = saved[sheets[0]!.cellData[row]![0]!.s!]!
        return [bg?.rgb, cl?.rgb]
      })
      expect(colors).toEqual([
        [undefined, '#FF0000'],
        ['#FFFF00', '#FF0000'],
        [undefined, undefined],
      ])
    },
  )

  testOnSheet(
    'a format goes to the cell that is typed, where the typing goes on and is undone step by step',
    rowOf(['']),
    async doc => {
      const center = () => doc.click('[aria-label=Center]')
      const chooseText = () =>
        doc.editor.run(`{
          const list = document.querySelector('[aria-label="Number format"]')
          list.focus()
          list.value = '@'
          list.dispatchEvent(new Event('change'))
        }`)
      const cells = [
        ['1.0', center, '5', 1.05],
        ['=SUM(', center, '1,2)', 3],
        ['00', chooseText, '7', '007'],
        ['1101011990030777', center, '58', '110101199003077758'],
        ['Total', center, ' 2026', 'Total 2026'],
      ] as const
      for (const [index, [text, format, rest]] of cells.entries()) {
        const cell = nameOf([0, index])
        await doc.startTyping(cell, text)
        await format()
        // The cell is written, and then opened again.
        await expect.poll(() => doc.values(cell)).not.toEqual([null])
        await expect.poll(doc.selection).toBeFalsy()
        await doc.type(rest)
        await doc.press('Enter')
      }
      await expect.poll(() => doc.values('A1:E1')).toEqual(cells.map(([, , , value]) => value))
      expect(await doc.save()).toBe(true)
      const { sheets, styles: saved } = await doc.saved()
      const looks = Object.values(sheets[0]!.cellData[0]!).map(({ s }) => saved[s!]!)
      expect(looks.map(({ ht, n }) => ht ?? n?.pattern)).toEqual([2, 2, '@', 2, 2])

      const isCentered = () =>
        doc.editor.run(`document.querySelector('[aria-label=Center]').ariaPressed`)
      for (const [value, centered] of [
        ['Total', 'true'],
        ['Total', 'false'],
        [null, 'false'],
      ]) {
        await doc.press('z', ['control'])
        await expect.poll(() => doc.values('E1')).toEqual([value])
        await expect.poll(isCentered).toBe(centered)
      }
    },
  )

  testOnSheet(
    '7,5% over a number is a text, and a number again once its comma is a point',
    rowOf(['<v>5</v>']),
    async doc => {
      await doc.enter('A1', '7,5%')
      await expect.poll(() => doc.values('A1')).toEqual(['7,5%'])
      await doc.select('A1')
      await doc.press('F2')
      await expect.poll(doc.selection).toBeFalsy()
      for (const key of ['Left', 'Left', 'Backspace']) await doc.press(key)
      await doc.type('.')
      await doc.press('Enter')
      await expect.poll(() => doc.values('A1')).toEqual([0.075])
    },
  )

  testOnSheet(
    'a format for a cell that was opened and not changed leaves its number as it is',
    rowOf(['<v>5</v>']),
    async doc => {
      await doc.select('A1')
      await doc.press('F2')
      await expect.poll(doc.selection).toBeFalsy()
      await doc.editor.run(`{
        const list = document.querySelector('[aria-label="Number format"]')
        list.focus()
        list.value = '0.00%'
        list.dispatchEvent(new Event('change'))
      }`)
      await expect.poll(doc.isDirty).toBe(true)
      await expect.poll(doc.selection).toBeFalsy()
      await doc.press('Enter')
      await expect.poll(doc.selection).toBe('A2')
      expect(await doc.values('A1')).toEqual([5])
    },
  )

  testOnSheet(
    'an address that is typed into the name box ends the typing of a cell, and belongs to a formula that needs one',
    rowOf(['<v>1</v>']),
    async doc => {
      await doc.startTyping('A2', 'half')
      await doc.select('H14')
      expect(await doc.values('A2')).toEqual(['half'])
      await doc.startTyping('A3', '=A1+')
      await doc.click('[data-u-comp=defined-name] input')
      await doc.type('A1')
      await doc.press('Enter')
      await expect.poll(() => doc.values('A3')).toEqual([2])
    },
  )

  testOnSheet(
    'a number without a format is rounded to the width of its column',
    rowOf(['<v>0.3333333333333333</v>', '<v>1234.56789012</v>', '<v>1234567890123</v>']),
    async doc => {
      await doc.editor.run(`{
      const { fillText } = CanvasRenderingContext2D.prototype
      window.drawn = ''
      window.undoDrawn = () => void (CanvasRenderingContext2D.prototype.fillText = fillText)
      void (CanvasRenderingContext2D.prototype.fillText = function (text, ...rest) {
        window.drawn += text + ' '
        return fillText.call(this, text, ...rest)
      })
    }`)
      await doc.write('A2', [['end']])
      const drawn = await doc.editor.waitFor<string>(`drawn.includes('end') && drawn`)
      await doc.editor.run('undoDrawn()')
      expect(drawn).toMatch(/0\.333\d* 1234\.\d+ 1\.?\d*E\+12 /)

      await doc.select('A1')
      await doc.click('[aria-label="Fewer decimals"]')
      await expect.poll(doc.isDirty).toBe(true)
      expect(await doc.save()).toBe(true)
      const { sheets, styles } = await doc.saved()
      const decimals = /0\.(3+)/.exec(drawn)![1]!.slice(1).replaceAll('3', '0')
      expect(styles[sheets[0]!.cellData[0]![0]!.s!]!.n?.pattern).toBe(`0.${decimals}`)
    },
  )

  testOnSheet(
    "an agent's date keeps the day that its cell shows, or stays a text",
    rowOf([
      [STYLE.day, '<v>45366</v>'],
      [STYLE.day, ''],
      [STYLE.date, '<v>45366</v>'],
      [STYLE.date, ''],
    ]),
    async doc => {
      await doc.write('A1:D1', [['05/02/2026', '13/02/2026', '5/2/2026', '13/2/2026']])
      expect(await doc.values('A1:D1')).toEqual([46_058, 46_066, '5/2/2026', '13/2/2026'])
    },
  )

  testOnSheet(
    'no result is saved that may rest on a failure of the engine',
    rowOf([
      '<v>1</v>',
      '<f>NOSUCH(A1)</f><v>42</v>',
      '<f>IFERROR(B1*2,0)</f><v>84</v>',
      '<f t="array" ref="D1:D2">A1:A2*2</f><v>2</v>',
      '<f>SUM(_xlfn.ANCHORARRAY(D1))</f><v>2</v>',
    ]),
    async doc => {
      await doc.write('A1', [[2]], true)
      const [, unknown, hiding, , sum] = Object.values((await doc.saved()).sheets[0]!.cellData[0]!)
      expect([unknown!.v, hiding!.v, sum!.v]).toEqual([undefined, undefined, undefined])
    },
  )

  testOnSheet(
    "a stored result that the engine can't calculate goes once its input is a partly bold text",
    rowOf(['', '<f>NOSUCH(A1)</f><v>42</v>']),
    async doc => {
      await doc.select('A1')
      await doc.paste({ 'text/html': '<table><tr><td>not <b>paid</b></td></tr></table>' })
      await expect.poll(() => doc.values('A1')).toEqual(['not paid'])
      expect(await doc.save()).toBe(true)
      const [input, result] = Object.values((await doc.saved()).sheets[0]!.cellData[0]!)
      expect([input!.runs?.length, result!.v]).toEqual([2, undefined])
    },
  )

  testOnSheet(
    "stored results that the engine can't calculate outlive a refused and an undone Delete",
    rowOf([
      '<v>1</v>',
      '<f>NOSUCH(A1)</f><v>42</v>',
      '<f t="array" ref="C1:D1">NOSUCH(A1:B1)</f><v>2</v>',
      '<v>3</v>',
      '<f>IFERROR(B1*2,0)</f><v>84</v>',
    ]),
    async doc => {
      await doc.select('C1')
      await doc.press('Delete')
      expect(await doc.notice()).toMatch(/array/)
      await doc.select('B1')
      await doc.press('Delete')
      await expect.poll(() => doc.values('B1')).toEqual([null])
      await doc.press('z', ['control'])
      await expect.poll(() => doc.values('B1')).toEqual([42])
      await doc.write('A2', [[1]], true)
      const saved = Object.values((await doc.saved()).sheets[0]!.cellData[0]!)
      // The engine takes the last one's input for an error.
      expect(saved.map(cell => cell.v)).toEqual([1, 42, 2, 3, undefined])
    },
  )
})

test('a text that an agent writes into a csv file stays as it is', async () => {
  const csv = await open(office.write('numbers.csv', 'a,b,c\n1,2,3\n'))
  await csv.write('A2:C2', [['10', '007', '=A2+1']], true)
  expect(String(csv.read())).toBe('a,b,c\n10,007,11\n')
})

test('a stored result stays where the engine fails, and a cell being typed is saved on close', async () => {
  const cells = ['<v>1</v>', '<f>NOSUCH(A1)</f><v>42</v>', '<f>B1+1</f><v>43</v>', '<f>A1+1</f>']
  const doc = await open(office.write('unknown.xlsx', await workbookWithRow(cells)))
  await expect.poll(() => doc.values('A1:D1')).toEqual([1, 42, 43, 2])
  expect(await doc.isDirty()).toBe(false)
  await doc.write('A1', [[2]])
  expect(await doc.values('A1:D1')).toEqual([2, 42, 43, 3])

  await doc.editor.run(`localStorage.setItem('ai-sheets-auto-save', '1')`)
  await doc.startTyping('A1', '7')
  expect((await doc.write('A2', [[1]])).error.code).toBe('EDITOR_BUSY')
  const questions = await countQuestions()
  expect((await office.call('requestClose', doc.viewId)).proceed).toBe(true)
  expect(await countQuestions()).toBe(questions)
  const saved = Object.values((await doc.saved()).sheets[0]!.cellData[0]!)
  expect(saved.map(cell => cell.v)).toEqual([7, undefined, undefined, 8])
})

test("a cell's note shows while the pointer is over it", async () => {
  const parts = {
    'xl/worksheets/_rels/sheet1.xml.rels': relationships(['comments', '../comments1.xml']),
    'xl/comments1.xml': `<comments xmlns="${MAIN}"><commentList><comment ref="A1"><text><t>请核对</t></text></comment></commentList></comments>`,
  }
  // The cell reaches across the middle of the grid.
  const sheet = '<sheetData/><mergeCells><mergeCell ref="A1:Z60"/></mergeCells>'
  const doc = await open(office.write('notes.xlsx', await workbookOf({ sheet, parts })))
  const shown = () =>
    doc.editor.run(`document.querySelector('.cell-note:popover-open')?.textContent`)
  await doc.hover('.workbook-area')
  await expect.poll(shown).toBe('请核对')
  await doc.hover('.ribbon-tabs')
  await expect.poll(shown).toBeNull()
})

test('a signed workbook says so, and takes no change', async () => {
  const doc = await open(office.write('signed.xlsx', await withSignature(XLSX)))
  const tools = await doc.editor.run(`document.querySelector('.ribbon').textContent`)
  expect(tools).toContain('digitally signed')
  await doc.select('I3')
  await doc.type('x')
  expect(await doc.notice()).toMatch(/protected/)
  expect((await doc.write('I3', [[1]])).error).toEqual({
    code: 'WRITE_FAILED',
    message: expect.stringMatching(/protected/),
  })
  expect(await doc.isDirty()).toBe(false)
})

test('formulas over a column with signs in its name, and functions that the engine gets wrong, are right', async () => {
  const results = {
    "SUM(Sales['# sold])": 13,
    "SUM(Sales[[#This Row],['# sold]])": 6,
    'DCOUNT(A1:B4,,A1:A2)': 1,
    'RANK(B3,(B2:B3,B4))': 3,
    'MATCH(4,B2:B4,-1)': 1,
    'DROP(B2+0,0)': undefined,
    'IF(VLOOKUP("c",A1:C4,3,FALSE)="","not paid","paid")': 'not paid',
    'IF(XLOOKUP("c",A1:A4,C1:C4)="","not paid","paid")': 'not paid',
    'IFERROR(VLOOKUP("c",A1:C4,3,FALSE),"none")=""': true,
    'XLOOKUP("c",A1:A4,C1:C4)': 0,
    '""=IF(B2,C4)': true,
    'LEN(B2/18)': 17,
    'PRODUCT(VLOOKUP("c",A1:C4,3,FALSE),5)': 0,
    'MIN(IF(B2,XLOOKUP("c",A1:A4,C1:C4)),5)': 0,
    'ISNUMBER(VLOOKUP("c",A1:C4,3,FALSE))': false,
    'LET(x,VLOOKUP("c",A1:C4,3,FALSE),IF(x="",MAX(x,-5)))': 0,
    'SECOND(B2/6*0.562673611)': 15,
    'SECOND(CONCATENATE("13:30:1",B2-1))': 15,
    'IF(B2,"")': '',
    'IFNA(HLOOKUP(C4,U2:U3,1,FALSE),"none")': 'none',
    'COUNTIF(A1:B4,"~a")': 1,
    'MATCH(IF(B2,"~~*~?"),{"~~a","a?","~a?"},0)': 3,
    'IF(B2,"a")="?"': false,
    'MATCH(9E+307,B1:B4)': 4,
    'MATCH(IF(B2,"bz"),A2:A4)': 2,
    'MATCH(IF(B2,"coat"),{"coat","co-op","cost"})': 1,
    'MATCH(IF(B2,"b"),{"a","b","b","c","b"})': 3,
    'LOOKUP(,0/(B2:B4>2),A2:A4)': 'c',
    'REGEXEXTRACT(IF(B2,"Berta"),"(B)erta")': undefined,
    'REGEXTEST(IF(B2,"Berta"),"(B(er)+)+ta")': undefined,
  }
  const text = (content: string) => `<c t="inlineStr"><is><t>${content}</t></is></c>`
  const record = (name: string, sold: string, more = '') => `<row>${text(name)}${sold}${more}</row>`
  const formulas = Object.keys(results).map(formula => `<c><f>${formula}</f><v>0</v></c>`)
  const sheet = `<sheetData>${record('name', text('# sold'))}
    ${record('a', '<c><v>5</v></c>', formulas.join(''))}
    ${record('b', '<c><v>3</v></c>')}${record('c', '<c><v>4</v></c>')}</sheetData>`
  const columns = ['name', '# sold'].map((name, at) => `<tableColumn id="${at}" name="${name}"/>`)
  const parts = {
    'xl/worksheets/_rels/sheet1.xml.rels': relationships(['table', '../tables/table1.xml']),
    'xl/tables/table1.xml': `<table xmlns="${MAIN}" name="Sales" ref="A1:B4">
      <tableColumns>${columns.join('')}</tableColumns></table>`,
  }
  const doc = await open(office.write('signs.xlsx', await workbookOf({ sheet, parts })))
  await doc.write('B2', [[6]], true)
  const [, , ...saved] = Object.values((await doc.saved()).sheets[0]!.cellData[1]!)
  expect(saved.map(typedValue)).toEqual(Object.values(results))
})

describe('a workbook with every kind of value in every format', () => {
  let opened: { language: string; doc: Awaited<ReturnType<typeof open>> } | undefined

  /** Goes on in the document that is open, if it speaks this language. */
  async function openFormats(language: string) {
    if (opened?.language !== language) {
      await speak(language)
      const doc = await open(office.write('formats.xlsx', await workbookOfFormats()))
      opened = { language, doc }
    }
    return opened.doc
  }

  test('what is selected leaves the toolbar as it is, so that a click marks the cell under the pointer', async () => {
    const doc = await openFormats('en-US')
    const places = () =>
      doc.editor.run(
        `[...document.querySelectorAll('.ribbon > *')].map(tool => tool.offsetLeft + ',' + tool.offsetTop)`,
      )
    await doc.select('A1')
    const before = await places()
    await doc.select(`A${FORMATS.length}`)
    expect(
      await doc.editor.run(`document.querySelector('[aria-label="Number format"]').value`),
    ).toBe('Custom')
    expect(await places()).toEqual(before)
  })

  /** `EVERY_CELL=1` opens each kind of value in each format, which takes minutes; else only in two. */
  test.each(['en-US', 'zh-CN'])(
    'in the client for %s, a cell that is opened and left stays as it is, and an edited date keeps its day',
    { timeout: process.env.EVERY_CELL ? 3_600_000 : 300_000 },
    async language => {
      const doc = await openFormats(language)
      const before = cellsOf(await doc.saved())
      const names = Object.keys(VALUES)
      const rowOf = (format: string) => FORMATS.findIndex(({ pattern }) => pattern === format)
      const dates = rowOf('dd/mm/yyyy')
      for (const row of process.env.EVERY_CELL ? FORMATS.keys() : [dates, rowOf('@')]) {
        await doc.select(nameOf([row, 0]))
        for (const _ of names) {
          await doc.press('F2')
          await doc.type('0')
          await doc.press('Backspace')
          await doc.press('Tab')
        }
        await expect.poll(doc.selection).toBe(nameOf([row, names.length]))
      }
      expect(await doc.isDirty()).toBe(false)

      await doc.select(nameOf([dates, names.indexOf('date')]))
      await doc.press('F2')
      await doc.press('Backspace')
      await doc.type('8')
      await doc.press('Tab')
      const percent = nameOf([rowOf('0%'), 0])
      await doc.write(percent, [[null]])
      await doc.select(percent)
      for (const digit of '12') await doc.type(digit)
      await doc.press('Tab')
      await expect.poll(() => doc.values(percent)).toEqual([0.12])
      expect(await doc.save()).toBe(true)
      expect(cellsOf(await doc.saved())).toEqual({
        ...before,
        [`date in ${FORMATS[dates]!.id} dd/mm/yyyy`]: 'number | 46150 | dd/mm/yyyy',
        'zero in 9 0%': 'number | 0.12 | 0%',
      })
    },
  )
})

test('an agent that reads too long texts is told what to begin with', async () => {
  // Out of sight, so that nothing draws them.
  const rows = Array.from(
    { length: 10 },
    (_, row) => `<row r="${500 + row}">${'<c t="s"><v>0</v></c>'.repeat(10)}</row>`,
  )
  const contents = {
    sheet: `<sheetData>${rows.join('')}</sheetData>`,
    sharedStrings: `<si><t>${'x'.repeat(30_000)}</t></si>`,
  }
  const doc = await open(office.write('long.xlsx', await workbookOf(contents)))
  const range = 'A500:J509'
  const { error } = await agent.call('sheet_read', { fileId: doc.fileId, range })
  expect(error).toEqual({
    code: 'INVALID_ARGUMENT',
    message: expect.stringMatching(/A500:J505$/),
  })
  expect(await doc.values('A500:J505')).toHaveLength(60)
})

test('Enter ends a formula as it was typed, and Tab takes the function that is offered', async () => {
  const names = '<definedNames><definedName name="Price">Data!$A$1</definedName></definedNames>'
  const sheet = '<sheetData><row><c><v>3</v></c><c><v>5</v></c></row></sheetData>'
  const doc = await open(office.write('functions.xlsx', await workbookOf({ sheet, names })))
  async function typeUntilOffered(a1: string, text: string) {
    await doc.startTyping(a1, '=')
    await doc.type(text)
    await doc.editor.waitFor(`!!document.querySelector('[data-u-comp=sheets-formula-editor] li')`)
  }
  await typeUntilOffered('C1', 'A1*B')
  await doc.type('1')
  await doc.press('Enter')
  await expect.poll(doc.selection).toBe('C2')
  await typeUntilOffered('C2', 'B1*Price')
  await doc.press('Enter')
  await expect.poll(doc.selection).toBe('C3')
  await typeUntilOffered('C3', 'PI')
  await doc.press('Tab')
  await doc.press('Enter')
  await expect.poll(() => doc.values('C1:C3')).toEqual([15, 15, Math.PI])
})

test('a workbook that asks to be calculated shows and saves right totals', async () => {
  const cells = ['<v>1</v>', '<f>A1*2</f><v>0</v>', '<f>SUM(A1:B1)</f><v>0</v>']
  const unknown = ['<f>NOSUCH(9)</f><v>5</v>', '<f>D1+1</f><v>0</v>']
  const row = (all: string[]) => all.map(cell => `<c>${cell}</c>`).join('')
  const names = '<calcPr fullCalcOnLoad="1"/>'
  for (const [content, totals] of [
    [cells, [2, 4, 6]],
    [
      [...cells, ...unknown],
      [2, 4, 6, 5, 0],
    ],
  ] as const) {
    const sheet = `<sheetData><row>${row([...content])}</row></sheetData>`
    const doc = await open(office.write('totals.xlsx', await workbookOf({ sheet, names })))
    expect(await doc.values('A1:D1')).toEqual([1, 2, 3, totals[3] ?? null])
    expect(await doc.isDirty()).toBe(false)
    await doc.write('A1', [[2]], true)
    const saved = Object.values((await doc.saved()).sheets[0]!.cellData[0]!)
    expect(saved.map(cell => cell.v)).toEqual(totals)
  }
})

test('what is typed during a long calculation has its results saved, and is kept by an undo of the agent', async () => {
  const slow = '<c><f>SUMPRODUCT(D$1:D$1500*D$1:D$1500)+A$1</f><v>1501</v></c>'
  const rows = Array.from(
    { length: 1500 },
    () => `<row><c><v>1</v></c><c><f>A2*2</f><v>2</v></c>${slow}<c><v>1</v></c></row>`,
  )
  const sheet = `<sheetData>${rows.join('')}</sheetData>`
  const doc = await open(office.write('long.xlsx', await workbookOf({ sheet })))
  await doc.enter('A1', '2')
  await doc.type('5')
  expect(await doc.save()).toBe(true)
  const { cellData } = (await doc.saved()).sheets[0]!
  expect([cellData[1]![0]!.v, cellData[0]![1]!.v, cellData[0]![2]!.v]).toEqual([5, 10, 1502])

  await doc.select('A1')
  const writing = doc.write('A1', [[3]])
  await expect.poll(doc.isDirty).toBe(true)
  await doc.type('7')
  await doc.press('Enter')
  await expect.poll(doc.selection).toBe('A2')
  expect((await writing).editId).toBeTruthy()
  const undo = await agent.call('undo_edit', { fileId: doc.fileId, save: false })
  expect(undo.error.code).toBe('CHANGED_AFTER_EDIT')

  await doc.startTyping('F1', 'Rent')
  await doc.press('s', ['control'])
  await expect.poll(doc.isDirty).toBe(false)
  const clearing = doc.execute('clear-selection-content', { range: 'A1' })
  await expect.poll(doc.isDirty).toBe(true)
  await doc.type(' March')
  expect(await clearing).toMatchObject({ applied: true })
  await doc.press('Enter')
  await expect.poll(() => doc.values('F1')).toEqual(['Rent March'])
})

test('a preview changes nothing', async () => {
  const doc = await open(office.write('preview.xlsx', XLSX), 'preview')
  await doc.editor.run(`localStorage.removeItem('ai-sheets-auto-save')`)
  await doc.select('C3')
  for (const act of [
    () => doc.type('5'),
    () => doc.press('Delete'),
    () => doc.paste({ 'text/plain': '5' }),
  ]) {
    await act()
    expect(await doc.notice()).toMatch(/preview/)
  }
  expect(await doc.values('C3')).toEqual([10])
})

test('a csv file: one edit changes one record, and only the user is asked about the format, once', async () => {
  const doc = await open(office.write('people.csv', CSV))
  const questions = await countQuestions()
  expect(await doc.write('B4', [['赵六']], true)).toMatchObject({ saved: true })
  expect(String(doc.read())).toBe(String(CSV).replace('王五', '赵六'))
  expect(await countQuestions()).toBe(questions)

  await doc.enter('A2', '0099')
  await doc.press('s', ['control'])
  await expect.poll(countQuestions).toBe(questions + 1)
  await expect.poll(() => doc.editor.text('.status')).toBe('Unsaved')
  await client.evaluate(({ user }) => user.answerDialog({ button: 'Keep Format' }))
  await doc.press('s', ['control'])
  await expect.poll(doc.isDirty).toBe(false)

  await doc.execute('insert-row-by-range', { range: 'A3' })
  await doc.select('A3')
  await doc.paste({ 'text/plain': '1/2\t50%\r\n', 'text/html': '<b>1/2</b>' })
  await doc.enter('D3', '=D4*0.1')
  await doc.press('s', ['control'])
  await expect.poll(doc.isDirty).toBe(false)
  expect(String(doc.read())).toMatch(
    /\n0099,张三,"第一行\r\n第二行",12.50\r\n1\/2,"?50%"?,,30\r\n008,/,
  )
  expect(await countQuestions()).toBe(questions + 2)
})

test('a list goes on below the last row of the grid', async () => {
  const lines = Array.from({ length: 300 }, (_, row) => `${row + 1}`).join('\n')
  const doc = await open(office.write('list.xlsx', await workbookOf({ sheet: columnOf([0]) })))
  await doc.select('A1')
  await doc.paste({ 'text/plain': lines })
  await doc.enter('A300', 'a')
  await doc.type('b')
  await doc.press('Enter')
  await expect.poll(() => doc.values('A299:A301')).toEqual([299, 'a', 'b'])
})

test('in a csv file the row of the cell that is typed is deleted, and not the next one', async () => {
  const doc = await open(office.write('rows.csv', 'a\nb\nc\nd\n'))
  await doc.startTyping('A2', 'x')
  await doc.click('[aria-label="Delete row"]')
  await expect.poll(() => doc.values('A1:A4')).toEqual(['a', 'c', 'd', null])
  expect(await doc.selection()).toBe('A2')
  await doc.press('z', ['control'])
  await expect.poll(() => doc.values('A1:A4')).toEqual(['a', 'x', 'c', 'd'])
})

test('in a csv file 12.50 counts as a number and keeps its zero, and a code is none', async () => {
  const doc = await open(office.write('bill.csv', 'pen,12.50\nink,7.25\nbox,007.50\n'))
  await doc.enter('B4', '900.00')
  for (const [cell, formula, result] of [
    ['C1', '=SUM(B1:B4)', 919.75],
    ['C2', '=SUMIF(B1:B4,">10")', 912.5],
    ['C3', '=IF(B1>100,"dear","cheap")', 'cheap'],
    ['D1', '=VLOOKUP("pen",A1:B4,2,0)', '12.50'],
    ['D2', '=B1&" EUR"', '12.50 EUR'],
  ] as const) {
    await doc.enter(cell, formula)
    await expect.poll(() => doc.values(cell)).toEqual([result])
  }
  await doc.select('B1:B4')
  await doc.editor.waitFor(`document.body.innerText.includes('919.75')`)
  await client.evaluate(({ user }) => user.answerDialog({ button: 'Keep Format' }))
  expect(await doc.save()).toBe(true)
  expect(String(doc.read())).toBe(
    'pen,12.50,919.75,12.50\nink,7.25,912.5,12.50 EUR\nbox,007.50,cheap\n,900.00\n',
  )
})

test('in a csv file amounts count with all their signs, and codes and decimal commas do not', async () => {
  const amounts = ['1,250.00', '-2,100.00', '$20.00', '-$1,000', '4,000.00 €', '(60.50)', '15%']
  const others = ['7,5', '007.50', '03-1', '12,15,100']
  const lines = [...amounts, ...others].map(text => `"${text}",x\n`).join('')
  const doc = await open(office.write('bank.csv', lines))
  for (const [cell, formula, result] of [
    ['C1', '=SUM(A1:A11)', 2109.65],
    ['C2', '=COUNTIF(A1:A11,">1000")', 2],
    ['C3', '=IF(A3="$20.00",A1,"")', '1,250.00'],
    ['C4', '=SUBSTITUTE(A1,",","")', '1250.00'],
  ] as const) {
    await doc.enter(cell, formula)
    await expect.poll(() => doc.values(cell)).toEqual([result])
  }
  await doc.select('A1:A11')
  await doc.editor.waitFor(`document.body.innerText.includes('2,109.65')`)
  await client.evaluate(({ user }) => user.answerDialog({ button: 'Keep Format' }))
  expect(await doc.save()).toBe(true)
  expect(String(doc.read())).toContain('"-2,100.00",x,2\n"$20.00",x,"1,250.00"\n')
})

test('in a csv file sums and functions for dates read its dates, which stay texts for all others', async () => {
  const doc = await open(office.write('paid.csv', '12/28/2026,01/05/2027\n'))
  for (const [cell, formula, result] of [
    ['C1', '=B1-A1', 8],
    ['C2', '=MONTH(B1)', 1],
    ['C3', '=TEXT(DATEVALUE(B1)+30,"d mmm yyyy")', '4 Feb 2027'],
    ['D1', '=COUNTIF(A1:B1,B1)', 1],
    ['D2', '=LEFT(B1,2)&B1', '0101/05/2027'],
  ] as const) {
    await doc.enter(cell, formula)
    await expect.poll(() => doc.values(cell)).toEqual([result])
  }
})

test("a user who takes an agent's change back types on where he is, and from another sheet is shown the change", async () => {
  const sheet = { One: rowOf(['<v>1</v>', '<v>2</v>', '<v>3</v>']), Two: rowOf(['<v>4</v>']) }
  const doc = await open(office.write('prices.xlsx', await workbookOf({ sheet })))
  const shown = () => doc.editor.run('orvoOfficeReadSelection()?.sheetName')
  await doc.select('A1')
  await doc.write('B1:C1', [[5, 6]])
  await doc.select('C1')
  for (const [key, values] of [
    ['z', [1, 2, 3]],
    ['y', [1, 5, 6]],
    ['z', [1, 2, 3]],
  ] as const) {
    await doc.press(key, ['control'])
    await expect.poll(() => doc.values('A1:C1')).toEqual(values)
  }
  await doc.type('7')
  await doc.press('Enter')
  await expect.poll(() => doc.values('A1:C1')).toEqual([1, 2, 7])

  await doc.write('B90', [[8]])
  await doc.click('[data-u-comp=slide-tab-item]:last-child')
  await expect.poll(shown).toBe('Two')
  await doc.press('z', ['control'])
  await expect.poll(shown).toBe('One')
  expect(await doc.selection()).toBe('B90')
  expect(await doc.values('B90')).toEqual([null])

  // The undo of several changes leads through the other sheet, and back to where he was.
  const tab = (name: string) => doc.click(`[data-u-comp=slide-tab-item]:${name}-child`)
  await doc.write('C1', [[8]])
  await tab('last')
  await expect.poll(shown).toBe('Two')
  await doc.write('A1', [[9]])
  await tab('first')
  await expect.poll(shown).toBe('One')
  await doc.select('B3')
  await doc.press('z', ['control'])
  await expect.poll(shown).toBe('Two')
  await doc.press('z', ['control'])
  await expect.poll(shown).toBe('One')
  expect(await doc.selection()).toBe('B3')
})

test('in a csv file a search tells 1.10 from 1.1, and finds 12.50 also by its amount', async () => {
  const doc = await open(office.write('versions.csv', '1.1,old\n1.10,new\n12.50,dear\n'))
  for (const [cell, formula, result] of [
    ['C1', '=VLOOKUP(A2,A1:B3,2,0)', 'new'],
    ['C2', '=MATCH("1.10",A1:A3,0)', 2],
    ['C3', '=XLOOKUP(12.5,A1:A3,B1:B3,"none")', 'dear'],
    ['D1', '=VLOOKUP("dear",HSTACK(B1:B3,A1:A3),2,0)>100', false],
    ['D2', '=IF(A2="1.10","new","old")', 'new'],
    ['D3', '=SWITCH(A2,"1.1","old","1.10","new")', 'new'],
    ['E1', '=XLOOKUP("1.1?",A1:A3,B1:B3,"none",2)', 'new'],
    ['E2', '=TEXTAFTER(A3,".")', '50'],
  ] as const) {
    await doc.enter(cell, formula)
    await expect.poll(() => doc.values(cell)).toEqual([result])
  }
})

test('in a csv file the fill handle repeats an amount, continues two of them, and counts codes and dates up', async () => {
  const doc = await open(office.write('prices.csv', 'A-009,6.90,"80,00",1.2.3,0.05\n'))
  await doc.select('A1:E1')
  await dragFillHandle({ x: 5 * 80, y: 22 }, 33)
  await expect.poll(() => doc.values('A3:E3')).toEqual(['A-011', '6.90', '80,00', '1.2.5', 0.05])
  await doc.enter('B2', '8.45')
  await doc.enter('C1', '5%')
  await doc.enter('C2', '10%')
  await doc.select('B1:C2')
  await dragFillHandle({ x: 3 * 80, y: 2 * 22 }, 33)
  await expect.poll(() => doc.values('B3:C4')).toEqual(['10.00', '15%', 11.55, '20%'])
  await doc.enter('A1', '12/31/2026')
  await doc.enter('B1', '17:59')
  await doc.select('A1:B1')
  await dragFillHandle({ x: 2 * 80, y: 22 }, 33)
  await expect.poll(() => doc.values('A3:B3')).toEqual(['01/02/2027', '19:59'])
})

test('in a csv file the selected cell is typed into after rows or columns went and came back', async () => {
  const doc = await open(office.write('rows.csv', 'a,b,c\nd,e,f\ng,h,i\n'))
  for (const [button, moved] of [
    ['Delete row', ['a', 'b', 'c', 'g', 'h!', 'i']],
    ['Delete column', ['a', 'c', null, 'd', 'f!', null]],
  ] as const) {
    await doc.select('B2')
    await doc.click(`[aria-label="${button}"]`)
    await doc.press('F2')
    await doc.type('!')
    await doc.press('Enter')
    await expect.poll(() => doc.values('A1:C2')).toEqual(moved)
    await doc.select('B2')
    for (let step = 0; step < 2; step++) await doc.press('z', ['control'])
    await expect.poll(() => doc.values('A2:C2')).toEqual(['d', 'e', 'f'])
    await doc.type('x')
    await doc.press('Enter')
    await expect.poll(() => doc.values('A1:C3')).toEqual([...'abcdxfghi'])
    await doc.press('z', ['control'])
  }
})

test('in a csv file the user types on after the questions that Ctrl+S and closing ask, and an undo takes it all back', async () => {
  const doc = await open(office.write('rent.csv', 'a\nb\n'))
  await client.evaluate(({ user }) => user.answerDialog({ button: 'Keep Format' }))
  await doc.startTyping('A1', 'Rent')
  await doc.press('s', ['control'])
  await expect.poll(() => String(doc.read())).toBe('Rent\nb\n')
  await doc.type(' Mar')
  expect(await doc.editor.run('orvoOfficeEditor.hasUnsavedChanges()')).toBe(true) // he cancels the closing
  await doc.type('ch')
  await doc.press('Enter')
  await expect.poll(() => doc.values('A1:A2')).toEqual(['Rent March', 'b'])
  await doc.startTyping('A2', 'x')
  await doc.press('s', ['control'])
  await expect.poll(() => String(doc.read())).toBe('Rent March\nx\n')
  await doc.press('z', ['control'])
  await expect.poll(() => doc.values('A1:A2')).toEqual(['Rent March', 'b'])
})

test('in a csv file an agent writes to the row that it has read, or not at all', async () => {
  const doc = await open(office.write('due.csv', 'Name,Due,Status\nAnn,10,\nBob,20,\nCid,30,\n'))
  const { fileId } = doc
  const read: Payload = {}
  for (const range of ['C3', 'C4']) read[range] = await agent.call('sheet_read', { fileId, range })
  const write = (range: string) => {
    const { hash: originalHash } = read[range]
    const values = [['PAID']]
    return agent.call('sheet_write', { fileId, range, originalHash, values, save: false })
  }
  for (const [command, range] of [
    ['insert-row-by-range', 'A2'],
    ['remove-row-by-range', 'A4'],
  ] as const) {
    expect(await doc.execute(command, { range })).toMatchObject({ applied: true })
    expect((await write('C4')).error.code).toBe('STALE_SELECTION')
    await doc.click('[aria-label=Undo]')
    await expect.poll(doc.isDirty).toBe(false)
  }
  await doc.enter('A5', 'Dan')
  const { editId } = await write('C4')
  await write('C3')
  expect(await doc.values('C2:C5')).toEqual([null, 'PAID', 'PAID', null])

  await doc.execute('insert-row-by-range', { range: 'A3' })
  expect(await doc.values('C4')).toEqual(['PAID'])
  const undone = await agent.call('undo_edit', { fileId, editId, save: false })
  expect(undone.error?.code).toBe('CHANGED_AFTER_EDIT')

  // What the user has selected moves with its row.
  await doc.select('B3')
  await doc.execute('insert-row-by-range', { range: 'A1:A2' })
  expect(await doc.selection()).toBe('B5')
})

test('a csv file whose encoding lacks a letter stays as it is until the user chooses another', async () => {
  const doc = await open(office.write('prices.csv', Buffer.from('Café,1\n', 'latin1')))
  const save = async (...answers: string[]) => {
    for (const button of answers)
      await client.evaluate(({ user }, button) => user.answerDialog({ button }), button)
    const questions = await countQuestions()
    await doc.press('s', ['control'])
    await expect.poll(countQuestions).toBe(questions + answers.length)
  }
  await doc.enter('A2', '茶')
  expect(await doc.write('B2', [['2']], true)).toMatchObject({ saved: false })
  await save('Keep Format', 'Cancel')
  expect(doc.read().toString('latin1')).toBe('Café,1\n')
  await save('Save in UTF-8')
  await expect.poll(doc.isDirty).toBe(false)
  await doc.enter('A3', '水')
  await save()
  await expect.poll(() => String(doc.read())).toBe('\ufeffCafé,1\n茶,2\n水,\n')
})

test('a csv file keeps texts that look like formulas, and calculated dates', async () => {
  const doc = await open(office.write('rent.csv', '=Miete Februar,="00456",5\n,,\n2026-06-01,,\n'))
  for (const [cell, typed] of [
    ['A1', '3'],
    ['B1', ''],
  ]) {
    await doc.select(cell!)
    await doc.press('F2')
    await expect.poll(doc.selection).toBeFalsy()
    if (typed) await doc.type(typed)
    await doc.press('Enter')
    await expect.poll(doc.selection).toBe(`${cell![0]}2`)
  }
  await doc.enter('A2', '=DATE(2026,5,17)')
  await doc.enter('B2', '=EOMONTH(A2,0)+1')
  await doc.enter('C2', '=B2-A2')
  await doc.enter('B3', '=A3-A2')
  await doc.enter('C3', '=A2+TIME(12,0,0)-1')
  for (let time = 0; time < 5; time++) {
    await doc.enter('C1', '=A2')
    await doc.press('z', ['control']) // while its result is on the way
    await expect.poll(() => doc.values('C1')).toEqual([5])
  }
  const formulas = ['=TIME(20,0,0)+TIME(9,30,0)', '=REGEXEXTRACT("No. 12","[0-9]+")']
  expect(await doc.write('A4:B4', [formulas], true)).toMatchObject({ saved: true })
  expect(String(doc.read())).toBe(
    '=Miete Februar3,="00456",5\n2026-05-17,2026-06-01,15\n2026-06-01,15,2026-05-16\n29:30:00,12,\n',
  )
})

test('a tsv file keeps texts as they are typed and pasted, and as they were', async () => {
  const doc = await open(office.write('texts.tsv', '=1+1\t"a,b"\n'))
  await doc.select('A1')
  await doc.press('F2')
  await expect.poll(doc.selection).toBeFalsy()
  await doc.press('Enter')
  await expect.poll(doc.selection).toBe('A2')
  await doc.enter('A2', 'true')
  await doc.enter('B2', "'１２")
  await doc.select('A3')
  await doc.paste({ 'text/plain': '"Yes" he said' })
  await expect.poll(() => doc.values('A3')).toEqual(['"Yes" he said'])
  await doc.enter('A4', '1. Milk')
  expect(await doc.write('B3', [[1]], true)).toMatchObject({ saved: true })
  expect(String(doc.read())).toBe(`=1+1\t"a,b"\ntrue\t'１２\n"""Yes"" he said"\t1\n1. Milk\t\n`)
})

test('a write that names no sheet never lands on another one than the agent has read', async () => {
  const doc = await open(office.write('sheets.xlsx', await workbookWithRow(['<v>1</v>'])))
  const { fileId } = doc
  const { hash: originalHash, sheetId } = await agent.call('sheet_read', { fileId, range: 'B1' })
  await doc.execute('insert-sheet', {})
  await doc.click('[data-u-comp=slide-tab-item]:last-child')
  const write = (more?: object) => {
    const input = { fileId, range: 'B1', originalHash, values: [['paid']], save: false }
    return agent.call('sheet_write', { ...input, ...more })
  }
  const refusal = { message: expect.stringContaining('sheetId') }
  expect((await write()).error).toMatchObject(refusal)
  expect(await write({ sheetId })).toMatchObject({ sheetId })
  expect((await write()).error).toMatchObject(refusal)
  const other = await agent.call('sheet_read', { fileId, range: 'B1' })
  expect(await write()).toMatchObject({ sheetId: other.sheetId }) // where it now reads otherwise
})

test('a cell whose formula makes an endless text is not read out, also as the result of a write', async () => {
  // Out of sight, so that nothing draws it.
  const first = `<row r="500"><c t="inlineStr"><is><t>${'x'.repeat(1000)}</t></is></c></row>`
  const doubled = Array.from(
    { length: 12 },
    (_, at) => `<row r="${501 + at}"><c><f>A${500 + at}&amp;A${500 + at}</f></c></row>`,
  )
  const sheet = `<sheetData>${first}${doubled.join('')}</sheetData>`
  const settings = '<calcPr fullCalcOnLoad="1"/>'
  const doc = await open(office.write('endless.xlsx', await workbookOf({ sheet, names: settings })))
  const read = (range: string) => agent.call('sheet_read', { fileId: doc.fileId, range })
  const { error } = await read('A512')
  expect(error).toMatchObject({ code: 'INVALID_ARGUMENT', message: expect.stringMatching(/A512$/) })
  const written = await doc.write('B500', [['=A512&A512']])
  expect(written.cells[0][0]).toMatchObject({ formula: '=A512&A512', value: null })
  expect(await doc.save()).toBe(true)
  expect((await read('A505')).cells[0][0].value).toHaveLength(32_000)
})

test('a workbook shows what others write, but waits once the user has begun to work in it, and agents are told', async () => {
  const book = (text: string) => workbookOf({ sheet: `<sheetData><row>${text}</row></sheetData>` })
  const doc = await open(office.write('book.xlsx', await book('<c><v>1</v></c>')))
  const read = () => agent.call('sheet_read', { fileId: doc.fileId, range: 'A1' })
  // A document that the user opens gets the keyboard.
  await client.evaluate(({ webContents }) =>
    webContents
      .getAllWebContents()
      .find(page => /modules\/sheets/.test(page.getURL()))!
      .focus(),
  )
  const stepping = client.evaluate(async ({ webContents }) => {
    const page = webContents
      .getAllWebContents()
      .find(page => /modules\/sheets/.test(page.getURL()))!
    await new Promise<void>(resolve => page.once('did-navigate', () => resolve()))
    page.sendInputEvent({ type: 'keyDown', keyCode: 'Down' })
  })
  fs.writeFileSync(doc.file, await book('<c><v>2</v></c>'))
  await stepping
  const isTold = `document.activeElement.matches('.notice')`
  await doc.editor.waitFor(isTold)
  await doc.press('Tab')
  expect([await doc.editor.run(isTold), await doc.selection()]).toEqual([true, 'A1'])
  await doc.press('Escape')
  await doc.editor.waitFor('document.activeElement.isContentEditable')
  await doc.press('Down')
  await expect.poll(doc.selection).toBe('A2')
  expect(await doc.values('A1')).toEqual([2])

  await doc.press('Up')
  await expect.poll(doc.selection).toBe('A1')
  fs.writeFileSync(doc.file, await book('<c><v>3</v></c>'))
  const { notice, cells } = await read()
  expect([cells[0][0].value, notice]).toEqual([2, expect.stringContaining('其他程序')])
  await client.evaluate(({ mainWindow }) => mainWindow().webContents.focus())
  await expect.poll(() => doc.values('A1')).toEqual([3])
  expect(await read()).not.toHaveProperty('notice')

  // He comes back to the part that he has scrolled to, and types before the page shows it anew. Its rows may have moved.
  const grid = 'canvas[id*=sheet-main]'
  await doc.hover(grid)
  await client.evaluate(({ user }) => user.scroll({ x: 0, y: 400 }))
  await doc.click(grid)
  await expect.poll(doc.selection).toMatch(/\d\d/)
  const cell = (await doc.selection())!
  await doc.press('Left')
  await expect.poll(doc.selection).not.toBe(cell)
  const before = await doc.selection()
  await client.evaluate(({ mainWindow }) => mainWindow().webContents.focus())
  const typing = doc.typeDuringReload(grid, 'total')
  fs.writeFileSync(doc.file, await book('<c><v>4</v></c>'))
  await typing
  await doc.editor.waitFor(isTold)
  // He has clicked elsewhere without reading it when the file changes once more.
  await doc.editor.run('void (window.isOutdated = true)')
  await client.evaluate(async ({ findFrame, user }) => {
    const frame = findFrame(/^https:\/\/\w+\.work/)!
    await user.click(await user.find(frame, '#documents-path'))
  })
  fs.writeFileSync(doc.file, await book('<c><v>5</v></c>'))
  await doc.editor.waitFor(`!window.isOutdated && ${isTold}`)
  await doc.type('s')
  await doc.press('Enter')
  expect([await doc.selection(), await doc.values(cell)]).toEqual([before, [null]])
  await doc.click(grid)
  await expect.poll(doc.selection).toBe(cell)
  await doc.type('total')
  await doc.press('Enter')
  await expect.poll(() => doc.values(cell)).toEqual(['total'])
  expect(await doc.values('A1')).toEqual([5])
})
