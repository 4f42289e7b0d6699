/** The tools for workbooks and delimited files, which work through the sheets page's own agent interface. */
import { randomUUID } from 'node:crypto'
import type { Fields } from '../../lib/values'
import type { CellRecord, SheetRegion } from '../editor-agents'
import { type EditorTool, objectSchema } from '../tool'
import {
  boolArg,
  FILE_ID_SCHEMA,
  fingerprint,
  HASH_SCHEMA,
  hashArg,
  idArg,
  SAVE_SCHEMA,
} from './arguments'
import type { EditLog, SheetUndo } from './edit-log'
import { askSheetsPage } from './editor-pages'
import { failure } from './failures'
import { saveResult } from './saving'
import { cellsFromValues, rangeArg } from './sheet-arguments'
import {
  type Editors,
  type KindGroup,
  requireEditable,
  requireFileId,
  requireKind,
  requireReady,
  type View,
} from './views'

const SHEET_KINDS: KindGroup = { kinds: ['xlsx'], label: '表格文件（xlsx、csv）' }

const RANGE_SCHEMA = {
  description:
    'A1 区域如 "B2:C5"，或选区 anchor 里的 range 对象 { startRow, endRow, startColumn, endColumn }（从 0 开始）',
}

const SHEET_READ = {
  name: 'sheet_read',
  description:
    '读取 xlsx、csv 的一个区域：每个单元格的 value、formula、richText，以及整个区域的 hash。',
  inputSchema: objectSchema(
    {
      fileId: FILE_ID_SCHEMA,
      range: RANGE_SCHEMA,
      sheetId: {
        type: 'string',
        description: '工作表 ID，选区 anchor 里的 sheetId；不填用当前工作表',
      },
    },
    'fileId',
    'range',
  ),
}

const SHEET_WRITE = {
  name: 'sheet_write',
  description:
    '把一个区域的值写进 xlsx、csv（行列数须与 range 一致；以 = 开头的字符串按公式写入）。originalHash 是该区域写入前的 hash（选区区域直接用选区的 originalHash）。',
  inputSchema: objectSchema(
    {
      fileId: FILE_ID_SCHEMA,
      range: RANGE_SCHEMA,
      originalHash: HASH_SCHEMA,
      values: {
        type: 'array',
        items: { type: 'array', items: { type: ['string', 'number', 'boolean', 'null'] } },
        description:
          '数字请传 number。字符串写成文本，只有原来是数字或日期的单元格才识别其中的数字或日期，日期须年份在前（如 2025-01-02），"007" 这类编号除外；新日期请传公式，如 =DATE(2025,1,2)',
      },
      sheetId: { type: 'string' },
      save: SAVE_SCHEMA,
    },
    'fileId',
    'range',
    'originalHash',
    'values',
  ),
}

export function createSheetTools(manager: Editors, log: EditLog): EditorTool[] {
  async function read(args: Fields) {
    const view = requireKind(requireReady(manager, requireFileId(args)), SHEET_KINDS)
    // Only this read carries isTold. The reads in write and undoSheetEdit leave it out, and the
    // cells they fetch aren't returned to the agent.
    const input = {
      sheetId: sheetIdArg(args.sheetId),
      range: rangeArg(args.range),
      isTold: true,
    }
    return sheetView(view, await askSheetsPage(view, { op: 'read', input }))
  }

  // Every argument is parsed before the page is asked for anything, so a malformed range, hash or
  // value grid ends the call with the sheet untouched.
  async function write(args: Fields) {
    const view = requireKind(requireEditable(manager, args), SHEET_KINDS)
    const save = boolArg(args.save, 'save')
    const range = rangeArg(args.range)
    const place = { range, sheetId: sheetIdArg(args.sheetId) }
    const hash = hashArg(args.originalHash, 'originalHash')
    const cells = cellsFromValues(args.values, range)

    // This hash is made from the same region text as the one sheetView hands out. So a hash from
    // sheet_read or from an earlier sheet_write fits as long as the region's text is still
    // identical.
    const before = await askSheetsPage(view, { op: 'read', input: place })
    if (fingerprint(before.text) !== hash) throw failure('STALE_SELECTION')
    // The sheet that was compared, even if the user has turned to another one since.
    const { sheetId, text: expectedText } = before
    const input = { sheetId, range, expectedText, cells }
    const after = await askSheetsPage(view, { op: 'write', input })

    const editId = randomUUID()
    // The old cells have to come from the read before the write, since afterwards the page would
    // only report the new ones.
    const beforeCells = cellsOf(before.text)
    const { text: afterText, written } = after
    // Remembered before saveResult is awaited, so the edit can be undone whatever becomes of the
    // save.
    log.remember(view, {
      editId,
      summary: `写入 ${before.sheetName}!${before.a1}`,
      undo: { type: 'sheet', sheetId, range, afterText, beforeCells, written },
    })
    // The view is built from the region after the write, so its hash can serve as originalHash for
    // the next write to the same range.
    return { ...sheetView(view, after), editId, ...(await saveResult(manager, view, save)) }
  }

  return [
    { ...SHEET_READ, handler: read },
    { ...SHEET_WRITE, handler: write },
  ]
}

/** Writes the old cells back, so edits of different regions can be undone in any order. */
export async function undoSheetEdit(view: View, edit: SheetUndo) {
  const { sheetId, range, beforeCells: cells, written: undone } = edit
  const { text } = await askSheetsPage(view, { op: 'read', input: { sheetId, range } })
  if (cellInputs(text) !== cellInputs(edit.afterText)) throw failure('CHANGED_AFTER_EDIT')
  // Expects the text read just now and not edit.afterText. The two may differ in formula results
  // even though the inputs match.
  const input = { sheetId, range, expectedText: text, cells, undone }
  await askSheetsPage(view, { op: 'write', input })
}

/** What was entered in the cells. A formula whose result has changed is still the same input. */
function cellInputs(regionText: string): string {
  // The first field that is neither null nor undefined counts. A cell with formula "=B1*2" and
  // value 4 yields "=B1*2", and yields the same once B1 changes and the value becomes 10. With ??
  // a value of 0, false or '' remains an input of its own and isn't taken for an empty cell, which
  // yields null.
  const inputOf = (cell: CellRecord) => cell.formula ?? cell.richText ?? cell.value ?? null
  return JSON.stringify(cellsOf(regionText).map(row => row.map(inputOf)))
}

const cellsOf = (regionText: string): CellRecord[][] => JSON.parse(regionText)

function sheetIdArg(value: unknown) {
  return idArg(value, 'sheetId 必须是非空字符串（选区 anchor 里的 sheetId）')
}

function sheetView({ viewId: fileId }: View, { sheetId, sheetName, a1, range, text }: SheetRegion) {
  // The hash is taken from the raw text, as write compares it. Hashing the parsed cells after
  // serialising them again could give another string and make valid hashes look stale.
  return { fileId, sheetId, sheetName, a1, range, cells: cellsOf(text), hash: fingerprint(text) }
}
