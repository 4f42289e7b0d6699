/** The sheets editor, for xlsx, csv and tsv files. */
import { type Ctor, type IDisposable, IUndoRedoService } from '@univerjs/core'
import {
  IEditorBridgeService,
  type IScrollState,
  ScrollCommand,
  SetSelectionsOperation,
  SheetsSelectionsService,
} from '@univerjs/preset-sheets-core'
import { html } from '../page/dom.page'
import { lockNotice, SIGNED } from '../page/lock-notice.page'
import { host } from '../page/setting.page'
import { type Editor, type Shell, startEditor } from '../page/shell.page'
import type { Range, Workbook } from './model'
import { createAgent } from './page/agent.page'
import { followCalculation } from './page/calculation.page'
import { trackWorkbook } from './page/changes.page'
import {
  copyAndPasteAsExcel,
  copyByEvents,
  pasteWholeCells,
  pasteWords,
} from './page/clipboard.page'
import { trackCsv } from './page/csv.page'
import { showDrawings } from './page/drawings.page'
import { fillAsExcel } from './page/filling.page'
import { leaveOutFilteredRows } from './page/filter.page'
import { offerFunctions } from './page/function-list.page'
import { createGrid, type Grid } from './page/grid.page'
import { guardWorkbook } from './page/guard.page'
import { fitRows, wrapTypedLines } from './page/heights.page'
import { REFUSALS } from './page/labels.page'
import { showNotes } from './page/notes.page'
import { countShownDecimals } from './page/numbers.page'
import { moveByPages, pointAsExcel, typeThroughLines } from './page/pointing.page'
import { readSelection } from './page/regions.page'
import { followRegions } from './page/told-places.page'
import { editControls, offerContextMenu } from './page/toolbar.page'
import {
  keepUnchangedCells,
  typeAsExcel,
  typeWhereSelected,
  undoBeyondPause,
} from './page/typing.page'
import { UNIT_ID, whenRendered } from './page/univer.page'
import './page/sheets.css'

const ENTER_OR_TAB = 'sheet.command.move-selection-enter-tab'
const FILL_KEYS = /^sheet\.command\.copy-(down|right)$/

interface Place {
  id: string
  row: number
  column: number
  zoom: number
  scroll: IScrollState
}

interface Registry {
  dependencyCollection: { dependencyMap: Map<Ctor<IDisposable>, unknown> }
}

let isReady = false
Object.assign(window, { desktopApi: { isOfficePreviewReady: () => isReady } })
startEditor('xlsx', openWorkbook)

async function openWorkbook(shell: Shell<void>): Promise<Editor> {
  const workbook = await receiveWorkbook()
  const area = shell.main.appendChild(html('div', { className: 'workbook-area' }))
  const grid = createGrid(area, workbook, shell)
  const calculation = followCalculation(grid, {
    onDone: () => guard.takeBackSpill(),
    isNew: place => guard.isUnchecked(place),
    onSpill: () => shell.notify(REFUSALS.spill),
  })
  const guard = guardWorkbook(grid, calculation, shell.notify)
  const filter = leaveOutFilteredRows(grid)
  const csv = grid.isCsv ? trackCsv(grid, calculation) : undefined
  const saveable = csv?.saveable ?? trackWorkbook(grid, calculation)
  fillAsExcel(grid)
  countShownDecimals(grid.injector, grid.styleAt)
  offerFunctions(grid)
  copyByEvents(grid)
  pasteWords(grid)
  const { writeTyped, isWritten } = keepUnchangedCells(grid)
  undoBeyondPause(grid)
  pointAsExcel(grid)
  moveByPages(grid)
  typeThroughLines(grid)
  if (!csv) {
    typeAsExcel(grid)
    copyAndPasteAsExcel(grid, calculation)
  }
  shell.onThemeChanged(() => grid.api.toggleDarkMode(shell.isDark()))
  showNotes(grid)
  await whenRendered(grid)

  showDrawings(grid)
  pasteWholeCells(grid)
  fitRows(grid)
  wrapTypedLines(grid)
  typeWhereSelected(grid)
  offerContextMenu(grid)
  growWithSelection(grid)
  forgetTabs(grid)
  stayWhenFilling(grid)
  keepKeysInGrid(area)
  grid.commands.onCommandExecuted(shell.refresh)
  const told = followRegions(grid)
  Object.assign(window, {
    orvoOfficeAgentSheets: createAgent({
      grid,
      calculation,
      guard,
      filter,
      told,
      isWritten,
      setAgentSaving: csv?.setAgentSaving,
    }),
    orvoOfficeReadSelection: () => readSelection(grid),
    orvoOfficeTellOfSelection() {
      const { sheetId = '', ranges = [] } = readSelection(grid) ?? {}
      for (const { range, contentRange } of ranges)
        told.tell(sheetId, (contentRange ?? range) as Range)
    },
    orvoOfficePrepareSelection: () =>
      calculation.isBusy() && calculation.opened.then(calculation.settle).then(() => true),
  })
  isReady = true

  const cancelTyping = () => grid.book.abortEditingAsync()
  const steps = () => grid.injector.get(IUndoRedoService).getUndoRedoStatus(UNIT_ID)
  return {
    ...saveable,
    place() {
      const { sheet, row, column } = grid.activeCell()
      const shown = grid.book.getActiveSheet()
      const [zoom, scroll] = [shown.getZoom(), shown.getScrollState()]
      return { id: sheet.getSheetId(), row, column, zoom, scroll }
    },
    goTo({ id, row, column, zoom, scroll }: Place) {
      cancelTyping() // what an input method has begun to write would stay in the first cell
      if (!grid.workbook.getSheetBySheetId(id)) return
      const sheet = grid.book.setActiveSheet(id)
      grid.grow(sheet.getSheet(), row, column)
      sheet.getRange(row, column).activate()
      sheet.zoom(zoom)
      grid.commands.syncExecuteCommand(ScrollCommand.id, scroll)
    },
    focusText: grid.focus,
    // Univer gives the grid its size when the page is idle, and before that a click meets no cell.
    whenDrawn: () =>
      new Promise(resolve => {
        const waitForIdle = () => requestIdleCallback(() => resolve())
        requestAnimationFrame(() => requestAnimationFrame(waitForIdle))
      }),
    isTyping: () => grid.isEditing() && grid.injector.get(IEditorBridgeService).getEditorDirty(),
    finishTyping: () => grid.finishTyping().then(calculation.settle),
    async writeTyped() {
      await writeTyped()
      await calculation.settle()
    },
    cancelTyping,
    editControls: grid.file.isSigned ? [lockNotice(SIGNED)] : editControls(grid),
    history: {
      undo: () => grid.book.undo(),
      redo: () => grid.book.redo(),
      canUndo: () => steps().undos > 0,
      canRedo: () => steps().redos > 0,
    },
  }
}

async function receiveWorkbook(): Promise<Workbook> {
  const decoder = new TextDecoder()
  let json = ''
  for (;;) {
    const bytes = (await host.callModel(null)) as Uint8Array
    if (!bytes.length) return JSON.parse(json)
    json += decoder.decode(bytes, { stream: true })
  }
}

/**
 * There are always some empty rows and columns beyond the active cell, or Enter would stay in it. After a click one must do:
 * in a large workbook it takes seconds to add more.
 */
function growWithSelection(grid: Grid) {
  grid.commands.onCommandExecuted(({ id }) => {
    const isMove = id.startsWith('sheet.command.move-selection')
    if (!isMove && id !== SetSelectionsOperation.id) return
    const { sheet, row, column } = grid.activeCell()
    const isLast = row === sheet.getRowCount() - 1 || column === sheet.getColumnCount() - 1
    if (isMove || isLast) grid.grow(sheet, row, column)
  })
}

/** Enter goes back below the cell where Tab was first pressed. Univer does so even when the user has moved on since. */
function forgetTabs({ injector, commands, activeCell }: Grid) {
  // Univer doesn't export the service that remembers this cell.
  const { dependencyMap } = (injector as unknown as Registry).dependencyCollection
  const memory = injector.get([...dependencyMap.keys()].find(isTabMemory)!)
  const place = () => {
    const { sheet, row, column } = activeCell()
    return `${row}/${column}/${sheet.getSheetId()}`
  }
  let reached: string | undefined
  commands.beforeCommandExecuted(({ id }) => {
    if (id === ENTER_OR_TAB && place() !== reached) memory.dispose()
  })
  commands.onCommandExecuted(({ id }) => {
    if (id === ENTER_OR_TAB) reached = place()
  })
}

/** Univer would also select the row that is copied, and what is typed next would replace it. */
function stayWhenFilling({ injector, commands }: Grid) {
  const selections = injector.get(SheetsSelectionsService)
  let selected = [...selections.getCurrentSelections()]
  commands.beforeCommandExecuted(({ id }) => {
    if (FILL_KEYS.test(id)) selected = [...selections.getCurrentSelections()]
  })
  commands.onCommandExecuted(({ id }) => {
    if (FILL_KEYS.test(id)) selections.setSelections(selected)
  })
}

/**
 * A zoom button or a tab that is pressed would take the keyboard, and what is typed next would be lost. After a double click
 * on a tab the user types a new name for the sheet, which belongs into no cell.
 */
function keepKeysInGrid(area: HTMLElement) {
  area.addEventListener('mousedown', event => {
    const tools = event.detail < 2 ? 'button, [data-u-comp=slide-tab-item]' : 'button'
    if ((event.target as Element).closest(tools)) event.preventDefault()
  })
}

const isTabMemory = ({ prototype }: Ctor<IDisposable>) =>
  !!prototype && 'getCurrentBySearch' in prototype
