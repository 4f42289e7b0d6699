/** Writes an agent's plain text into rich text, so that headings, lists and character formats survive. */
import type { Editor } from '@tiptap/core'
import type { Mark, Node } from '@tiptap/pm/model'
import type { Transaction } from '@tiptap/pm/state'
import type { TextRefusal } from '../page-calls'
import { closeHistory } from './rich-editor.page'
import { changesTo } from './rich-text-changes.page'
import {
  endOf,
  hasWords,
  isObject,
  type Piece,
  piecesOf,
  positionAt,
} from './rich-text-pieces.page'
import type { PlacedEdit, Span } from './text-operations.page'

/** What an edit covers of one text block, whose content runs from `start` to `end`. */
interface BlockPart extends Span {
  start: number
  end: number
}

const WRITE_FAILED = { error: 'WRITE_FAILED' }
/** What the agent reads instead of the code's own message, which would send him to the user. */
const REASONS = {
  noParagraph: '这里没有段落，写不了多行文字',
  oneLine: '这里（如表格单元格）只能写一行文字，请去掉换行',
  apart: '这几段文字不能合并（如分别在不同的单元格里），请逐段修改',
  unsaveable: '文件无法保存这样的修改（如改动了受保护的内容或公式、脚注的源码），文档没有改动',
  lost: (name: string) =>
    `新文字里少了“${name}”，直接写入会把它删掉。请在原处保留它（图片、脚注等读出来是一个换行），或者单独选中它来删除`,
}
const LONGEST_NAME = 30

/** The edits come in document order and are applied from the last, so that none moves those still to come. */
export function writeRichText(editor: Editor, edits: PlacedEdit[]): Span[] | TextRefusal {
  const { doc, selection, tr } = editor.state
  const spans: Span[] = []
  try {
    tr.setStoredMarks(null) // a format that the user has switched on for typing is not the agent's
    for (const edit of edits.toReversed()) {
      const firstStep = tr.steps.length
      const span = writeEdit(editor, tr, edit)
      if (typeof span === 'string') return { ...WRITE_FAILED, index: edit.index, detail: span }
      move(spans, tr.mapping.slice(firstStep))
      spans[edit.index] = span
    }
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
  return tr.docChanged ? { ...WRITE_FAILED, detail: REASONS.unsaveable } : WRITE_FAILED
}

function move(spans: Span[], mapping: Transaction['mapping']) {
  spans.forEach(({ from, to }, index) => {
    spans[index] = { from: mapping.map(from), to: mapping.map(to) }
  })
}

/** Returns the span of the new text, or why it can't be written. */
function writeEdit(editor: Editor, tr: Transaction, edit: PlacedEdit): Span | string {
  if (edit.text === edit.expected) return { from: edit.from, to: edit.to }
  const { parts, lines, oldLineCount } = withoutEdgeBlocks(partsOf(tr.before, edit), edit)
  const from = parts[0]?.from ?? edit.from
  const to = parts.at(-1)?.to ?? edit.to
  const firstStep = tr.steps.length
  const written = () => {
    const mapping = tr.mapping.slice(firstStep)
    return { from: mapping.map(from, -1), to: mapping.map(to) }
  }

  if (parts.length === 0) {
    // Between blocks a single line gets a paragraph of its own.
    if (lines.length > 1) return REASONS.noParagraph
    writeLine(tr, edit, edit.text)
    return written()
  }
  if (!edit.text) return rewrite(editor, tr, { from, to }, lines) ?? written()
  const pieces = parts.flatMap(part => piecesOf(tr.doc, part))
  const rewording: Rewording = {
    link: linkOf(pieces),
    isDeletion: isSubsequence(edit.text, edit.expected),
    isForObjects: pieces.every(isObject),
  }
  const blocks = parts.map((part, index) => describe(tr.doc, part, parts[index - 1]))
  const pairs =
    (lines.length === oldLineCount && pairByCount(blocks, lines)) || pairByOrder(blocks, lines)
  if (pairs) {
    for (const { part, text } of pairs.toReversed()) {
      const refusal = reword(editor, tr, part, text, rewording)
      if (refusal) return refusal
    }
    return written()
  }
  leaveOutEqual(blocks, lines)
  const changed = blocks.map(({ part }) => part)
  const between = blockBetween(tr.doc, changed)
  if (between && !(rewording.isDeletion && between.textContent))
    return REASONS.lost(nameOf(between))
  const whole = joinBlocks(tr, changed)
  return whole
    ? (reword(editor, tr, whole, lines.join('\n'), rewording) ?? written())
    : REASONS.apart
}

/** What the whole edit says of each of its changes. */
interface Rewording {
  /** The link to which all its old words belong. */
  link: Mark | undefined
  isDeletion: boolean
  /** It covers objects alone, so it means them. */
  isForObjects: boolean
}

/** What the edit covers of a text block, as the agent read it. */
interface OldBlock {
  part: BlockPart
  lines: string[]
  /** How many empty lines before it stand for dividers and the like. */
  blanks: number
  /** Nothing but pictures and the like, which read as line feeds. */
  hasNoText: boolean
}

function describe(doc: Node, part: BlockPart, before: BlockPart | undefined): OldBlock {
  const pieces = piecesOf(doc, part)
  const between = before ? textOf(doc, { from: before.to, to: part.from }) : '\n'
  return {
    part,
    lines: textOf(doc, part).split('\n'),
    blanks: between.length - 1,
    hasNoText: pieces.length > 0 && pieces.every(piece => isObject(piece) && piece.node.isLeaf),
  }
}

/** Line by line, so that each block keeps its type. */
function pairByCount(blocks: OldBlock[], lines: string[]) {
  let next = 0
  const pairs = blocks.map(({ part, lines: own, blanks }) => {
    const start = next + blanks
    const isKept = lines.slice(next, start).every(line => !line)
    next = start + own.length
    return { part, text: lines.slice(start, next).join('\n'), isKept }
  })
  return next === lines.length && pairs.every(({ isKept }) => isKept) ? pairs : undefined
}

/** A line for each block. Agents easily leave out the line feeds that stand for pictures and notes. */
function pairByOrder(blocks: OldBlock[], lines: string[]) {
  const [first, ...more] = blocks
  if (!more.length) return [{ part: first!.part, text: lines.join('\n') }]
  const texts = blocks.filter(block => !block.hasNoText)
  const isAlike = ({ part }: OldBlock, index: number) => (part.from === part.to) === !lines[index]
  if (texts.length !== lines.length || !texts.every(isAlike)) return
  return texts.map(({ part }, index) => ({ part, text: lines[index]! }))
}

/** Leaves out the blocks at the end and the start that stay as they are. */
function leaveOutEqual(blocks: OldBlock[], lines: string[]) {
  const isEqual = (own: string[], place: number) =>
    own.length < lines.length && own.every((line, index) => line === lines.at(place + index))
  const blank = (count: number): string[] => Array(count).fill('')
  while (blocks.length > 1) {
    const last = blocks.at(-1)!
    const own = [...blank(last.blanks), ...last.lines]
    if (!isEqual(own, -own.length)) break
    lines.splice(-own.length)
    blocks.pop()
  }
  while (blocks.length > 1) {
    const own = [...blocks[0]!.lines, ...blank(blocks[1]!.blanks)]
    if (!isEqual(own, 0)) break
    lines.splice(0, own.length)
    blocks.shift()
  }
}

/** A divider, a formula or the like that stands between the paragraphs. */
function blockBetween(doc: Node, parts: BlockPart[]): Node | undefined {
  let found: Node | undefined
  doc.nodesBetween(parts[0]!.to, parts.at(-1)!.from, node => {
    if (node.isBlock && node.isAtom) found ??= node
    return !found && !node.isTextblock
  })
  return found
}

function partsOf(doc: Node, { from, to }: Span): BlockPart[] {
  const parts: BlockPart[] = []
  doc.nodesBetween(from, to, (node, position) => {
    if (!node.isTextblock) return true
    const start = position + 1
    const end = start + node.content.size
    parts.push({ start, end, from: Math.max(from, start), to: Math.min(to, end) })
    return false
  })
  return parts
}

const textOf = (doc: Node, { from, to }: Span) => doc.textBetween(from, to, '\n', '\n')

/**
 * A selection dragged to the start of the next paragraph, or begun at the end of the previous one, holds a separator
 * too many. Replacing that as well would merge the neighbour, often a heading, into this paragraph.
 */
function withoutEdgeBlocks(parts: BlockPart[], { expected, text }: PlacedEdit) {
  const lines = text.split('\n')
  let oldLineCount = expected.split('\n').length

  function drop(side: 0 | -1, edge: 'start' | 'end') {
    while (parts.length > 1) {
      const part = parts.at(side)!
      if (part.from !== part.to || part.from !== part[edge]) return
      const isLineEmpty = lines.at(side) === ''
      const hasOwnLine = lines.length >= oldLineCount
      if (part.start === part.end && hasOwnLine && !isLineEmpty) return // the edit fills an empty paragraph
      parts.splice(side, 1)
      if (lines.length > 1 && hasOwnLine && isLineEmpty) lines.splice(side, 1)
      oldLineCount--
    }
  }

  drop(-1, 'start')
  drop(0, 'end')
  return { parts, lines, oldLineCount }
}

/** Puts the content of all into the first block. Nothing if they can't be joined, like those of two table cells. */
function joinBlocks(tr: Transaction, [first, ...others]: BlockPart[]): Span | undefined {
  const { from, to } = first!
  const last = others.at(-1)
  if (!last) return { from, to }
  const nodes = others.flatMap(part => tr.doc.slice(part.from, part.to).content.content)
  tr.replaceWith(to, last.to, nodes)
  const end = to + nodes.reduce((sum, node) => sum + node.nodeSize, 0)
  if (tr.doc.resolve(from).sameParent(tr.doc.resolve(end))) return { from, to: end }
}

/** Writes only what differs, so that links, formats and objects between the words that stay are kept. */
function reword(
  editor: Editor,
  tr: Transaction,
  span: Span,
  text: string,
  { link, isDeletion, isForObjects }: Rewording,
): string | undefined {
  const pieces = piecesOf(tr.doc, span)
  const objects = pieces.filter(isObject)
  if (!pieces.length || (!text && (isDeletion || !objects.length)))
    return rewrite(editor, tr, span, text.split('\n'), link)
  for (const change of changesTo(pieces, text, isForObjects).toReversed()) {
    const covered = pieces.filter(piece => piece.from < change.to && endOf(piece) > change.from)
    const place = { from: positionAt(pieces, change.from), to: positionAt(pieces, change.to) }
    const own = linkOf(covered) ?? link
    const isDeletedWithWords =
      isDeletion && covered.some(piece => !isObject(piece) && hasWords(piece))
    const lost =
      (!isForObjects && !isDeletedWithWords && covered.find(isObject)) ||
      (!own && change.text && covered.find(piece => isWholeLink(tr.doc, place, piece)))
    if (lost) return REASONS.lost(nameOf(lost.node))
    const refusal = rewrite(editor, tr, place, change.text.split('\n'), own)
    if (refusal) return refusal
  }
}

/** The link to which all these words belong. */
function linkOf(pieces: Piece[]): Mark | undefined {
  const [first, ...others] = pieces.filter(hasWords)
  const link = first && linkIn(first.node)
  return link && others.every(({ node }) => link.isInSet(node.marks)) ? link : undefined
}

const linkIn = (node: Node) => node.marks.find(mark => mark.type.spec.isLink?.(mark))

/** Whether the piece belongs to a link that has no words outside the span. */
function isWholeLink(doc: Node, { from, to }: Span, { node }: Piece): boolean {
  const link = linkIn(node)
  const around = [doc.resolve(from).nodeBefore, doc.resolve(to).nodeAfter]
  return !!link && !around.some(other => other && link.isInSet(other.marks))
}

function nameOf(node: Node): string {
  const name = node.textContent.trim() || node.type.spec.nameOf?.(node) || node.type.name
  return name.length > LONGEST_NAME ? `${name.slice(0, LONGEST_NAME)}…` : name
}

/** Whether deleting letters is enough to make the text of the old one. */
function isSubsequence(text: string, old: string): boolean {
  let at = 0
  for (const letter of text) {
    at = old.indexOf(letter, at) + 1
    if (!at) return false
  }
  return true
}

/** Every line becomes a block like the one in which the span starts. Returns why not, if it can't be written. */
function rewrite(
  editor: Editor,
  tr: Transaction,
  span: Span,
  lines: string[],
  link?: Mark,
): string | undefined {
  const start = tr.doc.resolve(span.from)
  const marks = (span.from < span.to && start.marksAcross(tr.doc.resolve(span.to))) || start.marks()
  // A block of source text holds its line feeds; splitting would make a block of each line.
  const [first = '', ...rest] = start.parent.type.spec.code ? [lines.join('\n')] : lines
  writeLine(tr, span, first)
  const end = span.from + first.length
  if (link && first) tr.addMark(span.from, end, link)
  const last = rest.pop()
  if (last === undefined) return

  const $end = tr.doc.resolve(end)
  const block = $end.parent
  if (!block.isTextblock) return REASONS.noParagraph
  const { type } = block
  const next = $end.indexAfter(-1)
  if (!$end.node(-1).canReplaceWith(next, next, type)) return REASONS.oneLine
  const attrs = attributesKeptOnSplit(editor, block)
  const textOf = (line: string) => (line ? [editor.schema.text(line, marks)] : [])
  // Not Tiptap's `splitBlock`, which maps its position through the earlier edits once more.
  tr.split(end, 1, [{ type, attrs }]).insert(end + 2, textOf(last))
  // At once: a transaction keeps the document before each of its steps, and thousands would fill the memory.
  tr.insert(
    end + 1,
    rest.map(line => type.create(attrs, textOf(line))),
  )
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
