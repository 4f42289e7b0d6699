/** Writes an agent's plain text into rich text, so that headings, lists and character formats survive. */
import type { Editor } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import type { Transaction } from '@tiptap/pm/state'
import type { TextRefusal } from '../page-calls'
import { closeHistory } from './rich-editor.page'
import { findAll, type PlacedEdit, type Span } from './text-operations.page'

/** What an edit covers of one text block, whose content runs from `start` to `end`. */
interface BlockPart extends Span {
  start: number
  end: number
}

const WRITE_FAILED = { error: 'WRITE_FAILED' }

/** The edits come in document order and are applied from the last, so that none moves those still to come. */
export function writeRichText(editor: Editor, edits: PlacedEdit[]): Span[] | TextRefusal {
  const { doc, selection, tr } = editor.state
  const spans: Span[] = []
  try {
    tr.setStoredMarks(null) // a format that the user has switched on for typing is not the agent's
    for (const edit of edits.toReversed()) {
      const firstStep = tr.steps.length
      const span = writeEdit(editor, tr, edit)
      if (!span) return { ...WRITE_FAILED, index: edit.index }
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
  return mustChange && editor.state.doc === doc ? WRITE_FAILED : spans
}

function move(spans: Span[], mapping: Transaction['mapping']) {
  spans.forEach(({ from, to }, index) => {
    spans[index] = { from: mapping.map(from), to: mapping.map(to) }
  })
}

/** Returns the span of the new text, or nothing when there is no paragraph to split for its lines. */
function writeEdit(editor: Editor, tr: Transaction, edit: PlacedEdit): Span | undefined {
  if (edit.text === edit.expected) return { from: edit.from, to: edit.to }
  const { parts, lines, oldLineCount } = withoutEdgeBlocks(partsOf(tr.before, edit), edit)
  const from = parts[0]?.from ?? edit.from
  const to = parts.at(-1)?.to ?? edit.to
  const sizeBefore = tr.doc.content.size
  const grown = () => ({ from, to: to + tr.doc.content.size - sizeBefore })

  if (parts.length === 0) {
    // Between blocks a single line gets a paragraph of its own.
    if (lines.length > 1) return
    writeLine(tr, edit, edit.text)
    return grown()
  }
  const isCountKept = lines.length === oldLineCount
  const oldLines = isCountKept ? parts.flatMap(part => linesOf(tr.doc, part)) : []
  if (oldLines.length === lines.length) {
    // Line by line, so that blocks keep their types and pictures, and unchanged lines their formats.
    for (const span of oldLines.toReversed()) {
      const line = lines.pop()!
      if (line !== tr.doc.textBetween(span.from, span.to)) writeLine(tr, span, line)
    }
    return grown()
  }
  return rewrite(editor, tr, { from, to }, lines)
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

/** A line ends at a line feed in code, and at a line break, a picture or the like, which all read as line feeds. */
function linesOf(doc: Node, { from, to }: Span): Span[] {
  const lines = [{ from, to }]
  doc.nodesBetween(from, to, (node, position) => {
    const feeds = node.isText ? findAll(node.text!, '\n', Infinity) : node.isLeaf ? [0] : []
    for (const at of feeds.map(offset => position + offset)) {
      if (at < from || at >= to) continue
      lines.at(-1)!.to = at
      lines.push({ from: at + 1, to })
    }
  })
  return lines
}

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

/** Every line becomes a block like the one in which the span starts. */
function rewrite(editor: Editor, tr: Transaction, span: Span, lines: string[]): Span | undefined {
  const start = tr.doc.resolve(span.from)
  const marks = (span.from < span.to && start.marksAcross(tr.doc.resolve(span.to))) || start.marks()
  // A block of source text holds its line feeds; splitting would make a block of each line.
  const [first = '', ...rest] = start.parent.type.spec.code ? [lines.join('\n')] : lines
  writeLine(tr, span, first)
  const end = span.from + first.length
  const last = rest.pop()
  if (last === undefined) return { from: span.from, to: end }

  const block = tr.doc.resolve(end).parent
  if (!block.isTextblock) return
  const { type } = block
  const attrs = attributesKeptOnSplit(editor, block)
  const textOf = (line: string) => (line ? [editor.schema.text(line, marks)] : [])
  const sizeBefore = tr.doc.content.size
  // Not Tiptap's `splitBlock`, which maps its position through the earlier edits once more.
  tr.split(end, 1, [{ type, attrs }]).insert(end + 2, textOf(last))
  // At once: a transaction keeps the document before each of its steps, and thousands would fill the memory.
  tr.insert(
    end + 1,
    rest.map(line => type.create(attrs, textOf(line))),
  )
  return { from: span.from, to: end + tr.doc.content.size - sizeBefore }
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
