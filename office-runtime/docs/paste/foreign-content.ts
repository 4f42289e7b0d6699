/** Makes content of the file out of text from elsewhere. */
import { type Attrs, Fragment, type Node, type ResolvedPos, Slice } from '@tiptap/pm/model'
import { findTable } from '@tiptap/pm/tables'
import { NAMESPACES } from '../../package/namespaces'
import { child, parseXml } from '../../package/xml'
import { alignmentInFile, changeProperties, outsideLists } from '../edit/formatting'
import { type Formats, LAYOUT } from '../format/properties'
import { isGap } from '../grid'
import type { Story, WordFile } from '../model'
import { chooseLists } from './foreign-lists'
import { chooseLooks, isAside, type Looks, type Place, placeBetween } from './foreign-looks'
import type { ForeignParagraph, ForeignRun, HeadingOf } from './foreign-paragraph'
import { addPicture } from './new-picture'
import { newTable } from './new-table'

const LINK_LOOK = { color: '#0563C1', underline: true }
/** Of lines in new cells. The usual spacing of a file's text would leave a gap below each. */
const SINGLE = { 'w:after': '0', 'w:line': '240', 'w:lineRule': 'auto' }

/** No address, date or signature has so many letters in a line. */
const LONG_LINE = /.{100}/
/** The letters of Hebrew, Arabic and a few rarer scripts. */
const RIGHT_TO_LEFT = /[\u0590-\u08ff]/

/** It replaces what stands between the two places, or the text around `$deleted`, of which only an empty line is left. */
export function fromForeign(
  file: WordFile,
  $from: ResolvedPos,
  paragraphs: ForeignParagraph[],
  $to = $from,
  $deleted?: ResolvedPos,
): Slice {
  const { schema } = $from.doc.type
  const place = placeBetween(file, $from, $to)
  const { host } = place
  const headingOf: HeadingOf = ({ heading }) =>
    heading && paragraphs.length > 1 ? file.styles.named(`heading ${heading}`)?.id : undefined
  const looks = chooseLooks(file, place, paragraphs, paragraphs.some(headingOf), $deleted)
  const listOf = chooseLists(file, place, paragraphs, headingOf)
  const propertiesOf = chooseLayouts(file, place, looks)
  const sideOf = chooseSides(file, place, paragraphs)
  // Text that begins with an ordinary line goes on in the list of its place: a clause can have points below it. But if its points go
  // on there, it comes from such a list.
  const first = paragraphs.find(one => !headingOf(one) && (one.signed || wordsOf(one).trim()))
  const listOfPlace = file.numbering.itemOf(host.attrs)?.list
  const bringsPoints =
    !!(first?.list ?? first?.signed) ||
    (!!listOfPlace && paragraphs.some(one => listOf(one)?.list === listOfPlace))
  const marks = $from.marks()
  // A form's field takes a link as words.
  const replaced = $to.pos > $from.pos ? $from.nodeAfter : null
  const isInField = [...marks, ...(replaced?.marks ?? [])].some(one => one.type.name === 'control')
  const links = new Map<string, number>()
  const nodes = paragraphs.flatMap((one, index) => write(one, index, host.attrs.wrapper))
  const openness = (node: Node | undefined) => Number(!!node?.isTextblock)
  return new Slice(Fragment.from(nodes), openness(nodes[0]), openness(nodes.at(-1)))

  function write(
    paragraph: ForeignParagraph,
    index: number,
    wrapper: number | null,
    isInNewCell = false,
  ): Node[] {
    const { runs, table } = paragraph
    if (table) {
      const empty = findTable($from) ? undefined : newTable(file, schema, table)
      const inCells = table.cells.map(cell => cell.flatMap(one => write(one, 1, null, !!empty)))
      return empty ? [fillTable(empty, inCells, wrapper)] : inCells.flat()
    }
    const { attrs: around, run } = index === 0 && $from.parentOffset > 0 ? looks.line : looks.others
    const style = headingOf(paragraph)
    const isBetweenPoints = bringsPoints && paragraph.list === null && !style
    const attrs = isBetweenPoints ? outsidePoints(file, around, paragraph) : around
    const ofPlace: Attrs = style
      ? { style, properties: null }
      : { ...attrs, ...(isInNewCell && outsideLists(file.numbering, attrs)), source: null }
    const letters = Math.max(...runs.map(({ formats }) => formats.size ?? run.attrs.size))
    const own = {
      ...((index > 0 || paragraphs.length > 1) && sideOf(paragraph, attrs)),
      ...listOf(paragraph),
      properties: propertiesOf(paragraph, ofPlace.properties, letters, isInNewCell),
      wrapper,
    }
    const look = { ...(!style && run.attrs), ...looks.partial }
    const content = runs.flatMap(one => writeRun(one, look))
    return [host.type.create({ ...ofPlace, ...own }, content)]
  }

  function writeRun({ text, picture, formats, ...run }: ForeignRun, look: Formats): Node[] {
    const address = isInField ? undefined : run.address
    const around = address ? schema.mark('wrapper', { id: linkTo(address) }).addToSet(marks) : marks
    const ofWords = { ...look, ...(address && LINK_LOOK), ...formats }
    const all = schema.mark('run', ofWords).addToSet(around)
    if (picture) return [schema.node('object', { id: addPicture(file, picture) }).mark(all)]
    const parts = text.split(/(\n)/).filter(Boolean)
    return parts.map(part =>
      part === '\n' ? schema.node('hardBreak').mark(all) : schema.text(part, all),
    )
  }

  /** One for all words of a link. */
  function linkTo(address: string) {
    const id = links.get(address) ?? addLink(file, address)
    links.set(address, id)
    return id
  }
}

/**
 * The lines for answers below copied questions, and the paragraph behind copied points, are ordinary text in a list, too. As points
 * of it, they would change all later numbers.
 */
function outsidePoints(file: WordFile, attrs: Attrs, { layout }: ForeignParagraph): Attrs {
  if (!file.numbering.itemOf(attrs)) return attrs
  const ofPlace = LAYOUT.read(file.body.paragraphProperties[attrs.properties])
  const indent = file.isStrict ? null : layout?.['w:ind']
  const properties = layOut(file.body, attrs.properties, { ...ofPlace, 'w:ind': indent })
  return { ...attrs, style: null, list: null, level: null, properties }
}

/**
 * Common lines look like their place: an address stands at the right, and a few dishes in the middle of a menu. Beside a date or a
 * closing at the right and below a title in the middle, lists, tables and the text of a letter don't.
 */
function chooseSides(file: WordFile, { $from }: Place, paragraphs: ForeignParagraph[]) {
  // Cells are many, and what is pasted into one looks like the rest of it.
  if (findTable($from)) return ({ align }: ForeignParagraph) => align && { align }
  // A letter with its date at the right tells where its other lines stand.
  const hasSides = paragraphs.some(({ align }) => isAside(align))
  const isLetter = paragraphs.some(one => one.list || one.table || LONG_LINE.test(wordsOf(one)))
  // In many Hebrew and Arabic files, all lines are at the right by their alignment alone.
  const isRightToLeft = () =>
    [$from.doc.textContent, ...paragraphs.map(wordsOf)].some(words => RIGHT_TO_LEFT.test(words))
  const isText = isLetter && !isRightToLeft()
  // On a poster or a menu, most lines are in the middle. A title and its date are only two.
  const isLine = (node: Node) => node.isTextblock && node.childCount > 0
  const isCentred = ({ attrs }: Node) => attrs.align === 'center'
  const { children } = $from.doc
  const lines = children.filter(isLine)
  const inMiddle = lines.filter(isCentred)
  // Below the lines of an invitation, there can be long directions.
  const above = children.slice(0, $from.index(0)).filter(isLine).length
  const nearest = lines.slice(Math.max(above - 2, 0), above + 2)
  const isPoster =
    nearest.filter(isCentred).length > 2 ||
    (inMiddle.length > 2 && Fragment.from(inMiddle).size > Fragment.from(lines).size / 2)

  return ({ align }: ForeignParagraph, attrs: Attrs) => {
    // In justified or Arabic text lines look like the rest.
    const isLikeRest = alignmentInFile(file, attrs, 'left') !== 'left'
    const isOfPlace = (isPoster && attrs.align === 'center') || file.numbering.itemOf(attrs)
    const keepsSide = hasSides || (isText && !isOfPlace)
    const isLeft = align === null && keepsSide && isAside(attrs.align) && !isLikeRest
    return (align || isLeft) && { align }
  }
}

const wordsOf = ({ runs, table }: ForeignParagraph): string =>
  table ? table.cells.flat().map(wordsOf).join('') : runs.map(({ text }) => text).join('')

/** On a blank line that has neither of its own, lines keep their indent and spacing. An empty file's style doesn't count. */
function chooseLayouts(file: WordFile, place: Place, { others, isLikeText }: Looks) {
  const { isBlank, hasText } = place
  const styles = hasText ? file.styles.chain('paragraph', others.attrs.style) : []
  const own = file.body.paragraphProperties[others.attrs.properties]
  const isLaidOut = [own, ...styles.map(style => child(style, 'w:pPr'))].some(
    one => child(one, 'w:ind') ?? child(one, 'w:spacing'),
  )
  const keepsOwn = isBlank && !isLikeText && !isLaidOut && !file.isStrict
  // Among lines with the usual gaps, others without any would run together.
  const hasGaps = hasText && !!child(file.styles.defaultParagraph, 'w:spacing')

  /** Returns the index of its properties, which are otherwise those of its place. */
  return (
    { layout }: ForeignParagraph,
    ofPlace: number | null,
    letters: number,
    isInNewCell: boolean,
  ) => {
    const ofSource = layout?.['w:spacing']
    const spacing = isLowerThan(ofSource, letters) ? null : ofSource
    const inCell = { ...(!file.isStrict && layout), 'w:spacing': spacing ?? SINGLE }
    if (isInNewCell) return layOut(file.body, ofPlace, inCell)
    if (!keepsOwn) return ofPlace
    return layOut(file.body, ofPlace, { ...layout, 'w:spacing': hasGaps ? null : spacing })
  }
}

/** Word cuts the tops off letters that are taller than an exact line. */
const isLowerThan = (spacing: Formats | null | undefined, points: number) =>
  spacing?.['w:lineRule'] === 'exact' && Number(spacing['w:line']) / 20 < points

function fillTable(table: Node, cells: Node[][], wrapper: number | null): Node {
  const left = cells.values()
  const fill = (cell: Node) => {
    const content = isGap(cell) ? [] : (left.next().value ?? [])
    return cell.copy(content.at(-1)?.isTextblock ? Fragment.from(content) : cell.content)
  }
  const rows = table.children.map(row => row.copy(Fragment.from(row.children.map(fill))))
  return table.type.create({ ...table.attrs, wrapper }, rows)
}

/** Returns the index of the paragraph's properties with this indent and spacing. */
function layOut(
  story: Story,
  properties: number | null,
  { 'w:ind': indent = null, 'w:spacing': spacing = null }: Formats = {},
) {
  const source = story.paragraphProperties[properties ?? -1]
  const layout = { 'w:ind': indent, 'w:spacing': spacing }
  if (!LAYOUT.changed(source, layout).length) return properties
  return changeProperties(story, properties, LAYOUT.write(source, layout))
}

/** Returns the new wrapper's index. */
function addLink({ body, isStrict, pastedLinks }: WordFile, address: string): number {
  // The next save writes it under this id, which must be none that the file has.
  const id = `link-${crypto.randomUUID()}`
  pastedLinks.set(id, address)
  const namespace = NAMESPACES.r![Number(isStrict)]
  const [open, close] = [`<w:hyperlink xmlns:r="${namespace}" r:id="${id}">`, '</w:hyperlink>']
  const node = parseXml(open + close)
  return (
    body.wrappers.push({ node, level: 'inline', parent: null, open, close, isLocked: false }) - 1
  )
}
