/** Splits delimited text into records, each of which remembers how it was written. */

export const DELIMITERS = [',', ';', '\t', '|']
const SAMPLE = { length: 0x10000, records: 50 }
/** A first line by which Excel is told the delimiter. */
const DECLARATION = /^sep=([^"\r\n])(?:\r\n?|\n)/i

export interface CsvRecord {
  /** As they are written, quotes included. */
  fields: string[]
  lineEnd: string
  /** One of its quotes never closes, and is read as a plain character. */
  isBroken: boolean
}

export function findDialect(text: string, extension: string) {
  const [preamble = '', declared] = DECLARATION.exec(text) ?? []
  const delimiter = declared ?? (extension === 'tsv' ? '\t' : guessDelimiter(text))
  return { preamble, delimiter }
}

export function* parseRecords(text: string, delimiter: string, from = 0): Generator<CsvRecord> {
  let at = from
  while (at < text.length) {
    const record: CsvRecord = { fields: [], lineEnd: '', isBroken: false }
    for (let hasMore = true; hasMore; ) {
      const closing = text[at] === '"' ? closingQuote(text, at) : at
      if (closing < 0) record.isBroken = true
      let end = Math.max(closing, at)
      while (end < text.length && text[end] !== delimiter && !isLineBreak(text[end])) end++
      record.fields.push(text.slice(at, end))
      hasMore = text[end] === delimiter
      at = hasMore ? end + 1 : end
    }
    record.lineEnd = text.startsWith('\r\n', at) ? '\r\n' : (text[at] ?? '')
    at += record.lineEnd.length
    yield record
  }
}

/** What follows the closing quote belongs to the text, as in Excel. */
export function textOfField(field: string): string {
  const closing = field[0] === '"' ? closingQuote(field, 0) : -1
  if (closing < 0) return field
  return withLineFeeds(field.slice(1, closing).replaceAll('""', '"')) + field.slice(closing + 1)
}

export const withLineFeeds = (text: string) => text.replace(/\r\n?/g, '\n')

export function mostFrequent<Value>(values: Value[]): Value | undefined {
  const groups = [...Map.groupBy(values, value => value).values()]
  return groups.sort((one, other) => other.length - one.length)[0]?.[0]
}

const isLineBreak = (character?: string) => character === '\n' || character === '\r'

function closingQuote(text: string, opening: number): number {
  let at = text.indexOf('"', opening + 1)
  while (at >= 0 && text[at + 1] === '"') at = text.indexOf('"', at + 2)
  return at
}

/**
 * One that splits every record, unlike a decimal comma below a header. Then the one that splits the most records into the
 * same number of fields.
 */
function guessDelimiter(text: string): string {
  const scores = DELIMITERS.map(delimiter => {
    const counts = [...parseRecords(text.slice(0, SAMPLE.length), delimiter)]
      .filter(({ fields }) => fields.length > 1 || fields[0])
      .slice(0, SAMPLE.records)
      .map(({ fields }) => fields.length)
    const usual = mostFrequent(counts.filter(count => count > 1)) ?? 0
    const agreeing = counts.filter(count => count === usual).length
    const splitting = counts.filter(count => count > 1).length
    const isLikely = delimiter === ',' || splitting > counts.length / 2
    const splitsAll = Number(splitting === counts.length)
    return { delimiter, usual, splitsAll, agreeing: isLikely ? agreeing : -1 }
  })
  scores.sort(
    (one, other) =>
      other.splitsAll - one.splitsAll || other.agreeing - one.agreeing || other.usual - one.usual,
  )
  return scores[0]!.delimiter
}
