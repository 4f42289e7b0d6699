/** What markdown can't hold although the editor's schema could. A change that leads there is refused. */
import type { Attrs, Node as ModelNode } from '@tiptap/pm/model'
import type * as Md from 'mdast'
import { blockContent } from '../read/content'
import { FRONT_MATTER, parseFragment } from '../read/syntax'
import { isFrontMatter, staysApart } from './file'
import { textIn } from './phrasing'

const MAX_LIST_NUMBER = 999_999_999
/** For source text from elsewhere, since the parser's time grows with the square of the length. */
const MAX_SOURCE_LENGTH = 8 * 1024

const isWithin = (value: number, least: number, most: number) =>
  Number.isInteger(value) && value >= least && value <= most
const isOneOf = (value: unknown, ...allowed: unknown[]) => allowed.includes(value)
const matches = (value: unknown, pattern: RegExp) =>
  value === null || (typeof value === 'string' && pattern.test(value))
const hasLines = (node: ModelNode) => node.attrs.kind && node.textContent.includes('\n')
const hasBreak = (block: ModelNode) =>
  block.children.some(node => node.type.name === 'hardBreak' || hasLines(node))
const hasSpread = ({ attrs }: ModelNode) => isOneOf(attrs.spread, true, false)

const isTarget = (url: unknown, { title, alt = null, label }: Attrs) =>
  url !== null && [url, title, alt, label].every(text => matches(text, /^[^\0]*$/))

const RULES: Record<string, (node: ModelNode) => boolean> = {
  // Only the two underlined headings can have several lines.
  heading: node => isWithin(node.attrs.level, 1, hasBreak(node) ? 2 : 6),
  codeBlock: ({ attrs: { language, meta } }) =>
    matches(language, /^\S*$/) && matches(meta, language ? /^(\S(.*\S)?)?$/ : /^$/),
  bulletList: hasSpread,
  orderedList: node =>
    hasSpread(node) && isWithin(node.attrs.start, 0, MAX_LIST_NUMBER - node.childCount),
  listItem: node =>
    hasSpread(node) &&
    (node.attrs.checked === null ||
      (isOneOf(node.attrs.checked, true, false) && node.firstChild!.type.name === 'paragraph')),
  tableCell: ({ attrs: { colspan, rowspan, colwidth, align }, firstChild }) =>
    colspan === 1 &&
    rowspan === 1 &&
    colwidth === null &&
    isOneOf(align, null, 'left', 'center', 'right') &&
    !firstChild!.children.some(hasLines),
  image: ({ attrs }) => isTarget(attrs.src, attrs),
  // A link without words shows as source text, and links don't nest.
  sourceInline: ({ attrs, marks }) =>
    attrs.kind !== 'definition' || marks.every(mark => mark.type.name !== 'link'),
}

/** HTML and front matter can be moved, copied and deleted, but neither changed nor made. Front matter may come from another file. */
export function createLimits(opened: ModelNode) {
  const sources = new Set<string>()
  /** Such as a `<script>` without its end tag, which would swallow a block that followed it. */
  const unclosed = new Set<string>()
  // Nodes never change, so each is judged once, and a keystroke costs the same in a long document.
  const passed = new WeakSet<ModelNode>()
  opened.descendants((node, _position, parent) => {
    if (node.attrs.kind) sources.add(sourceKey(node))
    if (node === parent!.lastChild && isUnclosed(node)) unclosed.add(node.textContent)
    passed.add(node)
  })
  return canHold

  function canHold(node: ModelNode, isPasted = false): boolean {
    if (passed.has(node)) return true
    const isFine =
      node.type.validContent(node.content) &&
      (RULES[node.type.name]?.(node) ?? true) &&
      (!('kind' in node.attrs) ||
        sources.has(sourceKey(node)) ||
        (isFrontMatter(node) ? isPasted && isWhole(node) : isHarmless(node))) &&
      node.marks.every(({ type, attrs }) => type.name !== 'link' || isTarget(attrs.href, attrs)) &&
      node.children.every((child, index) => canHold(child) && isInPlace(child, index, node))
    if (isFine) passed.add(node)
    return isFine
  }

  function isInPlace(node: ModelNode, index: number, parent: ModelNode): boolean {
    if (node.type.name !== 'sourceBlock') return true
    if (isFrontMatter(node)) return !index && parent.type === opened.type
    return index === parent.childCount - 1 || !unclosed.has(node.textContent)
  }
}

/** Without HTML, which programs that know no front matter would read in it. */
const isWhole = ({ textContent: text }: ModelNode) =>
  text.length <= MAX_SOURCE_LENGTH &&
  FRONT_MATTER.exec(text)?.[0] === text &&
  !/[\0\r]/.test(text) &&
  !hasHtml(parseFragment(text))

/**
 * Formulas and footnotes may come from other files. Any web page could pass off its HTML as one, and programs that know
 * no formulas would read it as HTML.
 */
function isHarmless(node: ModelNode): boolean {
  const { attrs, textContent: text } = node
  if (!isOneOf(attrs.kind, 'formula', 'footnote')) return false
  if (text.length > MAX_SOURCE_LENGTH || /[\0\r]/.test(text)) return false
  const [block, more] = parseFragment(text, [text.slice(1, -1)]).children
  if (!block || more || hasHtml(parseFragment(text.replaceAll('$', 'x')))) return false
  const read = blockContent(block, text, new Map())
  const [inline, another] = node.isBlock ? [read] : (read.content ?? [])
  return (
    !another &&
    inline?.type === node.type.name &&
    inline.attrs!.kind === attrs.kind &&
    textIn(inline) === text &&
    !isUnclosed(node)
  )
}

const hasHtml = (node: Md.Nodes): boolean =>
  node.type === 'html' || ('children' in node && node.children.some(hasHtml))

const isUnclosed = (node: ModelNode) =>
  node.type.name === 'sourceBlock' && !staysApart(node.textContent, '\n\n', 'text')

const sourceKey = (node: ModelNode) => `${node.type.name} ${node.attrs.kind} ${node.textContent}`
