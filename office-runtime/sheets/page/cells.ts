/** Translates between the cells of a file and those of the grid, which hold more than a file can. */
import type { ICellData, IDocumentData, ITextRun } from '@univerjs/core'
import { CELL_TYPES, type Cell, type Content, type Run, type Style, type Value } from '../model'

const FONT_KEYS = ['ff', 'fs', 'bl', 'it', 'ul', 'st', 'va', 'cl'] as const
/** The keys of a cell's style. `bbl` only marks a style as whole: see `markWhole`. */
const STYLE_KEYS = [...FONT_KEYS, 'bg', 'bd', 'n', 'ht', 'vt', 'tb', 'tr', 'stf', 'bbl'] as const
/** The grid's type for a text that stays one, however it looks. */
const FORCED_TEXT = 4
const LOOKS_LIKE_NO_TEXT = /^(?:[='].*|true|false|\s*[-+]?\.?\d[\d.]*(?:e[-+]?\d+)?\s*)$/is
/** Control characters, which stand for links, pictures and tables in the grid's rich text. */
const PLACEHOLDERS = /[^\P{Cc}\t\r]/gu
/** The colour that the grid gives to typed text when the cell's own colour is automatic. */
const TYPING_COLOR = '#1B1C1F'
const EMPTY: ICellData = { v: null, t: null, f: null, si: null, p: null }

export function toGridCell({ runs, ...cell }: Cell, style: Style, isCsv: boolean): ICellData {
  if (typeof cell.v !== 'string' || cell.f) return cell as ICellData
  if (runs || /[\r\n]/.test(cell.v))
    return { ...cell, p: toDocument(runs ?? [{ text: cell.v }], style) } as ICellData
  return { ...cell, t: textType(cell.v, style, isCsv) }
}

/** Replaces whatever the cell holds, and keeps its style. The grid would guess the type of a value that has none. */
export function toGridInput(content: Content, style: Style, isCsv: boolean): ICellData {
  const { formula, runs, value = runs && textOfRuns(runs) } = content
  if (formula) return { ...EMPTY, f: formula }
  if (value === undefined || value === '') return { ...EMPTY }
  if (typeof value === 'boolean') return { ...EMPTY, v: Number(value), t: CELL_TYPES.boolean }
  const t = typeof value === 'number' ? CELL_TYPES.number : CELL_TYPES.text
  return { ...EMPTY, ...toGridCell({ v: value, t, runs }, style, isCsv) }
}

/** Without the formula. Rich text that has the cell's font all over is a plain text. */
export function constantOf(cell: ICellData | undefined, getStyle: () => Style): Content {
  if (!cell?.p) return { value: typedValue(cell) }
  const font = pick(getStyle(), FONT_KEYS)
  const runs = toRuns(cell.p, font)
  const isPlain = runs.every(run => lookOf(run.style!) === lookOf(font))
  return isPlain ? { value: textOfRuns(runs) || undefined } : { runs }
}

export function typedValue(cell: ICellData | undefined): Value | undefined {
  if (cell?.v === undefined || cell.v === null) return
  if (cell.t === CELL_TYPES.boolean) return Boolean(Number(cell.v))
  return cell.v === '' && !cell.f && !cell.si ? undefined : cell.v
}

/** Excel calculates with 15 digits, and the engine's last ones may differ from those in the file. */
export function isSameResult(one?: Value | null, other?: Value | null): boolean {
  const areNumbers = typeof one === 'number' && typeof other === 'number'
  return areNumbers ? one.toPrecision(15) === other.toPrecision(15) : one === other
}

export function isSameContent(one: Content, other: Content): boolean {
  const describe = ({ formula, runs, value }: Content) =>
    JSON.stringify([formula, runs?.map(run => [run.text, lookOf(run.style ?? {})]), value])
  return describe(one) === describe(other)
}

export const textOfRuns = (runs: Run[]) => runs.map(run => run.text).join('')

/** Leaves the text and its fonts: no links, lists or pictures. */
export function reduceRichText(cell: ICellData) {
  const runs = toRuns(cell.p!, {})
  const v = textOfRuns(runs)
  Object.assign(cell, v ? { v, t: CELL_TYPES.text, p: toDocument(runs, {}) } : EMPTY)
}

export const writableStyle = (style: Style) => pick(style, STYLE_KEYS)

/** Equal for styles that look the same: the grid has several ways to say that something is off. */
export function lookOf(style: Style): string {
  const { n, ul, st, ...rest } = writableStyle(style)
  // An underline or strikethrough has the colour of its text, which the grid repeats in the line's own style.
  const lines = [ul, st].map(line => line && { s: line.s, t: line.t })
  const pattern = n?.pattern === 'General' ? null : n?.pattern
  return JSON.stringify(essence({ ...rest, lines, pattern }) ?? {})
}

function essence(value: unknown): unknown {
  if (!value || typeof value !== 'object') return value || undefined
  if ('s' in value && !value.s) return
  const entries = Object.entries(value)
    .map(([key, inner]) => [key, essence(inner)] as const)
    .filter(([, inner]) => inner !== undefined)
    .sort(([one], [other]) => (one < other ? -1 : 1))
  return entries.length ? Object.fromEntries(entries) : undefined
}

function textType(text: string, style: Style, isCsv: boolean): number {
  const isGuessed = !isCsv && style.n?.pattern !== '@'
  return isGuessed && LOOKS_LIKE_NO_TEXT.test(text) ? FORCED_TEXT : CELL_TYPES.text
}

/** Makes the grid's rich text, where a carriage return ends a paragraph and a line feed ends the whole text. */
function toDocument(runs: Run[], cellStyle: Style): IDocumentData {
  let dataStream = ''
  const textRuns = runs.map(({ text, style }): ITextRun => {
    const st = dataStream.length
    dataStream += text.replace(/\r?\n/g, '\r')
    return { st, ed: dataStream.length, ts: pick({ ...cellStyle, ...style }, FONT_KEYS) }
  })
  dataStream += '\r\n'
  const paragraphs = [...dataStream.matchAll(/\r/g)].map(({ index }) => ({
    startIndex: index,
    paragraphId: `para_${index}`,
  }))
  const sectionBreaks = [{ startIndex: dataStream.length - 1, sectionId: 'section_0' }]
  return { id: 'd', documentStyle: {}, body: { dataStream, textRuns, paragraphs, sectionBreaks } }
}

function toRuns({ body }: IDocumentData, font: Style): Run[] {
  const stream = body?.dataStream.replace(/\r\n$/, '') ?? ''
  const runs: Run[] = []
  let position = 0
  const take = (end: number, own?: Style) => {
    const text = stream.slice(position, end).replace(PLACEHOLDERS, '').replaceAll('\r', '\n')
    const style = pick({ ...font, ...own }, FONT_KEYS)
    const last = runs.at(-1)
    position = Math.max(position, end)
    if (last && (!/[^\n]/.test(text) || lookOf(last.style!) === lookOf(style))) last.text += text
    else if (text) runs.push({ text, style })
  }
  for (const { st, ed, ts } of body?.textRuns ?? []) {
    take(st)
    take(ed, ts)
  }
  take(stream.length)
  return runs
}

function pick(style: Style, keys: readonly (keyof Style)[]): Style {
  const isSet = (key: keyof Style) =>
    key in style && !(key === 'cl' && style.cl?.rgb === TYPING_COLOR)
  return Object.fromEntries(keys.filter(isSet).map(key => [key, style[key]]))
}
