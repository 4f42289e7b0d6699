/**
 * Someone works in two budgets, of which a filter hides some rows, does anything in any order, and carries cells from the
 * one to the other. Their cells are compared with a plain model. `CHANCE="7 5000"` sets the number that repeats a run, and
 * its steps; LibreOffice reads the saved file then.
 */
import { execFileSync } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { CELL_TYPES } from '../office-runtime/sheets/model.ts'
import { readWorkbook } from '../office-runtime/sheets/read/workbook.ts'
import { workbookOf } from '../office-runtime/sheets/workbooks.fixture.ts'
import { createChance } from './chance.ts'
import { shareClient } from './client.ts'
import { connectAgent, type Payload } from './editor-agent.ts'
import { type OfficeDocument, showOffice } from './office.ts'
import {
  type Content,
  createSheetModel,
  type MoveKey,
  nameOf,
  type Place,
  type SheetClipboard,
  type SheetModel,
} from './sheet-model.ts'

const [seed, steps] = (process.env.CHANCE ?? '1 30').split(' ').map(Number) as [number, number]
const EDITOR = /modules\/\w+\/renderer\/index\.html/
/**
 * The part of the sheet that is compared, A1 to L36. Rows and columns count from 0, so the 2 in
 * HIDDEN_ROWS is the third row of the sheet.
 */
const [ROWS, COLUMNS] = [36, 12]
const HIDDEN_ROWS = [2, 3, 6, 9, 11]
/**
 * The index of a row in this list is where it stands on the screen: row 4 comes third, as rows 2
 * and 3 are hidden. The positions of clicks are computed from that.
 */
const SHOWN_ROWS = [...Array(ROWS).keys()].filter(row => !HIDDEN_ROWS.includes(row))
/**
 * Cell F22. Single clicks go no further, as their positions assume that the grid isn't scrolled.
 */
const LAST_CLICKED: Place = [21, 5]
/** From key to key, in ms. */
const PACES = process.env.CHANCE ? [30, 90, 300] : [30]
const STEPS_TO_CHECK = 10
const STEPS_TO_TURN = process.env.CHANCE ? 100 : 15

/**
 * A stroke sends what it has: `keyCode` gives keyDown and keyUp, `text` the character between
 * them. F2 comes without a text, the point in a number without a key code.
 */
interface Key {
  keyCode?: string
  modifiers?: string[]
  text?: string
}

const { workspace, client } = await shareClient({
  platform: 'win32',
  signedIn: true,
  args: ['--lang=en-US'],
})
const office = await showOffice(workspace, client)
const agent = await connectAgent(workspace)

test(`run ${seed}, of ${steps} steps`, { timeout: 2 * 3_600_000 }, async () => {
  // The models of both workbooks share it, so what is copied in one can be pasted in the other.
  const clipboard: SheetClipboard = {}
  const books = await Promise.all(
    [1, 2].map(async number => {
      const cells = budget()
      const content = await workbookOf({ sheet: toXml(cells) })
      return { file: office.write(`budget ${number}.xlsx`, content), cells }
    }),
  )
  // `books[0]` is the one being worked in. Its model has to start from the same cells as the file,
  // so these are brought up to date before the workbook is opened again.
  const open = async () => {
    const doc = await office.open(books[0]!.file, { mode: 'edit' })
    return { doc, model: createSheetModel(books[0]!.cells, HIDDEN_ROWS, clipboard) }
  }
  let { doc, model } = await open()
  const { act, carryTo, log } = createPerson(model, await findGrid(doc))
  for (let step = 1; step <= steps; step++) {
    await act()
    const isTurning = step % STEPS_TO_TURN === 0
    // Compares after each tenth step, before each turn and at the end: in a run of 30 that is
    // after 10, 15, 20 and 30.
    if (step % STEPS_TO_CHECK && step < steps && !isTurning) continue
    const wrong = await differences(model, doc)
    expect(wrong, `after ${step} steps: ${log.slice(-60).join(', ')}`).toEqual([])
    if (!isTurning) continue
    // The callback runs between copying and pasting. Its checks still concern the old `doc` and
    // `model`; the model that it returns is the one in which the person goes on.
    await carryTo(async () => {
      expect(await doc.save()).toBe(true)
      const expected = model.cells().map(row => row.map(({ value }) => describe(value)))
      expect(await readSaved(doc), 'the saved file').toEqual(expected)
      if (process.env.CHANCE) {
        const texts = model.cells().map(row => row.map(({ value }) => textOf(value)))
        expect(readWithLibreOffice(doc.file), 'the saved file in LibreOffice').toEqual(texts)
      }
      // The workbooks change places: the last comes to the front, and the one just left gets the
      // contents that its model holds now. That has to precede `open()`, which replaces `model`.
      books.unshift({ ...books.pop()! })
      books[1]!.cells = model.contents()
      ;({ doc, model } = await open())
      return model
    })
  }
})

/** What remains when the editor has had the time to finish. */
async function differences(model: SheetModel, doc: OfficeDocument): Promise<string[]> {
  const end = Date.now() + 5000
  const range = `A1:${nameOf([ROWS - 1, COLUMNS - 1])}`
  for (;;) {
    const read = await agent.call('sheet_read', { fileId: doc.viewId, range })
    const selected = await doc.editor.run('orvoOfficeReadSelection()?.a1')
    const wrong = model.cells().flatMap((row, at) =>
      row.flatMap(({ value, formula = '' }, column) => {
        const cell: Payload = read.cells[at][column]
        const [expected, seen] = [
          [value, formula],
          [cell.value, cell.formula ?? ''],
        ].map(([value, formula]) => `${describe(value)} ${formula}`)
        return expected === seen ? [] : [`${nameOf([at, column])}: ${seen}, not ${expected}`]
      }),
    )
    if (selected !== model.selectedName())
      wrong.push(`selected: ${selected}, not ${model.selectedName()}`)
    if (!wrong.length || Date.now() > end) return wrong
    await delay(100)
  }
}

/** With its type: a text is quoted. */
function describe(value: Content | null): string {
  // `textOf` rounds numbers to 12 digits, so 0.1 + 0.2 equals 0.3. The text '5' gets quotes and
  // the number 5 doesn't, while an error is reduced to # and left bare, whether it comes as a text
  // or not.
  const text = textOf(value)
  return typeof value === 'string' && text !== '#' ? JSON.stringify(value) : text
}

async function readSaved({ read }: OfficeDocument): Promise<string[][]> {
  const { sheets } = await readWorkbook(new Uint8Array(read()))
  const valueAt = (row: number, column: number) => {
    // A boolean is recognised by its type; a stored 1 would otherwise be described as a number. A
    // missing row or cell gives undefined, which counts as empty.
    const { v, t } = sheets[0]!.cellData[row]?.[column] ?? {}
    return t === CELL_TYPES.boolean ? Boolean(v) : v
  }
  return Array.from({ length: ROWS }, (_, row) =>
    Array.from({ length: COLUMNS }, (_, column) => describe(valueAt(row, column))),
  )
}

/** One error is as good as another. */
const textOf = (value: Content | null) =>
  typeof value === 'number'
    ? `${Number(value.toPrecision(12))}`
    : `${value ?? ''}`.replace(/^#.*/, '#')

/**
 * Converts in a new folder with a profile of its own, so that a LibreOffice already running
 * doesn't interfere. If `soffice` fails, `execFileSync` throws and the run ends there.
 */
function readWithLibreOffice(file: string): string[][] {
  const folder = fs.mkdtempSync(path.join(path.dirname(file), 'csv-'))
  // Separated by tabs, without quotes, in UTF-8, from the first line, each value as it is stored and not as it shows.
  const format = 'csv:Text - txt - csv (StarCalc):9,0,76,1,,0,false,false'
  const profile = `-env:UserInstallation=file://${folder}/profile`
  execFileSync(
    'soffice',
    [profile, '--headless', '--convert-to', format, '--outdir', folder, file],
    { stdio: 'ignore' },
  )
  const csv = fs.readFileSync(path.join(folder, `${path.basename(file, '.xlsx')}.csv`), 'utf8')
  fs.rmSync(folder, { recursive: true })
  const lines = csv.split(/\r?\n/).map(line => line.split('\t'))
  return Array.from({ length: ROWS }, (_, row) =>
    Array.from({ length: COLUMNS }, (_, column) => {
      const text = lines[row]?.[column] ?? ''
      // The export has TRUE where `textOf` gives true. The pattern covers the whole cell, so 'TRUE
      // story' stays a text.
      return /^(TRUE|FALSE)$/.test(text) ? text.toLowerCase() : textOf(toNumber(text))
    }),
  )
}

const toNumber = (text: string) => (text && !Number.isNaN(Number(text)) ? Number(text) : text)

function budget(): Content[][] {
  const rows = Array.from({ length: ROWS }, (_, row): Content[] => {
    // Row 3 has the plan 301 and the actual 277, and its =C4-B4 gives -24. Formulas count rows
    // from 1, hence `row + 1` in them.
    const [plan, actual] = [100 * row + 1, 90 * row + 7]
    // Without a number in its name, which would count on when its corner is dragged.
    const item = 'item '.padEnd(row + 5, 'x')
    const cells = row < 14 ? [item, plan, actual, `=C${row + 1}-B${row + 1}`] : []
    return [...cells, ...Array(COLUMNS - cells.length)]
  })
  rows[0]!.splice(0, 4, 'Item', 'Plan', 'Actual', 'Rest')
  rows[15]!.splice(0, 4, 'Total', '=SUM(B2:B14)', '=SUM(C2:C14)', '=SUM(D2:D14)')
  return rows
}

/**
 * Cells and rows carry no address, so their order alone gives the place; an empty cell therefore
 * still needs its `<c/>`. Texts go in unescaped, so those in `budget` must not contain markup
 * characters.
 */
function toXml(rows: Content[][]): string {
  const toCell = (content: Content) => {
    if (content === undefined) return '<c/>'
    if (typeof content === 'number') return `<c><v>${content}</v></c>`
    if (`${content}`.startsWith('=')) return `<c><f>${`${content}`.slice(1)}</f></c>`
    return `<c t="inlineStr"><is><t>${content}</t></is></c>`
  }
  const lines = rows.map((row, at) => {
    const hidden = HIDDEN_ROWS.includes(at) ? ' hidden="1"' : ''
    return `<row${hidden}>${row.map(toCell).join('')}</row>`
  })
  return `<sheetData>${lines.join('')}</sheetData>
    <autoFilter ref="A1:D14"><filterColumn colId="0"><filters/></filterColumn></autoFilter>`
}

/** Where the first cell is, from the middle of the page. */
const findGrid = ({ editor }: OfficeDocument) =>
  editor.run<{ x: number; y: number }>(`{
    const size = ({ width, height }) => width * height
    const [canvas] = [...document.querySelectorAll('canvas')].sort((a, b) => size(b) - size(a))
    const [grid, page] = [canvas, document.body].map(element => element.getBoundingClientRect())
    ;({ x: grid.x - page.width / 2 + 46, y: grid.y - page.height / 2 + 20 })
  }`)

function createPerson(first: SheetModel, origin: { x: number; y: number }) {
  let model = first
  const log: string[] = []
  // The choices draw from this one sequence, so that a seed repeats a run. One draw more or less
  // in any action shifts the steps after it.
  const chance = createChance(seed)
  const below = (limit: number) => Math.floor(chance() * limit)
  const oneOf = <T>(...all: T[]) => all[below(all.length)]!
  let pace = 0
  let count = 0
  let lastClick = ''

  const control = (keyCode: string): Key => ({ keyCode, modifiers: ['control'] })
  /** A second click would open the cell for typing. */
  const isDoubleClick = (place: Place) => `${place}` === lastClick

  /** Each returns false when it would change nothing, and the person does something else. */
  const actions: [times: number, act: () => false | Promise<unknown>][] = [
    [3, clickCell],
    [2, selectArea],
    [6, () => type(value(), oneOf('Enter', 'Enter', 'Tab', 'Down', 'Up', 'Left', 'Right'))],
    [3, () => type(formula(), oneOf('Enter', 'Enter', 'Tab'))],
    [2, formatWhileTyping],
    [1, () => press('typing, Escape', ...keysOf('oops'), { keyCode: 'Escape' })],
    [2, moveOn],
    [2, openAndLeave],
    [1, holdDelete],
    [1, () => model.fillDown() && press('fill down', control('d'))],
    [2, dragCorner],
    [3, () => model.copy() && press('copy', control('c'))],
    [3, () => model.paste() && press('paste', control('v'))],
    [2, () => model.undo() && press('undo', control('z')).then(clickElsewhere)],
    [1, () => model.redo() && press('redo', control('y')).then(clickElsewhere)],
  ]
  // An action lies in the bag as many times as its number says. The numbers add up to 34, so
  // typing a value has 6 chances in 34.
  const bag = actions.flatMap(([times, act]) => Array(times).fill(act) as (typeof act)[])

  return {
    log,
    async act() {
      pace = oneOf(...PACES)
      // Keys can lead away from the part that is clicked. Beyond row 26 or column 7 a click brings
      // the person back, since `click` doesn't reckon with scrolling.
      const [row, column] = model.active()
      if (row > LAST_CLICKED[0] + 5 || column > LAST_CLICKED[1] + 2) await clickElsewhere()
      // An action that returns false must have changed neither the model nor the editor, since
      // another is then drawn in its place.
      while ((await oneOf(...bag)()) === false);
    },

    /** Copies something, opens the other workbook, and pastes it there. */
    async carryTo(openOther: () => Promise<SheetModel>) {
      model.copy()
      await press('copy', control('c'))
      model = await openOther()
      lastClick = ''
      log.push('the other workbook')
      await clickElsewhere()
      if (model.paste()) await press('paste', control('v'))
    },
  }

  function value(): Content {
    const word = () => oneOf('rent', 'food and drink', 'TRUE story', 'x')
    // `count` makes the typed numbers differ, so that one in the wrong cell is noticed: when it is
    // 3, the next is 40.5 or -4.
    return oneOf<() => Content>(
      () => ++count * 10 + 0.5,
      () => -++count,
      word,
      () => true,
    )()
  }

  /** It reads only cells above or to the left, so that no copy of it can lead back to itself. */
  function formula(): string {
    // In C4, `near` picks from A1 to C3, and the sum is =SUM(B1:B4). The first row has nothing
    // above it and the first column nothing to its left, so there the formula has no reference.
    const [row, column] = model.active()
    if (!row || !column) return `=${++count}*2`
    const near = () => nameOf([below(row), below(column + 1)])
    return oneOf(
      () => `=${near()}*2`,
      () => `=${near()}+${near()}`,
      () => `=${near()}-${near()}*${++count}`,
      () => `=SUM(${nameOf([0, column - 1])}:${nameOf([row, column - 1])})`,
    )()
  }

  function type(content: Content, end: MoveKey) {
    if (!model.isSingle() || !model.type(content)) return false
    model.move(end)
    const last = { keyCode: end, text: end === 'Enter' ? '\r' : undefined }
    return press(`${content} ${end}`, ...keysOf(`${content}`), last)
  }

  async function formatWhileTyping() {
    if (!model.isSingle()) return false
    const content = value()
    const text = `${content}`
    const [first, rest] = [text.slice(0, 2), text.slice(2)]
    // The model takes three steps for it: with 40.5 these are the number 40, the format, then
    // 40.5. The keys bring only '40' and '.5', so the rest must still join the beginning after the
    // click on the button.
    model.type(toNumber(first))
    model.format()
    model.type(content)
    model.move('Enter')
    await press(first, ...keysOf(first))
    await client.evaluate(
      async ({ findFrame, user }, address) =>
        user.click(await user.find(findFrame(address)!, '[aria-label="Center vertically"]')),
      EDITOR,
    )
    await delay(pace)
    await press(`format, ${rest} Enter`, ...keysOf(rest), { keyCode: 'Enter', text: '\r' })
  }

  /** Only its first stroke may be a step. */
  function holdDelete() {
    model.clear()
    return press('Delete, held', ...Array<Key>(3).fill({ keyCode: 'Delete' }))
  }

  /** Nothing may change by it. */
  function openAndLeave() {
    if (!model.isSingle()) return false
    model.move('Enter')
    // Two ways back to the old content: a character added and deleted again, or one typed over it
    // and undone before Enter.
    const keys = oneOf(
      [{ keyCode: 'F2' }, ...keysOf('0'), { keyCode: 'Backspace' }],
      [...keysOf('x'), control('z')],
    )
    return press(`${keys[0]!.keyCode}, taken back, Enter`, ...keys, {
      keyCode: 'Enter',
      text: '\r',
    })
  }

  function moveOn() {
    if (!model.isSingle()) return false
    const keyCode = oneOf<MoveKey>('Down', 'Up', 'Left', 'Right')
    model.move(keyCode)
    return press(keyCode, { keyCode })
  }

  function clickCell() {
    const place: Place = [
      oneOf(...SHOWN_ROWS.filter(row => row <= LAST_CLICKED[0])),
      below(LAST_CLICKED[1] + 1),
    ]
    if (isDoubleClick(place)) return false
    model.select(place)
    log.push(`click ${nameOf(place)}`)
    return click(place)
  }

  async function clickElsewhere() {
    while ((await clickCell()) === false);
  }

  function selectArea() {
    // With `at` up to 13 and three more at most, the index ends at 16, which is row 21, the last
    // that may be clicked. The second corner is at least one shown row lower, so the selection has
    // more than one cell.
    const at = below(14)
    const place: Place = [SHOWN_ROWS[at]!, below(LAST_CLICKED[1])]
    const to: Place = [SHOWN_ROWS[at + 1 + below(3)]!, place[1] + below(3)]
    if (isDoubleClick(place)) return false
    model.select(place, to)
    log.push(`select ${model.selectedName()}`)
    return click(place).then(() => click(to, 'shift'))
  }

  function dragCorner() {
    const [row, column] = model.active()
    const count = 1 + below(3)
    if (!model.isSingle() || !model.dragDown(count)) return false
    log.push(`drag the corner of ${nameOf([row, column])} over ${count}`)
    return drag([row, column], count)
  }

  async function drag([row, column]: Place, count: number) {
    // Cells are 64 by 20 pixels here. The corner of B2 lies two columns and two rows from the
    // origin, at 128 and 40.
    const x = origin.x + (column + 1) * 64
    const y = origin.y + (SHOWN_ROWS.indexOf(row) + 1) * 20
    await delay(250) // nobody gets from a click to the corner sooner
    await client.evaluate(
      async ({ findFrame, user }, { address, x, y, height }) => {
        const middle = await user.find(findFrame(address)!, 'body')
        const corner = { x: Math.round(middle.x + x), y: Math.round(middle.y + y) }
        await user.moveTo(corner)
        await user.press(corner)
        // With 20 pixels to the left the pointer is inside the column again, so the drag goes down
        // and not to the side. For two rows it ends 32 pixels below the corner, which is 12 into
        // the second.
        await user.moveTo({ x: corner.x - 20, y: corner.y + height / 2 })
        await user.moveTo({ x: corner.x - 20, y: corner.y + height })
        await user.release()
      },
      { address: EDITOR, x, y, height: count * 20 - 8 },
    )
    await delay(pace)
  }

  async function click([row, column]: Place, ...modifiers: 'shift'[]) {
    lastClick = `${[row, column]}`
    const x = origin.x + (column + 0.5) * 64
    const y = origin.y + (SHOWN_ROWS.indexOf(row) + 0.5) * 20
    await client.evaluate(
      async ({ findFrame, user }, { address, x, y, modifiers }) => {
        // `origin` counts from the middle of the page, which is what is looked up here, so the two
        // are added.
        const middle = await user.find(findFrame(address)!, 'body')
        const point = { x: Math.round(middle.x + x), y: Math.round(middle.y + y) }
        await user.click(point, { modifiers })
      },
      { address: EDITOR, x, y, modifiers },
    )
    await delay(pace)
  }

  function press(name: string, ...keys: Key[]): Promise<void> {
    log.push(`${name} (${pace})`)
    return client.evaluate(
      async ({ webContents }, { address, keys, pace }) => {
        const page = webContents.getAllWebContents().find(one => address.test(one.getURL()))!
        if (!page.isFocused()) page.focus()
        for (const { keyCode = '', modifiers, text } of keys) {
          const input = { keyCode, modifiers: modifiers as 'shift'[] }
          if (keyCode) page.sendInputEvent({ type: 'keyDown', ...input })
          if (text) page.sendInputEvent({ type: 'char', keyCode: text })
          if (keyCode) page.sendInputEvent({ type: 'keyUp', ...input })
          await new Promise(resolve => setTimeout(resolve, pace))
        }
      },
      { address: EDITOR, keys, pace },
    )
  }
}

/**
 * Letters, digits and = + - are their own key codes, and a space is 'Space'. Others, such as the
 * point in 40.5 or the * in a formula, are sent as a character alone.
 */
const keysOf = (text: string): Key[] =>
  [...text].map(letter => ({
    keyCode: /[a-z\d=+-]/i.test(letter) ? letter : letter === ' ' ? 'Space' : undefined,
    modifiers: /[A-Z]/.test(letter) ? ['shift'] : [],
    text: letter,
  }))
