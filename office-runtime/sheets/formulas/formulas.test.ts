/*
 * Checks how formulas are rewritten, judged and traced before they reach a file or the grid. Most
 * tests are tables of examples in Excel's notation, and several pack many formulas into one string
 * that is split at a separator. The tables and names declared at the top are shared, so a change
 * to one of them can alter the outcome of tests on arrays, acceptance and doubt alike. Where a
 * list is filtered, the wrong formulas are what remains, so that a failure names them.
 */
import { expect, test } from 'vitest'
import { parseRange, rangeName } from '../read/address'
import { createArrayTest } from './arrays'
import { isAcceptable } from './checks'
import { doubtfulAmong } from './doubt'
import { createInputFinder } from './inputs'
import { formatOfResult } from './result-format'
import { storedFormula } from './stored'
import { parseFormula } from './syntax'
import { movableFormula, shownFormula } from './tokens'

/**
 * The "!" requires a range that can be parsed. Without a second argument the area lies on sheet S,
 * where the formulas under test stand too.
 */
const area = (a1: string, sheetId = 'S') => ({ sheetId, range: parseRange(a1)! })
/**
 * The title "b #" is there for its escape: a formula has to write it as [b '#].
 */
const tables = [
  { name: 'T', ...area('X1:Y5'), columns: ['a', 'b #'], hasHeader: true, hasTotals: false },
]
/**
 * Many is a range, so Many*2 needs an array. Beside has no "$" before its row and moves with the
 * cell that uses it, so it may read anything. Odd hides an unknown function behind a name.
 */
const names = Object.entries({
  One: '=S!$A$1',
  Many: '=S!$A$1:$A$5',
  Beside: '=S!$A1',
  Odd: '=NOSUCH(One)',
}).map(([name, formula]) => ({ name, formula, hidden: false }))

test.each([
  ['A1+$A1+A$1+$A$1', 'B3+$A3+B$1+$A$1'],
  ['SUM(A:A,$B:C,1:$2,Z9:AA10)', 'SUM(B:B,$B:D,3:$2,AA11:AB12)'],
  ['LOG10(A1)&"A1 ""B2"""&1E5&1.5E+3', 'LOG10(B3)&"A1 ""B2"""&1E5&1.5E+3'],
  ["'Q1 A1'!A1+Jan:Dec!A1+[1]表1!A1+S!A1:S!B2", "'Q1 A1'!B3+Jan:Dec!B3+[1]表1!B3+S!B3:S!C4"],
  ['T[[#This Row],[A1]]+税率A1+A1_b+YTD2024', 'T[[#This Row],[A1]]+税率A1+A1_b+YTD2024'],
])('the shared formula %s moves only its references', (formula, moved) => {
  // Two rows down and one column right: A1 becomes B3, while $A$1 stays. Whole columns take just
  // the column step and whole rows just the row step.
  expect(movableFormula(formula)(2, 1)).toBe(moved)
})

test.each([
  ['=XLOOKUP(1,A:A,B:B)&"_xlfn.x"', '_xlfn.XLOOKUP(1,A:A,B:B)&"_xlfn.x"'],
  ['=SORT(UNIQUE(S!A1#))', '_xlfn._xlws.SORT(_xlfn.UNIQUE(_xlfn.ANCHORARRAY(S!A1)))'],
  ['=LET(x,rate,y,2,x*y)', '_xlfn.LET(_xlpm.x,rate,_xlpm.y,2,_xlpm.x*_xlpm.y)'],
  ['=LAMBDA(n,n+1)(2)', '_xlfn.LAMBDA(_xlpm.n,_xlpm.n+1)(2)'],
])('%s is stored with its prefixes and shown without', (shown, stored) => {
  expect(storedFormula(shown)).toBe(stored)
  // The way back must restore the text exactly, including the "_xlfn.x" within quotes, which is no
  // prefix.
  expect(shownFormula(stored)).toBe(shown)
})

test.each([
  ['=T[@单价]*T[@[a b]]', 'T[[#This Row],[单价]]*T[[#This Row],[a b]]'],
  ['=1月!A1+Q1!A1+Sheet1!A1', "'1月'!A1+'Q1'!A1+Sheet1!A1"],
])('%s is stored as %s', (shown, stored) => {
  expect(storedFormula(shown)).toBe(stored)
})

test('only what Excel would let the user enter is acceptable', () => {
  // MONTH alone has a known count. Other functions count as unknown, which lets them take up to
  // 255 arguments and stand where cells are required.
  const counts: Record<string, { min: number; max: number }> = { MONTH: { min: 1, max: 1 } }
  const accepts = (formula: string) =>
    isAcceptable(formula, {
      sheetNames: ['S', "a'b"],
      tables,
      hasLink: link => link === '[1]',
      argumentCountsOf: name => counts[name],
    })
  // An area such as #Totals is accepted although T has no totals row, because the check knows
  // areas by their names alone.
  const sound = `-A1% | IF(A1,,) | NOW() | {1,-2;"a",#N/A} | SUM((A1,B1),A1:C1 C:C) | s!#REF! + 1 | A1:INDEX(A:A,2)
    | 'a''b'!x<>"" | [1]Far!A1 | t[[#Totals],[b '#]] | T[@a] | COUNTIF(OFFSET(A1,0,0,2),1) | LAMBDA(n,n)(2) | S!A1#`
  // The list begins with a separator, so its first formula is a bare "=". The last two break
  // limits: 256 characters of text where 255 are allowed, and 66 nested calls, whose innermost has
  // depth 65 where 64 is the most.
  const broken = ` | SUM(A1 | 1+ | ) | () | "a | 1 2 | 1,2 | =1 | SUM(1;2) | SUM（1） | *1 | [@a] | (1,2) | (A1,) | $x
    | "a":"b" | {1,2;3} | #ODD! | 1E999 | A1\u3000+1 | R1C1 | SUM(A2:A) | Nowhere!A1 | [2]Far!A1 | '[b.xlsx]S'!A1
    | U[a] | T[c] | MONTH() | COUNTIF(MONTH(A:A),1) | SUMIF(A:A,1,B:B*2) | "${'x'.repeat(256)}"
    | ${'F('.repeat(66)}${')'.repeat(66)}`
  const formulas = (list: string) => list.split(/\s+\| /).map(text => `=${text}`)
  expect(formulas(sound).filter(formula => !accepts(formula))).toEqual([])
  expect(formulas(broken).filter(accepts)).toEqual([])
})

test('a formula needs to be an array where it gives a range for one value', () => {
  const needsArray = createArrayTest(names)
  // The split is at any white space, so a formula in these lists can't contain a space.
  const those = (list: string) =>
    list.split(/\s+/).map(text => [text, needsArray(parseFormula(`=${text}`)!)])
  // SUMPRODUCT calculates arrays by itself, but not in the test of an IF, so A1:A3>1 there still
  // makes a difference.
  const arrays = `SUM(A1:A3*2) SUM((A1:A3)*(B1:B3)) SUM(IF(S!A:A,1)) SUM(LEN(A1:A3)) SUM(Many*2) SUM(T[a]*2) Many
    SUM(1/COUNTIF(A1:A3,A1:A3)) VLOOKUP(A:A,B:C,2,0) SUMPRODUCT(IF(A1:A3>1,1)) LET(x,A1:A3,SUM(x*2)) SUM(LEN(UNIQUE(A:A)))`
  // A constant like {1,2} doesn't count as a range, and INDEX with a single row hands on no range
  // to the "+1".
  const plain = `SUM(A1:A3)*2 One*T[@a] SUMPRODUCT((A1:A3>1)*LEN(B1:B3)) INDEX(A:A,MATCH(1,B:B,0))+1
    SUMIFS(A:A,B:B,">"&C1) VLOOKUP(A1,IF({1,0},C:C,B:B),2,0) LOOKUP(2,1/(A:A>0),A:A) SUM(COUNTIF(A:A,{1,2}))`
  expect([
    ...those(arrays).filter(([, is]) => !is),
    ...those(plain).filter(([, is]) => is),
  ]).toEqual([])
})

// The formulas fill column B from B1 down. In the first case the edit reaches NOSUCH in B1, B2
// reads B1, and 1:1 in B3 includes B1. B4 reads just A1, which the engine can handle, so it isn't
// in doubt.
test.each<[string, string[], string]>([
  [
    'an unknown function and what rests on it',
    ['NOSUCH(A1)', 'IFERROR(B1,0)', 'SUM(1:1)', 'A1'],
    'B1 B2 B3',
  ],
  ['nothing that the edit does not reach', ['NOSUCH(A2)', 'IFERROR(B1,0)+A1', '[1]Far!A1'], ''],
  ['names', ['Odd', 'Beside', 'One+SUM(Many)'], 'B1 B2'],
  ['a cell picked from a range by its row', ['A1+1', 'SUM(Many*2)', 'SUM(R:S!B2)'], 'B2 B3'],
  ['what the engine does not follow', ['A1', 'SUM(B1#)', 'B2', 'SUM((A1,A2))'], 'B2 B3 B4'],
  ['what may read any cell', ['NOSUCH(A1)', 'INDIRECT("B"&1)'], 'B1 B2'],
])('after an edit of A1, in doubt: %s', (_, column, expected) => {
  // The order matters: R:S!B2 stands for the sheets from R to S, and so includes B2 on S.
  const sheets = ['R', 'S'].map(name => ({ id: name, name }))
  const inputsOf = createInputFinder({
    names,
    tables,
    sheets,
    knowsFunction: name => name !== 'NOSUCH',
  })
  const formulas = column.map((text, row) => ({
    ...area(`B${row + 1}`),
    ...inputsOf(`=${text}`, 'S', false),
  }))
  // With nothing unsound, doubt can start only at a formula beyond the engine that the edit
  // reaches.
  const doubtful = doubtfulAmong(formulas, { edited: [area('A1')], unsound: [] })
  expect(
    [...doubtful]
      .map(({ range }) => rangeName(range))
      .sort()
      .join(' '),
  ).toBe(expected)
})

test.each([
  ['day', '=TODAY() | =EOMONTH(B1,0)+1 | =D1 | =D1+B1*7 | =TODAY()-30 | =TODAY()+TIME(12,0,0)'],
  ['day', '=IF(B1="","",D1+30) | =MAX(D1:D9) | =-(1-2)+D1 | =S!D1'],
  ['time', '=TIME(8,0,0) | =T1+TIME(1,0,0) | =T2-T1'],
  [undefined, '=D2-D1 | =TODAY()-D1 | =D1>TODAY() | ="on "&D1 | =YEAR(D1) | =(T2-T1)*24 | =B1'],
  [undefined, '=IF(D1>TODAY(),1,2) | =COUNT(D1:D9) | =Other!D1 | =M2-M1 | =SUM('],
])('the result is shown as a %s: %s', (expected, formulas) => {
  // Columns count from 0, so these are D, M and T. "mmm" has neither hours nor seconds and must
  // pass for a date, which leaves M2-M1 without a format.
  const patterns: Record<number, string> = { 3: 'd"."m"."yy', 12: 'mmm', 19: 'h:mm' }
  const kindOf = (formula: string) => {
    // A reference without a sheet is read from S. Any other sheet has no formats, hence nothing
    // for Other!D1.
    const format = formatOfResult(formula, ({ startColumn }, sheet = 'S') =>
      sheet === 'S' ? patterns[startColumn] : undefined,
    )
    return format && (/d/.test(format) ? 'day' : 'time')
  }
  for (const formula of formulas.split(' | '))
    expect([formula, kindOf(formula)]).toEqual([formula, expected])
})
