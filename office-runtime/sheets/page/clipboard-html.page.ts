/** Reads what other programs and web pages copy as Excel does, where Univer by itself would lose some of it. */
import type { IStyleData } from '@univerjs/core'
import { fitMergedCells } from '../../page/pasted-table.page'
import { isForeign } from './typed-numbers'
import { IS_DAY_FIRST, NUMBER_LOCALE } from './univer.page'

/** A larger table of merged cells would hang the page, and with it all that isn't saved. */
const MAX_ADDED_CELLS = 100_000
/** More lines above a table would hang the page as well. */
const MAX_LINES_ABOVE = 1000
const TEXT_FORMAT = '@'
const NO_FORMAT = 'General'
const SLASHED_DATE = /^\s*\d\d?([-/])\d\d?\1\d\d/
const MONTH_FIRST = /^[^d]*m/i
/** Univer knows no format by its name. */
const NAMED_FORMATS = { Fixed: '0.00', Standard: '#,##0.00', Percent: '0.00%' }
/** Marks the style of a text cell, or of a number without a format, between Univer's own steps. */
const MARK = /cell-format:(.+);$/
/** Stands for the first table. HTML can't hold this letter. */
const TABLE_MARK = '\0'
const BLOCKS = `address, article, aside, blockquote, center, dd, div, dl, dt, figcaption, figure, footer, form, h1, h2,
  h3, h4, h5, h6, header, hr, li, main, nav, ol, p, pre, section, table, tr, ul`

/** The parts of Univer's reader that are replaced here. */
export interface HtmlReader {
  _dom: HTMLElement
  /** How paragraphs of some other programs end. They stay when the next page is pasted. */
  _afterProcessRules: unknown[]
  /** Reads what stands outside tables: without a parent, the whole page. */
  process(parent: Node | null, ...rest: unknown[]): void
  _parseTableByHtml(root: ParentNode, index: number, ...rest: unknown[]): unknown
  _parseMsoNumfmtFromCssText(css: string): void
  _getMsoNumfmtForNode(node: Element): string | undefined
  _getStyle(node: Element, inherited: string): string
  _getCellStyleData(style?: string): IStyleData
}

/**
 * The clipboard's plain text, with a quoted field where one begins with a quote. The browser has made it from the page as
 * it showed, so it has a line for each that the user saw. But it knows neither merged cells nor which lines share a cell.
 * So there is nothing where all other text stands above the tables, as Univer reads that in its place, unless that takes
 * it too long.
 */
export function linesInsteadOf(html: string, text: string): string {
  const { body } = new DOMParser().parseFromString(html, 'text/html')
  for (const part of body.querySelectorAll('style, script, template')) part.remove()
  const tables = [...body.querySelectorAll('table')]
  const isHuge = tables.some(table => fitMergedCells(table) > MAX_ADDED_CELLS)
  const whole = text || textOf(body)
  tables[0]?.replaceWith(TABLE_MARK)
  for (const table of tables) table.remove()
  const [above, below = above] = textOf(body).split(TABLE_MARK) as [string, string?]
  const isLong = above.split('\n').length > MAX_LINES_ABOVE
  if (!isHuge && !isLong && !/\S/.test(below)) return ''
  // Code has empty lines. Elsewhere they are the space between paragraphs.
  const lines = isSourceCode(body)
    ? whole.replaceAll('\r\n', '\n')
    : whole.replace(/(?:\r?\n)+/g, '\n')
  return lines
    .replace(/^\n|\n$/g, '')
    .replace(/(?<![^\t\n])"[^\t\n]*/g, field => `"${field.replaceAll('"', '""')}"`)
}

/** Code editors copy their lines in one element that says how these break. */
function isSourceCode({ children: [outermost, ...others] }: HTMLElement): boolean {
  if (others.length || !(outermost instanceof HTMLElement)) return false
  return outermost.matches('pre') || outermost.style.whiteSpace === 'pre'
}

function textOf(body: HTMLElement): string {
  const copy = body.cloneNode(true) as HTMLElement
  breakLines(copy)
  for (const line of copy.querySelectorAll('br')) line.replaceWith('\n')
  return copy.textContent
}

export function readTablesAsExcel(reader: HtmlReader) {
  keepTextCells(reader)
  separateLines(reader)
  const parse = reader._parseTableByHtml.bind(reader)
  reader._parseTableByHtml = (root, index, ...rest) => {
    const table = root.querySelectorAll('table')[index]
    if (table) fitMergedCells(table)
    for (const cell of table?.querySelectorAll('td, th') ?? [])
      if (cell.querySelector(BLOCKS)) breakLines(cell)
    return parse(root, index, ...rest)
  }
}

/** Each line above a table has a row of its own. */
function separateLines(reader: HtmlReader) {
  const process = reader.process.bind(reader)
  reader.process = (parent, ...rest) => {
    if (parent) return process(parent, ...rest)
    const rules = reader._afterProcessRules
    const tables = [...reader._dom.querySelectorAll('table')]
    const places = tables.map(() => new Comment())
    for (const [index, table] of tables.entries()) table.replaceWith(places[index]!)
    breakLines(reader._dom)
    reader._afterProcessRules = []
    process(parent, ...rest)
    reader._afterProcessRules = rules
    for (const [index, place] of places.entries()) place.replaceWith(tables[index]!)
  }
}

/**
 * Excel says only by the number format that a cell is a text, for which Univer would still read "007" as 7. A number without
 * a format has this alignment, and would become a text in a column for texts.
 */
function keepTextCells(reader: HtmlReader) {
  const readFormats = reader._parseMsoNumfmtFromCssText.bind(reader)
  const formatOf = reader._getMsoNumfmtForNode.bind(reader)
  const styleOf = reader._getStyle.bind(reader)
  const readStyle = reader._getCellStyleData.bind(reader)
  const isText = (node: Element) => formatOf(node) === TEXT_FORMAT
  /** Univer would take the day for the month. */
  const isDayFirst = (node: Element) =>
    IS_DAY_FIRST && SLASHED_DATE.test(node.textContent) && !MONTH_FIRST.test(formatOf(node) ?? '')
  const isPlainNumber = (node: Element) =>
    formatOf(node) === NO_FORMAT &&
    node.getAttribute('align') === 'right' &&
    `${Number(node.textContent)}` === node.textContent
  Object.assign(reader, {
    _parseMsoNumfmtFromCssText(css) {
      for (const [name, format] of Object.entries(NAMED_FORMATS))
        css = css.replaceAll(`mso-number-format:${name};`, `mso-number-format:"${format}";`)
      readFormats(css)
    },
    // With a format, the cell would be read at once.
    _getMsoNumfmtForNode: node =>
      isText(node) || isForeign(node.textContent, NUMBER_LOCALE) || isDayFirst(node)
        ? undefined
        : formatOf(node),
    _getStyle(node, inherited) {
      const format = isText(node) ? TEXT_FORMAT : isPlainNumber(node) && NO_FORMAT
      return styleOf(node, inherited) + (format ? `cell-format:${format};` : '')
    },
    _getCellStyleData(style) {
      const [, pattern] = MARK.exec(style ?? '') ?? []
      return pattern ? { ...readStyle(style), n: { pattern } } : readStyle(style)
    },
  } satisfies Partial<typeof reader>)
}

/** Univer knows no other line break than `<br>`, and would join a list's entries to one word. */
function breakLines(root: ParentNode) {
  let last: Text | undefined
  let isBreakDue = false
  for (const pre of root.querySelectorAll('pre'))
    pre.innerHTML = pre.innerHTML.replace(/\r?\n(?!$)/g, '<br>')
  breakWithin(root)

  function breakWithin(parent: ParentNode) {
    for (const node of [...parent.childNodes]) {
      if (node instanceof Text) addText(node)
      else if (node instanceof HTMLBRElement) {
        addBreakBefore(node)
        last = undefined
      } else if (node instanceof Element && !(node instanceof HTMLStyleElement)) {
        const isBlock = node.matches(BLOCKS)
        if (isBlock) endLine()
        breakWithin(node)
        if (isBlock) endLine()
      }
    }
  }

  function addText(text: Text) {
    if (/^ *$/.test(text.data)) {
      // Univer would drop a space between two words.
      if (last) last.data += text.data
      return text.remove()
    }
    addBreakBefore(text)
    if (!last) text.data = text.data.trimStart()
    last = text
  }

  function addBreakBefore(node: ChildNode) {
    if (isBreakDue) node.before(document.createElement('br'))
    isBreakDue = false
  }

  function endLine() {
    if (last) last.data = last.data.trimEnd()
    isBreakDue ||= !!last
    last = undefined
  }
}
