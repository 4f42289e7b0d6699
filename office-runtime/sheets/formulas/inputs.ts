/** What a formula reads, also through names and tables, and whether the grid's engine calculates it as Excel does. */
import type { Range, Workbook } from '../model'
import { createArrayTest } from './arrays'
import { TABLE_AREAS } from './checks'
import { parseFormula, type Term, termsOf } from './syntax'

/** Functions whose cells are known only once they are calculated. */
const FINDS_CELLS = ['INDIRECT', 'OFFSET']
/** The only functions that the engine calculates over several ranges, as in RANK(A1,(A1:A9,C1:C9)). */
const TAKES_UNION = ['INDEX', 'RANK', 'RANK.AVG', 'RANK.EQ']

export interface Area {
  sheetId: string
  range: Range
}

export interface Inputs {
  areas: Area[]
  readsAnything: boolean
  isBeyondEngine: boolean
}

interface Book extends Pick<Workbook, 'names' | 'tables'> {
  /** In their order, new ones included. */
  sheets: { id: string; name: string }[]
  knowsFunction(name: string): boolean
}

const takesUnion = (call: Term, union: Term) =>
  call.kind === 'call' && TAKES_UNION.includes(call.name) && call.operands.includes(union)

/** The functions that a workbook's formulas call. Nothing when one is beyond the engine for another reason. */
export function findNeededFunctions(book: Pick<Workbook, 'names' | 'tables' | 'sheets'>) {
  const needed = new Set<string>()
  const inputsOf = createInputFinder({ ...book, knowsFunction: name => !!needed.add(name) })
  for (const { id, cellData } of book.sheets)
    for (const row of Object.values(cellData))
      for (const { f, ref } of Object.values(row))
        if (f && inputsOf(f, id, !!ref).isBeyondEngine) return undefined
  return [...needed]
}

export function createInputFinder(book: Book) {
  const dependsOnArray = createArrayTest(book.names)
  const names = Map.groupBy(book.names, ({ name }) => name.toUpperCase())
  const sheetNames = book.sheets.map(({ name }) => name.toUpperCase())

  /** `isArray`: the file has it as an array formula, or will have where that matters. */
  return function inputsOf(formula: string, sheetId: string, isArray: boolean): Inputs {
    const inputs: Inputs = { areas: [], readsAnything: false, isBeyondEngine: false }
    const followed = new Set<string>()
    const whole = follow(formula, false)
    if (whole && !isArray && dependsOnArray(whole)) inputs.isBeyondEngine = true
    return inputs

    function follow(text: string, isInName: boolean): Term | undefined {
      const parsed = parseFormula(text)
      if (!parsed) giveUp()
      const terms = parsed ? termsOf(parsed) : []
      const isDeclared = (name: string) =>
        terms.some(term => term.kind === 'name' && term.name === name)
      for (const term of terms) {
        if ('sheet' in term && term.sheet?.startsWith('[')) inputs.isBeyondEngine = true
        else if (term.kind === 'cells') {
          // In a name, a reference without "$" moves with the cell that uses the name.
          if (isInName && !term.isFixed) giveUp()
          for (const id of sheetIdsOf(term.sheet))
            inputs.areas.push({ sheetId: id, range: term.range })
        } else if (term.kind === 'name') followName(term.name)
        else if (term.kind === 'table') {
          followName(term.name)
          // The engine takes only one area, and not T[[#Headers],[#Data]].
          inputs.isBeyondEngine ||= term.items.filter(item => TABLE_AREAS.includes(item)).length > 1
        } else if (term.kind === 'call') {
          followName(term.name)
          inputs.readsAnything ||= FINDS_CELLS.includes(term.name)
          inputs.isBeyondEngine ||= !book.knowsFunction(term.name) && !isDeclared(term.name)
        } else if (term.kind === 'span') inputs.readsAnything = true
        else if (term.kind === 'union')
          inputs.isBeyondEngine ||= !terms.some(one => takesUnion(one, term))
        // The engine doesn't follow a change to these.
        else if (term.kind === 'intersection' || term.kind === 'spill') inputs.isBeyondEngine = true
      }
      return parsed
    }

    function followName(name: string) {
      if (followed.has(name)) return
      followed.add(name)
      for (const one of names.get(name) ?? []) follow(one.formula, true)
      inputs.areas.push(...book.tables.filter(table => table.name.toUpperCase() === name))
    }

    /** "Jan:Dec" stands for all from the one to the other. */
    function sheetIdsOf(sheet: string | undefined): string[] {
      if (sheet === undefined) return [sheetId]
      const ends = sheet.split(':').map(name => sheetNames.indexOf(name.toUpperCase()))
      if (ends.includes(-1)) return []
      return book.sheets.slice(Math.min(...ends), Math.max(...ends) + 1).map(({ id }) => id)
    }

    function giveUp() {
      inputs.isBeyondEngine = inputs.readsAnything = true
    }
  }
}
