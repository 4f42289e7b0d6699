/** Makes Univer's formula engine calculate as Excel does, where it wouldn't by itself. */
import { CellValueType } from '@univerjs/core'
import {
  ArrayValueObject,
  BaseReferenceObject,
  type BaseValueObject,
  ErrorType,
  ErrorValueObject,
  IFunctionService,
  ISheetRowFilteredService,
  Lexer,
  LexerTreeBuilder,
  NumberValueObject,
} from '@univerjs/preset-sheets-core'
import { withEngineTitles } from '../formulas/engine-titles'
import { cellsIn, type Grid, type Mutation, SET_CELLS } from './grid.page'

/** The format of calculated dates in a csv file, whose cells have no formats. */
export const CSV_DATE = 'yyyy-mm-dd'
const DATE_FUNCTIONS = ['TODAY', 'DATE', 'EDATE', 'EOMONTH', 'WORKDAY', 'WORKDAY.INTL']

/** Several ranges in brackets. Univer doesn't export its class. */
interface Cube {
  getCubeValues(): ArrayValueObject[]
}

/** Returns the formulas that the engine couldn't parse so far. It neither calculates nor reports them. */
export function adjustEngine(grid: Grid): ReadonlySet<string> {
  countNumbersFormattedAsText()
  unshareFormulas(grid)
  // SUBTOTAL(9, …) counts the rows that the user hid, but not those that a filter did.
  grid.injector
    .get(ISheetRowFilteredService)
    .register((_, sheetId, row) => grid.isFiltered(sheetId, row))
  const functions = grid.injector.get(IFunctionService)
  for (const name of ['SUMIF', 'AVERAGEIF']) {
    const executor = functions.getExecutor(name)!
    const calculate = executor.calculate.bind(executor)
    executor.calculate = (...operands) => {
      // These functions resize their last range in place, but other formulas with the same range share that object.
      const last: unknown = operands[2]
      if (last instanceof BaseReferenceObject) last.setRangeData({ ...last.getRangeData() })
      return calculate(...operands)
    }
  }
  countRecordsWithoutField(functions)
  rankNumbersOnly(functions)
  matchInDescendingOrder(functions)
  if (grid.isCsv) markDates(functions)
  surviveErrors(functions)
  return listUnparsed(grid)
}

/**
 * Univer fills and pastes formulas as copies of the first one, which take its place into account. When that one is
 * overwritten, the others may come to read other cells. So each gets a text of its own.
 */
function unshareFormulas({ commands, injector }: Grid) {
  const lexer = injector.get(LexerTreeBuilder)
  commands.beforeCommandExecuted(({ id, params }) => {
    if (id !== SET_CELLS) return
    const shared = [...cellsIn((params as Mutation).cellValue)].filter(([, , cell]) => cell?.si)
    const firsts = new Map(
      shared.filter(([, , cell]) => cell!.f).map(first => [first[2]!.si!, first] as const),
    )
    for (const [row, column, cell] of shared) {
      const [firstRow = row, firstColumn = column, first] = firsts.get(cell!.si!) ?? []
      if (!first) continue
      cell!.f ||= lexer.moveFormulaRefOffset(first.f!, column - firstColumn, row - firstRow)
      cell!.si = null
    }
  })
}

/** A date is what a function for dates gives, and what such a date is with days added or taken away. */
function markDates(functions: IFunctionService) {
  const first = (value?: BaseValueObject) =>
    value?.isArray() ? (value as ArrayValueObject).getFirstCell() : value
  const isDate = (value?: BaseValueObject) => first(value)?.getPattern() === CSV_DATE
  for (const name of [...DATE_FUNCTIONS, 'PLUS', 'MINUS']) {
    const executor = functions.getExecutor(name)!
    const calculate = executor.calculate.bind(executor)
    executor.calculate = (...operands) => {
      const result = calculate(...operands) as BaseValueObject
      const isMarked =
        DATE_FUNCTIONS.includes(name) ||
        isDate(operands[0] as BaseValueObject) !== isDate(operands[1] as BaseValueObject)
      first(result)?.setPattern(isMarked ? CSV_DATE : '')
      return result
    }
  }
}

/** A function that throws would end the calculation for good, and every save waits for that. */
function surviveErrors(functions: IFunctionService) {
  for (const [name, executor] of functions.getExecutors()) {
    const calculate = executor.calculate.bind(executor)
    executor.calculate = (...operands) => {
      try {
        return calculate(...operands)
      } catch (error) {
        console.error(`The engine failed with ${name}:`, error)
        return ErrorValueObject.create(ErrorType.NAME)
      }
    }
  }
}

function listUnparsed({ injector }: Grid) {
  const unparsed = new Set<string>()
  const lexer = injector.get(Lexer)
  const parse = lexer.treeBuilder.bind(lexer)
  lexer.treeBuilder = (formula, ...context) => {
    const tree = parse(withEngineTitles(formula), ...context)
    if (typeof tree === 'string') unparsed.add(formula)
    return tree
  }
  return unparsed
}

/** DCOUNT(A1:C9,,E1:E2) counts the matching records. Further columns of numbers are added for it to look at. */
function countRecordsWithoutField(functions: IFunctionService) {
  const widen = functions.getExecutor('HSTACK')!
  for (const name of ['DCOUNT', 'DCOUNTA']) {
    const executor = functions.getExecutor(name)!
    const calculate = executor.calculate.bind(executor)
    executor.calculate = (database, field, criteria) => {
      if (!database!.isArray() || !field!.isNull()) return calculate(database!, field!, criteria!)
      const records = database as ArrayValueObject
      const numbers = records.map(() => NumberValueObject.create(1))
      const widened = widen.calculate(records, numbers) as BaseValueObject
      const added = NumberValueObject.create(records.getColumnCount() + 1)
      return calculate(widened, added, criteria!)
    }
  }
}

/** RANK(A1,(A1:A9,C1:C9)) ranks among several ranges. Texts have no rank, not even an empty one. */
function rankNumbersOnly(functions: IFunctionService) {
  for (const name of ['RANK', 'RANK.AVG', 'RANK.EQ']) {
    const executor = functions.getExecutor(name)!
    const calculate = executor.calculate.bind(executor)
    executor.calculate = (number, ref, ...order) => {
      const isUnion = 'getCubeValues' in ref!
      const areas = isUnion ? (ref as unknown as Cube).getCubeValues() : [ref as ArrayValueObject]
      const numbers: number[][] = []
      let hasTexts = false
      let error: BaseValueObject | undefined
      for (const area of areas)
        area.iterator?.(item => {
          if (item?.isNumber()) numbers.push([Number(item.getValue())])
          else if (item?.isString()) hasTexts = true
          else if (item?.isError()) error ??= item
        })
      if (error) return error
      if (!numbers.length || !(isUnion || hasTexts)) return calculate(number!, ref!, ...order)
      return calculate(number!, ArrayValueObject.createByArray(numbers), ...order)
    }
  }
}

/** MATCH(…,-1) ends its search at the first smaller value, and skips those of another type. */
function matchInDescendingOrder(functions: IFunctionService) {
  const executor = functions.getExecutor('MATCH')!
  const calculate = executor.calculate.bind(executor)
  executor.calculate = (value, list, type) => {
    if (!list!.isArray() || !type || type.isError() || executor.getMatchTypeValue(type) !== -1)
      return calculate(value!, list!, type!)
    const searched = Object.create(list as ArrayValueObject, {
      orderSearch: {
        value: (sought: BaseValueObject) => findDescending(list as ArrayValueObject, sought),
      },
    })
    return calculate(value!, searched, type)
  }
}

function findDescending(list: ArrayValueObject, sought: BaseValueObject) {
  let found: { row: number; column: number } | undefined
  list.iterator((item, row, column) => {
    if (!item || typeof item.getValue() !== typeof sought.getValue() || item.isNull()) return
    if (item.isLessThan(sought).getValue()) return false
    found = { row, column }
    return !item.isEqual(sought).getValue()
  })
  return found
}

/** A number stays one when its cell is given the text format afterwards. */
function countNumbersFormattedAsText() {
  const { prototype } = BaseReferenceObject
  const read = prototype.getCellValueObject
  prototype.getCellValueObject = function (cell) {
    const value = read.call(this, cell)
    const isMisread = cell.t === CellValueType.NUMBER && value.isString()
    return isMisread ? read.call(this, { ...cell, s: undefined }) : value
  }
}
