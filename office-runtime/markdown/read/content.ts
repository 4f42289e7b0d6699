/** Turns parsed markdown into the editor's content. What the editor doesn't edit becomes its source text. */
import type { JSONContent } from '@tiptap/core'
import type * as Md from 'mdast'
import { linksIn, showsAddress } from '../../page/link-address'
import { joinTags } from '../emphasis-tags'

type Marks = NonNullable<JSONContent['marks']>

/** The definitions of links and footnotes by their identifiers. Those of footnotes begin with "^". */
export type Definitions = Map<string, { url?: string; title?: string | null }>

export const LINE_END = /\r\n?|\n/
const EMPHASES = { strong: 'bold', emphasis: 'italic', delete: 'strike' }
const SOURCE_KINDS: Record<string, string> = {
  yaml: 'frontMatter',
  html: 'html',
  math: 'formula',
  inlineMath: 'formula',
  footnoteDefinition: 'footnote',
  footnoteReference: 'footnote',
}

export const startOf = (node: Md.Nodes) => node.position!.start.offset!
export const endOf = (node: Md.Nodes) => node.position!.end.offset!

/** `text` is what the block was parsed from. */
export function blockContent(top: Md.Nodes, text: string, definitions: Definitions): JSONContent {
  const sourceOf = (node: Md.Nodes) => text.slice(startOf(node), endOf(node))
  return block(top)

  function block(node: Md.Nodes): JSONContent {
    switch (node.type) {
      case 'paragraph':
        return paragraph(node.children)
      case 'heading':
        return { ...paragraph(node.children), type: 'heading', attrs: { level: node.depth } }
      case 'thematicBreak':
        return { type: 'horizontalRule' }
      case 'blockquote':
        return { type: 'blockquote', content: blocks(node.children) }
      case 'code': {
        const attrs = { language: node.lang, meta: node.meta }
        return { type: 'codeBlock', attrs, content: literal(node.value) }
      }
      case 'list': {
        const sign = /[-*+.)]/.exec(sourceOf(node))![0]
        const attrs = { start: node.start, spread: node.spread, sign }
        const type = node.ordered ? 'orderedList' : 'bulletList'
        return { type, attrs, content: node.children.map(listItem) }
      }
      case 'table':
        return table(node)
      default: {
        const content = [{ type: 'sourceText', content: kept(node) }]
        const attrs = { kind: SOURCE_KINDS[node.type] ?? 'definition' }
        return { type: 'sourceBlock', attrs, content }
      }
    }
  }

  function blocks(nodes: Md.Nodes[]): JSONContent[] {
    return nodes.length ? nodes.map(block) : [paragraph([])]
  }

  function paragraph(nodes: Md.PhrasingContent[]): JSONContent {
    const content = joinTags(nodes).flatMap(node => inline(node, []))
    const texts = content.map(({ marks, text = ' ' }) => ({
      link: marks?.find(({ type }) => type === 'link')?.attrs,
      text,
    }))
    for (const shown of linksIn(texts)) {
      const { href } = shown.link
      if (showsAddress(shown, href)) shown.link.ownAddress = href
    }
    return { type: 'paragraph', content }
  }

  function listItem({ children, checked, spread }: Md.ListItem): JSONContent {
    const item = { type: 'listItem', attrs: { checked, spread }, content: blocks(children) }
    // The parser takes the box of a task without words for text.
    const box = children[0]?.type === 'paragraph' && /^\[([ x])\]\s*$/.exec(sourceOf(children[0]))
    if (box && checked === null) {
      item.attrs.checked = box[1] === 'x'
      item.content[0] = paragraph([])
    }
    return item
  }

  /** Renderers hide the cells beyond the heading's. Here they show, or a rewrite would lose them. */
  function table({ children: rows, align }: Md.Table): JSONContent {
    const length = rows.reduce((most, row) => Math.max(most, row.children.length), 0)
    const content = rows.map(row => ({
      type: 'tableRow',
      content: Array.from({ length }, (_, column) => ({
        type: 'tableCell',
        attrs: { align: align?.[column] ?? null },
        content: [paragraph((row.children[column]?.children ?? []).map(withBreaks))],
      })),
    }))
    return { type: 'table', content }
  }

  function inline(node: Md.PhrasingContent, marks: Marks): JSONContent[] {
    const within = (children: Md.PhrasingContent[], mark?: Marks[number]) => {
      const inner = mark ? [...marks.filter(({ type }) => type !== mark.type), mark] : marks
      return joinTags(children).flatMap(child => inline(child, inner))
    }
    switch (node.type) {
      case 'text':
        return flowing(node.value, marks)
      case 'inlineCode':
        return flowing(node.value, [...marks, { type: 'code' }])
      case 'break':
        return [{ type: 'hardBreak', marks }]
      case 'strong':
      case 'emphasis':
      case 'delete':
        return within(node.children, { type: EMPHASES[node.type] })
      case 'image':
      case 'imageReference': {
        const { url: src, ...rest } = target(node)
        return [{ type: 'image', attrs: { src, alt: node.alt, ...rest }, marks }]
      }
      case 'link':
      case 'linkReference': {
        if (!node.children.length) break
        const isBareAddress = !/[[<]/.test(text[startOf(node)]!)
        if (isBareAddress) return within(node.children)
        const { url: href, ...rest } = target(node)
        return within(node.children, { type: 'link', attrs: { href, ...rest } })
      }
    }
    const attrs = { kind: SOURCE_KINDS[node.type] ?? 'definition' }
    return [{ type: 'sourceInline', attrs, content: kept(node), marks }]
  }

  function target(node: Md.Link | Md.Image | Md.LinkReference | Md.ImageReference) {
    if ('url' in node) return { url: node.url, title: node.title }
    const { identifier, label, referenceType } = node
    const { url = '', title } = definitions.get(identifier) ?? {}
    return { url, title, identifier, label, referenceType }
  }

  /** Without the indentation and quote signs that the blocks around it put before its later lines. */
  function kept(node: Md.Nodes): JSONContent[] {
    if (node.type === 'html') return literal(node.value.trim())
    const margin = node === top ? 0 : node.position!.start.column - 1
    const source = sourceOf(node).replace(new RegExp(`([\r\n])[ \t>]{0,${margin}}`, 'g'), '$1')
    return literal(source.trimEnd())
  }
}

/** A cell is one line, so it has HTML's line breaks. */
function withBreaks(node: Md.PhrasingContent): Md.PhrasingContent {
  if (node.type === 'html' && /^<br\s*\/?>$/i.test(node.value)) return { type: 'break' }
  if (!('children' in node)) return node
  return { ...node, children: node.children.map(withBreaks) } as Md.PhrasingContent
}

/** The first definition of a name counts. */
export function findDefinitions(node: Md.Nodes, found: Definitions = new Map()): Definitions {
  if (node.type === 'definition' && !found.has(node.identifier)) {
    found.set(node.identifier, { url: node.url, title: node.title })
  }
  if (node.type === 'footnoteDefinition') found.set(`^${node.identifier}`, {})
  if ('children' in node) for (const child of node.children) findDefinitions(child, found)
  return found
}

function literal(value: string): JSONContent[] {
  return value ? [{ type: 'text', text: value.replace(/\r\n?/g, '\n') }] : []
}

/** A line end inside a paragraph reads as a space. Its mark lets the writer wrap the line there again. */
function flowing(value: string, marks: Marks): JSONContent[] {
  const wrap = { type: 'text', text: ' ', marks: [...marks, { type: 'lineWrap' }] }
  return value
    .split(LINE_END)
    .flatMap((text, index) => [
      ...(index ? [wrap] : []),
      ...(text ? [{ type: 'text', text, marks }] : []),
    ])
}
