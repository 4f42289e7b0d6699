/** What is selected from a table to the text beside it. prosemirror-tables would keep only a part of the table. */
import type { ResolvedPos, Slice } from '@tiptap/pm/model'
import { type EditorState, Plugin, Selection, TextSelection } from '@tiptap/pm/state'
import { findTable, fixTables, tableEditing } from '@tiptap/pm/tables'
import type { EditorView } from '@tiptap/pm/view'

export function tableEditingAsMeant(): Plugin {
  const { spec } = tableEditing()
  return new Plugin({
    ...spec,
    // A triple click in a cell reaches the next line, and that end is taken back. Any longer selection is meant.
    appendTransaction: (changes, before, state) =>
      coversLines(state)
        ? fixTables(state, before)
        : spec.appendTransaction!(changes, before, state),
  })
}

function coversLines({ selection, doc }: EditorState): boolean {
  const { $from, $to } = selection
  if (!(selection instanceof TextSelection) || $from.sameParent($to)) return false
  return Selection.findFrom(doc.resolve($from.after()), 1, true)!.from < $to.pos
}

/** Whoever copies from the text above a table to its last words means all of it, also if its last cells are empty. */
export function wholeTable({ selection, doc }: EditorState, slice: Slice): Slice {
  const { $from, $to } = selection
  const table = findTable($to)
  if (!(selection instanceof TextSelection) || !table || $from.pos > table.pos) return slice
  const $end = doc.resolve(table.pos + table.node.nodeSize)
  const last = Selection.findFrom($end, -1, true)
  // A picture can be dragged while other text is selected.
  const isSelection = slice.size === $to.pos - $from.pos
  const isInLastRow = $to.indexAfter(table.depth) === table.node.childCount
  if (!isSelection || !isInLastRow || !last || last.to <= $to.pos) return slice
  const isEmpty = !doc.textBetween($to.pos, last.to, '', ' ')
  return isEmpty ? new TextSelection($from, last.$to).content() : slice
}

/** The place before a table that is selected from its first letter to the text below. */
export function selectedTable({
  doc,
  selection: { $from, $to },
}: EditorState): ResolvedPos | undefined {
  const depth = [...Array($from.depth).keys()].find(one => $from.node(one).type.name === 'table')
  if (!depth || $to.pos < $from.after(depth)) return
  const $table = doc.resolve($from.before(depth))
  return Selection.near($table, 1).from === $from.pos ? $table : undefined
}

/**
 * ProseMirror would put what comes in place of the table into its first cell, together with the text below. The line that the
 * selection ends in stays for it, or it would run into the next one.
 */
export function deleteWithTable({ state, dispatch }: EditorView): boolean {
  const $table = selectedTable(state)
  if (!$table) return false
  const { $to } = state.selection
  const isBeside = $to.depth === $table.depth + 1
  const tr = state.tr.delete($table.pos, isBeside ? $to.before() : $to.pos)
  // Last, so that undo also takes back what is typed there next.
  if (isBeside) tr.delete($table.pos + 1, $table.pos + 1 + $to.parentOffset)
  dispatch(tr.setSelection(Selection.near(tr.doc.resolve($table.pos))).scrollIntoView())
  return true
}

export const deleteTables = () =>
  new Plugin({
    props: {
      handleKeyDown: (view, { key }) => /^(Backspace|Delete)$/.test(key) && deleteWithTable(view),
      // Not before a letter comes: Alt opens menus, and an input method also takes keys that write nothing.
      handleKeyPress: view => deleteWithTable(view) && false,
      handleDOMEvents: {
        compositionstart: view => deleteWithTable(view) && false,
        // A blank line below the table goes with it, or ProseMirror would leave an empty cell.
        cut({ state, dispatch }) {
          const { $from, $to } = state.selection
          if (!selectedTable(state) || $to.parent.childCount) return
          const next = Selection.findFrom(state.doc.resolve($to.after()), 1, true)
          if (next) dispatch(state.tr.setSelection(new TextSelection($from, next.$from)))
        },
      },
    },
  })
