/** Excel calls a file damaged that holds a formula which it wouldn't let the user enter. The grid takes anything. */
import type { Table } from '../model'
import { mayBeReference, parseFormula, type Term } from './syntax'

const LIMITS = { length: 8192, text: 255, operands: 255, nesting: 64 }
export const TABLE_AREAS = ['#ALL', '#DATA', '#HEADERS', '#TOTALS', '#THIS ROW']

const first = (at: number) => at === 0
const firstAndOdd = (at: number) => at === 0 || at % 2 === 1
/** The arguments that must be cells, as in COUNTIF(A:A,1) but not COUNTIF(MONTH(A:A),1). */
const TAKES_CELLS: Record<string, (at: number) => boolean> = {
  AVERAGEIF: at => at !== 1,
  AVERAGEIFS: firstAndOdd,
  COLUMN: first,
  COUNTBLANK: first,
  COUNTIF: first,
  COUNTIFS: at => at % 2 === 0,
  MAXIFS: firstAndOdd,
  MINIFS: firstAndOdd,
  OFFSET: first,
  RANK: at => at === 1,
  'RANK.AVG': at => at === 1,
  'RANK.EQ': at => at === 1,
  ROW: first,
  SUBTOTAL: at => at > 0,
  SUMIF: at => at !== 1,
  SUMIFS: firstAndOdd,
}
/** The functions that can return cells. */
const GIVES_CELLS =
  /^(CHOOSE|DROP|IF|IFS|INDEX|INDIRECT|LET|OFFSET|SINGLE|SWITCH|TAKE|TRIMRANGE|XLOOKUP)$/

interface Surroundings {
  sheetNames: string[]
  tables: Table[]
  /** Whether the file has a link with this number ("[1]") to another workbook. */
  hasLink(link: string): boolean
  /** How many arguments a function takes; undefined for an unknown function, which Excel may know. */
  argumentCountsOf(name: string): { min: number; max: number } | undefined
}

export function isAcceptable(formula: string, book: Surroundings): boolean {
  const whole = formula.length <= LIMITS.length && parseFormula(formula)
  return !!whole && check(whole, 0)

  function check(term: Term, nesting: number): boolean {
    if ('sheet' in term && term.sheet !== undefined && !hasSheet(term.sheet)) return false
    if (term.kind === 'name') return !/^R\d+C\d+$/.test(term.name)
    if (term.kind === 'table') return term.sheet !== undefined || hasTable(term.name, term.items)
    if ('text' in term) return (term.text.match(/"(?:[^"]|"")*"/g) ?? []).every(fitsText)
    if (term.kind === 'cells') return true
    if (term.kind === 'span' && term.operands.some(isHalfRange)) return false
    if (term.kind !== 'call') return term.operands.every(operand => check(operand, nesting))
    const isSound = nesting <= LIMITS.nesting && hasArguments(term.name, term.operands)
    return isSound && term.operands.every(operand => check(operand, nesting + 1))
  }

  function hasArguments(name: string, operands: Term[]): boolean {
    const known = book.argumentCountsOf(name)
    const { min = 0, max = LIMITS.operands } = known ?? {}
    if (operands.length < min || operands.length > Math.min(max, LIMITS.operands)) return false
    return operands.every((operand, at) => !TAKES_CELLS[name]?.(at) || givesCells(operand))
  }

  function givesCells(term: Term): boolean {
    if (term.kind === 'constant' && !term.text) return true
    if (term.kind !== 'call') return mayBeReference(term)
    return GIVES_CELLS.test(term.name) || !book.argumentCountsOf(term.name)
  }

  function hasSheet(sheet: string): boolean {
    const link = /^\[\d+\]/.exec(sheet)
    if (link) return book.hasLink(link[0])
    const names = book.sheetNames.map(name => name.toUpperCase())
    return sheet.split(':').every(name => names.includes(name.toUpperCase()))
  }

  function hasTable(name: string, items: string[]): boolean {
    const table = book.tables.find(one => one.name.toUpperCase() === name)
    const known = [...TABLE_AREAS, ...(table?.columns ?? [])].map(item => item.toUpperCase())
    return !!table && items.every(item => known.includes(item))
  }
}

const fitsText = (quoted: string) => quoted.slice(1, -1).replaceAll('""', '"').length <= LIMITS.text

/** The grid reads A2:A as the rest of the column, Excel as a cell and an unknown name. */
const isHalfRange = (term: Term) => term.kind === 'name' && /^[A-Z]{1,2}$/.test(term.name)
