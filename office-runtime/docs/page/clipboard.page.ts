/**
 * Writes the clipboard. What was copied in this very editor is remembered here and recognised by a token, so its indexes never
 * pass through the clipboard.
 */
import {
  type DOMOutputSpec,
  DOMSerializer,
  Fragment,
  type Mark,
  type Node as ModelNode,
  Slice,
} from '@tiptap/pm/model'
import { type EditorState, TextSelection } from '@tiptap/pm/state'
import type { EditorProps, EditorView } from '@tiptap/pm/view'
import { child } from '../../package/xml'
import { COPIED_NUMBER } from '../../page/copied-numbers.page'
import { html } from '../../page/dom.page'
import { pictureType } from '../../page/pictures.page'
import { isAtTextStart, withoutFloating } from '../edit/floating'
import { type Formats, LAYOUT, PARAGRAPH, RUN, stated } from '../format/properties'
import { val } from '../format/values'
import { cssText } from '../look/css'
import { type WordFile, wrapperChain } from '../model'
import type { Drawing } from './drawing.page'
import { LINKED, OWN_FORMATS, STYLE_FORMATS } from './foreign-text.page'
import type { Part } from './parts.page'
import { asPrinted } from './prints.page'

/** For all pictures of a copy. The system's clipboard takes seconds for 20 MB. */
const MAX_EXACT_BYTES = 3_000_000

/** Black and pale letters belong to their ground: without its dark cell, a white head would vanish. */
const COLOR_OF_GROUND = /^#(000000|([c-f]\w){3})$/i

/** How HTML names the signs of a list. */
const LIST_TYPES: Record<string, string> = {
  bullet: 'disc',
  lowerLetter: 'a',
  upperLetter: 'A',
  lowerRoman: 'i',
  upperRoman: 'I',
}

/** What was copied last, recognised in HTML by its token and in plain text by that, which may have numbers beside the words. */
export interface Copied {
  slice: Slice
  token: string
  text?: string
  words?: string
}

export function createCopying(
  file: WordFile,
  part: Part,
  { nodes, marks }: Drawing,
  noteText: (reference: string | undefined) => string,
) {
  const serializer = new DOMSerializer(
    {
      ...nodes,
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
        const style = file.styles.all.get(node.attrs.style)?.name.toLowerCase()
        const level = /^heading ([1-6])$/.exec(style ?? '')?.[1]
        const layout = LAYOUT.read(file.body.paragraphProperties[node.attrs.properties])
        const point = item && { ...copyList(item), 'w:ind': null } // it has the indent of its list
        const own = {
          [OWN_FORMATS]: writeFormats({ style, align: node.attrs.align, ...layout, ...point }),
          [STYLE_FORMATS]: style && !isLine ? writeFormats(lookOfStyle(node.attrs.style)) : null,
          [COPIED_NUMBER]: isNumbered ? label : null,
          'data-level': item?.level,
        }
        if (level) return [`h${level}`, own, 0]
        const [tag, attributes, content] = nodes.paragraph!(node) as [string, object, 0]
        if (!item || isLine) return [tag, { ...attributes, ...own }, content]
        const type = LIST_TYPES[val(item.node, 'w:numFmt') ?? ''] ?? '1'
        return ['li', { ...attributes, ...own, type, value }, content]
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
  /** By all that changes them. A large photo takes a tenth of a second, at each copy, cut and drag. */
  const prints = new Map<string, string>()
  let count = file.numbering.count()
  /** Whether only words of one paragraph are copied. */
  let isLine = false
  /** Whether the first paragraph is copied without its first letter. */
  let beginsWithin = false
  /** Of the copied points. */
  let numbers = new Map<ModelNode, string>()
  /** Their order gives each a number for its copy. */
  let copiedLists: string[] = []
  let copied: Copied | undefined

  const props: EditorProps = {
    transformCopied(selected, view) {
      const slice = withoutFloating(file.body, withTable(selected))
      pictures = copyPictures(view, slice)
      count = countAbove(view.state)
      const { selection } = view.state
      beginsWithin =
        selection instanceof TextSelection && !isAtTextStart(file.body, selection.$from)
      numbers = new Map()
      copiedLists = []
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
  }
  return { props, latest: () => copied }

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

  /** Around copied rows. */
  function withTable(slice: Slice): Slice {
    const row = slice.content.firstChild
    if (row?.type.name !== 'tableRow') return slice
    const { table: properties } = file.body.rows[row.attrs.properties]!
    const table = row.type.schema.node('table', { properties }, slice.content)
    return new Slice(Fragment.from(table), 1, 1)
  }

  /** What a paragraph has by its style. The usual one leaves that to each file. */
  function lookOfStyle(id: string | null): Formats {
    const usual = file.styles.chain('paragraph', null)
    const own = file.styles.chain('paragraph', id).filter(style => !usual.includes(style))
    const formats = own.flatMap(style => {
      const [line, words] = [child(style, 'w:pPr'), child(style, 'w:rPr')]
      return [PARAGRAPH.read(line), LAYOUT.read(line), RUN.read(words)].map(stated)
    })
    return Object.assign({}, ...formats)
  }

  function copyList({ list, level }: { list: string; level: number }) {
    if (!copiedLists.includes(list)) copiedLists.push(list)
    return { list: `${file.numbering.signsOf(list)}-${copiedLists.indexOf(list)}`, level }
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
    const isOfGround = !highlight && COLOR_OF_GROUND.test(color)
    const formats = { ...mark.attrs, properties: null, ...(isOfGround && { color: null }) }
    const own = { [OWN_FORMATS]: writeFormats(formats) }
    return [tag, { ...attributes, ...own, style: [style, look].join(';') }, 0]
  }

  /** As other programs can show them. */
  function copyPictures(view: EditorView, { content }: Slice) {
    const copies = new Map<ModelNode, HTMLImageElement>()
    let room = MAX_EXACT_BYTES
    const { doc, selection } = view.state
    const taken = new Set<ModelNode>()
    content.descendants(node => void taken.add(node))
    for (const { $from, $to } of selection.ranges) {
      doc.nodesBetween($from.pos, $to.pos, (node, position) => {
        if (node.type.name !== 'object' || !taken.has(node)) return
        const drawn = view.nodeDOM(position) as HTMLElement
        const shown = drawn.querySelector<HTMLImageElement>(':scope > img')
        const bytes = shown?.naturalWidth && part.contentOf(shown.src)
        if (!bytes || !shown.width || !shown.height) return
        // A picture that is turned is copied with the size that it has before that.
        const { a, b, c, d } = new DOMMatrix(shown.style.transform)
        const width = Math.round(shown.width * Math.hypot(a, b))
        const height = Math.round(shown.height * Math.hypot(c, d))
        const isExact = bytes.length <= room
        if (isExact) room -= bytes.length
        const src = isExact
          ? `data:${pictureType(bytes)};base64,${bytes.toBase64()}`
          : printOf(shown, width)
        const crop = shown.style.getPropertyValue('object-view-box')
        const style = crop && `object-view-box: ${crop}`
        const className = 'word-picture' // a markdown file doesn't take it
        const copy = html('img', { className, src, width, height, style, alt: drawn.title })
        if (shown.dataset.turn) copy.dataset.turn = shown.dataset.turn
        copies.set(node, copy)
      })
    }
    return copies
  }

  function printOf(picture: HTMLImageElement, width: number): string {
    const key = `${width} ${picture.style.imageOrientation} ${picture.src}`
    const print = prints.get(key) ?? asPrinted(picture, width)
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

const writeFormats = (formats: Formats) => JSON.stringify(stated(formats))
