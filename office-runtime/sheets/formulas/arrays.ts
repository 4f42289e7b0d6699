/**
 * Where one value is expected and a range is given, as in SUM(A1:A3*B1:B3), the grid calculates with every cell. Excel
 * does so only in a formula that is stored as an array. In any other it takes the cell in the formula's row or column.
 */
import type { Workbook } from '../model'
import { parseFormula, type Term } from './syntax'

const words = (list: string) => list.split(/\s+/)

/** Which arguments are single values. Any other is taken to accept a range. */
const SINGLE_VALUES = new Map<string, (at: number) => boolean>(
  (
    [
      [
        `ABS ADDRESS CEILING CHAR CLEAN CODE CONCATENATE COS DATE DATEDIF DATEVALUE DAY DAYS DAYS360 EXACT EXP FACT
        FIND FINDB FLOOR FV HOUR INDIRECT INT IPMT ISBLANK ISERR ISERROR ISFORMULA ISLOGICAL ISNA ISNONTEXT ISNUMBER
        ISTEXT LEFT LEFTB LEN LENB LN LOG LOG10 LOWER MID MIDB MINUTE MOD MONTH NOT NUMBERVALUE PMT POWER PPMT
        PROPER PV REPLACE REPT RIGHT RIGHTB ROUND ROUNDDOWN ROUNDUP SEARCH SEARCHB SECOND SIGN SIN SQRT SUBSTITUTE
        TAN TEXT TIME TIMEVALUE TRANSPOSE TRIM TRUNC UNICHAR UNICODE UPPER VALUE WEEKDAY YEAR IFERROR IFNA`,
        () => true,
      ],
      ['CHOOSE IF LOOKUP MATCH RANK RANK.AVG RANK.EQ SWITCH XLOOKUP XMATCH', at => at === 0],
      ['HLOOKUP VLOOKUP', at => at !== 1],
      ['AVERAGEIF COUNTIF LARGE PERCENTILE QUARTILE SMALL SUMIF', at => at === 1],
      ['INDEX OFFSET', at => at > 0],
      ['IFS', at => at % 2 === 0],
      ['COUNTIFS', at => at % 2 === 1],
      ['AVERAGEIFS MAXIFS MINIFS SUMIFS', at => at > 0 && at % 2 === 0],
    ] as [string, (at: number) => boolean][]
  ).flatMap(([names, isSingle]) => words(names).map(name => [name, isSingle] as const)),
)
/** Excel calculates the ranges given to these as arrays in any formula, but not what stands in an IF there. */
const CALCULATES_ARRAYS = words('AGGREGATE FREQUENCY INDEX LOOKUP MMULT SUMPRODUCT')
/** Functions that return several values when they are given several. */
const HANDS_ON = words('CHOOSE COLUMN IF IFS ROW SWITCH')
const GIVES_ARRAY =
  words(`BYCOL BYROW CHOOSECOLS CHOOSEROWS DROP FILTER HSTACK MAP SCAN SEQUENCE SORT SORTBY TAKE
  TEXTSPLIT TOCOL TOROW UNIQUE VSTACK`)

/** Returns the test whether a formula means something else when it is stored as an array. */
export function createArrayTest(names: Workbook['names']): (formula: Term) => boolean {
  const rangeNames = new Set<string>()
  for (const { name, formula } of names) {
    const term = parseFormula(formula)
    if (term && examine(term, rangeNames).isMany) rangeNames.add(name.toUpperCase())
  }
  return formula => {
    const { isMany, differs } = examine(formula, rangeNames)
    return isMany || differs
  }
}

function examine(formula: Term, rangeNames: Set<string>) {
  const declared = new Map<string, boolean>()
  let differs = false
  return { isMany: isMany(formula, false), differs }

  function isMany(term: Term, isInArray: boolean): boolean {
    if ('text' in term) return false
    if (term.kind === 'name') return declared.get(term.name) ?? rangeNames.has(term.name)
    if (term.kind === 'table')
      return term.items.length !== 2 || !/^#(THIS ROW|TOTALS|HEADERS)$/.test(term.items[0]!)
    if (term.kind === 'cells') {
      const { startRow, endRow, startColumn, endColumn } = term.range
      return endRow > startRow || endColumn > startColumn
    }
    if (term.kind === 'call') return callIsMany(term.name, term.operands, isInArray)
    if (term.kind !== 'operation') return true
    return term.operands.map(operand => asSingle(operand, isInArray)).includes(true)
  }

  function asSingle(term: Term, isInArray: boolean): boolean {
    const many = isMany(term, isInArray)
    differs ||= many && !isInArray
    return many
  }

  function callIsMany(name: string, operands: Term[], isInArray: boolean): boolean {
    const results = operands.map((operand, at) => {
      if (SINGLE_VALUES.get(name)?.(at)) return asSingle(operand, isInArray && name !== 'IF')
      const many = isMany(operand, isInArray || CALCULATES_ARRAYS.includes(name))
      const before = operands[at - 1]
      if (name !== 'LET') return many && HANDS_ON.includes(name)
      if (at % 2 && before?.kind === 'name') declared.set(before.name, many)
      return many && at === operands.length - 1
    })
    return results.includes(true) || GIVES_ARRAY.includes(name)
  }
}
