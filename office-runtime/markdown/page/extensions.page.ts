/** The editor's schema and commands: what markdown can hold, and nothing else. */
import { type AnyExtension, type Editor, InputRule, type Mark, type Node } from '@tiptap/core'
import {
  type EditorState,
  NodeSelection,
  Plugin,
  Selection,
  TextSelection,
  type Transaction,
} from '@tiptap/pm/state'
import { isInTable } from '@tiptap/pm/tables'
import type { EditorView } from '@tiptap/pm/view'
import StarterKit from '@tiptap/starter-kit'
import { stopAtTable } from '../../page/stop-at-table'
import { isFrontMatter } from '../write/file'
import { carried } from './attributes.page'
import { LineWrap, Link, Picture } from './inline.page'
import { Bullets, Item, Numbers } from './lists.page'
import { Pasting } from './pasting.page'
import { SourceBlock, SourceInline, SourceText } from './source.page'
import { TABLES } from './tables.page'

type Typed = Parameters<InputRule['handler']>[0]

const ADJUSTMENTS: Record<string, (extension: AnyExtension) => AnyExtension> = {
  // Code can be bold, or a link. It ends with its line.
  code: mark => (mark as Mark).extend({ excludes: 'code', keepOnSplit: false }),

  codeBlock: node =>
    (node as Node).extend({
      addAttributes() {
        return { ...this.parent?.(), ...carried('meta') }
      },
      renderHTML({ node: { attrs }, HTMLAttributes }) {
        const code = { class: attrs.language && `language-${attrs.language}` }
        return ['pre', { ...HTMLAttributes, 'data-language': attrs.language }, ['code', code, 0]]
      },
      addKeyboardShortcuts() {
        const keys = this.parent!()
        return { ...keys, Enter: props => closeFence(props) || keys.Enter!(props) }
      },
    }),

  blockquote: node =>
    (node as Node).extend({
      addInputRules() {
        return [SIGN_OF_NEXT_LINE, ...this.parent!()]
      },
    }),

  // Dashes typed into a cell are text; a rule would split the table.
  horizontalRule: node => withoutInputRulesWhere(node, ({ state }) => isInTable(state)),
  bold: mark => withoutInputRulesWhere(mark, hasBlankAtEdge),
  italic: mark => withoutInputRulesWhere(mark, hasBlankAtEdge),
}

/** Who writes markdown by hand also types the sign before the further lines of a quote. */
const SIGN_OF_NEXT_LINE = new InputRule({
  find: /^> $/,
  handler({ state: { tr, selection }, range }) {
    const { $from } = selection
    if ($from.node(-1).type.name !== 'blockquote' || !$from.index(-1)) return null
    tr.delete(range.from, range.to)
  },
})

/** He ends code with the fence that it began with. */
function closeFence({ editor }: { editor: Editor }): boolean {
  const { empty, $from } = editor.state.selection
  const fence = /(^|\n)(```|~~~)$/.exec($from.parent.textContent)
  if (!empty || !fence || !$from.parent.type.spec.code || $from.pos < $from.end()) return false
  const range = { from: $from.pos - fence[0].length, to: $from.pos }
  return editor.chain().deleteRange(range).exitCode().run()
}

function withoutInputRulesWhere(extension: AnyExtension, isText: (typed: Typed) => boolean) {
  return (extension as Node).extend({
    addInputRules() {
      return this.parent!().map(
        ({ find, handler }) =>
          new InputRule({ find, handler: typed => (isText(typed) ? null : handler(typed)) }),
      )
    },
  })
}

/** "## 1. Goals" is a heading with a number, and "2026. 12. 1." a date in Korean. */
const isNoList = ({ state, match }: Typed) =>
  state.selection.$from.parent.type.name === 'heading' || /^\d{4}\./.test(match[0])
const LISTS = [Bullets, Numbers].map(list => withoutInputRulesWhere(list, isNoList))

/** The stars of "2 * 3 * 4" are no emphasis. */
const hasBlankAtEdge = ({ match }: Typed) => /^\s|\s$/.test(match.at(-1)!)

const Basics = StarterKit.extend({
  // Chromium doesn't reach an end where a table stands, or a source text.
  addKeyboardShortcuts() {
    const goTo = (end: 'start' | 'end', isSelecting: boolean) => () => {
      const { doc, selection, tr } = this.editor.state
      const [position, side] = end === 'start' ? [0, 1] : [doc.content.size, -1]
      const text = Selection.findFrom(doc.resolve(position), side, true)
      if (!text) return false
      const { $head } = text
      const reached = TextSelection.between(isSelecting ? selection.$anchor : $head, $head)
      // Tiptap's `focus` would set the selection again a frame later, when Shift+Home may have changed it.
      this.editor.view.dispatch(tr.setSelection(reached).scrollIntoView())
      return true
    }
    const [toStart, toEnd] = [goTo('start', false), goTo('end', false)]
    const [selectToStart, selectToEnd] = [goTo('start', true), goTo('end', true)]
    // Where lists and tables don't take it, Tab would lead out of the text, and the next blank press a button.
    const stay = () => true
    return {
      Tab: stay,
      'Shift-Tab': stay,
      'Ctrl-Home': toStart,
      'Meta-ArrowUp': toStart,
      'Ctrl-End': toEnd,
      'Meta-ArrowDown': toEnd,
      'Ctrl-Shift-Home': selectToStart,
      'Meta-Shift-ArrowUp': selectToStart,
      'Ctrl-Shift-End': selectToEnd,
      'Meta-Shift-ArrowDown': selectToEnd,
    }
  },

  // After the keys of lists and code blocks, but before Tiptap's own ones.
  addProseMirrorPlugins() {
    const handleKeyDown = (view: EditorView, { key }: KeyboardEvent) =>
      (key === 'Backspace' && this.editor.commands.undoInputRule()) || stopAtTable(view, key)
    return [
      new Plugin({ props: { handleKeyDown }, appendTransaction: goOnInText }),
      new Plugin({ appendTransaction: stayInText }),
    ]
  },

  addExtensions() {
    return this.parent!().map(extension => ADJUSTMENTS[extension.name]?.(extension) ?? extension)
  },
}).configure({
  trailingNode: false,
  underline: false,
  link: false,
  bulletList: false,
  orderedList: false,
  listItem: false,
})

/** What is pasted before a source text would select it, and what is typed next would replace it or land elsewhere. */
function goOnInText(
  changes: readonly Transaction[],
  _: EditorState,
  { selection, tr }: EditorState,
) {
  const isPasted = changes.some(change => change.getMeta('paste'))
  if (!isPasted || !(selection instanceof NodeSelection)) return null
  const text = Selection.findFrom(selection.$from, -1, true)
  return text && tr.setSelection(text)
}

/** Only a click selects front matter: an arrow that is pressed once too often stays in the text below it. */
function stayInText(
  changes: readonly Transaction[],
  _: EditorState,
  { selection, tr }: EditorState,
) {
  const isOnIt = selection instanceof NodeSelection && isFrontMatter(selection.node)
  const isByKey = changes.some(change => change.selectionSet && !change.getMeta('pointer'))
  if (!isOnIt || !isByKey) return null
  const text = Selection.findFrom(selection.$to, 1, true)
  return text && tr.setSelection(text)
}

export const EXTENSIONS = [
  ...[Basics, ...LISTS, Item, Pasting, ...TABLES],
  ...[Link, Picture, LineWrap, SourceBlock, SourceText, SourceInline],
]
