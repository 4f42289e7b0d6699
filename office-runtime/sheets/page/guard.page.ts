/**
 * Keeps out of the workbook what the file can't take. A command that isn't listed is refused before it runs. A listed
 * one, such as a paste, may still do anything: its step is judged as a whole, and taken back as a whole.
 */
import {
  CommandType,
  CustomCommandExecutionError,
  type ICellData,
  type ICommandInfo,
  type IMutationInfo,
  type IUndoRedoItem,
  IUndoRedoService,
  sequenceExecute,
} from '@univerjs/core'
import { AFTER_CELL_EDIT, SheetInterceptorService } from '@univerjs/preset-sheets-core'
import { editable } from '../../page/setting.page'
import { RESULT_FORMATS } from '../formulas/result-format'
import {
  CELL_TYPES,
  MAX_COLUMNS,
  MAX_ROWS,
  MAX_TEXT_LENGTH,
  type Range,
  type Style,
} from '../model'
import { overlap, refusalOf } from '../rules'
import type { Calculation, CellPlace } from './calculation.page'
import { reduceRichText, toGridInput, writableStyle } from './cells'
import { COMMANDS, commandOf } from './commands.page'
import { cellsIn, type Grid, type Mutation, rangeAt, SET_CELLS, setsContent } from './grid.page'
import { LABELS, REFUSALS, type Refusal } from './labels.page'
import { UNIT_ID } from './univer.page'

const START_TYPING = 'sheet.operation.set-cell-edit-visible'
/** The commands that type into a cell. Univer runs them even when the start of the typing was refused. */
const TYPES_TEXT = /^doc\.command\.(insert-text|ime-input)$/
/** Commands that only move the selection or the view, or act within the cell that is being typed. */
const HARMLESS =
  /^(nil|doc\.|docs?-|univer\.command\.copy|sheet\.command\.(move-selection|expand-selection|select-|scroll-|set-scroll-|(set|change)-zoom-|set-worksheet-activate|set-(row|col)-header-))/
/** Commands that open parts of Univer which this editor doesn't offer. */
const PANELS =
  /sidebar|panel|dialog|feature-search|more-functions|calculation-options|rename-sheet/i
const RESTRUCTURES = /\.(cut|(insert|remove|move)-(?!defined)|set-worksheet-(name|order))/
const WRITTEN =
  /^sheet\.mutation\.(set-range-values|(set|remove)\.numfmt|(add|remove)-worksheet-merge|insert-(sheet|row|col)|remove-(rows|col)|set-worksheet-(col-width|row-height|row-is-auto-height|row-auto-height))$/
const IGNORED = [
  // Filling and clearing would copy and cut conditional formats, which stay as the file has them.
  ...['add', 'set', 'delete'].map(verb => `sheet.mutation.${verb}-conditional-rule`),
  // "1. " would begin a list, which no cell can keep.
  'doc.command.after-space',
]

/** Univer can take back only the last step. */
export interface History extends IUndoRedoService {
  _undoStacks: Map<string, IUndoRedoItem[]>
}

export interface Refused {
  reason: Refusal
  /** The cell that is the cause, where it is one. */
  at?: CellPlace
}

export type Guard = ReturnType<typeof guardWorkbook>

export function guardWorkbook(
  grid: Grid,
  calculation: Calculation,
  notify: (text: string) => void,
) {
  const { commands, injector, workbook, file } = grid
  const history = injector.get(IUndoRedoService) as unknown as History
  const addStep = history.pushUndoRedo.bind(history)
  const refusals: { count: number; last?: Refused } = { count: 0 }
  /** The ids of the steps whose calculation isn't finished. */
  const uncheckedSteps = new Set<string>()

  for (const id of IGNORED.filter(id => commands.hasCommand(id))) {
    commands.unregisterCommand(id)
    commands.registerCommand({ id, type: CommandType.MUTATION, handler: () => true })
  }
  commands.beforeCommandExecuted(command => {
    if (command.id === SET_CELLS) reduceCells(command.params as Mutation)
    const refusal = judgeCommand(command)
    if (!refusal) return
    refuse({ reason: refusal })
    throw new CustomCommandExecutionError(command.id)
  })
  history.pushUndoRedo = step => {
    if (step.unitID !== UNIT_ID) return addStep(step)
    const refused = step.redoMutations.map(judgeMutation).find(Boolean)
    if (refused) {
      sequenceExecute(step.undoMutations, commands)
      return refuse(refused)
    }
    if (clearsNothing(step)) return
    const { id = crypto.randomUUID() } = step
    if (calculation.isBusy() && cellsSetBy(step).length) uncheckedSteps.add(id)
    addStep({ ...step, id })
  }
  keepBadFormulasAsText()

  return {
    refusals,
    isUnchecked: (place: CellPlace) => !!uncheckedStepAt(place),

    /** Only the calculation shows whether a formula spills. What was done before and after its step stays. */
    takeBackSpill() {
      if (calculation.isBusy() || !uncheckedSteps.size) return
      const spillAt = calculation.findSpill()
      const step = spillAt && uncheckedStepAt(spillAt)
      if (!step) return uncheckedSteps.clear()
      const steps = history._undoStacks.get(UNIT_ID)!
      const later = steps.splice(steps.indexOf(step)).slice(1)
      run([...later.toReversed(), step].flatMap(one => one.undoMutations))
      run(later.flatMap(one => one.redoMutations))
      steps.push(...later)
      // The others are judged again after the calculation that this has started.
      uncheckedSteps.delete(step.id!)
      refuse({ reason: 'spill', at: spillAt })
    },
  }

  function uncheckedStepAt(place: CellPlace): IUndoRedoItem | undefined {
    const isHere = ({ sheetId, row, column }: CellPlace) =>
      sheetId === place.sheetId && row === place.row && column === place.column
    const steps = history._undoStacks.get(UNIT_ID) ?? []
    return steps.findLast(step => uncheckedSteps.has(step.id!) && cellsSetBy(step).some(isHere))
  }

  /** While Delete is held down, it goes on in cells that it has emptied. The undo of such a step would seem dead. */
  function clearsNothing({ redoMutations, undoMutations }: IUndoRedoItem): boolean {
    const isEmpty = (cell?: ICellData | null) =>
      [cell?.v, cell?.f, cell?.si, cell?.p].every(part => (part ?? '') === '')
    const setsFormat = (cell?: ICellData | null) => !grid.isCsv && (!cell || cell.s !== undefined)
    const cellsOf = (mutations: IMutationInfo[]) =>
      mutations
        .filter(({ id }) => id === SET_CELLS)
        .flatMap(({ params }) =>
          [...cellsIn((params as Mutation).cellValue)].map(([, , cell]) => cell),
        )
    return (
      redoMutations.every(({ id }) => id === SET_CELLS || id.endsWith('row-auto-height')) &&
      !cellsOf(redoMutations).some(setsFormat) &&
      cellsOf([...redoMutations, ...undoMutations]).every(isEmpty)
    )
  }

  /** Without the selections that belong to a step, as the user may have moved on. */
  function run(mutations: IMutationInfo[]) {
    sequenceExecute(
      mutations.filter(({ id }) => id.includes('.mutation.')),
      commands,
    )
  }

  function refuse(refused: Refused) {
    refusals.count++
    refusals.last = refused
    notify(REFUSALS[refused.reason])
  }

  function judgeCommand({ id, type, params }: ICommandInfo): Refusal | undefined {
    if (id.startsWith(START_TYPING) && (params as { visible?: boolean })?.visible !== false)
      return grid.isEditing() ? undefined : judgeTyping()
    if (TYPES_TEXT.test(id) && !grid.isEditing()) return judgeTyping()
    if (type === CommandType.OPERATION) return PANELS.test(id) ? 'unsupported' : undefined
    if (type === CommandType.MUTATION || HARMLESS.test(id)) return
    if (!editable) return 'readOnly'
    if (id === 'univer.command.cut' && grid.isEditing()) return
    const command = commandOf(grid, id)
    if (!command && grid.isCsv) return COMMANDS[id] ? 'valuesOnly' : 'unsupported'
    if (!command) return RESTRUCTURES.test(id) ? 'structure' : 'unsupported'
    if (id.endsWith('insert-sheet')) return file.isStructureLocked ? 'protected' : undefined
    const { protection } = grid.openedSheet(workbook.getActiveSheet().getSheetId()) ?? {}
    return protection && !command.setsValues ? 'protected' : undefined
  }

  function judgeTyping(): Refusal | undefined {
    const { sheet, row, column } = grid.activeCell()
    return editable ? lockOf(sheet.getSheetId(), rangeAt(row, column)) : 'readOnly'
  }

  /** Says what is wrong with a mutation that has run, so that its whole step is taken back. */
  function judgeMutation({ id, params }: IMutationInfo): Refused | undefined {
    if (!id.includes('.mutation.') || IGNORED.includes(id)) return
    if (!WRITTEN.test(id)) return { reason: 'unsupported' }
    const mutation = params as Mutation
    const sheet = workbook.getSheetBySheetId(mutation.subUnitId)
    if (sheet && (sheet.getRowCount() > MAX_ROWS || sheet.getColumnCount() > MAX_COLUMNS))
      return { reason: 'tooLarge' }
    if (id === SET_CELLS) return judgeCells(mutation)
    if (!id.endsWith('-merge')) return
    const reason = mutation
      .ranges!.map(range => judgeMerge(mutation.subUnitId, range))
      .find(Boolean)
    return reason && { reason }
  }

  function judgeCells({ subUnitId: sheetId, cellValue }: Mutation): Refused | undefined {
    for (const [row, column, cell] of cellsIn(cellValue)) {
      const at = { sheetId, row, column }
      const reason = setsContent(cell) && judgeContent(at, cell ?? {})
      if (reason) return { reason, at }
    }
  }

  function judgeContent(
    { sheetId, row, column }: CellPlace,
    { v, f }: ICellData,
  ): Refusal | undefined {
    const lock = lockOf(sheetId, rangeAt(row, column))
    if (lock) return lock
    const fits = typeof v === 'number' ? Number.isFinite(v) : `${v}`.length <= MAX_TEXT_LENGTH
    if (!fits || row >= MAX_ROWS || column >= MAX_COLUMNS) return 'tooLarge'
    const isOld = f === grid.openedSheet(sheetId)?.cellData[row]?.[column]?.f
    return f && !isOld && !calculation.isWellFormed(f) ? 'badFormula' : undefined
  }

  function judgeMerge(sheetId: string, range: Range): Refusal | undefined {
    if (grid.openedSheet(sheetId)?.protection) return 'protected'
    const isInTable = file.tables.some(
      table => table.sheetId === sheetId && overlap(table.range, range),
    )
    return isInTable ? 'tableMerge' : lockOf(sheetId, range)
  }

  function lockOf(sheetId: string, range: Range): Refusal | undefined {
    const opened = grid.openedSheet(sheetId)
    return opened && refusalOf(opened, range)
  }

  function reduceCells({ subUnitId, cellValue }: Mutation) {
    const keepsStyles = grid.openedSheet(subUnitId)?.protection
    for (const [row, column, cell] of cellsIn(cellValue)) {
      if (!cell) continue
      if (cell.p) reduceRichText(cell)
      // The grid would read "0x1F" as 31.
      if (/^\s*0[box]/i.test(`${cell.v}`)) cell.t ??= CELL_TYPES.text
      if (grid.isCsv) keepDateFormat(cell)
      else if (keepsStyles) delete cell.s
      else if (cell.s && typeof cell.s === 'object') cell.s = writableStyle(cell.s)
      // The copy of an array formula is an ordinary one.
      if (cell.ref && !lockOf(subUnitId, rangeAt(row, column))) delete cell.ref
    }
  }

  /** Keeps a formula that Excel wouldn't accept as a text. If it were refused, the user's typing would be lost. */
  function keepBadFormulasAsText() {
    injector.get(SheetInterceptorService).writeCellInterceptor.intercept(AFTER_CELL_EDIT, {
      priority: Number.MAX_SAFE_INTEGER,
      handler(cell, _, next) {
        if (!cell?.f || calculation.isWellFormed(cell.f)) return next(cell)
        notify(LABELS.keptAsText)
        return toGridInput({ value: cell.f }, {}, grid.isCsv)
      },
    })
  }
}

/** In a csv file only a calculated date has a format, which goes with its formula. */
function keepDateFormat(cell: ICellData) {
  const { pattern = '' } = (cell.s as Style | undefined)?.n ?? {}
  const isDate = Object.values(RESULT_FORMATS).includes(pattern)
  if (setsContent(cell)) cell.s = { n: isDate ? { pattern } : null }
  else delete cell.s
}

/** The cells whose content a step sets, and not just their style. */
function cellsSetBy({ redoMutations }: IUndoRedoItem): CellPlace[] {
  return redoMutations
    .filter(({ id }) => id === SET_CELLS)
    .flatMap(({ params }) => {
      const { subUnitId: sheetId, cellValue } = params as Mutation
      const set = [...cellsIn(cellValue)].filter(([, , cell]) => setsContent(cell))
      return set.map(([row, column]) => ({ sheetId, row, column }))
    })
}
