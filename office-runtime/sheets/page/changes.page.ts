/**
 * What differs between a workbook and its file. Mutations only say where to look: the cells decide, so that opening,
 * calculating and undoing back are no changes.
 */
import { ColorKit, type IRowData, type Worksheet } from '@univerjs/core'
import type { Saveable } from '../../page/saving.page'
import { type CellChange, MAX_TEXT_LENGTH, type SheetChange, toBytes, type Value } from '../model'
import { overlap } from '../rules'
import type { Calculation } from './calculation.page'
import {
  constantOf,
  isSameContent,
  isSameResult,
  lookOf,
  toGridCell,
  typedValue,
  writableStyle,
} from './cells'
import {
  boundsOf,
  cellsIn,
  type Grid,
  keyOf,
  type Mutation,
  placeOf,
  placesIn,
  rangeAt,
  SET_CELLS,
} from './grid.page'
import { addMeasuredHeights } from './heights.page'

type Part = 'cells' | 'rows' | 'columns' | 'merges' | 'newName'
/** A part, an index within it and the sheet's id, joined by slashes. */
type Place = string

const TOUCHED: Record<string, (mutation: Mutation) => [Part, Iterable<number>]> = {
  [SET_CELLS]: ({ cellValue }) => ['cells', keysOf(cellsIn(cellValue))],
  'sheet.mutation.set.numfmt': ({ values = {} }) => [
    'cells',
    keysOf(placesIn(Object.values(values).flatMap(({ ranges }) => ranges))),
  ],
  'sheet.mutation.remove.numfmt': ({ ranges = [] }) => ['cells', keysOf(placesIn(ranges))],
  'sheet.mutation.set-worksheet-row-height': touchedRows,
  'sheet.mutation.set-worksheet-row-is-auto-height': touchedRows,
  'sheet.mutation.set-worksheet-col-width': ({ ranges = [] }) => [
    'columns',
    ranges.flatMap(range => span(range.startColumn, range.endColumn)),
  ],
  'sheet.mutation.add-worksheet-merge': () => ['merges', [0]],
  'sheet.mutation.remove-worksheet-merge': () => ['merges', [0]],
  'sheet.mutation.insert-sheet': () => ['newName', [0]],
  'sheet.mutation.remove-sheet': () => ['newName', [0]],
}

export function trackWorkbook(grid: Grid, calculation: Calculation): Saveable {
  const touched = new Set<Place>()
  /** The differences from the file as it was opened, as JSON. */
  const changes = new Map<Place, string>()
  let saved = new Map(changes)
  const unsaved = new Set<Place>()

  grid.commands.onCommandExecuted(({ id, params }, options) => {
    if (!TOUCHED[id] || options?.applyFormulaCalculationResult) return
    const mutation = params as Mutation & { sheet?: { id: string } }
    const [part, indexes] = TOUCHED[id](mutation)
    const sheetId = mutation.sheet?.id ?? mutation.subUnitId
    for (const index of indexes) touched.add(`${part}/${index}/${sheetId}`)
  })

  return {
    isDirty() {
      compareTouched()
      return unsaved.size > 0
    },

    async takeDraft() {
      await calculation.settle()
      compareTouched()
      const taken = new Map(changes)
      return {
        payload: toBytes({ format: 'xlsx', sheets: sheetChanges() }),
        onSaved() {
          saved = taken
          unsaved.clear()
          for (const place of [...changes.keys(), ...saved.keys()]) noteSaveState(place)
        },
      }
    },
  }

  function compareTouched() {
    for (const place of touched) {
      const [part, index, sheetId] = partsOf(place)
      const sheet = grid.workbook.getSheetBySheetId(sheetId)
      const change = sheet ? differenceAt(sheet, part, index) : undefined
      if (change === undefined) changes.delete(place)
      else changes.set(place, JSON.stringify(change))
      noteSaveState(place)
    }
    touched.clear()
  }

  function noteSaveState(place: Place) {
    if (changes.get(place) === saved.get(place)) unsaved.delete(place)
    else unsaved.add(place)
  }

  function differenceAt(sheet: Worksheet, part: Part, index: number): unknown {
    const opened = grid.openedSheet(sheet.getSheetId())
    if (part === 'cells') return cellChange(sheet, ...placeOf(index))
    if (part === 'newName') return opened ? undefined : sheet.getName()
    if (part === 'merges') {
      const merges = sheet.getMergeData().map(boundsOf)
      const list = (ranges: typeof merges) =>
        ranges.map(range => JSON.stringify(boundsOf(range))).sort()
      return `${list(merges)}` === `${list(opened?.mergeData ?? [])}` ? undefined : merges
    }
    const { rowData, columnData, defaultColumnWidth } = sheet.getConfig()
    const [size, before] =
      part === 'rows'
        ? [rowData, opened?.rowData].map(rows => chosenHeight(rows?.[index]))
        : [columnData, opened?.columnData].map(columns => columns?.[index]?.w ?? defaultColumnWidth)
    return size === before ? undefined : { index, size }
  }

  /** What differs in one cell. A formula's result is left out, as it may still change. */
  function cellChange(sheet: Worksheet, row: number, column: number): CellChange | undefined {
    const opened = grid.openedSheet(sheet.getSheetId())?.cellData[row]?.[column] ?? {}
    const oldStyle = grid.styleAt(sheet, row, column, { s: opened.s })
    const oldContent = opened.f
      ? { formula: opened.f }
      : constantOf(toGridCell(opened, oldStyle, false), () => oldStyle)
    const style = grid.styleAt(sheet, row, column)
    const { formula } = grid.contentAt(sheet, row, column)
    // What an array has spilled here is no content of the cell.
    const own = sheet.getCellRaw(row, column) ?? undefined
    const content = formula ? { formula } : constantOf(own, () => style)
    const link: string = own?.custom?.link ?? ''
    const hasLink = link !== (opened.custom?.link ?? '')
    const hasContent =
      !isLocked(sheet, row, column) && ((hasLink && !!link) || !isSameContent(content, oldContent))
    const hasStyle = lookOf(style) !== lookOf(oldStyle)
    if (!hasContent && !hasStyle) return
    return {
      row,
      column,
      ...(hasContent && { content, ...(hasLink && { link }) }),
      ...(hasStyle && { style: writableStyle(style) }),
    }
  }

  /** The members of an array formula look like constants, and change with its result. */
  function isLocked(sheet: Worksheet, row: number, column: number): boolean {
    const { locks = [] } = grid.openedSheet(sheet.getSheetId()) ?? {}
    return locks.some(({ range }) => overlap(range, rangeAt(row, column)))
  }

  function sheetChanges(): SheetChange[] {
    const sheets = new Map(grid.workbook.getSheetOrders().map(id => [id, { id } as SheetChange]))
    for (const [place, json] of changes) {
      const [part, , sheetId] = partsOf(place)
      const sheet = sheets.get(sheetId)
      if (!sheet) continue
      const change = JSON.parse(json, (key, value) =>
        key === 'rgb' && value ? toHex(value) : value,
      )
      if (part === 'merges' || part === 'newName') sheet[part] = change
      else if (sheet[part]) sheet[part].push(change)
      else sheet[part] = [change]
    }
    for (const change of changes.size ? sheets.values() : []) {
      const sheet = grid.workbook.getSheetBySheetId(change.id)!
      addResults(sheet, change)
      addMeasuredHeights(grid, sheet, change)
    }
    return [...sheets.values()].filter(sheet => Object.keys(sheet).length > 1)
  }

  function addResults(sheet: Worksheet, change: SheetChange) {
    const openedCells = grid.openedSheet(change.id)?.cellData
    const results = calculation.resultsOf(change.id)
    for (const { row, column, content } of change.cells ?? []) {
      const key = keyOf(row, column)
      if (content) results.delete(key)
      if (content?.formula && !calculation.hasFailed(change.id, key))
        content.value = storable(grid.contentAt(sheet, row, column).value) ?? undefined
    }
    const fresh = [...results]
      .map(([key, value]): [number, number, Value | null] => [...placeOf(key), storable(value)])
      .filter(
        ([row, column, value]) => !isSameResult(value, typedValue(openedCells?.[row]?.[column])),
      )
    if (fresh.length) change.results = fresh
  }
}

function partsOf(place: Place): [Part, number, string] {
  const [part, index, ...sheetId] = place.split('/')
  return [part as Part, Number(index), sheetId.join('/')]
}

function touchedRows({ ranges = [] }: Mutation): [Part, number[]] {
  return ['rows', ranges.flatMap(range => span(range.startRow, range.endRow))]
}

function* keysOf(places: Iterable<readonly [number, number, ...unknown[]]>) {
  for (const [row, column] of places) yield keyOf(row, column)
}

/** No file holds a longer text. All of them together could be too long even to be handed over. */
const storable = (result: Value | null = null) =>
  typeof result === 'string' && result.length > MAX_TEXT_LENGTH ? null : result

const span = (first: number, last: number) =>
  Array.from({ length: last - first + 1 }, (_, index) => first + index)

const chosenHeight = (row?: IRowData) => (row?.ia === 0 ? (row.h ?? null) : null)

/** Pasted colours come in all the notations of CSS. */
function toHex(color: string): string | null {
  if (/^#[\dA-F]{6}$/i.test(color)) return color
  const parsed = new ColorKit(color)
  return parsed.isValid && parsed.getAlpha() ? parsed.setAlpha(1).toHexString().toUpperCase() : null
}
