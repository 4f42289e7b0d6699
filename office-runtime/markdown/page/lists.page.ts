/** Lists as markdown has them: any item can be a task, and can begin with any block. */
import { type Command, InputRule } from '@tiptap/core'
import { BulletList, ListItem, OrderedList } from '@tiptap/extension-list'
import { isHistoryTransaction } from '@tiptap/pm/history'
import { Fragment, type Node as ModelNode, type ResolvedPos, Slice } from '@tiptap/pm/model'
import {
  type EditorState,
  Plugin,
  Selection,
  TextSelection,
  type Transaction,
} from '@tiptap/pm/state'
import { findTable } from '@tiptap/pm/tables'
import type { EditorView } from '@tiptap/pm/view'
import { endBesideTable, reachesTable } from '../../page/keys.page'
import { carried } from './attributes.page'

declare module '@tiptap/core' {
  interface Commands<ReturnType> {
    markdownTasks: { toggleTasks(): ReturnType }
  }
}

/** The list's `spread`: whether blank lines stand between its items, or between the blocks of an item. */
const SPREAD = carried('spread', false)

/** Two lists with different signs stay two in markdown. */
const OF_LIST = { ...SPREAD, ...carried('sign') }

export const Bullets = BulletList.extend({ addAttributes: () => OF_LIST })

export const Numbers = OrderedList.extend({
  addAttributes: () => ({ start: { default: 1 }, ...OF_LIST }),
  // Its plugin reads pasted lines such as "a. text" as lists with letters.
  addProseMirrorPlugins: () => [],
})

/** The item whose first block holds this position. */
export const itemAt = ($position: ResolvedPos) =>
  $position.depth > 2 && $position.node(-1).type.name === 'listItem' && !$position.index(-1)
    ? $position.node(-1)
    : undefined

export const Item = ListItem.extend({
  content: 'block+',
  addAttributes: () => ({
    ...SPREAD,
    checked: {
      default: null,
      renderHTML: ({ checked }) => ({ 'data-checked': checked }),
      parseHTML: ({ dataset }) => (dataset.checked ? dataset.checked === 'true' : null),
    },
  }),
  renderHTML({ node, HTMLAttributes }) {
    const { checked } = node.attrs
    if (checked === null) return ['li', HTMLAttributes, 0]
    const box = {
      class: 'task-box',
      role: 'checkbox',
      'aria-checked': checked,
      contenteditable: false,
    }
    return ['li', HTMLAttributes, ['span', box], ['div', 0]]
  },

  addCommands: () => ({
    toggleTasks:
      () =>
      ({ tr, commands }) => {
        if (tr.selection.$from.parent.type.name === 'heading') commands.setParagraph()
        if (!itemAt(tr.selection.$from) && !commands.wrapInList('bulletList')) return false
        const { $from, from, to } = tr.selection
        const checked = typeof itemAt($from)?.attrs.checked === 'boolean' ? null : false
        tr.doc.nodesBetween(from, to, (node, position) => {
          const isFirst = node.type.name === 'paragraph' && itemAt(tr.doc.resolve(position + 1))
          if (isFirst) tr.setNodeAttribute(position - 1, 'checked', checked)
        })
        return true
      },
  }),

  addKeyboardShortcuts() {
    const Enter = () => {
      const { $from, $to } = this.editor.state.selection
      const isTask = typeof this.editor.getAttributes(this.name).checked === 'boolean'
      const split: Command = ({ commands }) =>
        commands.splitListItem(this.name, { checked: isTask ? false : null })
      if ($from.sameParent($to))
        return !$from.parent.type.spec.code && this.editor.commands.command(split)
      // With several blocks selected, Tiptap splits no item, and throws when a heading is the first of them.
      return this.editor
        .chain()
        .deleteSelection()
        .first(({ commands }) => [
          () => commands.newlineInCode(),
          () => commands.command(split),
          () => commands.splitBlock(),
        ])
        .run()
    }
    const Backspace = () =>
      this.editor.commands.first(({ commands }) => [
        () => commands.undoInputRule(),
        () => commands.command(joinLine),
      ])
    const toNextLine = () => selectToNextLine(this.editor.view)
    const keys = { Enter, Backspace, 'Mod-Backspace': Backspace, 'Shift-ArrowDown': toNextLine }
    return { ...this.parent?.(), ...keys }
  },

  addInputRules: () => [
    new InputRule({
      find: /^\[([ x]?)\] $/,
      handler({ state: { tr, selection }, range, match }) {
        if (!itemAt(selection.$from)) return null
        tr.delete(range.from, range.to)
        tr.setNodeAttribute(selection.$from.before(-1), 'checked', match[1] === 'x')
      },
    }),
    // The sign that the item has anyway. Another one begins a list within it.
    new InputRule({
      find: /^(?:[-+*]|(\d+)\.) $/,
      handler({ state: { tr, selection }, range, match }) {
        const { $from } = selection
        if (!itemAt($from)) return null
        const { start } = $from.node(-2).attrs
        const number = start === undefined ? undefined : String(start + $from.index(-2))
        if (match[1] !== number) return null
        tr.delete(range.from, range.to)
      },
    }),
  ],

  addProseMirrorPlugins: () => [
    new Plugin({ appendTransaction: leaveLine }),
    new Plugin({
      appendTransaction: joinLists,
      props: {
        transformCopied: copyWords,
        handlePaste: (view, event, slice) =>
          pasteLines(view, event, slice) ||
          pasteAtStart(view, slice) ||
          pasteInItem(view, slice) ||
          pasteWords(view, event, slice),
        handleDOMEvents: { mousedown: tickBox },
      },
    }),
    new Plugin({ appendTransaction: continueNumbers }),
  ],
})

/**
 * Backspace at the start of an item with more below its first line, as after an Enter by mistake: the item becomes a line of
 * the one above, and the next Backspace joins that line to the text above. Tiptap would take what is below out of the list.
 */
const joinLine: Command = ({ tr }) => {
  const { $from, empty } = tr.selection
  const { type, content } = $from.parent
  if (!empty || $from.parentOffset || type.name !== 'paragraph') return false
  const item = itemAt($from)
  if (item) {
    if (item.childCount === 1 || !$from.index(-2)) return false
    tr.join($from.before(-1))
    return true
  }
  const [start, end] = [$from.before(), $from.after()]
  const $start = tr.doc.resolve(start)
  const above = $start.nodeBefore
  if ($from.node(-1).type.name !== 'listItem' || !above || !isList(above)) return false
  const text = Selection.near($start, -1)
  const isTable = !!findTable(text.$head)
  if (content.size && (isTable || text.$head.parent.type !== type)) return false
  // A key held down spares the text of a table.
  const place = isTable ? Selection.findFrom(tr.doc.resolve(end), 1) : text
  if (!place) return false
  tr.setSelection(place).delete(start, end)
  if (content.size)
    tr.insert(text.head, content).setSelection(TextSelection.create(tr.doc, text.head))
  tr.scrollIntoView()
  return true
}

/**
 * A selection of whole lines ends at the start of the next one. Chromium goes straight down, and so into the first word of a
 * line that is indented less than the one where the selection began.
 */
function selectToNextLine(view: EditorView): boolean {
  const { selection, doc, tr } = view.state
  const { $anchor, $head } = selection
  if (!(selection instanceof TextSelection) || $head.pos < $anchor.pos) return false
  const { type, textContent } = $head.parent
  const isInCode = !!type.spec.code
  const isAtStart =
    !$head.parentOffset || (isInCode && textContent[$head.parentOffset - 1] === '\n')
  if ($anchor.parentOffset || !isAtStart || !view.endOfTextblock('down')) return false
  const next = Selection.findFrom(doc.resolve($head.after()), 1)
  if (!(next instanceof TextSelection)) return false
  if (findTable($anchor)) return false
  const besideTable = endBesideTable(view, $anchor, next.$head)
  if (!besideTable && next.$head.depth >= $anchor.depth && !isInCode) return false
  const reached = besideTable ?? TextSelection.between($anchor, next.$head)
  view.dispatch(tr.setSelection(reached).scrollIntoView())
  return true
}

/**
 * Deleting all words of a list leaves an empty line, as with paragraphs, and within another list an empty item. ProseMirror
 * removes the whole list, and moves the caret into the block beside it.
 */
function leaveLine(
  changes: readonly Transaction[],
  { selection }: EditorState,
  { tr }: EditorState,
) {
  const [change, more] = changes.filter(({ docChanged }) => docChanged)
  if (!change || more || change.steps.length > 1 || isHistoryTransaction(change)) return
  const { $from, from, to, empty } = selection
  if (empty || $from.depth < 3 || $from.node(-1).type.name !== 'listItem') return
  const [start, end] = [change.mapping.mapResult(from, -1), change.mapping.mapResult(to)]
  if (!start.deletedAcross || !end.deletedAcross || start.pos !== end.pos) return
  const $place = tr.doc.resolve(start.pos)
  const isPoint = isOfList($place.parent)
  let line = $from.parent.type.schema.node('paragraph')
  for (let depth = $from.depth - 1; depth > $place.depth; depth--) {
    const holder = $from.node(depth)
    if (isPoint || !isOfList(holder)) line = holder.copy(Fragment.from(line))
  }
  tr.insert(start.pos, line)
  return tr.setSelection(Selection.near(tr.doc.resolve(start.pos)))
}

/** Lists of one kind that come to stand side by side become one, as in markdown, and the numbers continue. */
function joinLists(changes: readonly Transaction[], _: EditorState, { tr }: EditorState) {
  const [change, more] = changes.filter(({ docChanged }) => docChanged)
  if (!change || more || isHistoryTransaction(change)) return
  for (const [step, map] of change.mapping.maps.entries()) {
    map.forEach((start, _end, from, to) => {
      // A pasted list stays apart, and so do two that the file has side by side.
      if (to - from > 1 || isBetweenLists(change.docs[step]!.resolve(start))) return
      const place = tr.mapping.map(change.mapping.slice(step + 1).map(from))
      if (isBetweenLists(tr.doc.resolve(place))) tr.join(place)
    })
  }
  return tr.docChanged ? tr : undefined
}

function isBetweenLists({ nodeBefore, nodeAfter }: ResolvedPos): boolean {
  if (!nodeBefore || nodeBefore.type !== nodeAfter?.type) return false
  const [before, after] = [nodeBefore.attrs.sign, nodeAfter.attrs.sign]
  // One that was typed has no sign yet.
  return isList(nodeAfter) && (!before || !after || before === after)
}

/**
 * Where something comes between the items of a list, those below it go on with its numbers. Not so within an item: there the
 * next Enter makes them a list of their own, below a new item.
 */
function continueNumbers(
  changes: readonly Transaction[],
  { doc: before }: EditorState,
  { doc, tr }: EditorState,
) {
  const start = before.content.findDiffStart(doc.content)
  if (start === null || changes.some(isHistoryTransaction)) return
  const end = before.content.findDiffEnd(doc.content)!
  const [$above, $below] = [doc.resolve(start), doc.resolve(end.b)]
  const [list, rest, around] = [$above.parent, $below.parent, $above.node(-1)]
  if (list.type.name !== 'orderedList' || rest.type !== list.type || rest === list) return
  if (around !== $below.node(-1) || around.type.name === 'listItem') return
  if (before.resolve(start).sameParent(before.resolve(end.a)))
    return tr.setNodeAttribute($below.before(), 'start', list.attrs.start + list.childCount)
}

/** Each line of a plain text that is pasted into an item becomes an item. */
function pasteLines(view: EditorView, { clipboardData }: ClipboardEvent, { content }: Slice) {
  const { tr, selection } = view.state
  const { $from } = selection
  const item = itemAt($from)
  if (!item || clipboardData?.types.includes('text/html')) return false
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
  if (!$from.sameParent($to) || line.type.spec.code) return slice
  const words = line.content.cut($from.parentOffset, $to.parentOffset)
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
  let last = content.lastChild!
  while (!last.isTextblock && last.lastChild) last = last.lastChild
  const areLines = openEnd > 0 && rest.size > 0 && last.isTextblock && !last.childCount
  if (!areLines && !content.content.some(isList)) return false
  const isAlone = last === content.lastChild || !rest.size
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
  tr.setSelection(TextSelection.create(tr.doc, tr.mapping.map($to.pos)))
  dispatch(tr.scrollIntoView())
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
  const html = clipboardData?.getData('text/html')
  // What was copied here keeps its look, also a plain one.
  if (html && (html.includes('data-pm-slice') || pasted.some(({ marks }) => marks.length)))
    return false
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

const isList = ({ type }: ModelNode) => type.isInGroup('list')

const isOfList = (node: ModelNode) => isList(node) || node.type.name === 'listItem'

/** Without the levels above an item that was copied alone. */
const itemsOf = (list: ModelNode): ModelNode[] =>
  list.children.flatMap(item =>
    item.childCount === 1 && isList(item.firstChild!) ? itemsOf(item.firstChild!) : item,
  )

function withoutLastLine({ content }: Fragment): Fragment {
  const last = content.at(-1)!
  const rest = last.isTextblock || last.isLeaf ? Fragment.empty : withoutLastLine(last.content)
  return Fragment.from([...content.slice(0, -1), ...(rest.size ? [last.copy(rest)] : [])])
}

function tickBox(view: EditorView, event: MouseEvent): boolean {
  const box = event.target as Element
  if (!box.matches('.task-box') || event.button) return false
  event.preventDefault()
  const position = view.posAtDOM(box.nextSibling!, 0) - 1
  view.dispatch(view.state.tr.setNodeAttribute(position, 'checked', box.ariaChecked !== 'true'))
  return true
}
