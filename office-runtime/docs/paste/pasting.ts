/** Turns what is pasted or dropped into content that the file can hold. */
import { Fragment, type Node, type ResolvedPos, Slice } from '@tiptap/pm/model'
import { Selection, TextSelection, type Transaction } from '@tiptap/pm/state'
import { findTable } from '@tiptap/pm/tables'
import { isFloating } from '../edit/floating'
import { runOfParagraph } from '../edit/new-text'
import { keepsColumns } from '../edit/rules'
import { isNewList } from '../format/numbering'
import { val } from '../format/values'
import type { WordFile } from '../model'
import { runOf, wrapperOf } from '../schema'
import { hasSigns, isHeading, lookOfWords } from './foreign-looks'

/** A few words look like the text that they come into. */
export const FORMATS_OF_LINES = ['font', 'eastAsianFont', 'size']

/**
 * A piece of this very document. What must exist only once comes along only if it is being moved or has been cut,
 * and a part of a table comes as its paragraphs, unless other text was copied with all of its columns.
 */
export function fromOwn(
  file: WordFile,
  $place: ResolvedPos,
  slice: Slice,
  isMove: boolean,
  $end = $place,
): Slice {
  const { body } = file
  const present = { objects: new Set<number>(), wrappers: new Set<number | null>() }
  if (!isMove) {
    $place.doc.descendants(node => {
      present.objects.add(node.attrs.id)
      present.wrappers.add(wrapperOf(node))
    })
  }
  const around = $place.marks().filter(mark => mark.type.name !== 'run')
  const blocks = slice.content.content.flatMap((node, index, all) => {
    const depth = Math.max(index ? 0 : slice.openStart, index < all.length - 1 ? 0 : slice.openEnd)
    const isTable = depth <= 1 || (all.length > 1 && !findTable($place))
    return node.type.name === 'table' && isTable && keepsColumns(body, node)
      ? [node]
      : flatten(node)
  })
  // Words of one paragraph come without what floats beside it, which stays there even when they are cut. With a whole cell
  // or its paragraph, it has gone.
  const stays = (node: Node) =>
    isFloating(body, node) && (isMove || present.objects.has(node.attrs.id))
  const [only] = blocks
  const isWords = blocks.length === 1 && only!.isTextblock && slice.openStart > 0
  const words = isWords ? only!.children.filter(node => !stays(node)) : []
  if (words.length) blocks[0] = only!.copy(Fragment.from(words.map(lookHere)))
  const nodes = blocks.flatMap(node =>
    copy(node, $place.parent.isTextblock ? wrapperOf($place.parent) : null),
  )
  const openness = (node: Node | undefined, depth: number) =>
    Number(!!node?.isTextblock && depth > 0)
  return new Slice(
    Fragment.from(nodes),
    openness(nodes[0], slice.openStart),
    openness(nodes.at(-1), slice.openEnd),
  )

  /**
   * Words of a title get the size of the sentence that they come into or of the words that they replace, and that font if they have
   * none of their own. Without the title's style, they would fall back to the usual ones. Signs such as ticks need their font.
   */
  function lookHere(node: Node): Node {
    const run = runOf(node)
    const { isTextblock, attrs: line } = $place.parent
    if (!run || !isTextblock || line.style === only!.attrs.style) return node
    const beside = $place.marks().find(mark => mark.type === run.type)
    const found = lookOfWords(file, $place, $end) ?? beside
    const here = hasSigns(found) ? undefined : found
    const { attrs } = here ?? runOfParagraph(body, $place.parent)
    const formats = FORMATS_OF_LINES.map(name => [name, run.attrs[name] ?? attrs[name]])
    const size = here && { size: here.attrs.size }
    const look = run.type.create({ ...run.attrs, ...Object.fromEntries(formats), ...size })
    return node.mark(look.addToSet(node.marks))
  }

  function copy(node: Node, wrapper: number | null): Node[] {
    if (body.objects[node.attrs.id]?.isUnique && present.objects.has(node.attrs.id)) return []
    if (node.isInline) {
      const id = wrapperOf(node)
      const source = body.wrappers[id ?? -1]
      const isLink = source?.node.name === 'w:hyperlink' && source.parent === null
      if (source && (isLink || !present.wrappers.has(id))) return [node]
      return [node.mark(runOf(node)?.addToSet(around) ?? around)]
    }
    const content = node.children.flatMap(inner => copy(inner, null))
    return [node.type.create({ ...node.attrs, source: null, wrapper }, content)]
  }
}

/**
 * Numbered points join the numbered list that they are pasted into, as a single one does. If they kept their own list, its
 * other points would count on from them. Whole chapters keep theirs, and so do points with other signs: a question's answers
 * would become questions, and all later ones get other numbers.
 */
export function joinList(file: WordFile, $place: ResolvedPos, slice: Slice) {
  const { numbering } = file
  const signOf = (node: Node) => {
    const item = numbering.itemOf(node.attrs)
    if (item?.kind !== 'ordered' || isHeading(file, node)) return
    const text = val(item.node, 'w:lvlText')?.replace(/[、．]$/, '.')
    return [item.level, val(item.node, 'w:numFmt'), text].join()
  }
  const listOf = ({ attrs }: Node) => numbering.itemOf(attrs)?.list
  const filled = slice.content.content.filter(node => node.childCount)
  const [first = $place.parent] = filled
  // Between new points can be ordinary text, such as the lines for answers.
  const lines = isNewList(listOf(first))
    ? filled.filter(node => listOf(node) || isHeading(file, node))
    : filled
  // Text from elsewhere comes in new lists. Their signs say nothing: answers have the same ones as their question.
  const sign = signOf(isNewList(listOf(first)) ? first : $place.parent)
  const isPoint = (node: Node) => signOf(node) === sign
  const newLists = new Set(lines.map(listOf).filter(isNewList))
  // The only line of a new cell is numbered because the cell above is.
  const isNewCell = $place.depth > 1 && $place.node(-1).childCount === 1
  const isInList = !!sign && !!signOf($place.parent) && !isNewCell
  // What is below points that already are in it begins anew, too.
  const isJoined = listOf(first) === listOf($place.parent)
  if (!isInList || !lines.every(isPoint) || newLists.size > Number(!isJoined)) return slice
  const joined = slice.content.content.map(node =>
    isPoint(node) && listOf(node) !== listOf($place.parent)
      ? node.type.create({ ...$place.parent.attrs, source: null }, node.content)
      : node,
  )
  return new Slice(Fragment.from(joined), slice.openStart, slice.openEnd)
}

/**
 * Several paragraphs keep their formats, and so does the text that they come into. ProseMirror alone would make the
 * first heading or list item plain text, and the text behind the last one a part of it. False for any other paste.
 */
export function pasteParagraphs(
  tr: Transaction,
  slice: Slice,
  isAtStart = tr.selection.$from.parentOffset === 0,
): boolean {
  const { selection } = tr
  const { $from, $to } = selection
  if (!(selection instanceof TextSelection) || slice.content.childCount < 2) return false
  const stepsBefore = tr.steps.length
  tr.replaceSelection(slice)
  if (slice.openStart && isAtStart) setFormat($from.before(), slice.content.firstChild!)
  const endsLine = !slice.content.lastChild!.childCount
  if (slice.openEnd && (endsLine || $to.parentOffset < $to.parent.content.size)) {
    const $end = tr.doc.resolve(tr.mapping.slice(stepsBefore).map($to.pos))
    // A blank line is replaced as a whole, which leaves `$end` behind the last paragraph.
    setFormat(Selection.near($end, -1).$to.before(), $to.parent)
  }
  return true

  function setFormat(position: number, { attrs: { wrapper, ...attrs } }: Node) {
    for (const [name, value] of Object.entries({ ...attrs, source: null }))
      tr.setNodeAttribute(position, name, value)
  }
}

export function flatten(node: Node): Node[] {
  return node.type.spec.tableRole ? node.children.flatMap(flatten) : [node]
}
