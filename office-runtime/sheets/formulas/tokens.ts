/** Formula texts: as the file stores them, as the user sees them, and as they move from cell to cell. */
import { MAX_COLUMNS, MAX_ROWS } from '../model'
import { columnName, columnOf } from '../read/address'

const NAME_CHARACTER = String.raw`[\p{L}\p{M}\p{N}_.\\?]`
const COLUMN = String.raw`\$?[A-Za-z]{1,3}`
const ROW = String.raw`\$?\d+`
const IN_BRACKETS = String.raw`[^\[\]']|'.`

/** The kinds of token, tried in this order. */
const TOKENS = {
  text: '"(?:[^"]|"")*"',
  error: String.raw`#(?:N/A|DIV/0!|NAME\?|GETTING_DATA|[A-Z]+!)`,
  sheet: String.raw`(?:'(?:[^']|'')+'|(?:\[\d+\])?${NAME_CHARACTER}*(?::${NAME_CHARACTER}+)?)!`,
  reference: String.raw`(?:${COLUMN}${ROW}|${COLUMN}:${COLUMN}|${ROW}:${ROW})(?!${NAME_CHARACTER}|[(\[])`,
  number: String.raw`(?:\d+\.?\d*|\.\d+)(?:[Ee][+-]?\d+)?`,
  call: String.raw`${NAME_CHARACTER}+\(`,
  table: String.raw`${NAME_CHARACTER}*\[(?:${IN_BRACKETS}|\[(?:${IN_BRACKETS})*\])*\]`,
  name: `${NAME_CHARACTER}+`,
  space: String.raw`\s+`,
  operator: '<>|<=|>=|[-+*/^&=<>]',
  sign: '[^]',
}
const KINDS = Object.keys(TOKENS) as Token['kind'][]
/** "A1:Sheet2!B2" is a range; only what is no cell can be the first of several sheets. */
const TOKEN = RegExp(
  KINDS.map(kind => `(${kind === 'sheet' ? `(?!${COLUMN}${ROW}:)` : ''}${TOKENS[kind]})`).join('|'),
  'gu',
)

export interface Token {
  kind: keyof typeof TOKENS
  text: string
}

export function tokenize(formula: string): Token[] {
  return Array.from(formula.matchAll(TOKEN), match => ({
    kind: KINDS[match.indexOf(match[0], 1) - 1]!,
    text: match[0],
  }))
}

/** With its "=", and without the prefixes that keep old versions of Excel from misreading it. */
export function shownFormula(stored: string): string {
  if (!stored.includes('_xl')) return `=${stored}`
  const shown = stored.replace(
    /("(?:[^"]|"")*"|'(?:[^']|'')*')|_xlfn\.ANCHORARRAY\(([^()]+)\)|\b_xl(?:fn|ws|pm)\./g,
    (_, quoted, spill) => quoted ?? (spill ? `${spill}#` : ''),
  )
  return `=${shown}`
}

/** Within a table [Net] is the table's own column, also in SUBTOTAL(109,[Net]). Elsewhere only Sales[Net] says which. */
export function withTableName(formula: string, table: string): string {
  if (!formula.includes('[')) return formula
  return tokenize(formula)
    .map(({ kind, text }) => (kind === 'table' && text.startsWith('[') ? table + text : text))
    .join('')
}

/** Returns what the formula reads in a cell that lies so many rows and columns further on. */
export function movableFormula(formula: string): (rows: number, columns: number) => string {
  const tokens = tokenize(formula)
  const wrap = (index: number, count: number) => (index + count) % count
  return (rows, columns) => {
    const move = (whole: string, fixed: string, letters?: string, digits?: string) => {
      if (fixed) return whole
      if (letters) return columnName(wrap(columnOf(letters) + columns, MAX_COLUMNS))
      return String(wrap(Number(digits) - 1 + rows, MAX_ROWS) + 1)
    }
    let moved = ''
    for (const { kind, text } of tokens)
      moved += isReference(kind, text) ? text.replace(/(\$?)(?:([a-z]+)|(\d+))/gi, move) : text
    return moved
  }
}

/** Three letters beyond the last column, as in "YTD2024", make a name. */
function isReference(kind: Token['kind'], text: string): boolean {
  return kind === 'reference' && columnOf(text) < MAX_COLUMNS
}
