/**
 * Formulas whose references are chosen with arrow keys and the mouse, in the running client. First those of a table, then
 * some by chance: `CHANCE_STEPS=300` makes more of them.
 */
import { expect, test } from 'vitest'
import { POINTED } from '../office-runtime/sheets/formats.fixture.ts'
import { workbookOf } from '../office-runtime/sheets/workbooks.fixture.ts'
import { createChance, seed, stepsOr } from './chance.ts'
import { shareClient } from './client.ts'
import { connectAgent, type Payload } from './editor-agent.ts'
import { type OfficeDocument, selectCells, showOffice } from './office.ts'
import { nameOf, type Place, placeOf, pointedFormula } from './sheet-model.ts'

const EDITOR = /modules\/\w+\/renderer\/index\.html/
const CELL = { width: 64, height: 20 }
const HEADER = { width: 46, height: 20 }
const LAST_OWN: Place = [9, 5]

const { workspace, client } = await shareClient({ platform: 'win32', signedIn: true })
const office = await showOffice(workspace, client)
const agent = await connectAgent(workspace)

test('the table says what the model does', () => {
  for (const [cell, steps, formula] of POINTED) expect(pointedFormula(cell, steps)).toBe(formula)
})

test(`pointed formulas are those that Excel writes, seed ${seed}`, {
  timeout: 3_600_000,
}, async () => {
  const file = office.write('pointed.xlsx', await workbookOf({ sheet: '<sheetData/>' }))
  const doc = await office.open(file, { mode: 'edit' })
  const { viewId: fileId } = doc
  await agent.execute(fileId, 'sheet.command.insert-sheet', { name: 'Rates' }, { save: false })
  const { sheetId } = (await agent.call('editor_capabilities', { fileId })).context
  const point = createPerson(doc)
  const byChance = Array.from({ length: stepsOr(20) }, formulasByChance())
  for (const [cell, steps] of [...POINTED, ...byChance]) {
    await selectCells(doc, cell)
    await point(steps)
    const [row, column] = placeOf(cell)
    const below = nameOf([row + 1, column])
    await expect.poll(() => doc.editor.run('orvoOfficeReadSelection()?.a1')).toBe(below)
    const { cells } = await agent.call('sheet_read', { fileId, sheetId, range: cell })
    expect(cells[0][0].formula, `${cell}: ${steps}`).toBe(pointedFormula(cell, steps))
  }
})

test('arrows move the caret through a finished formula and its texts, until an operator is typed', async () => {
  const file = office.write('finished.xlsx', await workbookOf({ sheet: '<sheetData/>' }))
  const doc = await office.open(file, { mode: 'edit' })
  const { viewId: fileId } = doc
  const { sheetId } = (await agent.call('editor_capabilities', { fileId })).context
  const point = createPerson(doc)
  for (const [formula, steps, result] of [
    ['=B4&" "&C4', 'Left Left Left Left x Left Left Left Left 0', '=B40&" x"&C4'],
    ['=B4+-C4', 'Left Left Left Left 0 * Left Up', '=B40*C6+-C4'],
  ] as const) {
    await selectCells(doc, 'D7')
    await doc.type(formula)
    await doc.press('Enter')
    await selectCells(doc, 'D7')
    await doc.press('F2')
    await point(steps, '')
    const read = () => agent.call('sheet_read', { fileId, sheetId, range: 'D7' })
    await expect.poll(async () => (await read()).cells[0][0].formula).toBe(result)
  }
})

test('a click elsewhere ends the typing, and a row whose number is clicked is typed cell by cell', async () => {
  const file = office.write(
    'clicks.xlsx',
    await workbookOf({
      sheet:
        '<sheetData><row r="1"><c r="A1"><v>1</v></c></row><row r="6"><c r="D6"><v>6</v></c></row></sheetData>',
    }),
  )
  const doc = await office.open(file, { mode: 'edit' })
  const { viewId: fileId } = doc
  const { sheetId } = (await agent.call('editor_capabilities', { fileId })).context
  const point = createPerson(doc)
  const read = async (range: string) =>
    (await agent.call('sheet_read', { fileId, sheetId, range })).cells[0]
  for (const [start, steps, result] of [
    ['+', 'A1 + B2', '=A1+B2'],
    ['', 'Bar A1', '=A1+B2'],
    ['=', '2*19% A1', '=2*19%'],
    ['=', 'SUM( D1:D7 )', '=SUM(D1:D6)'],
    ['+', 'Up + A1 Down', '=D6+A2'],
    ['=', 'A1 A1', '=A1'], // a double click
    ['=', 'A1 Bar *2', '=A1*2'],
  ] as const) {
    await selectCells(doc, 'D7')
    await point(steps, start)
    await expect.poll(async () => (await read('D7'))[0].formula, { message: steps }).toBe(result)
  }
  await point('#3 a Tab b', '')
  await expect
    .poll(async () => (await read('A3:B3')).map((cell: Payload) => cell.value))
    .toEqual(['a', 'b'])
  // A list may be marked with "+".
  await selectCells(doc, 'G1')
  await point('G2 + G3', '+')
  await expect.poll(async () => (await read('G2'))[0].value).toBe('+')
})

function createPerson({ editor, click, press, type }: OfficeDocument) {
  /** The editor needs a moment to see that an arrow chooses a reference. The mouse may come at once. */
  const settle = () => editor.run('new Promise(done => requestIdleCallback(() => done(1)))')

  return async (steps: string, start = '=') => {
    await type(start)
    for (const step of steps.split(' ')) {
      const [, shift, arrow] = /^(Shift\+)?(Up|Down|Left|Right)$/.exec(step) ?? []
      if (arrow) {
        await settle()
        await press(arrow, shift ? ['shift'] : [])
      } else if (step === 'F2' || step === 'Tab') await press(step)
      else if (step === 'Bar') await click('[data-u-comp=formula-bar]')
      else if (/^[A-Z#]\d/.test(step)) await drag(step)
      else if (step.endsWith('!')) await openSheet(step.slice(0, -1))
      else for (const letter of step) await type(letter)
    }
    await press('Enter')
  }

  async function openSheet(name: string) {
    await editor.run(`{
      const tabs = [...document.querySelectorAll('[data-u-comp=slide-tab-item]')]
      for (const tab of tabs) tab.toggleAttribute('data-next', tab.textContent.trim() === '${name}')
    }`)
    await click('[data-next]')
  }

  async function drag(range: string) {
    const [from, to = from] = range
      .split(':')
      .map(name =>
        name.startsWith('#') ? ([Number(name.slice(1)) - 1, -0.8] as const) : placeOf(name),
      )
    const grid = await editor.run<{ x: number; y: number }>(`{
      const size = ({ width, height }) => width * height
      const [canvas] = [...document.querySelectorAll('canvas')].sort((a, b) => size(b) - size(a))
      const [grid, page] = [canvas, document.body].map(element => element.getBoundingClientRect())
      ;({ x: grid.x - page.width / 2, y: grid.y - page.height / 2 })
    }`)
    const middleOf = ([row, column]: Place) => ({
      x: grid.x + HEADER.width + (column + 0.5) * CELL.width,
      y: grid.y + HEADER.height + (row + 0.5) * CELL.height,
    })
    const [start, end] = [middleOf(from!), middleOf(to!)]
    const points = (from === to ? [0] : [0, 0.2, 0.4, 0.6, 0.8, 1]).map(part => ({
      x: start.x + part * (end.x - start.x),
      y: start.y + part * (end.y - start.y),
    }))
    await client.evaluate(
      async ({ findFrame, user }, { address, points }) => {
        const middle = await user.find(findFrame(address)!, 'body')
        const [first, ...others] = points.map(({ x, y }) => ({
          x: Math.round(middle.x + x),
          y: Math.round(middle.y + y),
        }))
        await user.moveTo(first!)
        await user.press(first!)
        for (const point of others) await user.moveTo(point)
        await user.release()
      },
      { address: EDITOR, points },
    )
  }
}

function formulasByChance() {
  const chance = createChance(seed)
  const below = (limit: number) => Math.floor(chance() * limit)
  const oneOf = <T>(...all: T[]) => all[below(all.length)]!

  return (): [cell: string, steps: string] => {
    const own: Place = [5 + below(LAST_OWN[0] - 4), 2 + below(LAST_OWN[1] - 1)]
    let isOnOwnSheet = true
    let clicked = ''
    const steps = Array.from({ length: 1 + below(3) }, (_, term) => {
      const isSum = below(3) === 0
      const turns = below(5) === 0
      if (turns) isOnOwnSheet = !isOnOwnSheet
      return [
        ...(term ? [oneOf('+', '-', '*', '/', '^', '&', '=', '<>')] : []),
        ...(isSum ? ['SUM('] : []),
        ...(turns ? [isOnOwnSheet ? 'Data!' : 'Rates!'] : []),
        ...reference(isSum),
        ...(isSum ? [')'] : []),
      ]
    })
    return [nameOf(own), steps.flat().join(' ')]

    /** The mouse stays above the typed cell: the formula and its help cover what is beside and below. */
    function reference(isRange: boolean): string[] {
      const start: Place = isOnOwnSheet ? own : [0, 0]
      const arrows = isOnOwnSheet ? ['Up', 'Left'] : ['Down', 'Right']
      const moves = Array.from({ length: 1 + below(2) }, () => oneOf(...arrows))
      if (below(2)) return isRange ? [...moves, `Shift+${oneOf('Down', 'Right')}`] : moves
      const place: Place = [below(start[0] ? 3 : 2), below(4)]
      // A second click on the same cell would be a double click.
      if (nameOf(place) === clicked) return moves
      clicked = nameOf(place)
      return isRange ? [`${clicked}:${nameOf([place[0] + 1, place[1] + 1])}`] : [clicked, 'Down']
    }
  }
}
