/** Makes Univer's formula engine calculate as Excel does, where it wouldn't by itself. */
import { CellValueType } from '@univerjs/core'
import {
  ArrayValueObject,
  AstTreeBuilder,
  BaseFunction,
  BaseReferenceObject,
  type BaseValueObject,
  ErrorType,
  ErrorValueObject,
  type FunctionVariantType,
  IFormulaDependencyGenerator,
  IFunctionService,
  Interpreter,
  ISheetRowFilteredService,
  Lexer,
  LexerTreeBuilder,
  NullValueObject,
  NumberValueObject,
  StringValueObject,
} from '@univerjs/preset-sheets-core'
import { withEngineTitles } from '../formulas/engine-titles'
import { asWritten, calculateAsWritten } from './csv-engine.page'
import { cellsIn, type Grid, type Mutation, SET_CELLS } from './grid.page'
import { HALF_A_MILLISECOND } from './typed-numbers'

/** Several ranges in brackets. Univer doesn't export its class. */
interface Cube {
  getCubeValues(): ArrayValueObject[]
}

/** A value of a list, with its place there. */
interface Item {
  item: BaseValueObject
  row: number
  column: number
}

/** What it has parsed, by the formulas' texts. */
interface Parser {
  cacheService: { _asts: { limit: number } }
}

interface Dependencies {
  _calculateListByFunctionRefNode(formulas: { addressFunctionNodes: unknown[] }[]): Promise<void>
}

/** A function, sign or value of a parsed formula. */
interface FormulaNode {
  getParent(): FormulaNode | undefined
  getToken(): string
  getValue(): FunctionVariantType | undefined
  setValue(value: FunctionVariantType): void
}

/** The steps of Univer's interpreter. IF and IFERROR calculate only the operand that they need. */
interface Steps {
  _execute(node: FormulaNode, ...rest: unknown[]): unknown
  _executeAsync(node: FormulaNode, ...rest: unknown[]): Promise<unknown>
  _toLazyIfSelectedValue(value: FunctionVariantType | null, ...rest: unknown[]): unknown
  _toLazyIfErrorValue(value: FunctionVariantType | null, ...rest: unknown[]): unknown
}

const TEXT_FUNCTIONS =
  `CONCAT CONCATENATE EXACT FIND LEFT LEN LOWER MID PROPER REPLACE REPT RIGHT SEARCH SUBSTITUTE TEXTJOIN TRIM UPPER`.split(
    ' ',
  )

/** What a lookup found in an empty cell, unlike an operand that was left out. */
const FOUND_BLANK = new NullValueObject()
/** The signs and functions for which it isn't 0, or which pass it on. The first two are a formula's root, and LET. */
const BLANK_TAKERS = new Set([
  ...`R_1 LAMBDA = <> < > <= >= & @ IF IFERROR IFNA ISBLANK ISLOGICAL ISNONTEXT ISNUMBER ISTEXT CHOOSE INDEX FILTER UNIQUE SORT HSTACK VSTACK CLEAN ENCODEURL LEFTB LENB VALUETOTEXT`.split(
    ' ',
  ),
  ...TEXT_FUNCTIONS,
])

/** Returns the formulas that the engine couldn't parse so far. It neither calculates nor reports them. */
export function adjustEngine(grid: Grid): ReadonlySet<string> {
  findDependentsQuickly(grid)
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
  matchInOrder(functions)
  if (grid.isCsv) calculateAsWritten(functions)
  // A stranger's pattern can keep the page busy for ever, and Excel reads many of them otherwise.
  else functions.unregisterExecutors('REGEXEXTRACT', 'REGEXMATCH', 'REGEXREPLACE', 'REGEXTEST')
  keepBlanks(functions)
  writeNumbersAsExcel(functions)
  roundSeconds(functions)
  surviveErrors(functions)
  return listUnparsed(grid)
}

/**
 * For each entry Univer looks at every formula. It would parse all anew where its cache can't hold them, and index them
 * for functions such as OFFSET even where there is none.
 */
function findDependentsQuickly({ injector }: Grid) {
  const { cacheService } = injector.get(AstTreeBuilder) as unknown as Parser
  cacheService._asts.limit = Number.POSITIVE_INFINITY
  const dependencies = injector.get(IFormulaDependencyGenerator) as unknown as Dependencies
  const followFunctions = dependencies._calculateListByFunctionRefNode.bind(dependencies)
  dependencies._calculateListByFunctionRefNode = async formulas => {
    if (formulas.some(formula => formula.addressFunctionNodes.length))
      await followFunctions(formulas)
  }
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

/** In an ordered list, MATCH looks only at values of the sought one's type. MATCH(9E+307,A:A) finds the last number. */
function matchInOrder(functions: IFunctionService) {
  const executor = functions.getExecutor('MATCH')!
  const calculate = executor.calculate.bind(executor)
  executor.calculate = (value, list, type) => {
    const order = type?.isError() || type?.isNull() ? 0 : executor.getMatchTypeValue(type)
    if (!list!.isArray() || !order) return calculate(value!, list!, type!)
    const find = order > 0 ? findAscending : findDescending
    const searched = Object.create(list as ArrayValueObject, {
      orderSearch: {
        value: (sought: BaseValueObject) => {
          const items: Item[] = []
          ;(list as ArrayValueObject).iterator((item, row, column) => {
            if (!item || item.isNull() || item.isError()) return
            if (typeof item.getValue() === typeof sought.getValue())
              items.push({ item, row, column })
          })
          return find(items, sought)
        },
      },
    })
    return calculate(value!, searched, type!)
  }
}

/**
 * Halves the list again and again, as Excel does even where it has no order. Of equal neighbours it finds the last one.
 * Excel sorts some texts otherwise, such as "co-op" after "coat": an equal text that was missed counts wherever it stands.
 */
function findAscending(items: Item[], sought: BaseValueObject): Item | undefined {
  let [first, last] = [0, items.length - 1]
  while (first <= last) {
    let middle = Math.floor((first + last) / 2)
    const order = compare(items[middle]!, sought)
    if (!order) {
      while (items[middle + 1] && !compare(items[middle + 1]!, sought)) middle++
      return items[middle]
    }
    if (order > 0) last = middle - 1
    else first = middle + 1
  }
  const textOf = (value: BaseValueObject) => String(value.getValue()).toLowerCase()
  const text = textOf(sought)
  const equal = sought.isString() && items.findLast(({ item }) => textOf(item) === text)
  return equal || items[last]
}

/** Ends at the first smaller value. Of equal ones it finds the first. */
function findDescending(items: Item[], sought: BaseValueObject): Item | undefined {
  const end = items.findIndex(item => compare(item, sought) <= 0)
  if (end < 0) return items.at(-1)
  return compare(items[end]!, sought) ? items[end - 1] : items[end]
}

const compare = ({ item }: Item, sought: BaseValueObject) =>
  Number(item.isGreaterThan(sought).getValue()) - Number(item.isLessThan(sought).getValue())

/**
 * What a formula finds in an empty cell is neither 0 nor "" yet: it equals both, and is nothing in a text. Univer would
 * take it for 0, and IF(VLOOKUP(…)="",…) would go the wrong way. Functions that calculate with it do get 0.
 */
function keepBlanks(functions: IFunctionService) {
  const mark = (value: BaseValueObject) => (value.isNull() ? FOUND_BLANK : value)
  for (const name of ['VLOOKUP', 'HLOOKUP', 'XLOOKUP'])
    Object.assign(functions.getExecutor(name)!, { _blankResultAsZero: mark })
  Object.assign(functions.getExecutor('IF')!, { _coerceSelectedValue: mark })

  const search = BaseFunction.prototype.binarySearch
  BaseFunction.prototype.binarySearch = function (value, searched, results, ...how) {
    const found = search.call(this, value, searched, results, ...how)
    if (found.isError() || found.getValue() !== 0) return found
    const at = searched.binarySearch(value, ...how)!
    const cell = results.getRowCount() === 1 ? results.get(0, at) : results.get(at, 0)
    return mark(cell ?? FOUND_BLANK)
  }

  const interpreter = Interpreter.prototype as unknown as Steps
  const { _execute, _executeAsync } = interpreter
  interpreter._execute = function (node, ...rest) {
    const state = _execute.call(this, node, ...rest)
    settleBlanks(node)
    return state
  }
  interpreter._executeAsync = async function (node, ...rest) {
    const state = await _executeAsync.call(this, node, ...rest)
    settleBlanks(node)
    return state
  }
  for (const step of ['_toLazyIfSelectedValue', '_toLazyIfErrorValue'] as const) {
    const take = interpreter[step]
    interpreter[step] = function (value, ...rest) {
      if (!isBlank(value)) return take.call(this, value, ...rest)
      return value === FOUND_BLANK ? value : NullValueObject.create()
    }
  }

  // Only for the signs of comparison: a lookup of a blank never finds a "".
  const { prototype } = StringValueObject
  const { compare } = prototype
  const executor = functions.getExecutor('COMPARE')!
  const calculate = executor.calculate.bind(executor)
  executor.calculate = (...operands) => {
    prototype.compare = function (other, ...how) {
      return compare.call(this, other.isNull() ? StringValueObject.create('') : other, ...how)
    }
    try {
      return calculate(...operands)
    } finally {
      prototype.compare = compare
    }
  }
}

/** Makes a blank 0 where a formula ends, and a found one also where a function takes it that calculates. */
function settleBlanks(node: FormulaNode) {
  const value = node.getValue()
  const parent = node.getParent()
  if (!value?.isValueObject() || (parent && BLANK_TAKERS.has(parent.getToken()))) return
  const settle = (one: BaseValueObject) => (one === FOUND_BLANK ? NumberValueObject.create(0) : one)
  if (value.isArray()) {
    const array = value as ArrayValueObject
    let hasBlanks = false
    array.iterator(one => {
      hasBlanks = one === FOUND_BLANK
      return !hasBlanks
    })
    if (hasBlanks) node.setValue(array.mapValue(settle))
  } else if (value === FOUND_BLANK || (!parent && isBlank(value)))
    node.setValue(NumberValueObject.create(0))
}

function isBlank(value: FunctionVariantType | null): boolean {
  if (value?.isValueObject()) return (value as BaseValueObject).isNull()
  if (!value?.isReferenceObject()) return false
  const cells = value as BaseReferenceObject
  const isSingle = cells.getRowCount() === 1 && cells.getColumnCount() === 1
  return isSingle && cells.getCellByPosition().isNull()
}

/** In a text a number has up to 15 digits, and never the format of its cell. */
function writeNumbersAsExcel(functions: IFunctionService) {
  const write = (one: BaseValueObject): BaseValueObject => {
    if (one.isArray()) return (one as ArrayValueObject).mapValue(write)
    const value = asWritten(one)
    if (!value.isNumber()) return value
    const number = Number(value.getValue())
    // It may as well be a count of letters.
    if (Number.isInteger(number)) return NumberValueObject.create(number)
    return value.concatenateBack(StringValueObject.create(''))
  }
  for (const name of TEXT_FUNCTIONS) {
    const executor = functions.getExecutor(name)!
    const calculate = executor.calculate.bind(executor)
    executor.calculate = (...operands) => calculate(...(operands as BaseValueObject[]).map(write))
  }
}

/** 13:30:15 is stored as a fraction of a day, which may lie a little below. */
function roundSeconds(functions: IFunctionService) {
  const executor = functions.getExecutor('SECOND')!
  const calculate = executor.calculate.bind(executor)
  const raise = (value: BaseValueObject): BaseValueObject => {
    if (value.isArray()) return (value as ArrayValueObject).mapValue(raise)
    const number = value.isNumber() ? Number(value.getValue()) : -1
    return number < 0 ? value : NumberValueObject.create(number + HALF_A_MILLISECOND)
  }
  executor.calculate = time => calculate(raise(time as BaseValueObject))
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
