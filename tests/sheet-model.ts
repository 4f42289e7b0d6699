/**
 * What a person expects of a spreadsheet, in plain arrays: values and formulas, a selection, a clipboard and undo.
 * Rows that a filter hides can't be seen, so nothing that is done to a range touches them.
 */

/** A text that begins with "=" is a formula. */
export type Content = string | number | boolean | undefined
/**
 * Both numbers count from zero, so B3 is `[2, 1]`.
 */
export type Place = readonly [row: number, column: number]
type Cells = Content[][]

export type MoveKey = 'Enter' | 'Tab' | 'Up' | 'Down' | 'Left' | 'Right'

const MOVES: Record<MoveKey, Place> = {
  Enter: [1, 0],
  Down: [1, 0],
  Up: [-1, 0],
  Tab: [0, 1],
  Right: [0, 1],
  Left: [0, -1],
}

/**
 * Both ends are included, and `select` keeps top and left at or before bottom and right.
 */
interface Range {
  top: number
  left: number
  bottom: number
  right: number
}

/** One for all workbooks. */
export interface SheetClipboard {
  /**
   * `cells` is the whole sheet as it was when copied, and `rows` lists the rows that were shown
   * then, which need not be adjacent.
   */
  copied?: { cells: Cells; rows: number[]; left: number; width: number }
}

export type SheetModel = ReturnType<typeof createSheetModel>

/**
 * The first row sets the width, so there must be at least one row. The size never changes
 * afterwards.
 */
export function createSheetModel(
  first: Cells,
  hiddenRows: number[],
  clipboard: SheetClipboard = {},
) {
  const size = { rows: first.length, columns: first[0]!.length }
  // A state is replaced but never edited in place. That is why `done`, `undone` and the clipboard
  // can hold plain references to older states.
  let cells = first
  let undone: Cells[] = []
  const done: Cells[] = []
  let range: Range = { top: 0, left: 0, bottom: 0, right: 0 }
  let active: Place = [0, 0]
  /** Enter returns to the column where a row of tabs began, unless the person has moved on from its end. */
  let tabs: { first: number; end: Place } | undefined

  const isShown = (row: number) => !hiddenRows.includes(row)
  const rowsOf = ({ top, bottom }: Range) => span(top, bottom).filter(isShown)

  const model = {
    active: () => active,
    isSingle: () => range.top === range.bottom && range.left === range.right,

    selectedName() {
      const [from, to] = [nameOf([range.top, range.left]), nameOf([range.bottom, range.right])]
      return from === to ? from : `${from}:${to}`
    },

    contents: () => cells,

    cells: () =>
      cells.map((row, at) =>
        row.map((content, column) => ({
          value: valueAt([at, column]),
          formula: isFormula(content) ? content : undefined,
        })),
      ),

    // `active` stays where the selection began, which may be any corner, while `range` is put in
    // order.
    select([row, column]: Place, to: Place = [row, column]) {
      active = [row, column]
      range = {
        top: Math.min(row, to[0]),
        left: Math.min(column, to[1]),
        bottom: Math.max(row, to[0]),
        right: Math.max(column, to[1]),
      }
    },

    // What changes cells returns whether it did.

    /** What is typed into the active cell, once the typing has ended. */
    type: (content: Content) => change(next => put(next, active, content)),

    move(key: MoveKey) {
      // Arrays are compared by their text, such as "1,2". Tab twice from B2 leads to D2 and keeps
      // column 1 as `first`, so Enter goes to B3. After a selection elsewhere the texts differ and
      // the column is forgotten.
      const first = `${tabs?.end}` === `${active}` ? tabs!.first : undefined
      const [down, across] = MOVES[key]
      let row = active[0] + down
      // Hidden rows are stepped over. Row -1 doesn't count as hidden, so the loop ends above the
      // sheet and the next line restores the old row.
      while (!isShown(row)) row += down
      if (row < 0) row = active[0]
      const start = active[1]
      const column = key === 'Enter' && first !== undefined ? first : start + across
      model.select([row, Math.max(column, 0)])
      tabs = key === 'Tab' ? { first: first ?? start, end: active } : undefined
    },

    clear: () => change(next => each(range, place => put(next, place, undefined))),

    /** A single row takes what stands above it. */
    fillDown() {
      const rows = rowsOf(range)
      // `shift` takes the source out of the rows to be filled. With rows 2 to 4 selected and 3
      // hidden, row 2 is copied to row 4 alone. A single row at the top finds no source, and
      // nothing happens.
      const source = rows.length > 1 ? rows.shift()! : span(0, range.top - 1).findLast(isShown)
      if (source === undefined) return false
      return change(next => {
        for (const row of rows)
          for (const column of span(range.left, range.right))
            put(next, [row, column], moved(cells[source]![column], row - source, 0))
      })
    },

    /** Drags the corner of a single cell over those below, which become copies of it. */
    dragDown(count: number) {
      const [row, column] = active
      // `count` is the number of shown rows to fill; close to the bottom there may be fewer.
      const rows = span(row + 1, size.rows - 1)
        .filter(isShown)
        .slice(0, count)
      const hasChanged = change(next => {
        for (const to of rows) put(next, [to, column], moved(cells[row]![column], to - row, 0))
      })
      // A change implies at least one filled row, so the last one exists here.
      if (hasChanged) model.select(active, [rows.at(-1)!, column])
      return hasChanged
    },

    copy() {
      const width = range.right - range.left + 1
      // Later edits build new arrays, so a paste still gives what stood there at the time of
      // copying.
      clipboard.copied = { cells, rows: rowsOf(range), left: range.left, width }
      return true
    },

    /** A larger selection is filled with copies where it is a multiple of what was copied. */
    paste() {
      if (!clipboard.copied) return false
      const { cells: source, rows: from, left: start, width } = clipboard.copied
      const height = from.length
      const shown = rowsOf(range)
      const across = range.right - range.left + 1
      // Two copied rows fill four selected ones twice. With three selected they are pasted once,
      // from the top left corner. If every copied row was hidden, the remainder is `NaN` and
      // nothing is pasted.
      const isMultiple = shown.length % height === 0 && across % width === 0
      // Rows are sought down to the end of the sheet rather than of the selection, so a copy can
      // reach beyond a single selected cell.
      const rows = span(range.top, size.rows - 1)
        .filter(isShown)
        .slice(0, isMultiple ? shown.length : height)
      const right = range.left + (isMultiple ? across : width) - 1
      const hasChanged = change(next => {
        rows.forEach((row, down) => {
          const above = from[down % height]!
          for (const column of span(range.left, right)) {
            // With B:C copied and E the first column of the target, column G is two further on and
            // reads B again: 1 + (6 - 4) % 2 = 1. Its formulas then move by five columns.
            const origin = start + ((column - range.left) % width)
            put(next, [row, column], moved(source[above]![origin], row - above, column - origin))
          }
        })
      })
      const { top, left } = range
      if (hasChanged) model.select([top, left], [rows.at(-1)!, right])
      return hasChanged
    },

    /** A step that leaves the contents as they are. */
    format() {
      // The same state is stored once more, so the next undo uses up this step without a visible
      // change. As after an edit, nothing is left to redo.
      done.push(cells)
      undone = []
    },

    undo() {
      if (!done.length) return false
      undone.push(cells)
      cells = done.pop()!
      return true
    },

    redo() {
      if (!undone.length) return false
      done.push(cells)
      cells = undone.pop()!
      return true
    },
  }
  return model

  function change(edit: (next: Cells) => void): boolean {
    // Each row is copied because `edit` writes into `next`, while older states must stay as they
    // are.
    const next = cells.map(row => [...row])
    edit(next)
    // An edit that changes nothing is no step: undo skips it, and what was undone can still be
    // redone.
    if (JSON.stringify(next) === JSON.stringify(cells)) return false
    done.push(cells)
    undone = []
    cells = next
    return true
  }

  function put(next: Cells, [row, column]: Place, content: Content) {
    // What a paste or typing would put outside the sheet is dropped.
    if (row < size.rows && column < size.columns) next[row]![column] = content
  }

  function each({ left, right }: Range, act: (place: Place) => void) {
    for (const row of rowsOf(range)) for (const column of span(left, right)) act([row, column])
  }

  function valueAt([row, column]: Place): Content {
    // Places outside the sheet read as empty.
    const cell = cells[row]?.[column]
    return isFormula(cell) ? calculate(cell) : cell
  }

  /** Sums of products, such as "=A1*2+SUM(B1:B9)-C3". */
  function calculate(formula: string): number | string {
    let total = 0
    // "=A1*2+SUM(B1:B9)-C3" splits into "=A1*2", "+SUM(B1:B9)" and "-C3", with "=" counting as
    // plus. If A1 is 3, the sum 10 and C3 4, the result is 6 + 10 - 4 = 12.
    for (const [, sign, product] of formula.matchAll(/([=+-])([^+-]+)/g)) {
      let result = 1
      for (const factor of product!.split('*')) {
        const value = operand(factor)
        // The first error becomes the value of the whole formula.
        if (typeof value === 'string') return value
        result *= value
      }
      total += sign === '-' ? -result : result
    }
    return total
  }

  function operand(text: string): number | string {
    if (text.includes('#REF!')) return '#REF!'
    const [, from, to] = /^SUM\((\w+):(\w+)\)$/.exec(text) ?? []
    if (from) return sum(placeOf(from), placeOf(to!))
    if (!/^[A-Z]/.test(text)) return Number(text)
    const value = valueAt(placeOf(text))
    // In a product an empty cell counts as 0 and `true` as 1. Errors are passed on, and other text
    // gives `#VALUE!`.
    if (typeof value !== 'string') return Number(value ?? 0)
    return value.startsWith('#') ? value : '#VALUE!'
  }

  function sum([top, left]: Place, [bottom, right]: Place): number | string {
    let total = 0
    for (const row of span(top, bottom))
      for (const column of span(left, right)) {
        const value = valueAt([row, column])
        if (typeof value === 'string' && value.startsWith('#')) return value
        // Unlike a direct reference, a sum ignores text and booleans: 2, "x", `true` and 3 add up
        // to 5.
        if (typeof value === 'number') total += value
      }
    return total
  }
}

/** What Excel writes for a formula that is pointed in this cell. See `POINTED` for the steps. */
export function pointedFormula(cell: string, steps: string): string {
  let formula = '='
  let sheet = ''
  let chosen: { from: Place; to: Place } | undefined
  // The empty step at the end writes out a reference that is still being pointed at. In B4, "SUM(
  // Up Shift+Up )" gives "=SUM(B2:B3)".
  for (const step of [...steps.split(' '), '']) {
    const [, isExtended, arrow] = /^(Shift\+)?(Up|Down|Left|Right)$/.exec(step) ?? []
    if (arrow) {
      // On another sheet the arrows start from A1 instead of the cell with the formula.
      const start: Place = sheet ? [0, 0] : placeOf(cell)
      const { from, to } = chosen ?? { from: start, to: start }
      const [down, across] = MOVES[arrow as MoveKey]
      const next: Place = [to[0] + down, to[1] + across]
      // Shift keeps the first corner and moves the other; a plain arrow moves on from the latest
      // corner and drops the range.
      chosen = { from: isExtended ? from : next, to: next }
    } else if (/^[A-Z]\d/.test(step)) {
      const [from, to = from] = step.split(':').map(placeOf)
      // `Data!` is the formula's own sheet and needs no prefix. Any other sheet stays in force for
      // later references until the next such step.
      chosen = { from: from!, to: to! }
    } else if (step.endsWith('!')) sheet = step === 'Data!' ? '' : step
    else {
      if (chosen) formula += sheet + rangeName(chosen.from, chosen.to)
      chosen = undefined
      formula += step
    }
  }
  return formula
}

function rangeName(one: Place, other: Place): string {
  // Pointing upwards or to the left still gives a name that begins at the top left.
  const [first, last] = [Math.min, Math.max].map(pick =>
    nameOf([pick(one[0], other[0]), pick(one[1], other[1])]),
  )
  return first === last ? first! : `${first}:${last}`
}

const isFormula = (content: Content): content is string =>
  typeof content === 'string' && content.startsWith('=')

/** A formula that is copied reads the cells that lie as far from it as before. */
function moved(content: Content, down: number, across: number): Content {
  if (!isFormula(content)) return content
  const formula = content.replace(/[A-Z]\d+/g, name => {
    const [row, column] = placeOf(name)
    const [newRow, newColumn] = [row + down, column + across]
    // "=A1+B2" copied one row down becomes "=A2+B3", while copied one row up its first reference
    // is lost.
    return newRow < 0 || newColumn < 0 ? '#REF!' : nameOf([newRow, newColumn])
  })
  // A range whose first corner fell off the sheet becomes one error, so "SUM(#REF!:B1)" turns into
  // "SUM(#REF!)".
  return formula.replace(/#REF!:(?:#REF!|\w+)/, '#REF!')
}

export function placeOf(name: string): Place {
  // The name must be one capital letter and a row number; anything else throws, as there is no
  // match to take apart.
  const [, column, row] = /^([A-Z])(\d+)$/.exec(name)!
  return [Number(row) - 1, column!.charCodeAt(0) - 65]
}

/**
 * The reverse of `placeOf`, for columns 0 to 25.
 */
export const nameOf = ([row, column]: Place) => `${String.fromCharCode(65 + column)}${row + 1}`

/**
 * Both ends are included. The result is empty when `last` lies before `first`, which filling from
 * the top row and dragging from the bottom one rely on.
 */
const span = (first: number, last: number) =>
  Array.from({ length: Math.max(last - first + 1, 0) }, (_, index) => first + index)
