/** Reads what other programs, and other Word files, have copied: their words, lists, tables, pictures and a few formats. */
import { type Node as ModelNode, DOMParser as ModelParser, Schema } from '@tiptap/pm/model'
import { fieldsOf, parseJson } from '../../../app/src/lib/values'
import { html } from '../../page/dom.page'
import { fitMergedCells } from '../../page/pasted-table.page'
import { pictureType } from '../../page/pictures.page'
import { WORD_LABEL, wordListKind } from '../../page/word-lists.page'
import { isNewList } from '../format/numbering'
import {
  type Formats,
  LAYOUT_FORMATS,
  LIST_LEVELS,
  PARAGRAPH_FORMATS,
  RUN_FORMATS,
} from '../format/properties'
import type { ForeignParagraph } from '../paste/foreign-content'
import type { ForeignPicture } from '../paste/new-picture'
import type { TableForm } from '../paste/new-table'

/** Chromium and WebKit end what they copy with it. */
const COPY_END = '.Apple-interchange-newline'

const REAL_TABLE = 'table.real-table'

/** Those around other tables only place things on a page, and Outlook's without lines a logo beside an address. */
const INNER_TABLE = 'table:not(:has(table), .MsoNormalTable[border="0"]:not(:has([style*=solid])))'

/** Word files here and workbooks, while mails name Excel beside Word. Others have rows that only place a logo beside an address. */
const HAS_REAL_ROWS =
  /data-copy=|<google-sheets-html-origin|^(?!.*office:word).*schemas-microsoft-com:office:excel/s

/** Merged cells of a few letters can ask for billions. */
const MAX_ADDED_CELLS = 10_000

/** Word shows no other kinds, and some hold more than a picture. */
const PICTURE_TYPES = ['image/png', 'image/jpeg', 'image/gif', 'image/bmp']
/** How a copied picture is turned, in whole numbers that Word surely reads. */
const TURN = /^-?\d{1,8}( [01]){2}( -?\d{1,8}){4}$/

/** For another Word file: the formats that the text itself has, and the name of its style. */
export const OWN_FORMATS = 'data-formats'
/** The same for those that it has by its style. */
export const STYLE_FORMATS = 'data-look'

/** What a click may open. */
export const LINKED = /^(https?:\/\/|mailto:|tel:)[^\s]{1,2000}$/i

const FORMATS = { ...PARAGRAPH_FORMATS, ...LAYOUT_FORMATS, ...RUN_FORMATS }

const RED = /^(red|rgb\((255|238|192), 0, 0\))$/
const YELLOW = /^(yellow|rgb\(255, 255, 0\))$/

const isBold = (weight: string) => /^(bold|[6-9]00)/.test(weight)

const FOREIGN = new Schema({
  nodes: {
    doc: { content: 'block*' },
    paragraph: {
      group: 'block',
      content: 'inline*',
      attrs: { element: { default: undefined } },
      parseDOM: [
        { tag: WORD_LABEL, ignore: true },
        { tag: 'pre', preserveWhitespace: 'full' },
        {
          tag: `p, h1, h2, h3, h4, h5, h6, li:not(:has(> p, > div p)),
            :is(td, th):not(:has(> p, > div, > ol, > ul))`,
          getAttrs: element => ({ element }),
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
    hardBreak: {
      group: 'inline',
      inline: true,
      // Also for the line ends of a message in a chat, which has no elements for its lines.
      linebreakReplacement: true,
      parseDOM: [{ tag: 'br' }],
    },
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
      parseDOM: [
        {
          tag: 'img',
          getAttrs(image) {
            const picture = readPicture(image as HTMLImageElement)
            return !!picture && { picture }
          },
        },
      ],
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
    // These say what is still to be done. Other colours are design.
    red: {
      attrs: { formats: { default: { color: '#FF0000' } } },
      parseDOM: [
        { tag: 'font[color="#ff0000" i]' },
        { style: 'color', getAttrs: color => RED.test(color) && null },
        { style: 'color', clearMark: ({ type }) => type.name === 'red' },
      ],
    },
    highlight: {
      attrs: { formats: { default: { highlight: '#FFFF00' } } },
      parseDOM: [{ style: 'background-color', getAttrs: ground => YELLOW.test(ground) && null }],
    },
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
          getAttrs: element => ({ formats: readFormats(element, OWN_FORMATS) }),
        },
      ],
    },
  },
})

/** Other pages can use the attributes too. */
function readFormats(element: HTMLElement, attribute: string): Formats {
  const formats = fieldsOf(parseJson(element.getAttribute(attribute) ?? ''))
  return Object.fromEntries(
    Object.entries(formats).filter(
      ([name, value]) => Object.hasOwn(FORMATS, name) && FORMATS[name]!.accepts(value),
    ),
  )
}

/** Without icons and the small logos of mails, which nobody misses. */
export const countPictures = (html: string) =>
  html.match(/<img\b(?![^>]*\s(width|height)=["']?\d\d?\b)/gi)?.length ?? 0

/** Only one that brings its content and its size. */
export function readPicture(image: HTMLImageElement): ForeignPicture | undefined {
  const [, data] = /^data:image\/[^,]*;base64,(.*)/s.exec(image.src) ?? []
  const [width = 0, height = 0] = ['width', 'height'].map(name => Number(image.getAttribute(name)))
  if (!data || !(width >= 1 && height >= 1)) return
  try {
    const bytes = Uint8Array.fromBase64(data)
    const contentType = pictureType(bytes) ?? ''
    if (!PICTURE_TYPES.includes(contentType)) return
    const inset = image.style.getPropertyValue('object-view-box').matchAll(/([\d.]+)%/g)
    const crop = Array.from(inset, ([, percent]) => Number(percent))
    const turn = TURN.exec(image.dataset.turn ?? '')?.[0]
      .split(' ')
      .map(Number)
    return { bytes, contentType, description: image.alt, width, height, crop, turn }
  } catch {
    return // damaged
  }
}

/** The parsed page is inert: it runs nothing and loads nothing. For a place in a table, a single row or column is one, too. */
export function readHtml(html: string, isInTable: boolean): ForeignParagraph[] {
  const { body } = new DOMParser().parseFromString(html, 'text/html')
  body.querySelector(COPY_END)?.remove()
  const isGrid = ({ rows }: HTMLTableElement) =>
    isInTable ||
    ([...rows].some(row => row.cells.length > 1) && (rows.length > 1 || HAS_REAL_ROWS.test(html)))
  for (const table of body.querySelectorAll<HTMLTableElement>(INNER_TABLE)) {
    if (!isGrid(table) || fitMergedCells(table) > MAX_ADDED_CELLS) continue
    table.className = 'real-table'
    tidyTable(table)
  }
  // Tabs and several blanks
  for (const run of body.querySelectorAll<HTMLElement>(`span[${OWN_FORMATS}]`))
    run.style.whiteSpace = 'pre-wrap'
  /** Their order gives each a number for its name. */
  const lists: unknown[] = []
  const nameOf = (source: unknown, signs: string) => {
    if (!lists.includes(source)) lists.push(source)
    return `${signs}-${lists.indexOf(source)}`
  }
  /** By level, the latest list with numbers. */
  const latest: unknown[] = []
  return ModelParser.fromSchema(FOREIGN).parse(body).children.map(read)

  function read({ type, attrs, children }: ModelNode): ForeignParagraph {
    if (type.name !== 'table') return { ...formatsOf(attrs.element), runs: children.map(readRun) }
    const rows = children.map(row =>
      row.children.map(cell => cell.attrs as TableForm['rows'][0][0]),
    )
    const cells = children.flatMap(row => row.children.map(cell => cell.children.map(read)))
    return { table: { rows, widths: attrs.widths, cells }, formats: {}, runs: [] }
  }

  function formatsOf(line?: HTMLElement): Pick<ForeignParagraph, 'formats' | 'look'> {
    if (!line) return { formats: {} }
    const style = /^H\d$/.test(line.tagName) ? `heading ${line.tagName[1]}` : null
    const own = readFormats(line, OWN_FORMATS)
    const signs = isNewList(own.list) && own.list.slice(0, own.list.lastIndexOf('-'))
    const point = signs ? { list: nameOf(own.list, signs) } : listOf(line)
    // Sums stand at the right. Elsewhere lines have the side of their place.
    const side = line.closest('td') && (line.getAttribute('align') ?? line.style.textAlign)
    const align = /^(center|right)$/.test(side ?? '') ? side : null
    return {
      formats: { style, align, ...own, list: null, ...point },
      look: readFormats(line, STYLE_FORMATS),
    }
  }

  /** Word names its lists. Elsewhere one goes on behind what interrupts it if it doesn't begin at 1. */
  function listOf(line: HTMLElement): Formats {
    const [, depth, name] =
      /mso-list:\s*\S+ level(\d) (lfo\d+)/.exec(line.getAttribute('style') ?? '') ?? []
    const around: Element[] = []
    for (let one = line.closest('li'); one; one = one.parentElement!.closest('li'))
      around.unshift(one.parentElement!)
    const isOrdered = (list?: Element) => list instanceof HTMLOListElement
    const ofItem = around.length ? (isOrdered(around.at(-1)) ? 'ordered' : 'bullet') : undefined
    const kind = wordListKind(line) ?? ofItem
    if (!kind) return {}
    const level = Math.min(Number(depth ?? (around.length || 1)) - 1, LIST_LEVELS - 1)
    if (kind === 'bullet') return { list: nameOf(kind, kind), level }
    const at = around.findIndex(isOrdered)
    const list = around[at] as HTMLOListElement | undefined
    const source = name ?? (list && list.start > 1 ? (latest[at] ?? list) : list)
    latest[at] = source
    return { list: nameOf(source, kind), level }
  }
}

function readRun({ attrs, text, marks }: ModelNode, index: number, all: readonly ModelNode[]) {
  const words = text ?? attrs.note ?? attrs.tabs ?? '\n'
  const formats = marks
    .filter(mark => mark.type.name !== 'link')
    .map(mark => mark.attrs.formats ?? { [mark.type.name]: true })
  return {
    picture: attrs.picture,
    // In HTML a line break at the end of a paragraph begins no line.
    text: index === all.length - 1 ? words.replace(/\n$/, '') : words,
    address: marks.find(mark => mark.type.name === 'link')?.attrs.address,
    formats: Object.assign({}, ...formats),
  }
}

export function readText(text: string): ForeignParagraph[] {
  // Word's line breaks come as vertical tabs, which a file can't hold.
  return text
    .split(/\r\n?|\n/)
    .map(line => ({ formats: {}, runs: [{ text: line.replaceAll('\v', '\n'), formats: {} }] }))
}

/** For selected cells, since plain text has the cells of a row between tabs. */
export function readRows(text: string): ForeignParagraph[] {
  const lines = text.replace(/\r?\n$/, '')
  if (!lines.includes('\t')) return readText(lines)
  const rows = lines.split(/\r\n?|\n/).map(line => line.split('\t').map(readText))
  const form = rows.map(row => row.map(() => ({ colspan: 1, rowspan: 1 })))
  return [{ table: { rows: form, widths: [], cells: rows.flat() }, formats: {}, runs: [] }]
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
