/** Turns what is pasted or dropped into content that the file can hold. */
import {
  type Attrs,
  Fragment,
  type Mark,
  type Node,
  type ResolvedPos,
  Slice,
} from '@tiptap/pm/model'
import { Selection, TextSelection, type Transaction } from '@tiptap/pm/state'
import { CellSelection, cellAround, findTable, TableMap } from '@tiptap/pm/tables'
import { NAMESPACES } from '../../package/namespaces'
import { child, parseXml } from '../../package/xml'
import { isNewList } from '../format/numbering'
import { type Formats, LAYOUT } from '../format/properties'
import { val } from '../format/values'
import { isGap } from '../grid'
import type { Story, WordFile } from '../model'
import { runOf, wrapperOf } from '../schema'
import { isFloating } from './floating'
import { alignmentInFile, changeProperties, outsideLists } from './formatting'
import { addPicture, type ForeignPicture } from './new-picture'
import { newTable, type TableForm } from './new-table'
import { linkOf, runOfParagraph } from './new-text'
import { lookInPlaceOf } from './prompts'
import { keepsColumns } from './rules'
import { insertRows } from './structure'

const LINK_LOOK = { color: '#0563C1', underline: true }
const EMPHASES = ['bold', 'italic', 'underline', 'strike', 'script', 'highlight']
const HEADING = /^(heading \d|title|subtitle)$/i
/** Of lines in new cells. The usual spacing of a file's text would leave a gap below each. */
const SINGLE = { 'w:after': '0', 'w:line': '240', 'w:lineRule': 'auto' }

/** In the middle or at the right, as dates and titles are. */
export const isAside = (align: unknown) => align === 'center' || align === 'right'

/** Text from elsewhere: nothing of it is kept but its words, pictures, links, tables and these formats. */
export interface ForeignParagraph {
  heading?: number
  list?: string
  level?: number
  /** Null for a common line of a Word file; undefined where the source doesn't tell. */
  align?: string | null
  /** The indent and spacing that it has in a Word file. */
  layout?: Formats
  /** Stands here in place of the paragraph, with the content of its cells in their order. */
  table?: TableForm & { cells: ForeignParagraph[][] }
  /** A line feed is a line break. */
  runs: { text: string; picture?: ForeignPicture; address?: string; formats: Formats }[]
}

/**
 * Makes content of foreign text. It looks like the text at `$place`, but whole paragraphs that replace a heading or a bold
 * label with the text behind it, up to `$end`, look like that text.
 */
export function fromForeign(
  file: WordFile,
  $place: ResolvedPos,
  paragraphs: ForeignParagraph[],
  $end = $place,
): Slice {
  const { schema } = $place.doc.type
  const host = $place.parent.isTextblock ? $place.parent : schema.node('paragraph')
  const marks = $place.marks()
  const links = new Map<string, number>()
  const isLines = paragraphs.length > 1 || !!paragraphs[0]?.table
  const replaced = $end.pos > $place.pos ? $place.nodeAfter : null
  const isHeading = HEADING.test(file.styles.find('paragraph', host.attrs.style)?.name ?? '')
  const isAtStart =
    $place.parentOffset === 0 && $place.depth === 1 && !file.numbering.itemOf(host.attrs)
  const mark = runOfParagraph(file.body, host)
  // Enter makes the line below a bold one bold, too. Text from elsewhere knows itself what is bold.
  const isNewLine = isAtStart && !isHeading && !host.childCount && host.attrs.source === null
  const emphases = ['bold', 'italic', 'underline'].filter(name => isNewLine && mark.attrs[name])
  const inField = replaced && $end.sameParent($place) && lookInPlaceOf(file, host, replaced)
  const run =
    inField ||
    (!isLines && lookOfWords(file, $place, $end)) ||
    marks.find(mark => mark.type.name === 'run') ||
    mark.type.create({ ...mark.attrs, ...Object.fromEntries(emphases.map(name => [name, null])) })
  // Where only some of the words are bold, they would no longer stand out in bold text.
  const words = paragraphs.flatMap(({ runs }) => runs.filter(({ text }) => text.trim()))
  const isPartial = (name: string) =>
    words.some(({ formats }) => formats[name]) && !words.every(({ formats }) => formats[name])
  const partial = Object.fromEntries(EMPHASES.filter(isPartial).map(name => [name, null]))
  // A form's field takes a link as words.
  const isInField = [...marks, ...(replaced?.marks ?? [])].some(one => one.type.name === 'control')
  const line = { attrs: host.attrs, run }
  // Before a heading or a bold line, lines look like the text below it. What replaces or fills a heading is one.
  const isBefore = (isHeading || isAtStart) && host.childCount > 0 && $place.pos === $end.pos
  const headingOf = ({ heading }: ForeignParagraph) =>
    heading && paragraphs.length > 1 ? file.styles.named(`heading ${heading}`)?.id : undefined
  // A chapter brings its heading, so the others of its lines are none, also where it replaces only a heading and a list.
  const isChapter = isHeading && paragraphs.some(headingOf)
  const $last = isBefore || isChapter ? $place.doc.resolve($place.doc.content.size) : $end
  const ordinary = schema.node('paragraph')
  const { plain, aside = line } = isLines ? plainLook(file, $place, $last) : {}
  const rest = isChapter
    ? { attrs: ordinary.attrs, run: runOfParagraph(file.body, ordinary) }
    : aside
  const text = inField && !isHeading ? line : (plain ?? rest)
  // On a blank line that has neither of its own, lines keep their indent and spacing. An empty file's style doesn't count.
  const isBlank = isAtStart && !isHeading && !host.childCount && !plain
  const { doc } = $place
  const hasText = !!doc.textBetween(0, $place.pos) || !!doc.textBetween($end.pos, doc.content.size)
  const styles = hasText ? file.styles.chain('paragraph', host.attrs.style) : []
  const ofHost = file.body.paragraphProperties[host.attrs.properties]
  const isLaidOut = [ofHost, ...styles.map(style => child(style, 'w:pPr'))].some(
    one => child(one, 'w:ind') ?? child(one, 'w:spacing'),
  )
  const keepsLayout = isBlank && !isLaidOut && !file.isStrict
  // Among lines with the usual gaps, others without any would run together.
  const hasGaps = hasText && !!child(file.styles.defaultParagraph, 'w:spacing')
  // Chapters keep their numbers, and the clauses below them theirs, only in an empty file that doesn't number its own.
  const chapters = paragraphs.filter(headingOf)
  const chapterLists = new Set(chapters.map(({ list }) => list).filter(Boolean))
  const isNumbered = (one: ForeignParagraph) =>
    !!file.numbering.itemOf({ ...ordinary.attrs, style: headingOf(one) })
  const keepsChapters = !hasText && !chapters.some(isNumbered)
  // A letter with its date at the right tells where its lines stand. A few dishes for a centred menu don't.
  const hasSides = paragraphs.some(({ align }) => isAside(align))
  const nodes = paragraphs.flatMap((one, index) => write(one, index, host.attrs.wrapper))
  const openness = (node: Node | undefined) => Number(!!node?.isTextblock)
  return new Slice(Fragment.from(nodes), openness(nodes[0]), openness(nodes.at(-1)))

  function write(
    paragraph: ForeignParagraph,
    index: number,
    wrapper: number | null,
    isInNewCell = false,
  ): Node[] {
    const { list, level = 0, align, layout, runs, table } = paragraph
    if (table) {
      const empty = findTable($place) ? undefined : newTable(file, schema, table)
      const inCells = table.cells.map(cell => cell.flatMap(one => write(one, 1, null, !!empty)))
      return empty ? [fillTable(empty, inCells, wrapper)] : inCells.flat()
    }
    const { attrs, run } = index === 0 && $place.parentOffset > 0 ? line : text
    const style = headingOf(paragraph)
    const noItem = isInNewCell && outsideLists(file.numbering, attrs)
    // In justified or Arabic text and in cells lines look like the rest.
    const isLikeRest = findTable($place) || alignmentInFile(file, attrs, 'left') !== 'left'
    const isLeft = align === null && hasSides && isAside(attrs.align) && !isLikeRest
    const isAligned = align || isLeft
    const aligned = isAligned && (index > 0 || paragraphs.length > 1) && { align }
    const ofPlace = style ? null : attrs.properties
    const around = LAYOUT.read(file.body.paragraphProperties[ofPlace])
    const sizes = runs.map(({ formats }) => formats.size ?? run.attrs.size)
    const ofSource = layout?.['w:spacing']
    const spacing = isLowerThan(ofSource, Math.max(...sizes)) ? null : ofSource
    const inCell = { ...(!file.isStrict && layout), 'w:spacing': spacing ?? SINGLE }
    const ownLayout = keepsLayout ? { ...layout, 'w:spacing': hasGaps ? null : spacing } : around
    const properties = layOut(file.body, ofPlace, isInNewCell ? inCell : ownLayout)
    const own = style
      ? { style, ...aligned, wrapper, properties }
      : { ...attrs, ...aligned, ...noItem, wrapper, properties, source: null }
    const content = runs.flatMap(({ text, picture, formats, ...one }) => {
      const address = isInField ? undefined : one.address
      const look = { ...(!style && run.attrs), ...partial, ...(address && LINK_LOOK), ...formats }
      const around = address
        ? schema.mark('wrapper', { id: linkTo(address) }).addToSet(marks)
        : marks
      const all = run.type.create(look).addToSet(around)
      if (picture) return schema.node('object', { id: addPicture(file, picture) }).mark(all)
      const parts = text.split(/(\n)/).filter(Boolean)
      return parts.map(part =>
        part === '\n' ? schema.node('hardBreak').mark(all) : schema.text(part, all),
      )
    })
    const isOfChapters = !keepsChapters && chapterLists.has(list)
    const ownList = isOfChapters ? !style && list!.replace(/.*-/, 'ordered-') : list
    return [host.type.create(ownList ? { ...own, list: ownList, level } : own, content)]
  }

  /** One for all words of a link. */
  function linkTo(address: string) {
    const id = links.get(address) ?? addLink(file, address)
    links.set(address, id)
    return id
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

/**
 * Words that replace others look like them, as when they are typed, but not as a link or the pale prompt of a form. Where only
 * some of those stand out, such as a bold label, the new ones look like the rest.
 */
function lookOfWords({ body }: WordFile, $from: ResolvedPos, $to: ResolvedPos): Mark | undefined {
  const end = $to.sameParent($from) ? $to.parentOffset : undefined
  const replaced = $from.parent.cut($from.parentOffset, end)
  const [first, ...others] = replaced.children.filter(node => node.isText)
  if (!first) return
  // The comma behind a bold word isn't bold, but is often replaced with it. So is the small print behind a title or a sum.
  const sizeOf = (node: Node) => runOf(node)?.attrs.size
  const isLike = (node: Node) => /[\p{L}\p{N}_]/u.test(node.text!) && sizeOf(node) === sizeOf(first)
  const words = [first, ...others.filter(isLike)]
  const isPrompt = (node: Node) => !!body.wrappers[wrapperOf(node) ?? -1]?.prompt
  const countEmphases = ({ attrs }: Mark) =>
    [
      ...EMPHASES.map(name => attrs[name]),
      ![null, '#000000'].includes(attrs.color),
      child(body.runProperties[attrs.properties], 'w:rStyle'),
    ].filter(Boolean).length
  const [plainest] = words
    .flatMap(node => (linkOf(node) || isPrompt(node) ? [] : (runOf(node) ?? [])))
    .sort((one, other) => countEmphases(one) - countEmphases(other))
  if (!plainest) return
  const isShared = (name: string) => words.every(node => runOf(node)?.attrs[name])
  const partial = EMPHASES.filter(name => plainest.attrs[name] && !isShared(name))
  const plain = Object.fromEntries(partial.map(name => [name, null]))
  return plainest.type.create({ ...plainest.attrs, ...plain })
}

/**
 * That of the first text between these places which is no heading, no link and not bold, and that of the first date at the
 * right or caption before it. The letter before comes first: what goes on in a plain line isn't red because a red word is
 * replaced.
 */
function plainLook({ styles, numbering }: WordFile, $from: ResolvedPos, $to: ResolvedPos) {
  let plain: { attrs: Attrs; run: Mark } | undefined
  let aside: typeof plain
  $from.doc.nodesBetween($from.pos - 1, $to.pos, (node, position, parent) => {
    if (plain || (node.type.name === 'table' && position > $from.pos)) return false
    const run = node.isText && runOf(node)
    if (!run || run.attrs.bold || linkOf(node) || !parent) return true
    const name = styles.find('paragraph', parent.attrs.style)?.name ?? ''
    const isOther = parent !== $from.parent
    if (HEADING.test(name) || (isOther && numbering.itemOf(parent.attrs))) return false
    const { align } = parent.attrs
    const look = { attrs: parent.attrs, run }
    const isCaption = isOther && /^caption$/i.test(name)
    if (isCaption || (isAside(align) && align !== $from.parent.attrs.align)) aside ??= look
    else plain = look
    return false
  })
  return { plain, aside }
}

/**
 * A piece of this very document. What must exist only once comes along only if it is being moved or has been cut,
 * and a part of a table comes as its paragraphs, unless other text was copied with all of its columns.
 */
export function fromOwn(
  { body }: WordFile,
  $place: ResolvedPos,
  slice: Slice,
  isMove: boolean,
): Slice {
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
  if (words.length) blocks[0] = only!.copy(Fragment.from(words))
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

/** What a cell gets in place of its text, which lies between these places. */
type Filling = ($from: ResolvedPos, $to: ResolvedPos) => Fragment

const isSingle = ({ colspan, rowspan }: Attrs) => colspan === 1 && rowspan === 1

/** The ways in which a piece of this document can go into cells, the best one first. Text only goes into selected ones. */
export function fillingsOfOwn(
  file: WordFile,
  { content, openStart }: Slice,
  selected: number,
): Filling[][][] {
  const [only, more] = content.content
  const copied = only?.type.name === 'table' && !more ? only.children : content.content
  // What is copied within a cell comes with its table.
  const nodes = openStart > 2 ? copied.flatMap(flatten) : copied
  if (nodes.every(node => node.type.name === 'tableRow')) {
    if (nodes.some(row => row.children.some(cell => !isSingle(cell.attrs) || isGap(cell))))
      return []
    const fill =
      (cell: Node): Filling =>
      $from =>
        fromOwn(file, $from, new Slice(cell.content, 0, 0), false).content
    return [nodes.map(row => row.children.map(fill))]
  }
  if (!selected || !nodes.every(node => node.isTextblock)) return []
  return fillingsOfLines(
    nodes,
    selected,
    lines => $from =>
      inLineOf($from, fromOwn(file, $from, new Slice(Fragment.from(lines), 1, 1), false)),
  )
}

/** The same for text and cells from elsewhere. */
export function fillingsOfForeign(
  file: WordFile,
  paragraphs: ForeignParagraph[],
  selected: number,
): Filling[][][] {
  const fill =
    (content: ForeignParagraph[]): Filling =>
    ($from, $to) =>
      inLineOf($from, fromForeign(file, $from, withoutLook(content), $to))
  const [first, more] = paragraphs.filter(({ table, runs }) => table || runs.length)
  if (first?.table && !more) {
    const { rows, cells } = first.table
    const left = cells.values()
    return rows.flat().every(isSingle)
      ? [rows.map(row => row.map(() => fill(left.next().value!)))]
      : []
  }
  return selected ? fillingsOfLines(paragraphs, selected, fill) : []
}

/** One for each cell of a column if so many are selected, or all into the first: an address stays together. */
const fillingsOfLines = <Line>(
  lines: readonly Line[],
  selected: number,
  fill: (lines: Line[]) => Filling,
) => [
  ...(lines.length <= selected ? [lines.map(line => [fill([line])])] : []),
  [[fill([...lines])]],
]

/** A single line is words, which take the place of those in the cell's own line. */
const inLineOf = ({ parent }: ResolvedPos, { content }: Slice) =>
  parent.isTextblock && content.childCount === 1
    ? Fragment.from(parent.copy(content.firstChild!.content))
    : content

/** Cells keep their own look: only what a part of the new text has comes along, such as a raised number. */
function withoutLook(paragraphs: ForeignParagraph[]): ForeignParagraph[] {
  const all = paragraphs.flatMap(({ runs }) => runs)
  const isPartial = ([name, value]: [string, unknown]) =>
    all.some(({ formats }) => formats[name] !== value)
  return paragraphs.map(({ align, ...paragraph }) => ({
    ...paragraph,
    runs: paragraph.runs.map(run => ({
      ...run,
      formats: Object.fromEntries(Object.entries(run.formats).filter(isPartial)),
    })),
  }))
}

/**
 * Fills selected or empty cells, from the first on. Where an empty row has too few below it, the table gets new ones, but not
 * for a single column, whose lines may belong into one cell. False if there isn't a cell for each.
 */
export function pasteCells(tr: Transaction, rows: Filling[][]): boolean {
  const { selection, doc: before } = tr
  const table = findTable(selection.$from)
  const $cell = cellAround(selection.$from)
  const isSelected = selection instanceof CellSelection
  if (!table || !$cell || !(isSelected || selection.empty)) return false
  const chosen = isSelected ? selection.ranges.map(({ $from }) => $from.before()) : [$cell.pos]
  const grid = TableMap.get(table.node)
  const { left, top } = grid.findCell(Math.min(...chosen) - table.start)
  const placeIn = ({ map, width }: TableMap, down: number, across: number) =>
    table.start + map[(top + down) * width + left + across]!
  const isOne = rows.flat().length === 1
  const isEmpty = ({ childCount, firstChild }: Node) =>
    childCount === 1 && firstChild!.isTextblock && !firstChild!.childCount
  const canFill = (down: number, across: number) => {
    if (top + down >= grid.height || left + across >= grid.width) return false
    const at = placeIn(grid, down, across)
    const cell = before.nodeAt(at)!
    if (isGap(cell) || !(isOne || isSingle(cell.attrs))) return false
    return isEmpty(cell) || (isSelected && chosen.includes(at))
  }
  const fitting = rows.findIndex((row, down) => !row.every((_, across) => canFill(down, across)))
  if (fitting >= 0) {
    const isBlank = (across: number) => isEmpty(before.nodeAt(placeIn(grid, 0, across))!)
    const columns = [...rows[0]!.keys()]
    // What was selected in a browser can begin or end within a row.
    const isGrid = rows.every(row => row.length === columns.length)
    if (fitting === 0 || columns.length === 1 || !isGrid || !columns.every(isBlank)) return false
    insertRows(tr, table.start, top + fitting, top + fitting - 1, rows.length - fitting)
  }

  const { doc } = tr
  const stepsBefore = tr.steps.length
  const map = TableMap.get(doc.nodeAt(table.pos)!)
  const places = rows.flatMap((row, down) =>
    row.map((fill, across) => ({ at: placeIn(map, down, across), fill })),
  )
  if (places.length < (isSelected ? 1 : 2)) return false
  for (const { at, fill } of places.toReversed()) {
    const [start, end] = [at + 1, at + doc.nodeAt(at)!.nodeSize - 1]
    const { $from } = Selection.near(doc.resolve(start))
    const { $to } = Selection.near(doc.resolve(end), -1)
    tr.replaceWith(start, end, fill($from, $to))
  }
  const last = tr.mapping.slice(stepsBefore).map(places.at(-1)!.at, -1)
  tr.setSelection(Selection.near(tr.doc.resolve(last + tr.doc.nodeAt(last)!.nodeSize - 1), -1))
  return true
}

/**
 * Numbered points join the numbered list that they are pasted into, as a single one does. If they kept their own list, its
 * other points would count on from them. Whole chapters keep theirs, and so do points with other signs: a question's answers
 * would become questions, and all later ones get other numbers.
 */
export function joinList({ numbering, styles }: WordFile, $place: ResolvedPos, slice: Slice) {
  const signOf = ({ attrs }: Node) => {
    const item = numbering.itemOf(attrs)
    const isHeading = HEADING.test(styles.find('paragraph', attrs.style)?.name ?? '')
    if (item?.kind !== 'ordered' || isHeading) return
    const text = val(item.node, 'w:lvlText')?.replace(/[、．]$/, '.')
    return [item.level, val(item.node, 'w:numFmt'), text].join()
  }
  const listOf = ({ attrs }: Node) => numbering.itemOf(attrs)?.list
  const lines = slice.content.content.filter(node => node.childCount)
  const [first = $place.parent] = lines
  // Text from elsewhere comes in new lists. Their signs say nothing: answers have the same ones as their question.
  const sign = signOf(isNewList(listOf(first)) ? first : $place.parent)
  const isPoint = (node: Node) => signOf(node) === sign
  const newLists = new Set(lines.map(listOf).filter(isNewList))
  // The only line of a new cell is numbered because the cell above is.
  const isNewCell = $place.depth > 1 && $place.node(-1).childCount === 1
  const isInList = !!sign && !!signOf($place.parent) && !isNewCell
  if (!isInList || !lines.every(isPoint) || newLists.size > 1) return slice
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

function flatten(node: Node): Node[] {
  return node.type.spec.tableRole ? node.children.flatMap(flatten) : [node]
}
