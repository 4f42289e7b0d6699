/** What is copied, and how what is pasted comes into lists, lines and words. */
import { Extension } from '@tiptap/core'
import { Fragment, type Node as ModelNode, type ResolvedPos, Slice } from '@tiptap/pm/model'
import { NodeSelection, Plugin, Selection, TextSelection } from '@tiptap/pm/state'
import { findTable } from '@tiptap/pm/tables'
import type { EditorView } from '@tiptap/pm/view'
import type { Nodes } from 'mdast'
import { leaveObject, reachesTable } from '../../page/keys.page'
import { WordsAndRows } from '../../page/table-selection'
import { nestWordLists } from '../../page/word-lists.page'
import { blockContent } from '../read/content'
import { parsePasted } from '../read/syntax'
import { isList, itemAt } from './lists.page'

export const Pasting = Extension.create({
  name: 'pasting',
  addProseMirrorPlugins: () => [
    new Plugin({
      props: {
        transformCopied: copyWords,
        transformPastedHTML: html => nestWordLists(keepLastBreaks(html)),
        clipboardTextParser: (...pasted) => readAnswer(...pasted)!,
        handleDOMEvents: { beforeinput: spareSource },
        handlePaste(view, event, slice) {
          const { selection } = view.state
          if (selection instanceof NodeSelection && selection.node.isBlock) leaveObject(view)
          if (selection instanceof WordsAndRows) view.dispatch(view.state.tr.deleteSelection())
          return (
            pasteLines(view, event, slice) ||
            pasteAtStart(view, slice) ||
            pasteOverItems(view, slice) ||
            pasteInItem(view, slice) ||
            pasteCode(view, slice) ||
            pasteTable(view, slice) ||
            pasteWords(view, event, slice)
          )
        },
      },
    }),
  ],
})

/** ProseMirror leaves out the last break of a paragraph, but a line that was copied here ends with its own. */
const keepLastBreaks = (html: string) =>
  html.includes('data-pm-slice') ? html.replace(/<br>(?=<\/p>)/g, '<br><br>') : html

/** At the start of a line other plain text hardly has a title such as `## Plan`, code, a table, a task or bold words. */
const MARKS =
  /^(##+ .+(\r?\n){2}|```|\|[ :]*-{3,}|[-*] +\[[ x]\] |(([-*]|\d+\.) +)?\*\*[^\s\p{P}][^*\n]*\*\*(?![\w*]))/mu

/** An agent's answer comes as markdown when it is copied by a button. Each of its lines stays one. */
function readAnswer(text: string, _: ResolvedPos, isPlain: boolean, { state }: EditorView) {
  const { children } = parsePasted(text)
  if (isPlain || !MARKS.test(text) || !children.every(block => countsUp(block, text))) return null
  const blocks = children.map(block => blockContent(block, text, new Map()))
  // What is typed next is no part of it. Below a table there will be a line in any case.
  if (text.endsWith('\n') && blocks.at(-1)?.type !== 'table') blocks.push({ type: 'paragraph' })
  const content = JSON.parse(JSON.stringify(blocks), (_, node) =>
    node?.marks?.at(-1)?.type === 'lineWrap' ? { type: 'hardBreak' } : node,
  )
  return new Slice(Fragment.fromJSON(state.schema, content), 0, 0)
}

/** A list keeps only its first number: "24. Juli" and "7. August" would become the 24th and the 25th. */
function countsUp(block: Nodes, text: string): boolean {
  if (!('children' in block)) return true
  const numbers = block.children.map(item =>
    Number.parseInt(text.slice(item.position!.start.offset), 10),
  )
  const isList = block.type === 'list' && block.ordered
  const isKept = !isList || numbers.every((number, at) => number === numbers[0]! + at)
  return isKept && block.children.every(inner => countsUp(inner, text))
}

/**
 * Chromium takes a selected source for text, in which it would write an emoji or underline words, and ProseMirror wouldn't
 * notice. Letters that are typed have left it before.
 */
function spareSource(view: EditorView, event: InputEvent): boolean {
  const { selection } = view.state
  const isSource = selection instanceof NodeSelection && selection.node.type.name === 'sourceBlock'
  if (!isSource || event.isComposing || event.inputType.startsWith('history')) return false
  event.preventDefault()
  if (event.inputType === 'insertText' && event.data) {
    leaveObject(view)
    view.dispatch(view.state.tr.insertText(event.data))
  }
  return true
}

/** Each line of a plain text that is pasted into an item becomes an item. */
function pasteLines(view: EditorView, { clipboardData }: ClipboardEvent, { content }: Slice) {
  const { tr, selection } = view.state
  const { $from } = selection
  const item = itemAt($from)
  const areLines = content.content.every(({ type }) => type.name === 'paragraph')
  if (!item || !areLines || clipboardData?.types.includes('text/html')) return false
  const { checked } = item.attrs
  const toItem = (line: ModelNode) => item.type.create({ checked: checked && false }, line)
  const hasWords = (line: ModelNode) => !!line.textContent.trim()
  const above = content.content.slice(0, -1).filter(hasWords).map(toItem)
  if (!above.length) return false
  const list = $from.node(-2).copy(Fragment.from(above))
  if (pasteAtStart(view, new Slice(Fragment.from([list, content.lastChild!]), 0, 1))) return true
  const [first, ...more] = content.content.filter(hasWords)
  if (!more.length) return false
  const items = [item.type.create({ checked }, first), ...more.map(toItem)]
  view.dispatch(tr.replaceSelection(new Slice(Fragment.from(items), 2, 2)).scrollIntoView())
  return true
}

/**
 * A part of a line is copied without the line's list or heading, which a paste would bring along. Whole lines are copied
 * without the kind of the next one, at whose start the selection ends.
 */
function copyWords(slice: Slice, { state }: EditorView): Slice {
  const { $from, $to } = state.selection
  const { content, openStart, openEnd } = slice
  if (!openStart) return slice
  if (reachesTable(state.selection))
    return new Slice(content.addToEnd(state.schema.node('paragraph')), openStart, 1)
  const last = content.childCount - 1
  if (last && content.child(last).nodeSize === 2 * openEnd)
    return new Slice(content.replaceChild(last, state.schema.node('paragraph')), openStart, 1)
  const line = $from.parent
  if (!$from.sameParent($to)) return slice
  const words = line.content.cut($from.parentOffset, $to.parentOffset)
  if (line.type.spec.code) return new Slice(Fragment.from(line.copy(words)), 1, 1)
  if (words.size === line.content.size) return slice
  return new Slice(Fragment.from(state.schema.node('paragraph', null, words)), 1, 1)
}

/** Items and whole lines that are pasted at the start of a line come above it, and words that follow them go on in it. */
function pasteAtStart({ state, dispatch }: EditorView, { content, openEnd }: Slice): boolean {
  const { tr, selection } = state
  const { $from, $to } = selection
  if (!(selection instanceof TextSelection) || !$from.sameParent($to)) return false
  // In a line that is empty, or will be, what is pasted takes its place.
  if ($from.parentOffset || $to.parentOffset === $to.parent.content.size) return false
  if (!content.size) return false

  const rest = withoutLastLine(content)
  const last = lastLineOf(content)
  // The words would become a part of the title, or the title one of theirs.
  const areAboveTitle =
    rest.size > 0 && content.firstChild!.isBlock && $from.parent.type.name === 'heading'
  const endsLine = openEnd > 0 && last.isTextblock && !last.childCount
  const areLines = areAboveTitle || (rest.size > 0 && endsLine)
  if (!areLines && !content.content.some(isList)) return false
  const isAlone = !rest.size || (last === content.lastChild && !areAboveTitle)
  const goesOn = last.childCount ? isAlone && last.type.name === 'paragraph' : last.isTextblock
  const above = (goesOn ? rest : content).content.map(block =>
    isList(block) ? block.copy(Fragment.from(itemsOf(block))) : block,
  )
  const item = itemAt($from)
  const areItems = above.every(isList)
  if (item && !areItems && !areLines) return false
  if (goesOn) tr.replaceWith($from.pos, $to.pos, last.content)
  else tr.delete($from.pos, $to.pos)
  if (item && areItems)
    tr.insert(
      $from.before(-1),
      above.flatMap(list => list.children),
    )
  else if (item && $from.index(-2))
    // Other lines divide the list.
    tr.split($from.before(-1)).insert($from.before(-1) + 1, above)
  else {
    const holder = $from.node(-1).type
    tr.insert(
      $from.before(item ? -2 : undefined),
      above.flatMap(block => (block.type === holder ? block.children : block)),
    )
  }
  const lineStart = tr.mapping.map($to.pos)
  const endsInWords = areAboveTitle && last === content.lastChild && last.childCount > 0
  // The user types on behind the pasted words, not in the title.
  const behind = endsInWords && Selection.findFrom(tr.doc.resolve(lineStart - 1), -1, true)
  tr.setSelection(behind || TextSelection.create(tr.doc, lineStart))
  dispatch(tr.scrollIntoView())
  return true
}

/** Items take the place of whole ones, on their level. ProseMirror does so only where both are tasks, or neither is. */
function pasteOverItems({ state, dispatch }: EditorView, { content }: Slice): boolean {
  const { tr, selection, doc } = state
  const { $from, $to } = selection
  if (!itemAt($from) || $from.parentOffset || !content.firstChild || !isList(content.firstChild))
    return false
  const last = lastLineOf(content)
  const above = last.isTextblock && !last.childCount ? withoutLastLine(content) : content
  const [first, ...more] = (above.size ? above : content).content
  // A selection of whole lines ends at the start of the next one.
  const endsBefore = !$to.parentOffset && !$to.sameParent($from)
  const $end = endsBefore ? Selection.near(doc.resolve($to.before()), -1).$to : $to
  if ($end.parentOffset < $end.parent.content.size || findTable($end)) return false
  const items = itemsOf(first!)
  tr.delete($from.pos, $end.pos).setNodeMarkup($from.before(-1), null, items[0]!.attrs)
  tr.setSelection(TextSelection.create(tr.doc, $from.pos))
  const pasted = Fragment.from([first!.copy(Fragment.from(items)), ...more])
  dispatch(tr.replaceSelection(Slice.maxOpen(pasted)).scrollIntoView())
  return true
}

/** A task begins with plain words, which a title or code becomes. An empty item takes no line end along. */
function pasteInItem({ state, dispatch }: EditorView, { content, openStart, openEnd }: Slice) {
  const { $from, $to } = state.selection
  const item = itemAt($from)
  const { firstChild: first, lastChild: last, childCount } = content
  if (!item || $from.parentOffset || !first) return false
  const isTitle =
    item.attrs.checked !== null && first.isTextblock && first.type.name !== 'paragraph'
  const endsLine = childCount > 1 && openEnd === 1 && !last!.childCount
  const isSpare = endsLine && $to.pos === $from.end()
  if (!isTitle && !isSpare) return false
  const blocks = content.content.slice(0, isSpare ? -1 : undefined)
  if (isTitle) blocks[0] = state.schema.node('paragraph', null, wordsOf(first))
  const pasted = Fragment.from(blocks)
  const end = isSpare ? Slice.maxOpen(pasted, false).openEnd : openEnd
  dispatch(state.tr.replaceSelection(new Slice(pasted, openStart, end)).scrollIntoView())
  return true
}

/**
 * Code that is pasted before words becomes a block above them. Only in a title, or over selected words, a single line of it
 * joins the text. ProseMirror would turn the words that follow into code.
 */
function pasteCode({ state, dispatch }: EditorView, { content }: Slice) {
  const { $from, $to, empty } = state.selection
  const areWordsBehind = $from.sameParent($to) && $to.parentOffset < $to.parent.content.size
  const code = content.lastChild
  if ($from.parentOffset || !areWordsBehind || code?.type.name !== 'codeBlock') return false
  const tr = state.tr.delete($from.pos, $to.pos)
  const isLine = content.childCount === 1 && !code.textContent.includes('\n')
  const joinsWords = isLine && (!empty || $from.parent.type.name === 'heading')
  if (joinsWords) tr.insert($from.pos, code.content)
  else tr.insert($from.before(), content)
  dispatch(tr.scrollIntoView())
  return true
}

/** The user types on below a table, not in the title or text that follows it. */
function pasteTable({ state, dispatch }: EditorView, { content, openStart, openEnd }: Slice) {
  const isTable = content.lastChild?.type.spec.tableRole === 'table'
  if (!isTable || openEnd > 1 || findTable(state.selection.$from)) return false
  const lines = content.addToEnd(state.schema.node('paragraph'))
  dispatch(state.tr.replaceSelection(new Slice(lines, openStart, 1)).scrollIntoView())
  return true
}

/** Words without a format take the one that all the words have which they replace, as typed ones do. */
function pasteWords(
  { state, dispatch }: EditorView,
  { clipboardData }: ClipboardEvent,
  slice: Slice,
) {
  const { tr, selection, schema } = state
  const { firstChild: first, childCount } = slice.content
  const areWords = first?.isInline || (childCount === 1 && first!.type.name === 'paragraph')
  const [old, pasted] = [textsIn(selection.content()), textsIn(slice)]
  if (!(selection instanceof TextSelection) || !areWords || !old.length || !pasted.length)
    return false
  const [html, text] = ['text/html', 'text/plain'].map(type => clipboardData?.getData(type) ?? '')
  // What was copied here keeps its look, also a plain one.
  const hasLook = html
    ? html.includes('data-pm-slice') || pasted.some(({ marks }) => marks.length)
    : MARKS.test(text!)
  if (hasLook) return false
  tr.replaceSelection(slice)
  const [from, to] = [selection.from, tr.mapping.map(selection.to)]
  const words = tr.doc.textBetween(from, to, '', ' ')
  const start = from + words.length - words.trimStart().length
  for (const type of Object.values(schema.marks)) {
    if (type.spec.inclusive === false) continue // links have their own rules
    // ProseMirror gives a plain text the format of the letter before it.
    tr.removeMark(from, to, type)
    if (old.every(({ marks }) => type.isInSet(marks)))
      tr.addMark(start, start + words.trim().length, type.create())
  }
  dispatch(tr.scrollIntoView().setMeta('paste', true))
  return true
}

/** Without blanks, as a double click on Windows also selects the one behind the word. */
function textsIn({ content }: Slice): ModelNode[] {
  const texts: ModelNode[] = []
  content.descendants(node => {
    if (node.text?.trim()) texts.push(node)
  })
  return texts
}

/** The line feeds of code become breaks. */
function wordsOf({ type, content, textContent }: ModelNode) {
  const { schema, spec } = type
  if (!spec.code) return content
  const lines = textContent.trimEnd().split('\n')
  return lines.flatMap((line, index) => [
    ...(index ? [schema.node('hardBreak')] : []),
    ...(line ? [schema.text(line)] : []),
  ])
}

/** Without the levels above an item that was copied alone. */
const itemsOf = (list: ModelNode): ModelNode[] =>
  list.children.flatMap(item =>
    item.childCount === 1 && isList(item.firstChild!) ? itemsOf(item.firstChild!) : item,
  )

function lastLineOf({ lastChild }: Fragment | ModelNode): ModelNode {
  const last = lastChild!
  return last.isTextblock || !last.lastChild ? last : lastLineOf(last)
}

function withoutLastLine({ content }: Fragment): Fragment {
  const last = content.at(-1)!
  const rest = last.isTextblock || last.isLeaf ? Fragment.empty : withoutLastLine(last.content)
  return Fragment.from([...content.slice(0, -1), ...(rest.size ? [last.copy(rest)] : [])])
}
