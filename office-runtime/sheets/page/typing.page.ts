/** What the user types into a cell, and what its editor shows, where Univer by itself would change values. */
import {
  BaselineOffset,
  CellValueType,
  DOCS_NORMAL_EDITOR_UNIT_ID_KEY,
  type DocumentDataModel,
  type IDocumentBody,
  type Injector,
  type ITextStyle,
  IUniverInstanceService,
  isDefaultFormat,
} from '@univerjs/core'
import {
  AFTER_CELL_EDIT,
  BEFORE_CELL_EDIT,
  DeviceInputEventType,
  IEditorBridgeService,
  type IEditorBridgeServiceVisibleParam,
  INumfmtService,
  KeyCode,
  SheetInterceptorService,
} from '@univerjs/preset-sheets-core'
import { withLineFeeds } from '../csv/records'
import { CELL_TYPES, type Content } from '../model'
import { constantOf, isSameContent, toGridInput } from './cells'
import { formatEnteredCells } from './entered-formats.page'
import type { Grid } from './grid.page'
import { editText, isForeignDate, readNumber } from './typed-numbers'
import { NUMBER_LOCALE } from './univer.page'

export const SHOW_EDITOR = 'sheet.operation.set-cell-edit-visible'
/** Univer's own steps of reading and showing a cell have the priority 0, and its end of them has -1. */
const [FIRST, LAST] = [Number.MAX_SAFE_INTEGER, -0.5]
const BOOLEAN = /^(true|false)$/i

interface TypedValue {
  value: number | boolean
  /** See `readNumber`. */
  pattern?: string
}

/** An edit that was begun by F2 or a double click, and ends with the same words and formats, writes nothing. */
export function keepUnchangedCells({ injector, commands }: Grid) {
  const bridge = injector.get(IEditorBridgeService)
  const typed = (): Content => {
    const value = typedText(injector)
    // The colours of a formula's parts come and go.
    if (value.startsWith('=')) return { value }
    return constantOf({ p: editorOf(injector).getSnapshot() }, () => ({}))
  }
  let editing: { from?: Content } | undefined

  commands.beforeCommandExecuted(({ id, params }) => {
    if (id !== SHOW_EDITOR || (params as IEditorBridgeServiceVisibleParam)?.visible) return
    if (editing?.from && isSameContent(editing.from, typed())) bridge.changeEditorDirty(false)
    editing = undefined
  })
  commands.onCommandExecuted(({ id, params }) => {
    const { visible, eventType, keycode } = (params ?? {}) as IEditorBridgeServiceVisibleParam
    if (id !== SHOW_EDITOR || !visible || editing) return
    const isTypedOver = eventType === DeviceInputEventType.Keyboard && keycode !== KeyCode.F2
    editing = isTypedOver ? {} : { from: typed() }
  })
}

export function typeAsExcel(grid: Grid) {
  const { injector, workbook, styleAt } = grid
  const dateSystem = workbook.getDateSystem()
  const locale = NUMBER_LOCALE
  // Univer would look only into the cell itself, and miss the format of its column.
  injector.get(INumfmtService).getValue = (_, sheetId, row, column) =>
    styleAt(workbook.getSheetBySheetId(sheetId)!, row, column).n
  const { writeCellInterceptor } = injector.get(SheetInterceptorService)
  const setFormat = formatEnteredCells(grid)

  const typedValueAt = (pattern?: string, body?: IDocumentBody): TypedValue | undefined => {
    const text = typedText(injector)
    if (pattern === '@' || (body && hasRaisedLetters(body))) return
    if (BOOLEAN.test(text)) return { value: /true/i.test(text) }
    return readNumber(text, { pattern, locale, dateSystem })
  }

  writeCellInterceptor.intercept(BEFORE_CELL_EDIT, {
    priority: LAST,
    handler(cell, { worksheet, row, col }, next) {
      const { v, t, f, si, p } = worksheet.getCellRaw(row, col) ?? {}
      if (f || si || p || t !== CELL_TYPES.number || typeof v !== 'number') return next(cell)
      const { pattern } = styleAt(worksheet, row, col).n ?? {}
      return next({ ...cell, v: editText(v, { pattern, locale, dateSystem }) })
    },
  })

  writeCellInterceptor.intercept(AFTER_CELL_EDIT, {
    priority: FIRST,
    handler(cell, { worksheet, row, col }, next) {
      const style = styleAt(worksheet, row, col)
      const { pattern } = style.n ?? {}
      const text = typedText(injector)
      // Univer would write "true" in capitals, and a formula in the colours of its parts.
      if (pattern === '@' && cell && (!cell.p || text.startsWith('=')))
        return {
          ...toGridInput({ value: text }, style, false),
          ...(!text.startsWith('=') && { s: cell.s }),
        }
      if (isForeignDate(text, locale)) return next({ ...cell, t: CellValueType.FORCE_STRING })
      // Univer reads a text by other rules, and leaves a plain 0 alone. The last step sets the value.
      return next(typedValueAt(pattern, cell?.p?.body) ? { ...cell, v: 0, p: null } : cell)
    },
  })
  writeCellInterceptor.intercept(AFTER_CELL_EDIT, {
    priority: LAST,
    handler(cell, { worksheet, row, col }, next) {
      const style = styleAt(worksheet, row, col)
      const { pattern } = style.n ?? {}
      const typed = typedValueAt(pattern, cell?.p?.body)
      if (!typed) return next(cell)
      const input = toGridInput({ value: typed.value }, style, false)
      setFormat(input.v!, isDefaultFormat(pattern) ? typed.pattern : undefined)
      return next({ ...cell, ...input })
    },
  })
}

/** As the cell's editor holds it. */
export function typedText(injector: Injector): string {
  return withLineFeeds(editorOf(injector).getBody()!.dataStream.replace(/\r\n$/, ''))
}

function editorOf(injector: Injector): DocumentDataModel {
  const units = injector.get(IUniverInstanceService)
  return units.getUnit<DocumentDataModel>(DOCS_NORMAL_EDITOR_UNIT_ID_KEY)!
}

/** 10² is no number. */
function hasRaisedLetters({ dataStream, textRuns = [] }: IDocumentBody): boolean {
  const length = dataStream.replace(/\r\n$/, '').length
  const isRaised = (style?: ITextStyle) => (style?.va ?? 0) > BaselineOffset.NORMAL
  return textRuns.some(({ st, ed, ts }) => isRaised(ts) && ed - st < length)
}
