/** Reads what other programs, and other Word files, have copied: their words, lists, tables, pictures and a few formats. */
import {
  type Attrs,
  type Node as ModelNode,
  DOMParser as ModelParser,
  type ResolvedPos,
  Schema,
} from '@tiptap/pm/model'
import { findTable } from '@tiptap/pm/tables'
import { fieldsOf, parseJson } from '../../../app/src/lib/values'
import { html } from '../../page/dom.page'
import { fitMergedCells } from '../../page/pasted-table.page'
import { pictureType } from '../../page/pictures.page'
import { WORD_LABEL, wordListKind } from '../../page/word-lists.page'
import { newList } from '../edit/formatting'
import { isNewList, type ListKind } from '../format/numbering'
import {
  type Formats,
  LAYOUT_FORMATS,
  LIST_LEVELS,
  PARAGRAPH_FORMATS,
  RUN_FORMATS,
} from '../format/properties'
import { isAside, REDS } from '../paste/foreign-looks'
import type { ForeignParagraph } from '../paste/foreign-paragraph'
import type { ForeignPicture } from '../paste/new-picture'
import type { TableForm } from '../paste/new-table'

/** Chromium and WebKit end what they copy with it. */
const COPY_END = '.Apple-interchange-newline'

/** Other tables often only place things on a page, and come as paragraphs. */
const REAL_TABLE = 'table.real-table'

/** A single cell is its words, and a column has a line for each, which can go on a list. */
const GRID = 'table:has(:is(td, th) ~ :is(td, th)):not(:has(table))'

/** For cells, a column is a table too. */
const CELLS = 'table:not(:has(table))'

/** How workbooks name themselves in what they copy. Mails and Word files may name Excel too, but beside Word. */
const FROM_WORKBOOK =
  /^(?!.*schemas-microsoft-com:office:word).*(schemas-microsoft-com:office:excel|<google-sheets-html-origin)/s

/** How word processors and Outlook name themselves. Web pages have colours and centred lines by their design. */
const FROM_WRITER = /schemas-microsoft-com:office:word|id="docs-internal-guid-|content="LibreOffice/

/** Merged cells of a few letters can ask for billions. */
const MAX_ADDED_CELLS = 10_000

/** Word shows no other kinds, and some hold more than a picture. */
const PICTURE_TYPES = ['image/png', 'image/jpeg', 'image/gif', 'image/bmp']
/** How a copied picture is turned, in whole numbers that Word surely reads. */
const TURN = /^-?\d{1,8}( [01]){2}( -?\d{1,8}){4}$/

/** For another Word file: the formats that the text itself has, and not by a style. */
export const OWN_FORMATS = 'data-formats'

/** The bright highlighters, on which black words can be read, by their names in a style. */
const HIGHLIGHTERS: Record<string, string> = {
  yellow: '#FFFF00',
  'rgb(255, 255, 0)': '#FFFF00',
  lime: '#00FF00',
  'rgb(0, 255, 0)': '#00FF00',
  aqua: '#00FFFF',
  'rgb(0, 255, 255)': '#00FFFF',
  fuchsia: '#FF00FF',
  'rgb(255, 0, 255)': '#FF00FF',
}

/** What a click may open. */
export const LINKED = /^(https?:\/\/|mailto:|tel:)[^\s]{1,2000}$/i

/** Lines of web pages, workbooks and plain text. Their source says nothing of use about their side. */
const COMMON = { align: null }

const describe = (element: HTMLElement) => ({
  heading: Number(element.tagName.match(/^H(\d)$/)?.[1] ?? 0),
  list: listKindOf(element),
  inFile: { ...element.dataset },
  startsList: startsList(element),
  source: sourceOf(element),
  level: levelOf(element),
  own: element.hasAttribute(OWN_FORMATS)
    ? readOwnFormats(element, { ...PARAGRAPH_FORMATS, ...LAYOUT_FORMATS })
    : COMMON,
})

const isBold = (weight: string) => /^(bold|[6-9]00)/.test(weight)

const FOREIGN = new Schema({
  nodes: {
    doc: { content: 'block*' },
    paragraph: {
      group: 'block',
      content: 'inline*',
      attrs: {
        heading: { default: 0 },
        list: { default: undefined },
        inFile: { default: {} },
        startsList: { default: false },
        source: { default: undefined },
        level: { default: 0 },
        own: { default: COMMON },
      },
      parseDOM: [
        { tag: WORD_LABEL, ignore: true },
        { tag: 'pre', preserveWhitespace: 'full' },
        {
          tag: `p, h1, h2, h3, h4, h5, h6, li:not(:has(> p, > div)),
            :is(td, th):not(:has(> p, > div, > ol, > ul))`,
          getAttrs: describe,
        },
        {
          // Some mail programs put each point into a block of its own.
          tag: `li:not(:has(> p, > div p)) >
            div:not(:has(p, div, ol, ul, table, h1, h2, h3, h4, h5, h6, pre))`,
          getAttrs: block => beginsItem(block) && describe(block),
        },
      ],
    },
    table: {
      group: 'block',
      content: 'row+',
      attrs: { widths: {} },
      parseDOM: [{ tag: REAL_TABLE, getAttrs: table => ({ widths: widthsOf(table) }) }],
    },
    // A row has no cells of its own where all are merged with those above.
    row: { content: 'cell*', parseDOM: [{ tag: `${REAL_TABLE} > * > tr` }] },
    cell: {
      content: 'block+',
      attrs: { colspan: { default: 1 }, rowspan: { default: 1 } },
      parseDOM: [
        {
          tag: `${REAL_TABLE} > * > tr > :is(td, th)`,
          priority: 60,
          getAttrs(cell) {
            const { colSpan: colspan, rowSpan: rowspan } = cell as HTMLTableCellElement
            return { colspan, rowspan }
          },
        },
      ],
    },
    text: { group: 'inline' },
    hardBreak: { group: 'inline', inline: true, parseDOM: [{ tag: 'br' }] },
    // Its text goes on in brackets: another file may have no notes, and numbers its own.
    note: {
      group: 'inline',
      inline: true,
      attrs: { note: {} },
      parseDOM: [
        {
          tag: '.note-reference',
          getAttrs: ({ dataset: { text } }) => !!text && { note: ` [${text}]` },
        },
      ],
    },
    // Word writes them as blanks, as many as are as wide, or as the dots or the line that they show. Those stay.
    tabs: {
      group: 'inline',
      inline: true,
      attrs: { tabs: {} },
      parseDOM: [
        {
          tag: '[style*="mso-tab-count"]',
          getAttrs(element) {
            const style = element.getAttribute('style')!
            const count = Number(/mso-tab-count:\s*(\d{1,2})/.exec(style)?.[1] ?? 1)
            return !/\S\S/.test(element.textContent) && { tabs: '\t'.repeat(count) }
          },
        },
      ],
    },
    picture: {
      group: 'inline',
      inline: true,
      attrs: { picture: {} },
      parseDOM: [{ tag: 'img', getAttrs: image => readPicture(image as HTMLImageElement) }],
    },
  },
  marks: {
    link: {
      attrs: { address: {} },
      parseDOM: [
        {
          tag: 'a[href]',
          getAttrs(link) {
            const address = link.getAttribute('href')!
            return LINKED.test(address) && { address }
          },
        },
      ],
    },
    bold: {
      parseDOM: [
        { tag: 'b, strong', getAttrs: ({ style }) => style.fontWeight !== 'normal' && null },
        { style: 'font-weight', getAttrs: weight => isBold(weight) && null },
      ],
    },
    italic: { parseDOM: [{ tag: 'i, em' }, { style: 'font-style=italic' }] },
    underline: { parseDOM: [{ tag: 'u' }, { style: 'text-decoration-line=underline' }] },
    strike: { parseDOM: [{ tag: 's, strike' }, { style: 'text-decoration-line=line-through' }] },
    script: {
      attrs: { formats: {} },
      parseDOM: ['super', 'sub'].flatMap(script => {
        const attrs = { formats: { script: `${script}script` } }
        return [
          { tag: script.slice(0, 3), attrs },
          { style: `vertical-align=${script}`, attrs },
        ]
      }),
    },
    own: {
      attrs: { formats: {} },
      parseDOM: [
        {
          tag: `:is(span, font)[${OWN_FORMATS}]`,
          getAttrs: element => ({ formats: readOwnFormats(element, RUN_FORMATS) }),
        },
      ],
    },
  },
})

function listKindOf(element: HTMLElement): ListKind | null {
  const kind = wordListKind(element)
  if (kind) return kind
  if (!element.closest('li')) return null
  return element.closest('ol, ul')?.tagName === 'OL' ? 'ordered' : 'bullet'
}

/** Web pages have blocks for an icon or a tick before the words of an item. */
const beginsItem = (block: HTMLElement) =>
  [...block.parentElement!.childNodes].find(part => part.textContent!.trim()) === block

/** Whether numbers begin anew here. Those within another numbered list do so by themselves. */
function startsList(element: HTMLElement): boolean {
  const label = element.querySelector(WORD_LABEL)?.textContent
  if (label) return levelOf(element) === 0 && /^\W*[1aA]\W*$/.test(label)
  const item = element.closest('li')
  const list = item?.parentElement
  const isFirst =
    list?.firstElementChild === item &&
    (item === element || (item === element.parentElement && beginsItem(element)))
  return (
    isFirst &&
    list instanceof HTMLOListElement &&
    list.start === 1 &&
    !list.parentElement!.closest('ol')
  )
}

/** Names the numbered list that an item belongs to. A list within another one has no name, as it goes on with that. */
function sourceOf(element: HTMLElement): string | undefined {
  const inWord = /mso-list:[^;]* (lfo\d+)/.exec(element.getAttribute('style') ?? '')?.[1]
  return inWord ?? (levelOf(element) ? undefined : element.closest('ol')?.type || '1')
}

function levelOf(element: HTMLElement): number {
  const inWord = /mso-list:[^;]* level(\d)/.exec(element.getAttribute('style') ?? '')?.[1]
  let level = inWord ? Number(inWord) - 1 : -1
  if (!inWord)
    for (let list = element.closest('ol, ul'); list; list = list.parentElement!.closest('ol, ul'))
      level++
  return Math.min(Math.max(level, 0), LIST_LEVELS - 1)
}

/** Other pages can use the attribute too. */
function readOwnFormats(element: HTMLElement, known: typeof RUN_FORMATS): Formats {
  const formats = fieldsOf(parseJson(element.getAttribute(OWN_FORMATS) ?? ''))
  return Object.fromEntries(
    Object.entries(formats).filter(
      ([name, value]) =>
        Object.hasOwn(known, name) && (value === null || known[name]!.accepts(value)),
    ),
  )
}

/** Only one that brings its content and its size. */
function readPicture(image: HTMLImageElement): { picture: ForeignPicture } | false {
  const [, data] = /^data:image\/[^,]*;base64,(.*)/s.exec(image.src) ?? []
  const [width = 0, height = 0] = ['width', 'height'].map(name => Number(image.getAttribute(name)))
  if (!data || !(width >= 1 && height >= 1)) return false
  try {
    const bytes = Uint8Array.fromBase64(data)
    const contentType = pictureType(bytes) ?? ''
    if (!PICTURE_TYPES.includes(contentType)) return false
    const inset = image.style.getPropertyValue('object-view-box').matchAll(/([\d.]+)%/g)
    const crop = Array.from(inset, ([, percent]) => Number(percent))
    const turn = TURN.exec(image.dataset.turn ?? '')?.[0]
      .split(' ')
      .map(Number)
    return { picture: { bytes, contentType, description: image.alt, width, height, crop, turn } }
  } catch {
    return false // damaged
  }
}

/** The parsed page is inert: it runs nothing and loads nothing. */
export function readHtml(
  html: string,
  $place: ResolvedPos,
  isOfCells?: (table: HTMLTableElement) => boolean,
): ForeignParagraph[] {
  const { body } = new DOMParser().parseFromString(html, 'text/html')
  body.querySelector(COPY_END)?.remove()
  const isWorkbook = FROM_WORKBOOK.test(html)
  if (!isWorkbook) inlineLines(body)
  for (const table of body.querySelectorAll<HTMLTableElement>(isOfCells ? CELLS : GRID))
    if (isWorkbook || hasHeads(table) || showsLines(table) || isOfCells?.(table))
      table.className = 'real-table'
  for (const table of body.querySelectorAll<HTMLTableElement>(REAL_TABLE))
    if (fitMergedCells(table) > MAX_ADDED_CELLS) table.className = ''
    else tidyTable(table)
  // Tabs and several blanks
  for (const run of body.querySelectorAll<HTMLElement>(`span[${OWN_FORMATS}]`))
    run.style.whiteSpace = 'pre-wrap'
  if (FROM_WRITER.test(html)) {
    markColors(body)
    if (!findTable($place)) markSides(body) // lines in a cell look like the rest of it
  }
  const bullets = newList($place.doc, 'bullet')
  const [ordered, number] = newList($place.doc, 'ordered').split('-')
  /** Of another Word file. Clauses and boxes to tick keep their signs. */
  const lists = new Map<string, string>()
  for (const { dataset } of body.querySelectorAll<HTMLElement>('[data-list]')) {
    const name = dataset.list!
    const list = `${dataset.signs}-${Number(number) + lists.size}`
    if (isNewList(list)) lists.set(name, list)
  }
  /** Questions go on behind their answers a) to c), which can be a list of their own. */
  const open = new Map<string, number>()
  let started = 0
  let latest = 0
  // Some points come as ordinary lines: in Word the last one if the end of its line isn't selected, on web pages a step that has a
  // picture below its words.
  const blocks = [...body.querySelectorAll<HTMLElement>('li > div')]
  const hasBarePoints = html.includes('mso-list:') || !blocks.every(beginsItem)
  return ModelParser.fromSchema(FOREIGN).parse(body).children.map(read)

  function read({ type, attrs, children }: ModelNode): ForeignParagraph {
    if (type.name !== 'table') return readParagraph(attrs, children)
    const rows = children.map(row =>
      row.children.map(cell => cell.attrs as TableForm['rows'][0][0]),
    )
    const cells = children.flatMap(row => row.children.map(cell => cell.children.map(read)))
    return { table: { rows, widths: attrs.widths, cells }, runs: [] }
  }

  function readParagraph(attrs: Attrs, children: readonly ModelNode[]): ForeignParagraph {
    if (attrs.list === 'ordered') {
      latest = attrs.startsList ? ++started : (open.get(attrs.source) ?? latest)
      if (attrs.source) open.set(attrs.source, latest)
    }
    const numbers = `${ordered}-${Number(number) + latest}`
    const unlisted = hasBarePoints ? attrs.list : null
    const signed = lists.get(attrs.inFile.list)
    const level = Number(/^[0-8]$/.exec(attrs.inFile.level)?.[0] ?? 0)
    return {
      heading: attrs.heading,
      list: { bullet: bullets, ordered: numbers }[attrs.list as ListKind] ?? unlisted,
      level: attrs.level,
      signed: signed ? { list: signed, level } : undefined,
      align: attrs.own.align,
      layout: attrs.own,
      runs: children.map(({ attrs, text = attrs.note ?? attrs.tabs ?? '\n', marks }, index) => ({
        picture: attrs.picture,
        // In HTML a line break at the end of a paragraph begins no line.
        text: index === children.length - 1 ? text.replace(/\n$/, '') : text,
        address: marks.find(mark => mark.type.name === 'link')?.attrs.address,
        formats: Object.assign(
          {},
          ...marks
            .filter(mark => mark.type.name !== 'link')
            .map(mark => mark.attrs.formats ?? { [mark.type.name]: true }),
        ),
      })),
    }
  }
}

/** Notes which words are red or highlighted, for our own reader. Words of another colour within them are neither. */
function markColors(body: HTMLElement) {
  const marked = `:is(span, font)[${OWN_FORMATS}]`
  // LibreOffice names colours so. The cells of its workbooks hold no paragraphs, and theirs stay behind.
  for (const words of body.querySelectorAll<HTMLFontElement>('p font[color]'))
    words.style.color = words.color
  for (const words of body.querySelectorAll<HTMLElement>('span, font')) {
    const { color, backgroundColor: ground } = words.style
    if (!color && !ground) continue
    const around = words.parentElement!.closest<HTMLElement>(marked)
    const formats = {
      ...(around && readOwnFormats(around, RUN_FORMATS)),
      ...(color && { color: REDS[color] }),
      ...(ground && ground !== 'transparent' && { highlight: HIGHLIGHTERS[ground] }),
    }
    words.setAttribute(OWN_FORMATS, JSON.stringify(formats))
  }
}

/** Notes which lines stand in the middle or at the right, and which surely don't: a style can move a line, and so can Arabic. */
function markSides(body: HTMLElement) {
  for (const line of body.querySelectorAll<HTMLParagraphElement>('p, h1, h2, h3')) {
    const side = line.align || line.style.textAlign
    const isCommon =
      line.tagName === 'P' && /^(Mso(Normal|PlainText|ListParagraph\w*))?$/.test(line.className)
    const align = isAside(side) ? side : isCommon ? null : undefined
    const isKnown = side === 'center' || line.dir !== 'rtl'
    line.setAttribute(OWN_FORMATS, JSON.stringify(isKnown ? { align } : {}))
  }
}

export function readText(text: string): ForeignParagraph[] {
  // Word's line breaks come as vertical tabs, which a file can't hold.
  return text
    .split(/\r\n?|\n/)
    .map(line => ({ ...COMMON, runs: [{ text: line.replaceAll('\v', '\n'), formats: {} }] }))
}

/** Workbooks end each row with a line feed, and part its cells by tabs. */
export function readRows(text: string): ForeignParagraph[] {
  const lines = text.replace(/\r?\n$/, '')
  if (!lines.includes('\t')) return readText(lines)
  const rows = lines.split(/\r\n?|\n/).map(line => line.split('\t').map(readText))
  const form = rows.map(row => row.map(() => ({ colspan: 1, rowspan: 1 })))
  return [{ table: { rows: form, widths: [], cells: rows.flat() }, runs: [] }]
}

/** Mails that are made of heads alone only place their text. */
const hasHeads = (table: HTMLTableElement) =>
  !!table.querySelector('th') && !!table.querySelector('td')

/** Notes, TextEdit and other programs of macOS write the lines of cells into a style sheet. Its later rules win. */
function inlineLines(body: HTMLElement) {
  const rules = [...body.ownerDocument.styleSheets].flatMap(({ cssRules }) => [...cssRules])
  for (const rule of rules.reverse()) {
    if (!(rule instanceof CSSStyleRule)) continue
    const { borderBottomStyle, borderBottomWidth } = rule.style
    // Outside of ":is", a name from another namespace would throw.
    const cells = `:is(td, th):is(${rule.selectorText})`
    for (const { style } of body.querySelectorAll<HTMLElement>(cells)) {
      style.borderBottomStyle ||= borderBottomStyle
      style.borderBottomWidth ||= borderBottomWidth
    }
  }
}

/** A signature has a line here and there, or beside its logo alone. Word says "border" for any of them. */
function showsLines(table: HTMLTableElement): boolean {
  const cells = [...table.querySelectorAll<HTMLElement>('td, th')]
  const hasBorder = Number(table.border) > 0
  const lined = cells.filter(({ style: { borderBottomStyle: line, borderBottomWidth: width } }) =>
    line ? !['none', 'hidden'].includes(line) && Number.parseFloat(width) !== 0 : hasBorder,
  )
  return lined.length >= (hasBorder ? 1 : cells.length / 2)
}

function tidyTable(table: HTMLTableElement) {
  const { caption } = table
  if (caption) table.before(html('p', {}, ...caption.childNodes))
  caption?.remove()
  for (const head of table.querySelectorAll('th')) head.style.fontWeight ||= 'bold'
  // What was selected in a browser can end within a row.
  if (table.querySelector('[rowspan]')) return
  const rows = Array.from(table.rows, ({ cells }) => [...cells])
  const widthOf = (cells: HTMLTableCellElement[]) =>
    cells.reduce((sum, { colSpan }) => sum + colSpan, 0)
  const widest = rows.reduce((width, cells) => Math.max(width, cells[1] ? widthOf(cells) : 0), 0)
  for (const [index, cells] of rows.entries()) {
    // A line across the whole table often says a hundred columns.
    if (!cells[1] && cells[0]) cells[0].colSpan = Math.min(cells[0].colSpan, widest)
    for (let at = widthOf(cells); at < widest; at++) table.rows[index]!.insertCell()
  }
}

const widthsOf = (table: HTMLElement) =>
  Array.from(table.querySelectorAll<HTMLElement>(':scope > colgroup > col'), ({ style }) =>
    Number.parseFloat(style.width),
  )
