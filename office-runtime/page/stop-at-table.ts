/**
 * Backspace below a table and Delete above it. Tiptap would select the table, and when held down go on to empty it. Front matter
 * and the other source texts of markdown can't be typed again, so they are spared too.
 */
import type { Node } from '@tiptap/pm/model'
import { Selection, type Transaction } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'

/** Whether the key ends here. An empty line beside the table or the source text goes. */
export function stopAtTable({ state, dispatch }: EditorView, key: string): boolean {
  const { selection, tr } = state
  const neighbour = neighbourOf(selection, key)?.type.name
  if (neighbour !== 'table' && neighbour !== 'sourceBlock') return false
  // A title that was emptied below front matter is about to be written anew.
  const isTitle = neighbour === 'sourceBlock' && selection.$from.parent.type.name !== 'paragraph'
  if (!isTitle && isSpareLine(selection)) dispatch(deleteLine(tr, key))
  return true
}

/** What the key would reach beyond the text that the caret is in. */
function neighbourOf({ empty, $from }: Selection, key: string): Node | null | undefined {
  const { doc, parent, parentOffset } = $from
  const isBack = key === 'Backspace'
  if (!empty || !(isBack || key === 'Delete')) return
  if (parent.isTextblock && parentOffset !== (isBack ? 0 : parent.content.size)) return
  let $edge = parent.isTextblock ? doc.resolve(isBack ? $from.before() : $from.after()) : $from
  // Backspace first takes the sign of a list's item, but Delete looks beyond the end of the list.
  while (!isBack && $edge.depth && !$edge.nodeAfter && !$edge.parent.type.spec.isolating)
    $edge = doc.resolve($edge.after())
  return isBack ? $edge.nodeBefore : $edge.nodeAfter
}

/** Whether the selection is in an empty paragraph that can be deleted. */
function isSpareLine({ $from }: Selection): boolean {
  const { parent } = $from
  const index = $from.index(-1)
  return parent.isTextblock && !parent.childCount && $from.node(-1).canReplace(index, index + 1)
}

/** Deletes the line and moves the caret away from the table, so that a key held down spares the table's text. */
function deleteLine(tr: Transaction, key: string): Transaction {
  const { $from } = tr.selection
  // With nothing behind the line, the caret would have to go into the table.
  if (!Selection.findFrom(tr.doc.resolve($from.after()), 1))
    return tr.setBlockType($from.pos, $from.pos, tr.doc.type.schema.nodes.paragraph!)
  tr.delete($from.before(), $from.after())
  const $place = tr.doc.resolve($from.before())
  const side = key === 'Backspace' ? 1 : -1
  // Nothing may be selected there, which the key would delete next.
  const caret = Selection.findFrom($place, side, true) ?? Selection.near($place, side)
  return tr.setSelection(caret).scrollIntoView()
}
