/**
 * Copy, paste and drop. HTML from the clipboard gives only words, links and a few formats. What was copied in this very
 * editor is remembered here and recognised by a token, so its indexes never pass through the clipboard.
 */
import {
  type Attrs,
  type DOMOutputSpec,
  DOMSerializer,
  type Mark,
  type Node as ModelNode,
  DOMParser as ModelParser,
  type ResolvedPos,
  Schema,
  type Slice,
} from '@tiptap/pm/model'
import { type EditorState, Selection, TextSelection } from '@tiptap/pm/state'
import { CellSelection, findTable } from '@tiptap/pm/tables'
import type { EditorProps, EditorView } from '@tiptap/pm/view'
import { fieldsOf, parseJson } from '../../../app/src/lib/values'
import { child } from '../../package/xml'
import { COPIED_NUMBER } from '../../page/copied-numbers.page'
import { html } from '../../page/dom.page'
import { fitMergedCells } from '../../page/pasted-table.page'
import { pictureType } from '../../page/pictures.page'
import { WORD_LABEL, wordListKind } from '../../page/word-lists.page'
import { isAtTextStart, isFloating, placeOfLines, selectFor } from '../edit/floating'
import { alignmentInFile, newList } from '../edit/formatting'
import type { ForeignPicture } from '../edit/new-picture'
import type { TableForm } from '../edit/new-table'
import {
  type ForeignParagraph,
  fillingsOfForeign,
  fillingsOfOwn,
  fromForeign,
  fromOwn,
  isAside,
  joinList,
  pasteCells,
  pasteParagraphs,
} from '../edit/pasting'
import { keepsColumns } from '../edit/rules'
import type { ListKind } from '../format/numbering'
import {
  type Formats,
  LAYOUT,
  LAYOUT_FORMATS,
  LIST_LEVELS,
  PARAGRAPH,
  PARAGRAPH_FORMATS,
  RUN_FORMATS,
} from '../format/properties'
import { val } from '../format/values'
import { cssText } from '../look/css'
import { type WordFile, wrapperChain } from '../model'
import type { Drawing } from './drawing.page'
import type { Part } from './parts.page'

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
/** For all pictures of a copy. The system's clipboard takes seconds for 20 MB. */
const MAX_EXACT_BYTES = 3_000_000
/** From the pixels of the page to those of a good print. */
const PRINT_SCALE = 2.5

/** How HTML names the signs of a list. */
const LIST_TYPES: Record<string, string> = {
  bullet: 'disc',
  lowerLetter: 'a',
  upperLetter: 'A',
  lowerRoman: 'i',
  upperRoman: 'I',
}

/** Word shows no other kinds, and some hold more than a picture. */
const PICTURE_TYPES = ['image/png', 'image/jpeg', 'image/gif', 'image/bmp']

/** For another Word file: the formats that the text itself has, and not by a style. */
const OWN_FORMATS = 'data-formats'
/** A few words look like the text that they come into. */
const FORMATS_OF_LINES = ['font', 'eastAsianFont', 'size']
/** Black and pale letters belong to their ground: without its dark cell, a white head would vanish. */
const COLOR_OF_GROUND = /^#(000000|([c-f]\w){3})$/i

/** The reds that people mark words with, by their names in a style. Other colours can belong to a whole text. */
const REDS: Record<string, string> = {
  red: '#FF0000',
  'rgb(255, 0, 0)': '#FF0000',
  'rgb(238, 0, 0)': '#EE0000',
  'rgb(192, 0, 0)': '#C00000',
  'rgb(201, 33, 30)': '#C9211E',
}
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
const LINKED = /^(https?:\/\/|mailto:|tel:)[^\s]{1,2000}$/i

const describe = (element: HTMLElement) => ({
  heading: Number(element.tagName.match(/^H(\d)$/)?.[1] ?? 0),
  list: listKindOf(element),
  startsList: startsList(element),
  source: sourceOf(element),
  level: levelOf(element),
  own: readOwnFormats(element, { ...PARAGRAPH_FORMATS, ...LAYOUT_FORMATS }),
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
        list: { default: null },
        startsList: { default: false },
        source: { default: undefined },
        level: { default: 0 },
        own: { default: {} },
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

export function clipboardProps(
  file: WordFile,
  part: Part,
  { nodes, marks }: Drawing,
  noteText: (reference: string | undefined) => string,
): EditorProps {
  const serializer = new DOMSerializer(
    {
      ...nodes,
      table(node) {
        const [tag, attributes, ...content] = nodes.table!(node) as [string, object, ...[]]
        const isWhole = !isPartOfTable && keepsColumns(file.body, node)
        return [tag, { ...attributes, class: isWhole ? 'real-table' : null }, ...content]
      },
      object: node =>
        (pictures.get(node)?.cloneNode() as Element | undefined) ?? nodes.object!(node),
      // Some programs write links as fields.
      field(node) {
        const { instruction = '' } = file.body.objects[node.attrs.id]!.field ?? {}
        const page = /^\s*HYPERLINK\s+"(.*?)"/i.exec(instruction)?.[1]
        const href = addressOf(page, /\s\\l\s+"(.*?)"/i.exec(instruction)?.[1])
        return href ? ['a', { href }, nodes.field!(node)] : nodes.field!(node)
      },
      // Another document has other styles and lists, and finds its own for these.
      paragraph(node) {
        const item = file.numbering.itemOf(node.attrs)
        const { number: value, label } = item ? count(item) : {}
        const isNumbered = item?.kind === 'ordered' && !beginsWithin && !isLine
        if (isNumbered) numbers.set(node, label!)
        beginsWithin = false
        const style = file.styles.find('paragraph', node.attrs.style)?.name ?? ''
        const level = /^heading ([1-6])$/i.exec(style)?.[1]
        const align = level ? node.attrs.align : alignOf(node.attrs)
        const layout = LAYOUT.read(file.body.paragraphProperties[node.attrs.properties])
        // The indent of a point belongs to its list.
        const formats = { align, ...layout, ...(item && { 'w:ind': null }) }
        const own = {
          [OWN_FORMATS]: JSON.stringify(formats),
          [COPIED_NUMBER]: isNumbered ? label : null,
        }
        if (level) return [`h${level}`, own, 0]
        const [tag, attributes, content] = nodes.paragraph!(node) as [string, object, 0]
        if (!item || isLine) return [tag, { ...attributes, ...own }, content]
        const type = LIST_TYPES[val(item.node, 'w:numFmt') ?? ''] ?? '1'
        return ['li', { ...attributes, ...own, type, value, 'data-level': item.level }, content]
      },
    },
    { ...marks, wrapper, run },
  )
  /** By their ids. */
  let addresses = new Map<string | undefined, string>()
  file.package.relationships(file.part).then(
    all =>
      (addresses = new Map(all.filter(one => one.isExternal).map(one => [one.id, one.target]))),
    () => {}, // the links are copied as words
  )
  let pictures = new Map<ModelNode, HTMLImageElement>()
  /** By address and width. A large photo takes a tenth of a second, at each copy, cut and drag. */
  const prints = new Map<string, string>()
  let count = file.numbering.count()
  /** Whether only words of one paragraph are copied. */
  let isLine = false
  /** Whether the first paragraph is copied without its first letter. */
  let beginsWithin = false
  /** Of the copied points. */
  let numbers = new Map<ModelNode, string>()
  let isPartOfTable = false
  let copied: { slice: Slice; token: string; text?: string; words?: string } | undefined
  let pasted = { html: '', text: '' }
  let $drop: ResolvedPos | undefined
  const isOwn = () => copied !== undefined && pasted.html.includes(copied.token)

  return {
    transformCopied(slice, view) {
      pictures = copyPictures(view, slice)
      isPartOfTable = slice.content.childCount === 1 && Math.max(slice.openStart, slice.openEnd) > 1
      count = countAbove(view.state)
      const { selection } = view.state
      beginsWithin =
        selection instanceof TextSelection && !isAtTextStart(file.body, selection.$from)
      numbers = new Map()
      copied = { slice, token: crypto.randomUUID() }
      return slice
    },
    clipboardSerializer: Object.assign(Object.create(serializer), {
      serializeFragment(...args: Parameters<DOMSerializer['serializeFragment']>) {
        const [{ childCount, firstChild }] = args
        isLine = childCount === 1 && firstChild!.isTextblock
        const fragment = serializer.serializeFragment(...args)
        nestItems(fragment)
        // Their invisible character is only for the editor.
        for (const note of fragment.querySelectorAll<HTMLElement>('.note-reference')) {
          note.replaceChildren()
          note.dataset.text = noteText(note.dataset.note)
        }
        fragment.firstElementChild?.setAttribute('data-copy', copied?.token ?? '')
        return fragment
      },
    }),
    clipboardTextSerializer({ content }) {
      // Whole lines are selected up to the start of the next one.
      if (!content.lastChild?.childCount) numbers.delete(content.lastChild!)
      const write = () =>
        content.content.map(plainText).join(content.firstChild?.isInline ? '' : '\n')
      const text = write()
      numbers.clear()
      if (copied) Object.assign(copied, { text, words: write() })
      return text
    },
    // Keeps what is pasted for our own reader, and leaves ProseMirror's parser nothing.
    transformPastedHTML(html) {
      pasted = { html, text: '' }
      return ''
    },
    transformPastedText(text) {
      // Pasted without formats, points would get their numbers twice. Windows has line breaks of its own.
      const isCopy = copied && text.replaceAll('\r\n', '\n') === copied.text
      pasted = { html: '', text: isCopy ? copied!.words! : text }
      return ' '
    },
    handlePaste(view, _event, slice) {
      // What brings nothing, such as a picture from elsewhere, must not delete the selection.
      if (slice.size === 0) return true
      // Lines that begin with a picture also replace the one beside the old lines.
      const bringsPicture = slice.content.firstChild!.firstChild?.type.name === 'object'
      selectFor(bringsPicture ? 'exchange' : 'typing', file.body, view)
      const { tr } = view.state
      if (slice.content.childCount > 1) tr.setSelection(placeOfLines(file.body, tr.selection))
      const { $from } = tr.selection
      const isPasted =
        fillings(tr.selection).some(rows => pasteCells(tr, rows)) ||
        pasteParagraphs(tr, joinList(file, $from, slice), isAtTextStart(file.body, $from))
      if (isPasted) view.dispatch(tr.scrollIntoView().setMeta('uiEvent', 'paste'))
      return isPasted
    },
    // Lines that are dragged keep their formats as pasted ones do, and so does the text that they come into.
    handleDrop(view, _event, slice, isMove) {
      const { tr, selection } = view.state
      const isLines = slice.openStart > 0 && slice.content.childCount > 1
      if (!isLines || !$drop?.parent.isTextblock) return false
      if (isMove) {
        if ($drop.pos >= selection.from && $drop.pos <= selection.to) return true
        tr.deleteSelection()
      }
      const target = Selection.near(tr.doc.resolve(tr.mapping.map($drop.pos)))
      tr.setSelection(placeOfLines(file.body, target))
      const { $from, from } = tr.selection
      if (!pasteParagraphs(tr, joinList(file, $from, slice))) return false
      tr.setSelection(TextSelection.create(tr.doc, from, tr.selection.to))
      view.dispatch(tr.setMeta('uiEvent', 'drop'))
      view.focus()
      return true
    },
    handleDOMEvents: {
      drop(view, event) {
        const found = view.posAtCoords({ left: event.clientX, top: event.clientY })
        $drop = found ? view.state.doc.resolve(found.pos) : undefined
      },
      paste() {
        $drop = undefined
      },
    },
    transformPasted(slice, { state, dragging }) {
      const { $from, $to } = state.selection
      const [$place, $end] = $drop?.doc === state.doc ? [$drop, $drop] : [$from, $to]
      if ($drop && dragging) return fromOwn(file, $place, slice, dragging.move)
      if (isOwn()) return fromOwn(file, $place, copied!.slice, false)
      const { html, text } = pasted
      return fromForeign(file, $place, html ? readHtml(html, $place) : readText(text), $end)
    },
  }

  /** What is pasted, for cells. */
  function fillings(selection: Selection) {
    const selected = selection instanceof CellSelection ? selection.ranges.length : 0
    if (!findTable(selection.$from)) return []
    if (isOwn()) return fillingsOfOwn(file, copied!.slice, selected)
    const { html, text } = pasted
    if (!html) return selected ? fillingsOfForeign(file, readRows(text), selected) : []
    // Cells of another Word file come as rows.
    const isOfCells = (table: Element) => selected > 0 || !!table.querySelector('tr[data-copy]')
    return fillingsOfForeign(file, readHtml(html, selection.$from, isOfCells), selected)
  }

  /** Its style's too, if that puts it in the middle or at the right. Arabic lines begin at the right by themselves. */
  function alignOf(attrs: Attrs): string | null | undefined {
    const { align, style } = attrs
    if (alignmentInFile(file, attrs, 'left') !== 'left') return align ?? undefined
    const ofStyle = file.styles
      .chain('paragraph', style)
      .map(one => PARAGRAPH.read(child(one, 'w:pPr')).align)
      .findLast(Boolean)
    return align ?? (isAside(ofStyle) ? ofStyle : null)
  }

  function plainText(node: ModelNode): string {
    if (node.isText) return node.text!
    if (node.type.name === 'hardBreak') return '\n'
    // A word with its reading above it, and a formula. The text of other objects isn't what they show.
    if (/^(w:ruby|m:oMath.*)$/.test(file.body.objects[node.attrs.id]?.node.name ?? ''))
      return (nodes.object!(node) as HTMLElement).textContent
    const between = node.isTextblock ? '' : node.type.name === 'tableRow' ? '\t' : '\n'
    const text = node.children.map(plainText).join(between)
    return [numbers.get(node), text].filter(Boolean).join(' ')
  }

  /** Another document or a mail can't look up where a link leads. */
  function wrapper(mark: Mark): DOMOutputSpec {
    const [tag, attributes, content] = marks.wrapper!(mark) as [string, object, 0]
    const link = wrapperChain(file.body, mark.attrs.id)
      .map(id => file.body.wrappers[id]!.node)
      .find(node => node.name === 'w:hyperlink')
    const { 'r:id': id, 'w:anchor': place } = link?.attributes ?? {}
    const href = addressOf(file.pastedLinks.get(id ?? '') ?? addresses.get(id), place)
    return href ? ['a', { ...attributes, href }, content] : [tag, attributes, content]
  }

  function run(mark: Mark): DOMOutputSpec {
    const [tag, { style, ...attributes }] = marks.run!(mark) as [string, { style?: string }]
    const { strike, underline, script, color, highlight } = mark.attrs
    const lines = [strike && 'line-through', underline && 'underline'].filter(Boolean).join(' ')
    // Mails don't know the editor's own properties.
    const look = cssText({
      'text-decoration-line': lines || undefined,
      'vertical-align': script?.replace('script', ''),
    })
    const names = Object.keys(RUN_FORMATS).filter(
      name => !(isLine && FORMATS_OF_LINES.includes(name)),
    )
    const isOfGround = !highlight && COLOR_OF_GROUND.test(color)
    const own = writeOwnFormats({ ...mark.attrs, ...(isOfGround && { color: null }) }, names)
    return [tag, { ...attributes, ...own, style: [style, look].join(';') }, 0]
  }

  /** As other programs can show them. What floats beside words isn't copied with them. */
  function copyPictures(view: EditorView, { content, openStart }: Slice) {
    const copies = new Map<ModelNode, HTMLImageElement>()
    let room = MAX_EXACT_BYTES
    const { doc, selection } = view.state
    const floats = (node: ModelNode) => isFloating(file.body, node)
    const [line, more] = content.content
    const isWords = openStart > 0 && !more && line!.isTextblock && !line!.children.every(floats)
    for (const { $from, $to } of selection.ranges) {
      doc.nodesBetween($from.pos, $to.pos, (node, position) => {
        if (node.type.name !== 'object' || (isWords && floats(node))) return
        const drawn = view.nodeDOM(position) as HTMLElement
        const shown = drawn.querySelector<HTMLImageElement>(':scope > img')
        const bytes = shown?.naturalWidth && part.contentOf(shown.src)
        if (!bytes || !shown.width || !shown.height) return
        const { width, height } = shown
        const isExact = bytes.length <= room
        if (isExact) room -= bytes.length
        const src = isExact
          ? `data:${pictureType(bytes)};base64,${bytes.toBase64()}`
          : printOf(shown)
        const crop = shown.style.getPropertyValue('object-view-box')
        const style = crop && `object-view-box: ${crop}`
        const className = 'word-picture' // a markdown file doesn't take it
        copies.set(node, html('img', { className, src, width, height, style, alt: drawn.title }))
      })
    }
    return copies
  }

  function printOf(picture: HTMLImageElement): string {
    const key = `${picture.width} ${picture.src}`
    const print = prints.get(key) ?? asPrinted(picture)
    prints.set(key, print)
    return print
  }

  /** What is copied begins with the number that it has in the document. */
  function countAbove({ doc, selection }: EditorState) {
    const count = file.numbering.count()
    const start = Math.min(...selection.ranges.map(({ $from }) => $from.pos))
    doc.nodesBetween(0, start, (node, position) => {
      const item = node.isTextblock && file.numbering.itemOf(node.attrs)
      if (item && position + node.nodeSize <= start) count(item)
      return !node.isTextblock
    })
    return count
  }
}

/** Word keeps what follows the # of an address apart from it. Undefined for what no click may open. */
function addressOf(page = '', place = ''): string | undefined {
  const address = place && !page.includes('#') ? `${page}#${place.replace(/\s/g, '%20')}` : page
  return LINKED.test(address) ? address : undefined
}

/** A data address of a photo without the detail that only shows when it is enlarged. */
function asPrinted(picture: HTMLImageElement): string {
  const { naturalWidth, naturalHeight } = picture
  const scale = Math.min(1, (picture.width * PRINT_SCALE) / naturalWidth)
  const [width, height] = [naturalWidth * scale, naturalHeight * scale].map(Math.ceil)
  const canvas = html('canvas', { width, height })
  const context = canvas.getContext('2d')!
  context.fillStyle = 'white'
  context.fillRect(0, 0, width!, height!)
  context.drawImage(picture, 0, 0, width!, height!)
  return canvas.toDataURL('image/jpeg', 0.9)
}

/** Puts the items into lists, as mail programs and Word know them. */
function nestItems(content: DocumentFragment | HTMLElement) {
  let open: { level: number; list: HTMLOListElement | HTMLUListElement }[] = []
  for (const item of content.querySelectorAll('li')) {
    const { type, value } = item
    const level = Number(item.dataset.level)
    if (item.previousElementSibling !== open[0]?.list) open = []
    open = open.filter(one => one.level <= level)
    let list = open.at(-1)?.level === level ? open.pop()!.list : undefined
    const next = list instanceof HTMLOListElement ? list.start + list.childElementCount : value
    if (list?.type !== type || next !== value) {
      list = type === 'disc' ? html('ul', { type }) : html('ol', { type, start: value })
      const holder = open.at(-1)?.list.lastElementChild
      if (holder) holder.append(list)
      else item.before(list)
    }
    open.push({ level, list })
    list.append(item)
    for (const name of ['type', 'value']) item.removeAttribute(name)
  }
}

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

function writeOwnFormats(attrs: Attrs, names: string[]) {
  const own = names.filter(name => attrs[name] !== null).map(name => [name, attrs[name]])
  return { [OWN_FORMATS]: JSON.stringify(Object.fromEntries(own)) }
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
    return { picture: { bytes, contentType, description: image.alt, width, height, crop } }
  } catch {
    return false // damaged
  }
}

/** The parsed page is inert: it runs nothing and loads nothing. */
function readHtml(
  html: string,
  $place: ResolvedPos,
  isOfCells?: (table: HTMLTableElement) => boolean,
): ForeignParagraph[] {
  const { body } = new DOMParser().parseFromString(html, 'text/html')
  body.querySelector(COPY_END)?.remove()
  const isWorkbook = FROM_WORKBOOK.test(html)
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
  /** Questions go on behind their answers a) to c), which can be a list of their own. */
  const open = new Map<string, number>()
  let started = 0
  let latest = 0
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
    return {
      heading: attrs.heading,
      list: { bullet: bullets, ordered: numbers }[attrs.list as ListKind],
      level: attrs.level,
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
    const isCommon = line.tagName === 'P' && /^(MsoNormal)?$/.test(line.className)
    const align = isAside(side) ? side : isCommon ? null : undefined
    if (side === 'center' || line.dir !== 'rtl')
      line.setAttribute(OWN_FORMATS, JSON.stringify({ align }))
  }
}

function readText(text: string): ForeignParagraph[] {
  // Word's line breaks come as vertical tabs, which a file can't hold.
  return text
    .split(/\r\n?|\n/)
    .map(line => ({ runs: [{ text: line.replaceAll('\v', '\n'), formats: {} }] }))
}

/** Workbooks end each row with a line feed, and part its cells by tabs. */
function readRows(text: string): ForeignParagraph[] {
  const lines = text.replace(/\r?\n$/, '')
  if (!lines.includes('\t')) return readText(lines)
  const rows = lines.split(/\r\n?|\n/).map(line => line.split('\t').map(readText))
  const form = rows.map(row => row.map(() => ({ colspan: 1, rowspan: 1 })))
  return [{ table: { rows: form, widths: [], cells: rows.flat() }, runs: [] }]
}

/** Mails that are made of heads alone only place their text. */
const hasHeads = (table: HTMLTableElement) =>
  !!table.querySelector('th') && !!table.querySelector('td')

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
