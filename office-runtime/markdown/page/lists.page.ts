/** Lists as markdown has them: any item can be a task, and can begin with any block. */
import { type Command, InputRule } from '@tiptap/core'
import { BulletList, ListItem, OrderedList } from '@tiptap/extension-list'
import { isHistoryTransaction } from '@tiptap/pm/history'
import { Fragment, type Node as ModelNode, type ResolvedPos } from '@tiptap/pm/model'
import {
  type EditorState,
  Plugin,
  Selection,
  TextSelection,
  type Transaction,
} from '@tiptap/pm/state'
import { findTable } from '@tiptap/pm/tables'
import type { EditorView } from '@tiptap/pm/view'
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
      parseHTML: isTicked,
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
    const leave = withTasks(({ commands }) => commands.liftListItem(this.name))
    const Enter = () => {
      const { $from, $to } = this.editor.state.selection
      const isTask = typeof this.editor.getAttributes(this.name).checked === 'boolean'
      const split = withTasks(({ commands }) =>
        commands.splitListItem(this.name, { checked: isTask ? false : null }),
      )
      if ($from.sameParent($to)) {
        if ($from.parent.type.spec.code) return false
        if (this.editor.commands.command(split)) return true
        // Tiptap leaves an inner list only at its end. Elsewhere the items below go on below the one that leaves.
        const isInner = !!itemAt($from) && $from.node(-3).type.name === this.name
        return isInner && !$from.parent.content.size && this.editor.commands.command(leave)
      }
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
    // Tab in a step's code is meant for the code, not for the step.
    const inText = (command: Command) => () =>
      !this.editor.state.selection.$from.parent.type.spec.code &&
      this.editor.commands.command(command)
    return {
      ...this.parent?.(),
      Tab: inText(({ commands }) => commands.sinkListItem(this.name)),
      'Shift-Tab': inText(leave),
      Enter,
      Backspace,
      'Mod-Backspace': Backspace,
      'Shift-ArrowDown': () => selectToNextLine(this.editor.view),
    }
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
        handleDOMEvents: { mousedown: tickBox },
      },
    }),
    new Plugin({ appendTransaction: continueNumbers }),
  ],
})

/** Web pages put a box into the item, and Google Docs says it of the item itself. Null for one that is no task. */
function isTicked(item: HTMLElement): boolean | null {
  const ticked = item.dataset.checked ?? item.ariaChecked
  if (ticked) return ticked === 'true'
  // In markdown, only a paragraph can be a task. Text between the box and the block makes one.
  const block = item.querySelector(
    ':scope > :is(input, label) + :is(h1, h2, h3, h4, h5, h6, pre, blockquote, table)',
  )
  if (block && !block.previousSibling!.textContent!.trim()) return null
  const box = item.querySelector<HTMLInputElement>(
    ':scope > input[type=checkbox], :scope > :is(p, label) > input[type=checkbox]',
  )
  return box ? box.checked : null
}

/** An empty item that leaves an inner list is a task where the one above is. */
function withTasks(leave: Command): Command {
  return props => {
    const { tr } = props
    const isEmpty = !tr.selection.$from.parent.content.size
    if (!leave(props)) return false
    const { $from } = tr.selection
    const above = itemAt($from) && $from.node(-2).maybeChild($from.index(-2) - 1)
    if (isEmpty && typeof above?.attrs.checked === 'boolean')
      tr.setNodeAttribute($from.before(-1), 'checked', false)
    return true
  }
}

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
  if (next.$head.depth >= $anchor.depth && !isInCode) return false
  view.dispatch(tr.setSelection(TextSelection.between($anchor, next.$head)).scrollIntoView())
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

export const isList = ({ type }: ModelNode) => type.isInGroup('list')

const isOfList = (node: ModelNode) => isList(node) || node.type.name === 'listItem'

function tickBox(view: EditorView, event: MouseEvent): boolean {
  const box = event.target as Element
  if (!box.matches('.task-box') || event.button) return false
  event.preventDefault()
  const position = view.posAtDOM(box.nextSibling!, 0) - 1
  view.dispatch(view.state.tr.setNodeAttribute(position, 'checked', box.ariaChecked !== 'true'))
  return true
}
