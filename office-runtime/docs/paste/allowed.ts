/** Brings what is pasted into a form that can stand at its place. */
import { Fragment, type Node, Slice } from '@tiptap/pm/model'
import type { Selection } from '@tiptap/pm/state'
import { findTable } from '@tiptap/pm/tables'
import { keepsColumns } from '../edit/rules'
import type { WordFile } from '../model'
import { isWrapper, runOf, wrapperOf } from '../schema'

/** The first and the last line run into those that they come between. */
export function openSlice(nodes: readonly Node[]): Slice {
  const [start, end] = [nodes[0], nodes.at(-1)].map(node => Number(!!node?.isTextblock))
  return new Slice(Fragment.from(nodes), start!, end!)
}

export const linesOf = (node: Node): Node[] =>
  node.type.spec.tableRole ? node.children.flatMap(linesOf) : [node]

/** Tables come as lines where they can't stand: in another one, and if only words or a part of them were copied. */
export function blocksOf(
  { body }: WordFile,
  { $from }: Selection,
  { content, openStart }: Slice,
): Node[] {
  const isWithinCell = content.childCount === 1 && openStart > 1
  const canStay = (node: Node) => !isWithinCell && !findTable($from) && keepsColumns(body, node)
  return content.content.flatMap(node =>
    node.type.name === 'table' && canStay(node) ? [node] : linesOf(node),
  )
}

/**
 * What must exist only once comes along only if it has been cut or dragged away. Links stay links, but not in a form's field, and
 * other words belong to the field or link that they come into.
 */
export function allowedAt(file: WordFile, selection: Selection, pasted: readonly Node[]): Node[] {
  const { body } = file
  const { $from, empty } = selection
  const { wrappers } = contentOf($from.doc)
  const isDouble = findDoubles(file, selection)
  const around = $from.marks().filter(isWrapper)
  const replaced = empty ? [] : ($from.nodeAfter?.marks ?? [])
  const isInField = [...around, ...replaced].some(mark => mark.type.name === 'control')
  const wrapper = $from.parent.isTextblock ? wrapperOf($from.parent) : null
  return pasted.flatMap(node => allow(node, wrapper))

  function allow(node: Node, wrapper: number | null): Node[] {
    const { type, attrs, children } = node
    if (isDouble(node)) return []
    if (node.isInline) return [markWords(node)]
    const content = children.flatMap(one => allow(one, null))
    return [type.create({ ...attrs, source: null, wrapper }, content)]
  }

  function markWords(node: Node): Node {
    const [run, id] = [runOf(node), wrapperOf(node)]
    const own = body.wrappers[id ?? -1]
    const isLink = own?.node.name === 'w:hyperlink' && own.parent === null
    if (own && (isLink ? !isInField : !wrappers.has(id))) return node
    const words = node.mark(around)
    if (!run) return words
    const plain = { ...run.attrs, color: null, underline: null }
    return words.mark((isLink ? run.type.create(plain) : run).addToSet(words.marks))
  }
}

/** Whether something stays out, such as a chart or a text box. */
export function leavesOut(file: WordFile, selection: Selection, { content }: Slice): boolean {
  const isDouble = findDoubles(file, selection)
  let isFound = false
  content.descendants(node => {
    isFound ||= isDouble(node)
  })
  return isFound
}

/** Tells what must exist only once, and does so beside what is replaced. */
function findDoubles({ body }: WordFile, { $from, ranges }: Selection) {
  const { doc } = $from
  const { objects } = contentOf(doc)
  const replaced = new Set<number>()
  for (const { $from, $to } of ranges)
    doc.nodesBetween($from.pos, $to.pos, ({ attrs }) => void replaced.add(attrs.id))
  return ({ attrs: { id } }: Node) =>
    !!body.objects[id]?.isUnique && objects.has(id) && !replaced.has(id)
}

const known = new WeakMap<Node, { objects: Set<number>; wrappers: Set<number | null> }>()

/** What is there already. Many cells are pasted into the same document. */
function contentOf(doc: Node) {
  const content = known.get(doc) ?? { objects: new Set(), wrappers: new Set() }
  if (!known.has(doc))
    doc.descendants(node => {
      content.objects.add(node.attrs.id)
      content.wrappers.add(wrapperOf(node))
    })
  known.set(doc, content)
  return content
}
