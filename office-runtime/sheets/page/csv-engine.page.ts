/** Dates and amounts in the formulas of csv files, whose cells have no formats and keep their texts as written. */
import { CellValueType, type ICellData, numfmt } from '@univerjs/core'
import {
  type ArrayValueObject,
  BaseReferenceObject,
  type BaseValueObject,
  type FunctionVariantType,
  type IFunctionService,
  Interpreter,
  NullValueObject,
  NumberValueObject,
  StatusBarController,
  StringValueObject,
} from '@univerjs/preset-sheets-core'
import { RESULT_FORMATS, sumFormat } from '../formulas/result-format'
import { isWholeDate, readNumber } from './typed-numbers'
import { csvSetting } from './univer.page'

/** The part of the status bar that reads the selected cells for their sum. */
interface SelectionReader {
  _getCellValue(...place: unknown[]): ICellData | undefined
}

/**
 * 12.50, "1,250", -$9.00 or 15%, but neither 007.50, which is a code, nor 7,5, whose comma parts no thousands. The groups are
 * the number and the percent sign.
 */
const AMOUNT =
  /^(?:[-+]?\p{Sc}\s?|\p{Sc}\s?[-+]|[-+])?((?:0|[1-9]\d*|[1-9]\d{0,2}(?:,\d{3})+)(?:\.\d+)?)(?:\s?(?:\p{Sc}|(%)))?$/u
/** It may be that of an article. */
const WHOLE_NUMBER = /^[-+]?\d+$/
/** How books write a loss. */
const IN_BRACKETS = /^\(([^()]+)\)$/
const MAX_DIGITS = 15
/** How such a number is written in the file. A formula that only passes it on, or puts it into a text, keeps this. */
const WRITTEN = new WeakMap<object, string>()

/** The functions that search, and which of their operands is 0 for an exact search, or 2 for one with wildcards. */
const SEARCHES = { VLOOKUP: 3, HLOOKUP: 3, MATCH: 2, XLOOKUP: 4, XMATCH: 2 }

/** Where one of the first two operands is a text, the other one is taken as it is written. */
const TEXT_COMPARERS =
  `COMPARE NUMBERVALUE SWITCH TEXTAFTER TEXTBEFORE TEXTSPLIT REGEXEXTRACT REGEXMATCH REGEXREPLACE HYPERLINK`.split(
    ' ',
  )

/** Only DATEVALUE asks for a text. */
const DATE_TAKERS =
  `PLUS MINUS MULTIPLY VALUE TEXT DATEDIF DATEVALUE DAY DAYS DAYS360 EDATE EOMONTH ISOWEEKNUM MONTH NETWORKDAYS NETWORKDAYS.INTL WEEKDAY WEEKNUM WORKDAY WORKDAY.INTL YEAR YEARFRAC`.split(
    ' ',
  )

export function calculateAsWritten(functions: IFunctionService) {
  readDatesAsTyped(functions)
  markDates(functions)
  calculateWithAmounts()
  findAsWritten(functions)
}

/**
 * The engine would take 05/01/2027 for 1 May everywhere, and DAY, MONTH and YEAR would know only 2027-01-05. COUNTIF and its like
 * compare dates with one another, and are left alone.
 */
function readDatesAsTyped(functions: IFunctionService) {
  for (const name of DATE_TAKERS) {
    const executor = functions.getExecutor(name)!
    const calculate = executor.calculate.bind(executor)
    const read = (one: BaseValueObject): BaseValueObject => {
      if (one.isArray()) return (one as ArrayValueObject).mapValue(read)
      const text = String(one.getValue())
      const date = one.isString() ? readNumber(text, csvSetting(text)) : undefined
      if (!date || !isWholeDate(date.pattern)) return one
      return name === 'DATEVALUE'
        ? StringValueObject.create(numfmt.format('yyyy-mm-dd', date.value))
        : NumberValueObject.create(date.value)
    }
    executor.calculate = (...operands) => calculate(...(operands as BaseValueObject[]).map(read))
  }
}

/**
 * In a csv file no cell has a format, and only a result tells that it is a date: one that a function for dates gives, or
 * such a date with days added or taken away. The dates that stand in the file are texts, and the difference to one is a
 * number of days.
 */
function markDates(functions: IFunctionService) {
  const first = (value?: BaseValueObject) =>
    value?.isArray() ? (value as ArrayValueObject).getFirstCell() : value
  for (const name of [...Object.keys(RESULT_FORMATS), 'PLUS', 'MINUS']) {
    const executor = functions.getExecutor(name)!
    const calculate = executor.calculate.bind(executor)
    executor.calculate = (...operands) => {
      const result = calculate(...operands) as BaseValueObject
      const values = (operands as BaseValueObject[]).map(first)
      const formats = values.map(value => value?.getPattern())
      const hasText = values.some(value => value?.isString())
      const moved = hasText ? '' : sumFormat(formats, ['', name === 'MINUS' ? '-' : '+'])
      first(result)?.setPattern(RESULT_FORMATS[name] ?? moved ?? '')
      return result
    }
  }
}

/** In a csv file "12.50" is a text, so that it is saved with its zero. For sums and comparisons it is a number. */
function calculateWithAmounts() {
  const asNumber = <Cell extends ICellData | undefined>(cell: Cell): Cell => {
    const v = typeof cell?.v === 'string' ? readAmount(cell.v.trim()) : undefined
    return v === undefined ? cell : { ...cell, v, t: CellValueType.NUMBER }
  }
  const { prototype } = BaseReferenceObject
  const read = prototype.getCellValueObject
  prototype.getCellValueObject = function (cell) {
    const number = asNumber(cell)
    const value = read.call(this, number)
    if (number !== cell) WRITTEN.set(value, String(cell.v))
    return value
  }
  const interpreter = Interpreter.prototype
  const { execute } = interpreter
  interpreter.execute = function (formula) {
    const result = execute.call(this, formula)
    const written = formula.node?.getParent() ? undefined : writtenOf(result)
    return written ? StringValueObject.create(written) : result
  }
  const statusBar = StatusBarController.prototype as unknown as SelectionReader
  const readSelected = statusBar._getCellValue
  statusBar._getCellValue = function (...place) {
    return asNumber(readSelected.apply(this, place))
  }
}

function readAmount(text: string): number | undefined {
  const [, loss] = IN_BRACKETS.exec(text) ?? []
  const [, number, percent] = (!WHOLE_NUMBER.test(text) && AMOUNT.exec(loss ?? text)) || []
  if (!number || number.replace(/\D/g, '').length > MAX_DIGITS) return
  const size = Number(number.replaceAll(',', '') + (percent ? 'e-2' : ''))
  return loss || text.includes('-') ? -size : size
}

/**
 * 1.1 and 1.10 may be two versions. So an exact search first looks for the number as it is written, and a comparison with
 * a text takes it for one.
 */
function findAsWritten(functions: IFunctionService) {
  for (const [name, modeAt] of Object.entries(SEARCHES)) {
    const executor = functions.getExecutor(name)!
    const calculate = executor.calculate.bind(executor)
    const lists = new WeakMap<object, BaseValueObject>()
    const isSearched = (row: number, column: number) => !{ VLOOKUP: column, HLOOKUP: row }[name]
    const toTexts = (list: ArrayValueObject) =>
      list.mapValue((one, row, column) => (isSearched(row, column) ? asWritten(one) : one))
    executor.calculate = (...operands) => {
      const [sought, list, ...rest] = operands as BaseValueObject[]
      const mode = operands[modeAt] as BaseValueObject | undefined
      const isExact = mode ? Number(firstOf(mode).getValue()) % 2 === 0 : name.startsWith('X')
      if (!isExact || !list!.isArray()) return calculate(...operands)
      const texts = lists.get(list!) ?? toTexts(list as ArrayValueObject)
      lists.set(list!, texts)
      // What XLOOKUP gives where nothing is found must wait for the second search.
      if (name === 'XLOOKUP') rest[1] = NullValueObject.create()
      const found = calculate(asWritten(sought!), texts, ...rest)
      return firstOf(found as BaseValueObject).isError() ? calculate(...operands) : found
    }
  }
  for (const name of TEXT_COMPARERS) {
    const executor = functions.getExecutor(name)!
    const calculate = executor.calculate.bind(executor)
    executor.calculate = (...operands) => {
      const compared = operands.slice(0, 2) as BaseValueObject[]
      const hasText = compared.some(one => one.isString())
      return calculate(...(hasText ? compared.map(asWritten) : compared), ...operands.slice(2))
    }
  }
}

export function asWritten(value: BaseValueObject): BaseValueObject {
  if (value.isArray()) return (value as ArrayValueObject).mapValue(one => asWritten(one))
  const written = WRITTEN.get(value)
  return written ? StringValueObject.create(written) : value
}

const firstOf = (value: BaseValueObject) =>
  value.isArray() ? (value as ArrayValueObject).getFirstCell() : value

/** A lookup's result is a list of one value. */
function writtenOf(result: FunctionVariantType): string | undefined {
  if (!result.isArray() && !result.isReferenceObject()) return WRITTEN.get(result)
  const values = result as ArrayValueObject | BaseReferenceObject
  const isSingle = values.getRowCount() === 1 && values.getColumnCount() === 1
  return isSingle ? WRITTEN.get(values.getFirstCell()) : undefined
}
