/** Starts Univer on a workbook: the grid, its formula bar and its sheet tabs, without its ribbon and menus. */
import {
  DateSystem,
  type ICellData,
  ICommandService,
  IPermissionService,
  IUndoRedoService,
  type IWorkbookData,
  LifecycleService,
  LifecycleStages,
  LocaleType,
  LocalUndoRedoService,
  Univer,
} from '@univerjs/core'
import { FUniver } from '@univerjs/core/facade'
import { UniverSheetsConditionalFormattingPreset } from '@univerjs/preset-sheets-conditional-formatting'
import {
  CalculationMode,
  DesktopRibbonService,
  HeaderFreezeRenderController,
  ISheetClipboardService,
  ISuperTableService,
  Rect,
  SheetPermissionCheckUIController,
  UniverNetworkPlugin,
  UniverSheetsCorePreset,
  WorkbookRenameSheetPermission,
} from '@univerjs/preset-sheets-core'
import enUS from '@univerjs/preset-sheets-core/locales/en-US'
import zhCN from '@univerjs/preset-sheets-core/locales/zh-CN'
import { editable, locale as language, query, translate } from '../../page/setting.page'
import { engineTitle } from '../formulas/engine-titles'
import type { Cell, Sheet, Workbook } from '../model'
import { toGridCell } from './cells'
import { roundNumbersToFit } from './numbers.page'
import { scrollBesideFrozen } from './scrolling.page'
import { keepWholeStyles, markWhole } from './styles.page'
import { type CellSetting, isDayFirstIn } from './typed-numbers'
import '@univerjs/preset-sheets-core/lib/index.css'

export const UNIT_ID = 'workbook'
/** How Univer reads and shows numbers and dates. */
export const NUMBER_LOCALE = translate<'en' | 'zh-CN'>({ en: 'en', zh: 'zh-CN' })
export const IS_DAY_FIRST = isDayFirstIn(query.get('region') ?? '', language)
/**
 * How a text of a csv file is read. Only where the day comes first, 05.01.2027 is surely a date. In Chinese, Univer would take
 * 01/05/2027 for 1 May, and 12/28/2026 for no date.
 */
export const csvSetting = (text: string): CellSetting => ({
  locale: text.includes('年') ? NUMBER_LOCALE : 'en',
  dateSystem: DateSystem.Date1900,
  isDayFirst: IS_DAY_FIRST,
  pattern: IS_DAY_FIRST ? 'd.m.yyyy' : undefined,
})
const FOLLOWS_CLOCK = /\b(TODAY|NOW)\(/
const CONDITIONAL_FORMATS = 'SHEET_CONDITIONAL_FORMATTING_PLUGIN'
const PASTE_PERMISSIONS = 'SHEET_PERMISSION_PASTE_PLUGIN'
const UNDO_STEPS = 200
/** The sizes and the font are those that the sheet has once it is saved. */
export const NEW_SHEET = {
  rowCount: 200,
  columnCount: 26,
  defaultRowHeight: 20,
  defaultColumnWidth: 64,
  defaultStyle: '0',
}

export function startUniver(container: HTMLElement, file: Workbook, darkMode: boolean) {
  roundNumbersToFit()
  keepWholeStyles()
  scrollBesideFrozen()
  fixFrozenPanes()
  leaveOutRibbon()
  const [locale, texts] = translate({
    en: [LocaleType.EN_US, enUS],
    zh: [LocaleType.ZH_CN, zhCN],
  } as {
    [language in 'en' | 'zh']: [LocaleType, typeof enUS]
  })
  const univer = new Univer({
    locale,
    locales: { [locale]: texts },
    darkMode,
    undoRedoHistoryLimit: UNDO_STEPS,
    logCommandExecution: false,
    // Univer's own entry is a lazy proxy, on which the guard couldn't replace an operation.
    override: [[IUndoRedoService, { useClass: LocalUndoRedoService }]],
  })
  for (const entry of pluginsFor(container, file)) {
    const [plugin, options] = Array.isArray(entry) ? entry : [entry]
    if (plugin !== UniverNetworkPlugin) univer.registerPlugin(plugin, options)
  }
  const injector = univer.__getInjector()
  const api = FUniver.newAPI(univer)
  const book = api.createWorkbook(toSnapshot(file, locale))
  for (const { name, sheetId, range, columns, hasHeader, hasTotals } of file.tables) {
    const titleMap = new Map(
      columns.flatMap((title, index) => [
        [title, index],
        [engineTitle(title), index],
      ]),
    )
    const table = { sheetId, range, titleMap, showHeader: hasHeader, showFooter: hasTotals }
    injector.get(ISuperTableService).registerTable(UNIT_ID, name, table)
  }
  injector.get(ICommandService).beforeCommandExecuted(({ id, params }) => {
    if (id === 'sheet.command.insert-sheet')
      Object.assign((params as { sheet: object }).sheet, NEW_SHEET)
  })
  book.setActiveSheet(file.activeSheetId)
  return { api, book, injector }
}

/** Univer would wait three more seconds before it lets the user fill cells or pick references. */
export async function whenRendered({ injector }: ReturnType<typeof startUniver>) {
  const lifecycle = injector.get(LifecycleService)
  await lifecycle.onStage(LifecycleStages.Rendered)
  await new Promise(resolve => setTimeout(resolve))
  lifecycle.stage = LifecycleStages.Steady
  // A tab would go on showing the name that the guard has refused.
  injector
    .get(IPermissionService)
    .updatePermissionPoint(new WorkbookRenameSheetPermission(UNIT_ID).id, false)
  // It checks each typed letter on the sheet in sight, and refuses it while a formula's reference is chosen on another.
  // The guard keeps locked cells, and no cell has a protection of Univer's own.
  injector.get(SheetPermissionCheckUIController).dispose()
  // Conditional formats are never copied, and their hook fails the whole paste of cells that have one.
  const hooks = injector.get(ISheetClipboardService).getClipboardHooks()
  delete hooks.find(({ id }) => id === CONDITIONAL_FORMATS)?.onPasteCells
  // It asks every cell of the pasted rectangle, of which there may be millions, for a protection that none has here.
  delete hooks.find(({ id }) => id === PASTE_PERMISSIONS)?.onBeforePaste
}

/** Univer would build the hidden ribbon again for each of its buttons, and keep all of them up to date. */
function leaveOutRibbon() {
  const prototype = DesktopRibbonService.prototype as unknown as { _updateRibbon(): void }
  prototype._updateRibbon = () => {}
}

/** Their line can't be moved, and would take the mouse from the cells and headers beside it. */
function fixFrozenPanes() {
  const prototype = HeaderFreezeRenderController.prototype as unknown as { _eventBinding(): void }
  prototype._eventBinding = function () {
    for (const line of Object.values(this)) if (line instanceof Rect) line.evented = false
  }
}

function pluginsFor(container: HTMLElement, file: Workbook) {
  const isCsv = file.format === 'csv'
  const show = editable && !file.isStructureLocked
  const { plugins } = UniverSheetsCorePreset({
    container,
    toolbar: false,
    contextMenu: false,
    footer: { sheetBar: !isCsv, menus: false, addSheetButtonConfig: { show } },
    formula: {
      initialFormulaComputing: calculationAtOpening(file),
    },
    disableTextFormatAlert: true,
    disableTextFormatMark: true,
    sheets: {
      isRowStylePrecedeColumnStyle: true,
      allowArrowKeyWrapOnSheetBoundary: false,
      disableForceStringAlert: true,
      disableForceStringMark: true,
      clipboardConfig: { hidePasteOptions: true },
    },
  })
  const hasRules = file.sheets.some(sheet => sheet.conditionalFormats.length)
  return [...plugins, ...(hasRules ? UniverSheetsConditionalFormattingPreset().plugins : [])]
}

/** Even with nothing to calculate, the engine would parse every formula before the grid shows. */
export function calculationAtOpening(file: Workbook): CalculationMode {
  const isAll = !!file.hasStaleResults && !file.calculatesOtherwise
  const isDue = ({ f, v }: Cell) => f && (isAll || v === undefined || FOLLOWS_CLOCK.test(f))
  const hasDue = file.sheets.some(({ cellData }) =>
    Object.values(cellData).some(row => Object.values(row).some(isDue)),
  )
  if (!hasDue) return CalculationMode.NO_CALCULATION
  return isAll ? CalculationMode.FORCED : CalculationMode.WHEN_EMPTY
}

/** The workbook as Univer takes it. Univer changes this object, so `file` must not be a part of it. */
function toSnapshot(file: Workbook, locale: LocaleType): Partial<IWorkbookData> {
  const bySheet = (read: (sheet: Sheet) => unknown) =>
    Object.fromEntries(file.sheets.map(sheet => [sheet.id, read(sheet)]))
  const names = file.names.map(({ formula, localSheetId, ...rest }, index) => {
    const scope = localSheetId ?? 'AllDefaultWorkbook'
    return [index, { ...rest, id: `${index}`, formulaOrRefString: formula, localSheetId: scope }]
  })
  const resources = {
    SHEET_DEFINED_NAME_PLUGIN: Object.fromEntries(names),
    [CONDITIONAL_FORMATS]: bySheet(sheet => sheet.conditionalFormats),
  }
  return {
    id: UNIT_ID,
    locale,
    dateSystem: file.is1904 ? DateSystem.Date1904 : DateSystem.Date1900,
    styles: markWhole(file.styles),
    defaultStyle: '0',
    sheetOrder: file.sheets.map(sheet => sheet.id),
    sheets: bySheet(sheet => toGridSheet(sheet, file)) as IWorkbookData['sheets'],
    resources: Object.entries(resources).map(([name, data]) => ({
      name,
      data: JSON.stringify(data),
    })),
  }
}

function toGridSheet(sheet: Sheet, { styles, format }: Workbook) {
  const { cellData, conditionalFormats, drawings, notes, locks, protection, ...layout } = sheet
  const rows: Record<string, Record<string, ICellData>> = {}
  for (const row in cellData) {
    const cells: Record<string, ICellData> = {}
    for (const column in cellData[row]) {
      const cell = cellData[row][+column]!
      cells[column] = toGridCell(cell, styles[cell.s ?? '0']!, format === 'csv')
    }
    rows[row] = cells
  }
  return { ...structuredClone(layout), defaultStyle: '0', cellData: rows }
}
