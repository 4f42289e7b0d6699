/** Writes an agent's plain text into rich text, so that headings, lists and character formats survive. */
import type { Editor } from '@tiptap/core'
import type { Mark, Node, ResolvedPos } from '@tiptap/pm/model'
import type { Transaction } from '@tiptap/pm/state'
import type { TextRefusal } from '../page-calls'
import { closeHistory } from './rich-editor.page'
import { compare, type Lines } from './rich-text-changes.page'
import { findLandmarks, type Landmark, type Place } from './rich-text-landmarks.page'
import {
  type Block,
  blocksOf,
  type Group,
  groupsBetweenKept,
  joinLines,
  landmarksOf,
  type Paragraph,
  paragraphsOf,
  splitLines,
  withoutEdgeBlocks,
  withoutEqualEnds,
  withoutKept,
} from './rich-text-paragraphs.page'
import {
  endOf,
  isLink,
  isObject,
  type LinkWords,
  linksIn,
  piecesOf,
  positionAt,
} from './rich-text-pieces.page'
import type { PlacedEdit, Span } from './text-operations.page'

/** An old paragraph with what was found again of it. */
type OldParagraph = Paragraph & { lines: Lines }

const NO_TEXT: Lines = { text: '', places: [] }
const WRITE_FAILED = { error: 'WRITE_FAILED' }
/** What the agent reads instead of the code's own message, which would send him to the user. */
const REASONS = {
  noParagraph: '这里没有段落，写不了多行文字',
  oneLine: '这里（如表格单元格）只能写一行文字，请去掉换行',
  apart: '这几段文字不能合并或整段删除（如分别在不同的单元格里），请逐段修改',
  unsaveable: '文件无法保存这样的修改（如改动了受保护的内容或公式、脚注的源码），文档没有改动',
  unclear:
    '看不出新文字里的换行各代表什么（图片、脚注等读出来也是一个换行）。请逐段修改，或者分别替换图片、脚注前面和后面的文字',
  lineCount: '这几段里有换行（不分段），行数又变了，看不出哪一行属于哪一段。请逐段修改',
  lost: (names: string) =>
    `新文字里少了${names}，直接写入会把它删掉。请分别替换它前面和后面的文字，或者单独选中它来删除`,
  lostLink: (names: string) =>
    `新文字里少了${names}，链接会丢失。请先单独替换链接自己的文字（这样会保留链接），再分别替换它前面和后面的文字；或者单独选中它来删除`,
}
const LONGEST_NAME = 30
const MAX_NAMES = 10

/** The edits come in document order and are applied from the last, so that none moves those still to come. */
export function writeRichText(editor: Editor, edits: PlacedEdit[]): Span[] | TextRefusal {
  const { doc, selection, tr } = editor.state
  const spans: Span[] = []
  const refused: { index: number; detail: string }[] = []
  try {
    tr.setStoredMarks(null) // a format that the user has switched on for typing is not the agent's
    for (const edit of edits.toReversed()) {
      const firstStep = tr.steps.length
      const span = writeEdit(editor, tr, edit)
      if (typeof span === 'string') {
        refused.push({ index: edit.index, detail: span })
        continue
      }
      move(spans, tr.mapping.slice(firstStep))
      spans[edit.index] = span
    }
    if (refused.length) return refusalOf(refused)
    tr.setSelection(selection.map(tr.doc, tr.mapping))
  } catch {
    return WRITE_FAILED // the schema does not allow it; nothing has been dispatched
  }
  closeHistory(editor)
  // The editor may add to the change, such as cells that a table is now short of.
  editor.once('transaction', ({ appendedTransactions }) => {
    for (const { mapping } of appendedTransactions) move(spans, mapping)
  })
  editor.view.dispatch(tr)
  closeHistory(editor)
  // Writing what is there already changes nothing, and is no failure.
  const mustChange = tr.docChanged || edits.every(({ text }) => !text)
  if (!mustChange || editor.state.doc !== doc) return spans
  if (!tr.docChanged) return WRITE_FAILED
  const detail = REASONS.unsaveable
  const causes = edits.filter(edit => !isAccepted(editor, edit))
  if (!causes.length) return { ...WRITE_FAILED, detail }
  return refusalOf(causes.map(({ index }) => ({ index, detail })))
}

/** Whether the editor would take this edit alone. */
function isAccepted(editor: Editor, edit: PlacedEdit): boolean {
  const { state } = editor
  const { tr } = state
  writeEdit(editor, tr, edit)
  return !tr.docChanged || state.applyTransaction(tr).transactions.length > 0
}

/** All at once, so that the agent needn't find one after the other. */
function refusalOf(refused: { index: number; detail: string }[]): TextRefusal {
  const [first, ...others] = refused.toSorted((one, other) => one.index - other.index)
  const more = others.map(({ index, detail }) => `；第 ${index + 1} 处修改：${detail}`)
  return { ...WRITE_FAILED, index: first!.index, detail: first!.detail + more.join('') }
}

function move(spans: Span[], mapping: Transaction['mapping']) {
  spans.forEach(({ from, to }, index) => {
    spans[index] = { from: mapping.map(from), to: mapping.map(to) }
  })
}

/** Returns the span of the new text, or why it can't be written. */
function writeEdit(editor: Editor, tr: Transaction, edit: PlacedEdit): Span | string {
  if (edit.text === edit.expected) return { from: edit.from, to: edit.to }
  const { doc } = tr
  const { blocks, text } = withoutEdgeBlocks(blocksOf(doc, edit), edit.expected, edit.text)
  const from = blocks[0]?.from ?? edit.from
  const to = blocks.at(-1)?.to ?? edit.to
  const firstStep = tr.steps.length
  const written = () => {
    const mapping = tr.mapping.slice(firstStep)
    return { from: mapping.map(from, -1), to: mapping.map(to) }
  }

  if (blocks.every(({ isDivider }) => isDivider)) {
    // Between blocks a single line gets a paragraph of its own.
    if (text.includes('\n')) return REASONS.noParagraph
    writeLine(tr, edit, text)
    return written()
  }
  const all = paragraphsOf(doc, blocks)
  const isForObjects = all.every(({ pieces }) => pieces.every(isObject))
  if (!edit.text || (isForObjects && !text.includes('\n')))
    return rewrite(editor, tr, { from, to }, text.split('\n')) ?? written()

  const found = findGroups(doc, all, text)
  if (typeof found === 'string') return found
  const lost: LinkWords[] = []
  for (const group of found.groups.toReversed()) {
    const refusal = writeGroup(editor, tr, group, all, lost)
    if (refusal) return refusal
  }
  if (!lost.length || !found.addsWords()) return written()
  return REASONS.lostLink(namesOf(lost.toReversed().map(({ text }) => text)))
}

/** Finds which new paragraphs take the place of which old ones, and the landmarks in both. */
function findGroups(doc: Node, all: Paragraph[], newText: string) {
  const others = withoutKept(all, newText)
  if (!others) return REASONS.unclear
  const canGo = ({ block }: Paragraph) =>
    block.from === block.start && block.to === block.end && !!wholeOf(doc, block)
  const { paragraphs, text, deleted } = withoutEqualEnds(others.paragraphs, others.text)
  if (deleted?.every(canGo)) {
    const old = deleted.map(
      (one): OldParagraph => ({ ...one, lines: { text: one.text, places: [] } }),
    )
    return { groups: [{ old, next: [] }], addsWords: () => false }
  }

  const [first, last] = [paragraphs[0]!, paragraphs.at(-1)!]
  const old = {
    before: textOf(doc, { from: first.block.start, to: first.block.from }),
    text: paragraphs.map(({ text }) => text).join('\n'),
    after: textOf(doc, { from: last.block.to, to: last.block.end }),
  }
  const landmarks = first === last && first.isSource ? [] : landmarksOf(paragraphs)
  const { places, lost, isUnclear, addsWords } = findLandmarks(old, landmarks, text)
  if (lost.length) return REASONS.lost(namesOf(lost.flatMap(({ nodes }) => nodes).map(nameOf)))
  if (isUnclear) return REASONS.unclear

  const found = new Set(places.map(({ landmark }) => landmark))
  let end = 0
  const oldPlaces = landmarks.flatMap((one): Place[] => {
    const isPlainText = (one.kind === 'link' || one.kind === 'source') && !found.has(one)
    if (isPlainText || one.from < end) return [] // a line of source text that was found whole
    end = one.from + one.text.length
    return [{ from: one.from, to: end, landmark: one.kind === 'end' ? undefined : one }]
  })
  const oldLines = splitLines({ text: old.text, places: oldPlaces })
  const known = paragraphs.map((one, index): OldParagraph => ({ ...one, lines: oldLines[index]! }))
  const next = splitLines({ text, places })
  const previous = others.paragraphs[others.paragraphs.indexOf(first) - 1]
  if (previous?.index === first.index - 1 && next.length > known.length) {
    // What is added between two paragraphs is like the first of them, unless that looks like a heading and it doesn't:
    // `Costs fell.¶#Sales¶They rose.` → `Costs fell.¶Rents fell.¶#Sales¶They grew.`
    const isBelowHeading = [next[0]!, first].every(endsSentence) && !endsSentence(previous)
    const lines = { text: previous.text, places: [] }
    if (!previous.isSource && !isBelowHeading) {
      known.unshift({ ...previous, lines })
      next.unshift(lines)
    }
  }
  const canGoHere = (one: Paragraph) => canGo(one) && !(isInAtom(doc, one.block) && addsWords())
  const groups = groupsBetweenKept(known, next, canGoHere)
  if (!groups) return REASONS.unclear
  if (groups.some(({ old, next }) => !next.length && !old.every(canGoHere))) return REASONS.apart
  return { groups, addsWords }
}

const endsSentence = ({ text }: { text: string }) => /[.!?。！？]\P{L}*$/u.test(text)

const isInAtom = (doc: Node, { start }: Block) => doc.resolve(start).node(-1).isAtom

/** A block with all that would be empty without it, such as its list item. Nothing if it has to stay, like a table's cell. */
function wholeOf(doc: Node, { start }: Block): Span | undefined {
  const $start = doc.resolve(start)
  let { depth } = $start
  const cell = cellOf(doc, { start })
  while (depth > 1 && $start.node(depth - 1).childCount === 1) depth--
  const [parent, index] = [$start.node(depth - 1), $start.index(depth - 1)]
  const isItem = depth > 2 && $start.node(depth - 2).type.isInGroup('list')
  if (isItem && index === 0) return // the items below it would hang in the air
  const from = $start.before(depth)
  if (parent.canReplace(index, index + 1) && !(cell !== undefined && cell >= from))
    return { from, to: $start.after(depth) }
}

/** Returns why not, if it can't be written. Adds to `lost` the links that no words are left of. */
function writeGroup(
  editor: Editor,
  tr: Transaction,
  { old, next, beside }: Group<OldParagraph>,
  all: Paragraph[],
  lost: LinkWords[],
): string | undefined {
  if (beside) return writeBeside(editor, tr, beside, next, lost)
  if (!next.length) {
    for (const { block } of old.toReversed()) {
      const whole = wholeOf(tr.doc, block)
      if (!whole) return REASONS.apart
      tr.delete(whole.from, whole.to)
    }
    return
  }
  const blocks = old.map(({ block }) => block)
  const lines = old.map(({ lines }) => lines)
  if (old.length > 1) {
    const covered = all.slice(old[0]!.index, old.at(-1)!.index + 1).map(({ block }) => block)
    const inTheWay = covered.filter(one => !blocks.includes(one) || isInAtom(tr.doc, one))
    if (inTheWay.length) return REASONS.lost(namesOf(inTheWay.map(one => nameOfBlock(tr.doc, one))))
    if (hasOtherLineCount(lines, next)) return REASONS.lineCount
  }
  const span = joinBlocks(tr, blocks)
  if (!span) return REASONS.apart
  return reword(editor, tr, span, joinLines(lines, false), joinLines(next, true), lost)
}

/** New paragraphs are like the picture's beside them. A divider has none, so an empty one is made for them. */
function writeBeside(
  editor: Editor,
  tr: Transaction,
  { kept: { block }, isBefore }: NonNullable<Group<OldParagraph>['beside']>,
  next: Lines[],
  lost: LinkWords[],
): string | undefined {
  let at = isBefore ? block.start : block.end
  let lines = isBefore ? [...next, NO_TEXT] : [NO_TEXT, ...next]
  if (block.isDivider) {
    const $at = tr.doc.resolve(at++)
    tr.insert($at.pos, $at.parent.contentMatchAt($at.index()).defaultType!.create())
    lines = next
  }
  return reword(editor, tr, { from: at, to: at }, NO_TEXT, joinLines(lines, true), lost)
}

/** Of paragraphs with line breaks nobody could tell which line belongs to which. */
function hasOtherLineCount(old: Lines[], next: Lines[]): boolean {
  const countBreaks = (all: Lines[]) =>
    all.flatMap(({ places }) => places.filter(({ landmark }) => landmark?.kind === 'break')).length
  const breaks = countBreaks(old)
  return breaks > 0 && breaks + old.length !== countBreaks(next) + next.length
}

const textOf = (doc: Node, { from, to }: Span) => doc.textBetween(from, to, '\n', '\n')

/** Where the table's cell begins in which the block is, or which it is. */
function cellOf(doc: Node, { start }: Pick<Block, 'start'>): number | undefined {
  const $start = doc.resolve(start)
  for (let { depth } = $start; depth > 0; depth--)
    if ($start.node(depth).type.spec.tableRole) return $start.before(depth)
}

/** Puts the content of all into the first block. Nothing if they can't be joined, like those of two table cells. */
function joinBlocks(tr: Transaction, [first, ...others]: Block[]): Span | undefined {
  if (others.some(other => cellOf(tr.doc, other) !== cellOf(tr.doc, first!))) return
  const { from, to } = first!
  const last = others.at(-1)
  if (!last) return { from, to }
  const nodes = others.flatMap(block => tr.doc.slice(block.from, block.to).content.content)
  tr.replaceWith(to, last.to, nodes)
  const end = to + nodes.reduce((sum, node) => sum + node.nodeSize, 0)
  if (tr.doc.resolve(from).sameParent(tr.doc.resolve(end))) return { from, to: end }
}

/** Writes only what differs, so that formats and objects between the words that stay are kept. */
function reword(
  editor: Editor,
  tr: Transaction,
  span: Span,
  old: Lines,
  next: Lines,
  lost: LinkWords[],
): string | undefined {
  const pieces = piecesOf(tr.doc, span)
  const isPlain = ({ from }: LinkWords) =>
    !old.places.some(place => place.from === from && place.landmark?.kind === 'link')
  const links = linksIn(tr.doc, span, pieces).filter(isPlain)
  const { changes, lost: lostHere } = compare(old, next, links)
  lost.push(...lostHere.toReversed())
  const positionOf = (offset: number) => (pieces.length ? positionAt(pieces, offset) : span.from)
  for (const { from, to, content, link } of changes.toReversed()) {
    const place = { from: positionOf(from), to: positionOf(to) }
    const [first, ...others] = typeof content[0] === 'string' ? content : ['', ...content]
    const isWithinLink = links.some(one => one.from < from && to < endOf(one))
    const own = link ?? (isWithinLink ? undefined : null)
    for (const one of others.toReversed()) {
      const end = { from: place.to, to: place.to }
      const refusal =
        typeof one === 'string'
          ? rewrite(editor, tr, end, one.split('\n'), own)
          : insert(tr, place.to, one)
      if (refusal) return refusal
    }
    const refusal = rewrite(editor, tr, place, (first as string).split('\n'), own)
    if (refusal) return refusal
  }
}

/** Between source text and other paragraphs nothing can move. */
function insert(tr: Transaction, at: number, { kind, nodes }: Landmark): string | undefined {
  const isOfSource = kind === 'source' || (kind === 'break' && nodes[0]!.isText)
  if (isOfSource !== !!tr.doc.resolve(at).parent.type.spec.code) return REASONS.unclear
  tr.insert(at, nodes)
}

function namesOf(names: string[]): string {
  const shown = names.slice(0, MAX_NAMES).map(name => {
    return `“${name.length > LONGEST_NAME ? `${name.slice(0, LONGEST_NAME)}…` : name}”`
  })
  return shown.join('、') + (names.length > MAX_NAMES ? `等 ${names.length} 处` : '')
}

const nameOf = (node: Node): string =>
  node.textContent.trim() || node.type.spec.nameOf?.(node) || node.type.name

function nameOfBlock(doc: Node, { start, isDivider }: Block): string {
  const node = isDivider ? doc.nodeAt(start)! : doc.resolve(start).parent
  return nameOf(
    node.isTextblock && !node.textContent.trim() && node.firstChild ? node.firstChild : node,
  )
}

/**
 * Every line becomes a block like the one in which the span starts. Returns why not, if it can't be written. The first
 * line belongs to `link`, to none if that is null, and otherwise as the editor sees fit.
 */
function rewrite(
  editor: Editor,
  tr: Transaction,
  span: Span,
  lines: string[],
  link?: Mark | null,
): string | undefined {
  const start = tr.doc.resolve(span.from)
  const isInsertion = span.from === span.to
  const likeText = marksBesideObject(start, isInsertion)
  const marks =
    likeText ?? ((!isInsertion && start.marksAcross(tr.doc.resolve(span.to))) || start.marks())
  // A block of source text holds its line feeds; splitting would make a block of each line.
  const [first = '', ...rest] = start.parent.type.spec.code ? [lines.join('\n')] : lines
  // The editor takes words written over a link, or between two like it, for its own.
  const isFree =
    link === null && [start.nodeBefore, start.nodeAfter].some(node => node?.marks.some(isLink))
  if (first && (isFree || likeText)) {
    writeLine(tr, span, '')
    const own = isFree ? marks.filter(mark => !isLink(mark)) : marks
    tr.insert(span.from, editor.schema.text(first, own))
  } else writeLine(tr, span, first)
  const end = span.from + first.length
  if (first && link) tr.addMark(span.from, end, link)
  const last = rest.pop()
  if (last === undefined) return

  const $end = tr.doc.resolve(end)
  const block = $end.parent
  if (!block.isTextblock) return REASONS.noParagraph
  const [before, after] = [
    block.textBetween(0, $end.parentOffset, '', '*'),
    last + block.textBetween($end.parentOffset, block.content.size, '', '*'),
  ]
  // As when the user presses Enter, a list's item that is one paragraph is followed by items like it.
  const item = [before, ...rest, after].every(line => line.trim()) ? itemOf($end) : undefined
  const depth = item ? 2 : 1
  const next = $end.indexAfter(-depth)
  if (!$end.node(-depth).canReplaceWith(next, next, (item ?? block).type)) return REASONS.oneLine
  const attrs = attributesKeptOnSplit(editor, block)
  const types = [{ type: block.type, attrs }]
  const newTask = { ...item?.attrs, checked: item?.attrs.checked && false }
  if (item) types.unshift({ type: item.type, attrs: newTask })
  const textOf = (line: string) => (line ? [editor.schema.text(line, marks)] : [])
  const blocks = rest.map(line => {
    const own = block.type.create(attrs, textOf(line))
    return item ? item.type.create(newTask, own) : own
  })
  // Not Tiptap's `splitBlock`, which maps its position through the earlier edits once more.
  tr.split(end, depth, types).insert(end + 2 * depth, textOf(last))
  // At once: a transaction keeps the document before each of its steps, and thousands would fill the memory.
  tr.insert(end + depth, blocks)
  // A task before which others are written stays done, and they aren't.
  if (!item?.attrs.checked || !isInsertion || start.parentOffset || last) return
  const size = blocks.reduce((sum, { nodeSize }) => sum + nodeSize, 0)
  tr.setNodeAttribute($end.before(-1), 'checked', false)
  tr.setNodeAttribute(end + depth + size, 'checked', true)
}

/** The list's item that holds nothing but the paragraph at this position. */
function itemOf($position: ResolvedPos): Node | undefined {
  const isItem = $position.depth > 2 && $position.node(-2).type.isInGroup('list')
  return isItem && $position.node(-1).childCount === 1 ? $position.node(-1) : undefined
}

/** The editor would give new words the format of the object beside them, such as the superscript of a note. */
function marksBesideObject($from: ResolvedPos, isInsertion: boolean): Mark[] | undefined {
  const object = (isInsertion && $from.nodeBefore) || $from.nodeAfter
  if (!object || object.isText || object.type.name === 'hardBreak') return
  const { children } = $from.parent
  const isText = (node: Node) => node.isText
  const text =
    children.slice(0, $from.index()).findLast(isText) ?? children.slice($from.index()).find(isText)
  const marks = text?.marks ?? []
  return marks.filter(({ type }) => type.isInSet(object.marks) && type.spec.inclusive !== false)
}

function writeLine(tr: Transaction, { from, to }: Span, line: string) {
  if (line) tr.insertText(line, from, to)
  else if (from < to) tr.delete(from, to)
}

function attributesKeptOnSplit(editor: Editor, block: Node) {
  const kept = { ...block.attrs }
  for (const { type, name, attribute } of editor.extensionManager.attributes) {
    if (type === block.type.name && attribute.keepOnSplit === false) delete kept[name]
  }
  return kept
}
