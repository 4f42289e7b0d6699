/** The number format that a cell without one gets with its formula, so that a calculated date looks like a date. */
import type { Range } from '../model'
import { parseFormula, type Term } from './syntax'

const DATE = 'yyyy-mm-dd'
/** Hours beyond a day count on. A csv file keeps nothing but what shows. */
const TIME = '[hh]:mm:ss'
/** By the functions whose results are dates or times. */
export const RESULT_FORMATS: Record<string, string> = {
  DATE,
  DATEVALUE: DATE,
  EDATE: DATE,
  EOMONTH: DATE,
  NOW: `${DATE} hh:mm`,
  TIME,
  TIMEVALUE: TIME,
  TODAY: DATE,
  WORKDAY: DATE,
  'WORKDAY.INTL': DATE,
}
/** Functions that return one of their operands, from this one on. */
const PASSES_ON: Record<string, number> = { IF: 1, IFERROR: 0, IFNA: 0, MAX: 0, MIN: 0 }

/** Returns the format of the first of these cells, if it is one for dates or times. */
type ReadFormat = (range: Range, sheet?: string) => string | undefined

export function formatOfResult(formula: string, readFormat: ReadFormat): string | undefined {
  const whole = parseFormula(formula)
  return whole && formatOf(whole)

  function formatOf(term: Term): string | undefined {
    if (term.kind === 'cells') return readFormat(term.range, term.sheet)
    if (term.kind === 'operation') return formatOfSum(term.operands, term.operators)
    if (term.kind !== 'call') return
    const passed = term.operands.slice(PASSES_ON[term.name] ?? term.operands.length)
    return RESULT_FORMATS[term.name] ?? passed.map(formatOf).find(Boolean)
  }

  function formatOfSum(operands: Term[], operators: string[]): string | undefined {
    if (operators.some(operator => /[=<>&]/.test(operator))) return
    const isFactor = (at: number) => /[*/^]/.test(`${operators[at]}${operators[at + 1]}`)
    const formats = operands.map((operand, at) => (isFactor(at) ? undefined : formatOf(operand)))
    return sumFormat(formats, operators)
  }
}

/** A date with days added or taken away is one. Between two dates lies a number of days, and between two times a time. */
export function sumFormat(formats: (string | undefined)[], operators: string[]) {
  if (formats.some((format, at) => showsDay(format) && operators[at]!.includes('-'))) return
  return formats.find(showsDay) ?? formats.find(Boolean)
}

/** For a format of dates or times. An "m" is a month where neither hours nor seconds are shown. */
export const showsDay = (format = '') =>
  /[dy]|^[^hs]*m[^hs]*$/i.test(format.replace(/"[^"]*"/g, ''))
