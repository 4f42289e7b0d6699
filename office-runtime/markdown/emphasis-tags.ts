/**
 * Emphasis as HTML. Beside a letter, markdown's own signs mark nothing that begins or ends with punctuation: the stars in
 * 这是**“重要”**的事 would stay stars.
 */
import type * as Md from 'mdast'
import type { Handle } from 'mdast-util-to-markdown'

const TAGS: Partial<Record<Md.Nodes['type'], string>> = {
  strong: 'strong',
  emphasis: 'em',
  delete: 'del',
}
const TYPES = new Map(Object.entries(TAGS).map(([type, tag]) => [tag, type]))
const PUNCTUATION = /[\p{P}\p{S}]/u
const LETTER = /[^\s\p{P}\p{S}]/u

/**
 * Joins each pair of such tags, and what stands between them, to the node that signs would make. Within bold text nothing
 * gets bolder, so of tags of one kind only the inner pair counts, and a hostile file makes no deep tree.
 */
export function joinTags(nodes: Md.PhrasingContent[]): Md.PhrasingContent[] {
  const joined: Md.PhrasingContent[] = []
  const starts = new Map<string, number>()
  for (const node of nodes) {
    const [, slash, tag = ''] = (node.type === 'html' && /^<(\/?)(\w+)>$/.exec(node.value)) || []
    const type = TYPES.get(tag)
    const start = slash ? starts.get(tag) : undefined
    if (slash === '') starts.set(tag, joined.length)
    else if (slash) starts.delete(tag)
    // The start may by now be within another pair. A pair without content stays source text.
    const before = start === undefined ? undefined : joined[start]
    const isPair =
      before?.type === 'html' && before.value === `<${tag}>` && before !== joined.at(-1)
    if (type && isPair) joined.push({ type, children: joined.splice(start!).slice(1) } as Md.Strong)
    else joined.push(node)
  }
  return joined
}

/** Writes emphasis as tags where signs don't work. */
export function withTags<Node extends Md.Nodes>(node: Node): Node {
  if (!('children' in node)) return node
  const nodes = node.children as Md.PhrasingContent[]
  const children = nodes.flatMap((child, index) => {
    const inner = withTags(child)
    const tag = TAGS[child.type]
    if (!tag || !('children' in inner)) return inner
    const isStuck =
      (LETTER.test(edgeOf(nodes[index - 1], -1)) && PUNCTUATION.test(innerEdgeOf(inner, 0))) ||
      (LETTER.test(edgeOf(nodes[index + 1], 0)) && PUNCTUATION.test(innerEdgeOf(inner, -1)))
    const source = (value: string): Md.Source => ({ type: 'source', value })
    return isStuck ? [source(`<${tag}>`), ...inner.children, source(`</${tag}>`)] : inner
  })
  return { ...node, children }
}

/** A text's first or last character. */
function edgeOf(node: Md.Nodes | undefined, side: 0 | -1): string {
  if (node?.type !== 'text') return ''
  return [...(side ? node.value.slice(-2) : node.value.slice(0, 2))].at(side) ?? ''
}

/** What the signs around these nodes would touch. All but text begins and ends with signs of its own. */
function innerEdgeOf(node: Md.Parent, side: 0 | -1): string {
  const child = node.children.at(side)!
  if (child.type === 'text') return edgeOf(child, side)
  // Bold and italic around the same words share a row of stars.
  const isShared = node.children.length === 1 && isStars(node) && isStars(child)
  return isShared ? innerEdgeOf(child, side) : '*'
}

const isStars = (node: Md.Node): node is Md.Strong =>
  node.type === 'strong' || node.type === 'emphasis'

/** Writes emphasis as tags, whatever it touches. */
export const asTags: Handle = (node: Md.Strong, _parent, state, info) => {
  const tag = TAGS[node.type]
  const inner = state.containerPhrasing(node, { ...info, before: '>', after: '<' })
  return `<${tag}>${inner}</${tag}>`
}
