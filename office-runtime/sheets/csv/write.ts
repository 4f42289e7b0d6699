/** Writes the page's rows into a csv or tsv file. A record that still reads the same keeps its bytes. */
import type { Bytes } from '../../package/zip'
import type { CsvDraft } from '../model'
import { decodeFile, encodeMarked } from './encoding'
import {
  type CsvRecord,
  DELIMITERS,
  findDialect,
  mostFrequent,
  parseRecords,
  textOfField,
  withLineFeeds,
} from './records'

const CONTROLS = /[^\P{Cc}\t\n]/gu

/** For each row the record that it repeats, if any. */
type Origins = (number | undefined)[]

export function writeCsv(file: Bytes, extension: string, draft: CsvDraft, region?: string): Bytes {
  const { text, encode } = decodeFile(file, region)
  const { preamble, delimiter } = findDialect(text, extension)
  const records = [...parseRecords(text, delimiter, preamble.length)]
  const oldRows = trimmed(records.map(({ fields }) => fields.map(textOfField)))
  const rows = trimmed(restoreControls(draft.rows, oldRows))

  const origins = findOrigins(rows, oldRows)
  const lineEnd = mostFrequent(records.map(record => record.lineEnd).filter(Boolean)) ?? '\r\n'
  const finalLineEnd = records.at(-1)?.lineEnd === '' ? '' : lineEnd
  const isGuessed = extension !== 'tsv' && !preamble
  const comparison = { rows, oldRows, records, origins, delimiter, isGuessed }
  // A quote that never closes is left alone, unless a new quote further down would close it.
  for (const mendsQuotes of [false, true]) {
    const written = buildRecords({ ...comparison, mendsQuotes })
    const lines = written.map(
      (record, at) =>
        record.fields.join(delimiter) +
        (record.lineEnd || (at < written.length - 1 ? lineEnd : finalLineEnd)),
    )
    const changed = preamble + lines.join('')
    const again = Array.from(parseRecords(changed, delimiter, preamble.length), ({ fields }) =>
      fields.map(textOfField),
    )
    if (JSON.stringify(trimmed(again)) === JSON.stringify(rows))
      return draft.isUnicode ? encodeMarked(changed) : encode(changed)
  }
  throw new Error("the written records don't read as the rows")
}

/** The grid drops the control characters from a text of several lines, also when nobody edits it. */
function restoreControls(draft: CsvDraft['rows'], oldRows: string[][]): string[][] {
  const multiline = oldRows.flatMap(row => row.filter(text => text.includes('\n')))
  const originals = new Map(multiline.map(text => [text.replace(CONTROLS, ''), text]))
  return draft.map(row =>
    (row ?? []).map(cell => withLineFeeds(cell ?? '')).map(text => originals.get(text) ?? text),
  )
}

/** Without the empty cells and rows at the end, which the grid can't tell from missing ones. */
function trimmed(rows: string[][]): string[][] {
  const short = rows.map(row => row.slice(0, row.findLastIndex(Boolean) + 1))
  return short.slice(0, short.findLastIndex(row => row.length) + 1)
}

/** Equal records may be written differently, so a row's own place is tried before any other. */
function findOrigins(rows: string[][], oldRows: string[][]): Origins {
  const keys = rows.map(row => JSON.stringify(row))
  const free: (string | undefined)[] = oldRows.map(row => JSON.stringify(row))
  const origins: Origins = keys.map(() => undefined)
  function take(row: number, record: number | undefined): boolean {
    if (record === undefined || origins[row] !== undefined || free[record] !== keys[row])
      return false
    origins[row] = record
    free[record] = undefined
    return true
  }

  const shift = oldRows.length - rows.length
  for (let row = 0; row < rows.length; row++) if (!take(row, row) && shift) break
  for (let row = rows.length - 1; row >= 0; row--) if (!take(row, row + shift)) break
  const places = Map.groupBy([...free.keys()].reverse(), record => free[record])
  for (const [row, key] of keys.entries())
    if (origins[row] === undefined) take(row, places.get(key)?.pop())
  return origins
}

interface Comparison {
  rows: string[][]
  oldRows: string[][]
  records: CsvRecord[]
  origins: Origins
  delimiter: string
  /** The next reader has only the text to find the delimiter by. */
  isGuessed: boolean
  mendsQuotes: boolean
}

function buildRecords(comparison: Comparison): CsvRecord[] {
  const { rows, oldRows, records, origins, delimiter, isGuessed, mendsQuotes } = comparison
  const taken = new Set(origins)
  const widthOf = (some: string[][]) => some.reduce((most, row) => Math.max(most, row.length), 0)
  const usualWidth = mostFrequent(records.map(({ fields }) => fields.length)) ?? 0
  const filled = records.slice(0, oldRows.length).filter((_, at) => oldRows[at]!.length)
  const quotesAll = filled.length > 0 && filled.every(({ fields }) => fields.every(isQuoted))
  // When a column came or went, the records that were empty there must follow the others.
  const oldWidth = widthOf(oldRows)
  const isReshaped =
    origins.filter(at => at === undefined).length > 1 &&
    oldRows[0]?.some((text, column) => text !== rows[0]?.[column]) &&
    !oldRows.some((row, at) => taken.has(at) && row.length === oldWidth)
  const growth = isReshaped ? widthOf(rows) - oldWidth : 0
  // A comma in the only column would pass for the delimiter.
  const isAlone = isGuessed && widthOf(rows) === 1

  let next = 0
  const written = rows.map((row, at) => {
    const origin = origins[at]
    // A changed row is spelled like the record that stood in its place.
    const index = origin ?? (taken.has(next) ? undefined : next)
    const model = records[index ?? -1]
    if (index !== undefined) next = index + 1
    const isBlankLine = model?.fields.length === 1 && !model.fields[0]
    const follows = growth && !isBlankLine && model?.fields.length === usualWidth
    // The empty records below the last row have no origins.
    const isSame = origin !== undefined || (!row.length && next > oldRows.length)
    if (model && isSame && !follows && !(model.isBroken && mendsQuotes)) return model

    const width = (model && !isBlankLine ? model.fields.length : usualWidth) + growth
    const fields = Array.from({ length: Math.max(row.length, width, 1) }, (_, column) =>
      spell(row[column] ?? '', column, model),
    )
    return { fields, lineEnd: model?.lineEnd ?? '', isBroken: false }
  })
  return [...written, ...records.slice(Math.max(next, oldRows.length))]

  function spell(text: string, column: number, model: CsvRecord | undefined): string {
    const old = model?.fields[column] ?? ''
    const same = model?.isBroken
      ? undefined
      : [old, ...(model?.fields ?? [])].find(field => textOfField(field) === text)
    const misleads = isAlone && DELIMITERS.some(other => text.includes(other))
    if (same !== undefined && (same || !quotesAll) && (isQuoted(same) || !misleads)) return same
    const needsQuotes = misleads || /["\n]/.test(text) || text.includes(delimiter)
    if (!needsQuotes && !quotesAll && !(text && isQuotedByChoice(old))) return text
    return `"${text.replaceAll('"', '""').replaceAll('\n', old.includes('\r\n') ? '\r\n' : '\n')}"`
  }

  function isQuotedByChoice(field: string): boolean {
    return isQuoted(field) && !/["\r\n]/.test(field.slice(1, -1)) && !field.includes(delimiter)
  }
}

const isQuoted = (field: string) => field.startsWith('"')
