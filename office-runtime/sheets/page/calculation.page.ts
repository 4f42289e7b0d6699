/** Follows the formula engine: when it is done, which results are fresh, and where it can't be trusted. */
import type { Worksheet } from '@univerjs/core'
import {
  CalculationMode,
  deserializeRangeWithSheet,
  FormulaDataModel,
  IFunctionService,
} from '@univerjs/preset-sheets-core'
import { isAcceptable } from '../formulas/checks'
import { doubtfulAmong, type Formula } from '../formulas/doubt'
import { type Area, createInputFinder } from '../formulas/inputs'
import { CELL_TYPES, type Cell, type Range, type Value } from '../model'
import { isSameResult, textOfRuns, typedValue } from './cells'
import { adjustEngine } from './engine.page'
import {
  type CellMatrix,
  cellsIn,
  type Grid,
  keyOf,
  type Mutation,
  placeOf,
  placesIn,
  rangeAt,
  SET_CELLS,
  setsContent,
} from './grid.page'
import { calculationAtOpening, UNIT_ID } from './univer.page'

const STARTED = 'formula.mutation.set-formula-calculation-start'
const NOTIFIED = 'formula.mutation.set-formula-calculation-notification'
/** Nothing was to calculate, or all is calculated. */
const FINAL_STATES = [2, 3]
/** How long a reader waits, in ms, for what is calculated when a file opens. */
const OPENING_TIME = 3000
const SPILL = '#SPILL!'
/** Errors that Univer's engine also gives for sound formulas which it can't calculate. */
const ENGINE_ERRORS: unknown[] = ['#NAME?', SPILL]

export interface CellPlace {
  sheetId: string
  row: number
  column: number
}

/** For each sheet, the keys of some cells. */
type Places = Map<string, Set<number>>

interface Doubts {
  /** Formulas whose results must not be saved. */
  wrong: Places
  /** Those whose stored results may be wrong. A result that still equals the stored one stays. */
  unconfirmed: Places
}

interface Listeners {
  onDone(): void
  /** Whether the formula here was entered since the last calculation. Such a one is refused when it spills. */
  isNew(place: CellPlace): boolean
  /** An older formula has more than one result since its input has changed. */
  onSpill(): void
}

export type Calculation = ReturnType<typeof followCalculation>

export function followCalculation(grid: Grid, { onDone, isNew, onSpill }: Listeners) {
  const { commands, injector } = grid
  /** For each sheet, whether the engine succeeded with a cell. */
  const outcomes = new Map<string, Map<number, boolean>>()
  const edits = { made: 0, started: 0, done: 0 }
  let isRunning = false
  /** While the results that the file lacks, or asks for, are calculated. */
  let isOpening = calculationAtOpening(grid.file) !== CalculationMode.NO_CALCULATION
  const opened = Promise.withResolvers<void>()
  /** Of a file with stale results, the formulas whose result the engine couldn't find out then. */
  const failedAtOpening: Places = new Map()
  /** The cells whose content was set, also by an undo. */
  const touched: Places = new Map()
  /** Cells that the engine has filled with further results of a formula, which in the file has only one. */
  const overflows = new Map<string, Area>()
  let doubtful: Doubts | undefined
  let inputsOf: ReturnType<typeof createInputFinder> | undefined
  const executorOf = (name: string) => injector.get(IFunctionService).getExecutor(name)

  const unparsed = adjustEngine(grid)
  handOverArrays()
  commands.beforeCommandExecuted(({ id, params }, options) => {
    if (id === SET_CELLS && options?.applyFormulaCalculationResult) takeResults(params as Mutation)
  })
  commands.onCommandExecuted(({ id, params }, options) => {
    if (id === SET_CELLS) doubtful = undefined
    if (id === SET_CELLS && !options?.onlyLocal) noteEdit(params as Mutation)
    if (id.endsWith('-sheet')) inputsOf = undefined
    if (id === STARTED) {
      edits.started = edits.made
      isRunning = true
    }
    const { functionsExecutedState } = (params ?? {}) as { functionsExecutedState?: number }
    if (id !== NOTIFIED || functionsExecutedState === undefined) return
    isRunning = false
    if (!FINAL_STATES.includes(functionsExecutedState)) return
    edits.done = edits.started
    doubtful = undefined
    isOpening = false
    opened.resolve()
    queueMicrotask(onDone)
  })

  if (!isOpening) opened.resolve()

  return {
    /** Resolves when the file's own formulas have their results. */
    opened: opened.promise,
    isBusy: () => isOpening || edits.done < edits.made,
    hasFailed: (sheetId: string, key: number) => isInDoubt(sheetId, key),
    findSpill,

    /** Whether one of these cells has a formula whose result isn't there yet; after a moment, if need be. */
    async isAwaited(sheet: Worksheet, range: Range): Promise<boolean> {
      if (isOpening) await Promise.race([opened.promise, wait(OPENING_TIME)])
      return isOpening && [...placesIn([range])].some(at => grid.contentAt(sheet, ...at).formula)
    },

    async settle() {
      while (edits.done < edits.made) {
        const { made, started } = edits
        // The end of a calculation that is running already says nothing about later edits.
        const wasIdle = !isRunning
        await grid.api.getFormula().onCalculationResultApplied()
        await new Promise(resolve => setTimeout(resolve))
        const hasNothingToDo = wasIdle && edits.started === started && edits.done >= started
        if (hasNothingToDo) edits.done = Math.max(edits.done, made)
      }
    },

    /** Whether Excel would let the user enter this formula. */
    isWellFormed: (formula: string) =>
      isAcceptable(formula, {
        sheetNames: grid.workbook.getSheets().map(sheet => sheet.getName()),
        tables: grid.file.tables,
        hasLink,
        argumentCountsOf(name) {
          const { minParams: min, maxParams } = executorOf(name) ?? {}
          if (min === undefined || maxParams === undefined) return
          return { min, max: maxParams < 0 ? Number.POSITIVE_INFINITY : maxParams }
        },
      }),

    /** The results that the file's own formulas have had since it was opened. Null where the calculation failed. */
    resultsOf(sheetId: string): Map<number, Value | null> {
      const sheet = grid.workbook.getSheetBySheetId(sheetId)!
      const results = new Map<number, Value | null>()
      const { wrong, unconfirmed } = doubts()
      const keys = [...(outcomes.get(sheetId)?.keys() ?? []), ...(wrong.get(sheetId) ?? [])]
      for (const key of keys) {
        const [row, column] = placeOf(key)
        const opened = grid.openedSheet(sheetId)?.cellData[row]?.[column]
        if (!opened?.f) continue
        for (const place of [placeOf(key), ...membersOf(opened.ref)]) {
          const { value = null } = grid.contentAt(sheet, ...place)
          const stored = typedValue(grid.openedSheet(sheetId)?.cellData[place[0]]?.[place[1]])
          const isConfirmed = !unconfirmed.get(sheetId)?.has(key) || isSameResult(value, stored)
          const isRight = isConfirmed && !isInDoubt(sheetId, key)
          results.set(keyOf(...place), isRight ? value : null)
        }
      }
      return results
    },
  }

  function noteEdit({ subUnitId, cellValue }: Mutation) {
    const set = [...cellsIn(cellValue)].filter(([, , cell]) => setsContent(cell))
    const filled = injector.get(FormulaDataModel).getArrayFormulaCellData()[UNIT_ID]?.[subUnitId]
    for (const [row, column] of set) {
      addTo(touched, subUnitId, keyOf(row, column))
      // Where two arrays lay over each other, Univer forgets this, and an old #SPILL! would hide the new content.
      delete filled?.[row]?.[column]
    }
    if (set.length) edits.made++
  }

  /** The engine keeps the results of an array formula apart from the cells, and finds values there in its way. */
  function handOverArrays() {
    for (const { id, locks } of grid.file.sheets) {
      const arrays = locks.filter(lock => lock.reason === 'arrayFormula').map(lock => lock.range)
      if (arrays.length) injector.get(FormulaDataModel).getSheetFormulaData(UNIT_ID, id)
      const sheet = grid.workbook.getSheetBySheetId(id)!
      for (const [row, column] of placesIn(arrays)) setStored(sheet, row, column)
    }
  }

  /** Where the engine fails with one of the file's formulas, the stored result stays. */
  function takeResults({ subUnitId, cellValue }: Mutation) {
    const sheet = grid.workbook.getSheetBySheetId(subUnitId)!
    const openedCells = grid.openedSheet(subUnitId)?.cellData
    const known = outcomes.get(subUnitId) ?? new Map<number, boolean>()
    outcomes.set(subUnitId, known)
    for (const [row, column, result] of cellsIn(cellValue)) {
      if (!result) continue
      const { formula = '', value } = grid.contentAt(sheet, row, column)
      if (!formula) {
        // During the calculation the formula was undone, or something else was typed over it.
        delete cellValue?.[row]?.[column]
        continue
      }
      // The engine hands on the number formats of the operands, and no undo would take them back.
      if (!grid.isCsv) delete result.s
      const { f, v, t, ref } = openedCells?.[row]?.[column] ?? {}
      if (f === formula && result.v !== SPILL) noteOverflow(subUnitId, row, column, ref)
      const place = { sheetId: subUnitId, row, column }
      if (f !== formula && doesSpill(place) && !isNew(place)) {
        noteOverflow(subUnitId, row, column)
        Object.assign(result, { v: SPILL, t: CELL_TYPES.text })
        if (value !== SPILL) onSpill()
      }
      const hasFailed =
        ENGINE_ERRORS.includes(result.v) || describe(subUnitId, row, column, formula).isBeyondEngine
      if (hasFailed && f === formula && v !== undefined) Object.assign(result, { v, t })
      if (hasFailed)
        for (const [down, across] of membersOf(ref))
          setStored(sheet, down, across, openedCells?.[down]?.[across])
      const key = keyOf(row, column)
      const isOnlyStale = isOpening && !edits.made && grid.file.hasStaleResults && v !== undefined
      if (hasFailed && isOnlyStale) addTo(failedAtOpening, subUnitId, key)
      else known.set(key, !hasFailed)
    }
  }

  /** A formula that the file has as an ordinary one never fills further cells. A dynamic array may grow. */
  function noteOverflow(sheetId: string, row: number, column: number, ref?: string) {
    const model = injector.get(FormulaDataModel)
    const range = model.getArrayFormulaRange()[UNIT_ID]?.[sheetId]?.[row]?.[column]
    const own = ref ? rangeOf(ref) : rangeAt(row, column)
    if (!range || (range.endRow <= own.endRow && range.endColumn <= own.endColumn)) return
    const beyond = [
      { ...range, startRow: own.endRow + 1 },
      { ...range, startColumn: own.endColumn + 1 },
    ].filter(part => part.startRow <= part.endRow && part.startColumn <= part.endColumn)
    for (const part of beyond) {
      const area = { sheetId, range: part }
      overflows.set(JSON.stringify(area), area)
    }
    if (ref) return
    const filled = model.getArrayFormulaCellData()[UNIT_ID]?.[sheetId]
    for (const [down, across] of placesIn([range])) delete filled?.[down]?.[across]
    model.deleteArrayFormulaRange(UNIT_ID, sheetId, row, column)
  }

  function isInDoubt(sheetId: string, key: number): boolean {
    return !!grid.file.calculatesOtherwise || !!doubts().wrong.get(sheetId)?.has(key)
  }

  function doubts() {
    doubtful ??= findDoubts()
    return doubtful
  }

  function findDoubts(): Doubts {
    const formulas: Formula[] = []
    const edited: Area[] = []
    const unsound = [...overflows.values()]
    const stale: Area[] = []
    let areAllKnown = !unparsed.size && !!grid.file.neededFunctions?.every(executorOf)
    for (const sheet of grid.workbook.getSheets()) {
      const sheetId = sheet.getSheetId()
      const opened = grid.openedSheet(sheetId)
      areAllKnown &&= ![...(outcomes.get(sheetId)?.values() ?? [])].includes(false)
      for (const [row, column] of [...(touched.get(sheetId) ?? [])].map(placeOf)) {
        const {
          formula,
          runs,
          value = runs && textOfRuns(runs),
        } = grid.contentAt(sheet, row, column)
        const old = opened?.cellData[row]?.[column]
        if (formula !== old?.f || (!formula && value !== typedValue(old)))
          edited.push({ sheetId, range: rangeAt(row, column) })
        areAllKnown &&= !formula || !describe(sheetId, row, column, formula).isBeyondEngine
      }
      // The engine doesn't calculate a data table.
      for (const { range, reason } of opened?.locks ?? []) {
        if (reason !== 'dataTable') continue
        if (edits.made) unsound.push({ sheetId, range })
        else if (grid.file.hasStaleResults) stale.push({ sheetId, range })
      }
    }
    // Looking at every formula holds up the page, and in most workbooks finds nothing.
    if (areAllKnown && !unsound.length && !stale.length && !failedAtOpening.size)
      return { wrong: new Map(), unconfirmed: new Map() }

    for (const sheet of grid.workbook.getSheets()) {
      const sheetId = sheet.getSheetId()
      for (const [row, column, cell] of cellsIn(sheet.getCellMatrix().getMatrix() as CellMatrix)) {
        const formula = (cell?.f || cell?.si) && grid.contentAt(sheet, row, column).formula
        if (!formula) continue
        const described = describe(sheetId, row, column, formula)
        formulas.push(described)
        if (outcomes.get(sheetId)?.get(keyOf(row, column)) !== false) continue
        // An edit that was taken back also makes the engine calculate. The stored result then is as good as before.
        const { f, v } = grid.openedSheet(sheetId)?.cellData[row]?.[column] ?? {}
        const hasStored = f === formula && v !== undefined
        described.isBeyondEngine ||= hasStored
        ;(hasStored ? stale : unsound).push(described)
      }
    }
    const isUnconfirmed = ({ sheetId, range, isBeyondEngine }: Formula) =>
      isBeyondEngine || failedAtOpening.get(sheetId)?.has(keyOf(range.startRow, range.startColumn))
    if (grid.file.hasStaleResults) stale.push(...formulas.filter(isUnconfirmed))
    return {
      wrong: placesOf(doubtfulAmong(formulas, { edited, unsound })),
      unconfirmed: placesOf([...stale, ...doubtfulAmong(formulas, { edited: [], unsound: stale })]),
    }
  }

  function describe(sheetId: string, row: number, column: number, formula: string): Formula {
    inputsOf ??= createInputFinder({
      ...grid.file,
      sheets: grid.workbook.getSheets().map(one => ({ id: one.getSheetId(), name: one.getName() })),
      knowsFunction: name => !!executorOf(name),
    })
    const { f, ref } = grid.openedSheet(sheetId)?.cellData[row]?.[column] ?? {}
    const range = ref ? rangeOf(ref) : rangeAt(row, column)
    const inputs = inputsOf(formula, sheetId, !!ref || f !== formula)
    const isBeyondEngine = inputs.isBeyondEngine || unparsed.has(formula)
    return { sheetId, range, ...inputs, isBeyondEngine }
  }

  function hasLink(link: string): boolean {
    return grid.file.sheets.some(({ cellData }) =>
      [...cellsIn(cellData)].some(([, , cell]) => cell?.f?.includes(link)),
    )
  }

  function doesSpill({ sheetId, row, column }: CellPlace): boolean {
    const ranges = injector.get(FormulaDataModel).getArrayFormulaRange()[UNIT_ID]?.[sheetId]
    const range = ranges?.[row]?.[column]
    return !!range && (range.endRow > row || range.endColumn > column)
  }

  /** A new formula whose result fills further cells. The file would hold only the first. */
  function findSpill(): CellPlace | undefined {
    const bySheet = injector.get(FormulaDataModel).getArrayFormulaRange()[UNIT_ID] ?? {}
    for (const [sheetId, ranges] of Object.entries(bySheet)) {
      const sheet = grid.workbook.getSheetBySheetId(sheetId)
      for (const row in sheet ? ranges : {}) {
        for (const column in ranges![+row]) {
          const place = { sheetId, row: +row, column: +column }
          const { formula } = grid.contentAt(sheet!, place.row, place.column)
          const isOfFile = formula === grid.openedSheet(sheetId)?.cellData[+row]?.[+column]?.f
          if (formula && !isOfFile && doesSpill(place)) return place
        }
      }
    }
    return undefined
  }
}

function addTo(places: Places, sheetId: string, key: number) {
  places.set(sheetId, (places.get(sheetId) ?? new Set()).add(key))
}

function placesOf(areas: Iterable<Area>): Places {
  const places: Places = new Map()
  for (const { sheetId, range } of areas)
    addTo(places, sheetId, keyOf(range.startRow, range.startColumn))
  return places
}

const wait = (time: number) => new Promise(resolve => setTimeout(resolve, time))
const rangeOf = (ref: string): Range => deserializeRangeWithSheet(ref).range

/** Without the first cell, which holds the formula. */
function membersOf(ref?: string) {
  return ref ? [...placesIn([rangeOf(ref)])].slice(1) : []
}

function setStored(sheet: Worksheet, row: number, column: number, { v, t }: Cell = {}) {
  const cell = sheet.getCellRaw(row, column)
  if (!cell?.f) sheet.getCellMatrix().setValue(row, column, { ...cell, v, t })
}
