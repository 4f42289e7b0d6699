/** What the word processor and the markdown editor share: a Tiptap editor inside the shell, and its common buttons. */
import { Editor, type EditorOptions, Extension, type JSONContent } from '@tiptap/core'
import { closeHistory, redoDepth, undoDepth } from '@tiptap/pm/history'
import type { Node as ModelNode, ResolvedPos } from '@tiptap/pm/model'
import {
  type EditorState,
  Plugin,
  Selection,
  TextSelection,
  type Transaction,
} from '@tiptap/pm/state'
import { findTable } from '@tiptap/pm/tables'
import type { EditorView } from '@tiptap/pm/view'
import type {} from '@tiptap/starter-kit' // declares the commands undo and redo
import { type CaretPlace, describeCaret, findCaret } from '../../app/src/lib/caret-place'
import { wasLoadedAgain } from '../../app/src/lib/page-load.page'
import { unreadable } from '../package/failure'
import { ICONS } from './icons.page'
import { textByPosition } from './inline-content'
import { enterInActiveCell, goToLineInNextCell, keysAsMeant, selectByArrow } from './keys.page'
import { editable, translate } from './setting.page'
import type { Shell, Editor as ShellEditor } from './shell.page'
import { button, type Control } from './toolbar.page'
import { watchForPauses } from './typing-pause'

const LABELS = translate({
  en: {
    bold: 'Bold',
    italic: 'Italic',
    underline: 'Underline',
    strike: 'Strikethrough',
    bulletList: 'Bulleted list',
    orderedList: 'Numbered list',
    addRow: 'Insert row below',
    deleteRow: 'Delete row',
    refused: "This change can't be saved in this kind of file.",
  },
  zh: {
    bold: '加粗',
    italic: '斜体',
    underline: '下划线',
    strike: '删除线',
    bulletList: '项目符号列表',
    orderedList: '编号列表',
    addRow: '在下方插入行',
    deleteRow: '删除行',
    refused: '此文件格式无法保存该修改。',
  },
})

interface RichTextOptions extends Partial<EditorOptions> {
  /** Receives the editor's root. Attach it to the page afterwards, so that its ready marker never shows early. */
  element: HTMLElement
  content: JSONContent
  /** Whether the file can hold the result of a change. If not, the change is refused, be it a user's or an agent's. */
  canHold?(change: Transaction): boolean
  /** The file's new bytes. `state` is the editor's at the moment of the save. */
  write(state: Editor['state']): Uint8Array | Promise<Uint8Array>
}

/** `extensions` must bring the undo history, and must not bring `trailingNode`, with which a caret move is a change. */
export function createRichText(
  shell: Shell<unknown>,
  { canHold = () => true, write, extensions = [], ...options }: RichTextOptions,
) {
  let wasRefused = false
  const filterTransaction = (change: Transaction) => {
    // Tiptap runs commands even when the editor is not editable.
    if (!change.docChanged || (editable && canHold(change))) return true
    wasRefused = true
    if (editable) shell.notify(LABELS.refused)
    return false
  }
  const guard = Extension.create({
    name: 'guard',
    // Tiptap's own knows no selection that deletes in its own way, as whole rows do.
    addCommands: () => ({
      deleteSelection:
        () =>
        ({ tr }) =>
          !tr.selection.empty && !!tr.deleteSelection().scrollIntoView(),
    }),
    addProseMirrorPlugins: () => [
      keysAsMeant(),
      separateLargeDeletions(),
      new Plugin({
        filterTransaction,
        view: () => ({ update: renewCaret }),
        props: {
          handleClick: goToNearest,
          handleDOMEvents: { ...separateLateDeletions(), focus: showCaret },
        },
      }),
    ],
  })
  const inTables = Extension.create({
    name: 'inTables',
    // Before the tables of either editor.
    priority: 1000,
    addProseMirrorPlugins: () => [
      ...[goToLineInNextCell, selectByArrow, enterInActiveCell].map(
        handleKeyDown => new Plugin({ props: { handleKeyDown } }),
      ),
      goToRow(),
    ],
  })

  const editor = new Editor({
    editable,
    enableContentCheck: true,
    // Nobody listens for deletions, and finding them is slow in large changes.
    enableCoreExtensions: { delete: false, textDirection: false },
    extensions: [...extensions, guard, inTables],
    onContentError({ error }) {
      throw unreadable('unsupported_parse', String(error.cause ?? error))
    },
    ...options,
  })
  editor.on('transaction', shell.refresh)
  // The user types at once in a document that he has opened, and so before its first letter: a picture or front matter
  // above that would be selected, and the first key would replace it. A document that is loaded again keeps his caret.
  if (editable && !wasLoadedAgain())
    editor.on('create', () => {
      const start = Selection.findFrom(editor.state.doc.resolve(0), 1, true)
      if (start) editor.commands.focus(start.from, { scrollIntoView: false })
    })

  // Tiptap reports a chain as applied even when its transaction was refused.
  const startChain = editor.chain.bind(editor)
  editor.chain = () => {
    const chain = startChain()
    const { run } = chain
    chain.run = () => {
      wasRefused = false
      return run() && !wasRefused
    }
    return chain
  }

  let saved: ModelNode = editor.state.doc
  const base: ShellEditor = {
    isExact: true,
    place(): SelectionPlace {
      const { anchor, head } = editor.state.selection
      const { starts, texts } = paragraphsOf(editor.state.doc)
      const describe = (position: number) => {
        const line = Math.max(
          0,
          starts.findLastIndex(start => start <= position),
        )
        return describeCaret(texts, { line, column: Math.max(0, position - (starts[line] ?? 0)) })
      }
      return { anchor: describe(anchor), head: describe(head), hasFocus: editor.view.hasFocus() }
    },
    goTo({ anchor, head, hasFocus }: SelectionPlace) {
      const { doc, tr } = editor.state
      const { starts, texts } = paragraphsOf(doc)
      const find = (place: CaretPlace) => {
        const { line, column } = findCaret(texts, place)
        return doc.resolve((starts[line] ?? 0) + column)
      }
      editor.view.dispatch(tr.setSelection(TextSelection.between(find(anchor), find(head))))
      if (hasFocus) editor.view.focus()
    },
    focusText(press) {
      const { view } = editor
      if (!view.editable) return
      const place = press && placeNear(view, press)
      if (place) view.dispatch(view.state.tr.setSelection(place))
      view.focus()
    },
    // Unchanged blocks are the same objects in both documents, so this compares only what was edited.
    isDirty: () => !editor.state.doc.eq(saved),
    async takeDraft() {
      const { state } = editor
      return {
        payload: await write(state),
        onSaved() {
          saved = state.doc
        },
      }
    },
    history: {
      undo: () => editor.commands.undo(),
      redo: () => editor.commands.redo(),
      canUndo: () => undoDepth(editor.state) > 0,
      canRedo: () => redoDepth(editor.state) > 0,
    },
  }
  return { editor, base }
}

interface SelectionPlace {
  anchor: CaretPlace
  head: CaretPlace
  hasFocus: boolean
}

/** Where each paragraph begins, and its text, in which a picture or a formula counts as the positions that it takes. */
function paragraphsOf(doc: ModelNode) {
  const starts: number[] = []
  const texts: string[] = []
  doc.descendants((node, position) => {
    if (!node.isTextblock) return
    starts.push(position + 1)
    texts.push(textByPosition(node, '\uFFFC'))
  })
  return { starts, texts }
}

const within = (value: number, from: number, to: number) =>
  Math.min(Math.max(value, from + 1), to - 1)

function placeNear(view: EditorView, { x, y }: PointerEvent): Selection | undefined {
  const { left, right, top, bottom } = view.dom.getBoundingClientRect()
  const found = view.posAtCoords({ left: within(x, left, right), top: within(y, top, bottom) })
  return found ? Selection.near(view.state.doc.resolve(found.pos)) : undefined
}

/**
 * Beside a row Chromium takes the first or the last cell of the table, and ProseMirror a place outside of it. A press would scroll
 * to that cell, and select from there on. Here it begins in the row, and a drag also ends in the row that the mouse is beside.
 */
function goToRow() {
  let start: ResolvedPos | undefined
  let row: ResolvedPos | undefined
  return new Plugin({
    // ProseMirror selects by mouse in transactions of its own.
    filterTransaction(change) {
      if (start?.doc === change.doc && change.getMeta('pointer'))
        change.setSelection(TextSelection.between(start, row ?? change.selection.$head))
      return true
    },
    props: {
      handleDOMEvents: {
        mousedown(view, press) {
          row = findRow(view, press)
          start = row && press.shiftKey ? view.state.selection.$anchor : row
          if (start && !findTable(start)) start = undefined
        },
        mousemove(view, move) {
          if (start && move.buttons) row = findRow(view, move)
        },
        // A finger selects without pressing a button.
        touchstart() {
          start = undefined
        },
      },
      handleClick({ state: { doc, tr }, dispatch }) {
        if (start?.doc !== doc) return false
        dispatch(tr.setSelection(TextSelection.between(start, row ?? start)))
        return true
      },
    },
  })
}

function findRow(view: EditorView, { target, x, y }: MouseEvent) {
  const { doc } = view.state
  const pressed = target === view.dom && view.posAtCoords({ left: x, top: y })
  if (!pressed) return
  const clicked = doc.resolve(pressed.pos)
  const { nodeBefore, pos } = clicked.depth ? doc.resolve(clicked.before(1)) : clicked
  const table = [pos, pos - (nodeBefore?.nodeSize ?? 0)]
    .filter(start => doc.nodeAt(start)?.type.name === 'table')
    .map(start => (view.nodeDOM(start) as Element).getBoundingClientRect())
    .find(({ top, bottom }) => y > top && y < bottom)
  const found = table && view.posAtCoords({ left: within(x, table.left, table.right), top: y })
  return found ? Selection.near(doc.resolve(found.pos)).$head : undefined
}

/** For a click between two paragraphs Chromium takes the beginning of the lower one, however far that is. */
function goToNearest(
  view: EditorView,
  position: number,
  { target, shiftKey, x, y }: MouseEvent,
): boolean {
  const { doc, tr } = view.state
  const clicked = doc.resolve(position)
  const gap = doc.resolve(clicked.depth ? clicked.before(1) : position)
  const { nodeBefore: above, nodeAfter: below } = gap
  if (target !== view.dom || shiftKey || !above || !below) return false
  const placeOf = (start: number) => (view.nodeDOM(start) as Element).getBoundingClientRect()
  const { bottom } = placeOf(gap.pos - above.nodeSize)
  const { top } = placeOf(gap.pos)
  if (y < bottom || y > top) return false // beside a paragraph
  const found = view.posAtCoords({ left: x, top: y - bottom < top - y ? bottom - 1 : top + 1 })
  const nearest = found && Selection.near(doc.resolve(found.pos))
  if (!(nearest instanceof TextSelection)) return false // what he types would replace a picture
  view.dispatch(tr.setSelection(nearest))
  return true
}

/** After a notice that took the keyboard. In a text that begins with front matter Chromium finds no place for a caret. */
function showCaret(view: EditorView) {
  if (!getSelection()?.rangeCount) view.focus()
}

/**
 * What takes more than a letter away is an undo step of its own: a word or line deleted by one key, or typed over. In one step with
 * the typing right before it, undo would take that away too, and redo not bring it back. Words deleted one after the other
 * come back together.
 */
function separateLargeDeletions() {
  let composition: unknown
  let goesOn = false
  return new Plugin({
    filterTransaction(change, { doc }) {
      if (!change.docChanged) return true
      const latest = composition
      composition = change.getMeta('composition')
      const isComposing = composition !== undefined && composition === latest
      let [isLarge, isDeletion] = [false, true]
      change.mapping.maps[0]!.forEach((from, to, newFrom, newTo) => {
        isLarge ||= doc.textBetween(from, to).length > 1
        isDeletion &&= newFrom === newTo
      })
      if (isLarge && !isComposing && !(isDeletion && goesOn)) closeHistory(change)
      goesOn = isDeletion && (isLarge || goesOn)
      return true
    },
  })
}

function separateLateDeletions() {
  const pauses = watchForPauses()
  return {
    beforeinput({ state, dispatch }: EditorView, { inputType, isComposing }: InputEvent) {
      if (isComposing) return // a composition may also end with nothing written
      if (!inputType.startsWith('delete')) pauses.noteTyping()
      else if (pauses.isAfterPause()) dispatch(closeHistory(state.tr))
    },
    compositionend(_: EditorView, { data }: CompositionEvent) {
      if (data) pauses.noteTyping()
    },
    // Whoever takes back a wrong paste wants to keep what he typed just before it.
    paste({ state, dispatch }: EditorView) {
      dispatch(closeHistory(state.tr))
    },
  }
}

/** Chromium shows the caret, and types, in a paragraph that came in above it, until the selection is set again. */
function renewCaret(view: EditorView, before: EditorState) {
  if (view.state.doc.childCount === before.doc.childCount) return
  const selection = getSelection()
  if (!selection?.isCollapsed || view.composing || !view.hasFocus()) return
  selection.collapse(selection.anchorNode, selection.anchorOffset)
}

/** A button that both editors have, with its label and icon. */
export function commonButton(
  name: Exclude<keyof typeof LABELS, 'refused'>,
  behaviour: { run(): unknown; isActive?(): boolean; isEnabled?(): boolean },
): Control {
  return button({ label: LABELS[name], icon: ICONS[name], ...behaviour })
}
