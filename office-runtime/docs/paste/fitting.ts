/** Gives what is pasted the look of its place: words within a line, or whole lines. */
import { Fragment, type Node } from '@tiptap/pm/model'
import type { EditorState } from '@tiptap/pm/state'
import { findTable } from '@tiptap/pm/tables'
import { outsideLists, selectedParagraphs, selectedRun } from '../edit/formatting'
import { linkOf, runOfParagraph } from '../edit/new-text'
import { lookInPlaceOf } from '../edit/prompts'
import { type Formats, stated } from '../format/properties'
import type { WordFile } from '../model'
import { runOf } from '../schema'
import { allowedAt } from './allowed'

/** A piece of this file, one of another Word file, or anything else. */
export type Source = 'copy' | 'file' | 'foreign'
export type Place = Pick<EditorState, 'doc' | 'selection' | 'storedMarks'>

const HEADING = /^(heading \d|title|subtitle)$/i
/** These have signs in the place of letters, such as ticks. */
const SIGNS = /^(Symbol|Webdings|Wingdings)/i

export const isHeading = ({ styles }: WordFile, { attrs }: Node) =>
  HEADING.test(styles.find('paragraph', attrs.style)?.name ?? '')

/** `deleted` are the lines of a text that has just been deleted as a whole. */
export function fitIn(
  file: WordFile,
  place: Place,
  pasted: readonly Node[],
  source: Source,
  deleted: readonly Node[] = [],
): Node[] {
  const all = allowedAt(file, place.selection, pasted)
  const [only, more] = all
  const isWords = !more && !!only?.isTextblock
  if (isWords) return [fitWords(file, place, only, source)]
  return source === 'copy' ? all : fitLines(file, place, all, source, deleted)
}

/**
 * Words have the font and size of their line. Those from elsewhere look as if they were typed there, but for what makes them
 * stand out.
 */
function fitWords(file: WordFile, place: Place, words: Node, source: Source): Node {
  const typed = lookOfTyped(file, place)
  const { font, eastAsianFont, size } = typed
  return withLook(words, own => {
    if (source === 'foreign') return { ...typed, ...stated(own) }
    return SIGNS.test(own.font) ? own : { ...own, font, eastAsianFont, size }
  })
}

/** Lines of Word files come as they are, and others look like the ordinary text of their place. */
function fitLines(
  file: WordFile,
  place: Place,
  lines: Node[],
  source: Source,
  deleted: readonly Node[],
): Node[] {
  const { $from } = place.selection
  const { line, run } = lineBeside(file, place, deleted)
  const { font, eastAsianFont, size, color, properties } = run
  const hasPoints = lines.some(node => node.attrs.list)
  return lines.map((node, index) => {
    if (!index && $from.parentOffset && node.isTextblock) return fitWords(file, place, node, source)
    if (isHeading(file, node)) return node
    const fitted = withLook(node, own => ({
      ...{ font, eastAsianFont, size, color, properties },
      ...stated(own),
    }))
    if (source === 'file' || !node.isTextblock) return fitted
    const outside = hasPoints && !node.attrs.list && outsideLists(file.numbering, line.attrs)
    const attrs = { ...line.attrs, source: null, ...outside, ...stated(node.attrs) }
    return node.type.create(attrs, fitted.content)
  })
}

function withLook(node: Node, look: (own: Formats) => Formats): Node {
  if (!node.isInline) return node.copy(Fragment.from(node.children.map(one => withLook(one, look))))
  const run = runOf(node)
  return run ? node.mark(run.type.create(look(run.attrs)).addToSet(node.marks)) : node
}

function lookOfTyped(file: WordFile, place: Place): Formats {
  const { $from, empty } = place.selection
  const inField = !empty && $from.nodeAfter && lookInPlaceOf(file, $from.parent, $from.nodeAfter)
  return inField ? inField.attrs : selectedRun(file, place)
}

/** Lines look like those that they replace. If these are headlines, they look like the ordinary text beside them. */
function lineBeside(
  file: WordFile,
  place: Place,
  deleted: readonly Node[],
): { line: Node; run: Formats } {
  const { doc, selection } = place
  const { $from } = selection
  const { parent } = $from
  const typed = lookOfTyped(file, place)
  if (findTable($from)) return { line: parent, run: typed }
  const own = selectedParagraphs(place).map(({ node }) => node)
  const index = $from.index(0)
  const [above, below] = [doc.children.slice(0, index), doc.children.slice(index)]
  // Behind a label with a bold name, the label is ordinary text.
  const nearest = [...deleted, ...own, ...above.slice(-1), ...below]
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
