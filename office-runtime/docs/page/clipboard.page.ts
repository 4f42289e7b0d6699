/**
 * Copy, paste and drop. HTML from the clipboard gives only words and a few formats. What was copied in this very
 * editor is remembered here and recognised by a token, so its indexes never pass through the clipboard.
 */
import {
  DOMSerializer,
  type Node as ModelNode,
  DOMParser as ModelParser,
  type ResolvedPos,
  Schema,
  type Slice,
} from '@tiptap/pm/model'
import type { EditorProps } from '@tiptap/pm/view'
import { newList } from '../edit/formatting'
import { type ForeignParagraph, fromForeign, fromOwn, pasteParagraphs } from '../edit/pasting'
import type { ListKind } from '../format/numbering'
import type { WordFile } from '../model'
import type { Drawing } from './drawing.page'

/** Word copies a list item as a paragraph that begins with its bullet or number. */
const WORD_LABEL = 'span[style*="mso-list"][style*="Ignore"]'
/** Chromium and WebKit end what they copy with it. */
const COPY_END = '.Apple-interchange-newline'

const describe = (element: HTMLElement) => ({
  heading: Number(element.tagName.match(/^H(\d)$/)?.[1] ?? 0),
  list: listKindOf(element),
})
const isBold = (weight: string) => /^(bold|[6-9]00)/.test(weight)
const FOREIGN = new Schema({
  nodes: {
    doc: { content: 'paragraph*' },
    paragraph: {
      content: 'inline*',
      attrs: { heading: { default: 0 }, list: { default: null } },
      parseDOM: [
        { tag: WORD_LABEL, ignore: true },
        { tag: 'pre', preserveWhitespace: 'full' },
        {
          tag: 'p, h1, h2, h3, h4, h5, h6, :is(li, td, th):not(:has(> p, > div))',
          getAttrs: describe,
        },
      ],
    },
    text: { group: 'inline' },
    hardBreak: { group: 'inline', inline: true, parseDOM: [{ tag: 'br' }] },
  },
  marks: {
    bold: {
      parseDOM: [
        { tag: 'b, strong', getAttrs: ({ style }) => style.fontWeight !== 'normal' && null },
        { style: 'font-weight', getAttrs: weight => isBold(weight) && null },
      ],
    },
    italic: { parseDOM: [{ tag: 'i, em' }, { style: 'font-style=italic' }] },
    underline: { parseDOM: [{ tag: 'u' }, { style: 'text-decoration-line=underline' }] },
    strike: { parseDOM: [{ tag: 's, strike' }, { style: 'text-decoration-line=line-through' }] },
  },
})

export function clipboardProps(file: WordFile, { nodes, marks }: Drawing): EditorProps {
  const serializer = new DOMSerializer(
    {
      ...nodes,
      // Another document has other styles and lists, and finds its own for these.
      paragraph(node) {
        const style = file.styles.find('paragraph', node.attrs.style)?.name ?? ''
        const level = /^heading ([1-6])$/i.exec(style)?.[1]
        if (level) return [`h${level}`, 0]
        const [tag, attributes, content] = nodes.paragraph!(node) as [string, object, 0]
        const list = file.numbering.itemOf(node.attrs)?.kind ?? null
        return [tag, { ...attributes, 'data-list': list }, content]
      },
    },
    marks,
  )
  let copied: { slice: Slice; token: string } | undefined
  let pasted = { html: '', text: '' }
  let $drop: ResolvedPos | undefined

  return {
    transformCopied(slice) {
      copied = { slice, token: crypto.randomUUID() }
      return slice
    },
    clipboardSerializer: Object.assign(Object.create(serializer), {
      serializeFragment(...args: Parameters<DOMSerializer['serializeFragment']>) {
        const fragment = serializer.serializeFragment(...args)
        // Their invisible character is only for the editor.
        for (const note of fragment.querySelectorAll('.note-reference')) note.replaceChildren()
        fragment.firstElementChild?.setAttribute('data-copy', copied?.token ?? '')
        return fragment
      },
    }),
    clipboardTextSerializer: ({ content }) =>
      content.content.map(plainText).join(content.firstChild?.isInline ? '' : '\n'),
    // Keeps what is pasted for our own reader, and leaves ProseMirror's parser nothing.
    transformPastedHTML(html) {
      pasted = { html, text: '' }
      return ''
    },
    transformPastedText(text) {
      pasted = { html: '', text }
      return ' '
    },
    handlePaste({ state: { tr }, dispatch }, _event, slice) {
      // What brings nothing, such as a picture from elsewhere, must not delete the selection.
      if (slice.size === 0) return true
      const isPasted = pasteParagraphs(tr, slice)
      if (isPasted) dispatch(tr.scrollIntoView())
      return isPasted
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
      if (copied && pasted.html.includes(copied.token))
        return fromOwn(file, $place, copied.slice, false)
      // Word's line breaks come as vertical tabs, which a file can't hold.
      const lines = pasted.text
        .split(/\r\n?|\n/)
        .map(line => ({ runs: [{ text: line.replaceAll('\v', '\n'), formats: {} }] }))
      return fromForeign(file, $place, pasted.html ? readHtml(pasted.html, $place) : lines, $end)
    },
  }
}

function plainText(node: ModelNode): string {
  if (node.isText) return node.text!
  if (node.type.name === 'hardBreak') return '\n'
  const between = node.isTextblock ? '' : node.type.name === 'tableRow' ? '\t' : '\n'
  return node.children.map(plainText).join(between)
}

function listKindOf(element: HTMLElement): ListKind | null {
  const own = element.dataset.list
  if (own === 'bullet' || own === 'ordered') return own
  const label = element.querySelector(WORD_LABEL)?.textContent.trim()
  if (label) return /^\D$/.test(label) ? 'bullet' : 'ordered'
  if (!element.closest('li')) return null
  return element.closest('ol, ul')?.tagName === 'OL' ? 'ordered' : 'bullet'
}

/** The parsed page is inert: it runs nothing and loads nothing. */
function readHtml(html: string, { doc }: ResolvedPos): ForeignParagraph[] {
  const { body } = new DOMParser().parseFromString(html, 'text/html')
  body.querySelector(COPY_END)?.remove()
  const { children } = ModelParser.fromSchema(FOREIGN).parse(body)
  const lists = { bullet: newList(doc, 'bullet'), ordered: newList(doc, 'ordered') }
  return children.map(({ attrs, children }) => ({
    heading: attrs.heading,
    list: lists[attrs.list as keyof typeof lists],
    runs: children.map(({ text = '\n', marks }, index) => ({
      // In HTML a line break at the end of a paragraph begins no line.
      text: index === children.length - 1 ? text.replace(/\n$/, '') : text,
      formats: Object.fromEntries(marks.map(mark => [mark.type.name, true])),
    })),
  }))
}
