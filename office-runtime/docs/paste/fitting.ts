/** Makes what is pasted or dropped fit into its place: its look, and what can stand there. */
import { undo } from '@tiptap/pm/history'
import { type Attrs, Fragment, type Node, type ResolvedPos, Slice } from '@tiptap/pm/model'
import { EditorState } from '@tiptap/pm/state'
import { findTable } from '@tiptap/pm/tables'
import { isFloating } from '../edit/floating'
import { outsideLists, selectedParagraphs, selectedRun } from '../edit/formatting'
import { linkOf, runOfParagraph } from '../edit/new-text'
import { lookInPlaceOf } from '../edit/prompts'
import { keepsColumns } from '../edit/rules'
import { type Formats, stated } from '../format/properties'
import type { WordFile } from '../model'
import { runOf, wrapperOf } from '../schema'

/** A piece of this file that is moved or copied, one of another Word file, or anything else. */
export type Source = 'move' | 'copy' | 'file' | 'foreign'
export type Place = Pick<EditorState, 'doc' | 'selection' | 'storedMarks'>

export const HEADING = /^(heading \d|title|subtitle)$/i
/** These have signs in the place of letters, such as ticks. */
const SIGNS = /^(Symbol|Webdings|Wingdings)/i

const isHeading = ({ styles }: WordFile, { attrs }: Node) =>
  HEADING.test(styles.find('paragraph', attrs.style)?.name ?? '')

/** Its first and last lines run into those that they come between. */
export function openSlice(nodes: readonly Node[]): Slice {
  const [start, end] = [nodes[0], nodes.at(-1)].map(node => Number(!!node?.isTextblock))
  return new Slice(Fragment.from(nodes), start!, end!)
}

type Look = (own: Formats) => Formats

/**
 * Lines of Word files come as they are, with the font of their place if they have none of their own. Words have that in any case. Text
 * from elsewhere looks as if it were typed there, but for what makes its words stand out. What must exist only once comes along only
 * if it is moved or has been cut.
 */
export function fitIn(file: WordFile, place: Place, slice: Slice, source: Source): Slice {
  const { body, numbering } = file
  const { $from, empty } = place.selection
  const blocks = withoutTables(file, $from, slice)
  const [only, more] = blocks
  const isWords = !more && !!only?.isTextblock
  const isForeign = source === 'foreign'
  const isFromHere = source === 'move' || source === 'copy'
  const present = source === 'move' ? undefined : contentOf(place.doc)
  const around = $from.marks().filter(mark => mark.type.name !== 'run')
  const replaced = empty ? [] : ($from.nodeAfter?.marks ?? [])
  const isInField = [...around, ...replaced].some(mark => mark.type.name === 'control')
  const typed = lookOfTyped(file, place)
  const { line, run } =
    isFromHere || isWords ? { line: $from.parent, run: typed } : lineBeside(file, place, typed)
  const likeWords: Look = own => {
    const { font, eastAsianFont, size } = typed
    if (isForeign) return { ...typed, ...stated(own) }
    return SIGNS.test(own.font) ? own : { ...own, font, eastAsianFont, size }
  }
  const likeLines: Look = own => {
    const { font, eastAsianFont, size, color, properties } = run
    return isFromHere ? own : { font, eastAsianFont, size, color, properties, ...stated(own) }
  }
  const hasPoints = blocks.some(node => node.attrs.list)
  const wrapper = $from.parent.isTextblock ? wrapperOf($from.parent) : null
  const nodes = blocks.flatMap((node, index) => {
    const goesOn = !index && $from.parentOffset > 0 && !isFromHere
    return fit(node, wrapper, isWords || goesOn ? likeWords : likeLines)
  })
  return openSlice(nodes)

  function fit(node: Node, wrapper: number | null, look: Look, isInCell = false): Node[] {
    const isPresent = !!present?.objects.has(node.attrs.id)
    if (isPresent && body.objects[node.attrs.id]?.isUnique) return []
    if (node.isInline) {
      // What floats beside a line stays there when words of it are copied or cut.
      const stays = isWords && (isPresent || !present) && isFloating(body, node)
      return stays ? [] : [fitWords(node, look)]
    }
    const { attrs, type, isTextblock } = node
    const isCell = isInCell || type.name === 'tableCell'
    const hasOwnLook = isTextblock && !isWords && isHeading(file, node)
    const isLikeLine = isForeign && isTextblock && !hasOwnLook && !isInCell
    const formats = isLikeLine ? formatsLikeLine(attrs) : attrs
    const inner: Look = hasOwnLook ? own => own : look
    const content = node.children.flatMap(one => fit(one, null, inner, isCell))
    return [type.create({ ...formats, source: null, wrapper }, content)]
  }

  function formatsLikeLine({ properties, ...own }: Attrs): Attrs {
    const isBetweenPoints = hasPoints && !own.list
    const outside = isBetweenPoints && outsideLists(numbering, line.attrs)
    return { ...line.attrs, ...outside, ...stated(own) }
  }

  function fitWords(node: Node, look: Look): Node {
    const [run, id] = [runOf(node), wrapperOf(node)]
    const own = body.wrappers[id ?? -1]
    const isLink = own?.node.name === 'w:hyperlink' && own.parent === null
    const keepsOwn = own && (isLink ? !isInField : !present?.wrappers.has(id))
    const marks = keepsOwn ? node.marks : around
    if (!run) return node.mark(marks)
    // A form's field takes a link as words.
    const formats = { ...run.attrs, ...(isLink && isInField && { color: null, underline: null }) }
    return node.mark(run.type.create(look(formats)).addToSet(marks))
  }
}

/** Tables come as lines where they can't stand: in another one, and if only words or a part of them were copied. */
function withoutTables({ body }: WordFile, $place: ResolvedPos, { content, openStart }: Slice) {
  const isWithinCell = content.childCount === 1 && openStart > 1
  const canStay = (node: Node) => !isWithinCell && !findTable($place) && keepsColumns(body, node)
  return content.content.flatMap(node =>
    node.type.name === 'table' && canStay(node) ? [node] : linesOf(node),
  )
}

export const linesOf = (node: Node): Node[] =>
  node.type.spec.tableRole ? node.children.flatMap(linesOf) : [node]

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

function lookOfTyped(file: WordFile, place: Place): Formats {
  const { $from, empty } = place.selection
  const inField = !empty && $from.nodeAfter && lookInPlaceOf(file, $from.parent, $from.nodeAfter)
  return inField ? inField.attrs : selectedRun(file, place)
}

/** Lines look like those that they replace. If these are headlines, they look like the ordinary text beside them. */
function lineBeside(file: WordFile, place: Place, typed: Formats): { line: Node; run: Formats } {
  const { doc, selection } = place
  const { $from } = selection
  const { parent } = $from
  if (findTable($from)) return { line: parent, run: typed }
  const own = selectedParagraphs(place).map(({ node }) => node)
  const index = $from.index(0)
  const [above, below] = [doc.children.slice(0, index), doc.children.slice(index)]
  // Behind a label with a bold name, the label is ordinary text.
  const nearest = [...deletedLines(place), ...own, ...above.slice(-1), ...below]
  for (const line of [...nearest, ...above.reverse()]) {
    const { attrs, childCount, isTextblock } = line
    if (!isTextblock || isHeading(file, line) || attrs.align === 'center') continue
    if (attrs.align === 'right' && (own[1] || line !== own[0])) continue
    if (file.numbering.itemOf(attrs) && !own.includes(line)) continue
    // Its first words can be a link, or red.
    const texts = line.children.filter(node => node.isText && !linkOf(node))
    const runs = texts
      .sort((one, other) => other.nodeSize - one.nodeSize)
      .flatMap(node => runOf(node)?.attrs ?? [])
    const run = (line === parent && !childCount ? [typed] : runs).find(({ bold }) => !bold)
    if (run) return { line, run }
  }
  const line = doc.type.schema.node('paragraph')
  return { line, run: runOfParagraph(file.body, line).attrs }
}

/** Those of a text that has just been deleted as a whole, the longest first. An undo would bring them back. */
function deletedLines(place: Place): Node[] {
  const lines: Node[] = []
  if (place instanceof EditorState && !place.doc.textContent && place.doc.childCount === 1)
    undo(place, ({ doc }) => lines.push(...doc.children))
  return lines.sort((one, other) => other.nodeSize - one.nodeSize)
}
